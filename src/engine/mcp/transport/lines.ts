import { setImmediate as nextTurn } from 'node:timers/promises';
import { McpError } from '../errors.ts';

export const messageLimit = 33_554_432;
const longestStretch = 10;

/**
 * The lines of a text that comes in pieces. However many there are, everything else in the engine has its turn
 * between them.
 */
export async function* linesOf(texts: AsyncIterable<string>): AsyncGenerator<string> {
  // Joined once, at the end of the line: joining each piece to the last would read a long line over and over.
  let pieces: string[] = [];
  let length = 0;
  let began = performance.now();
  for await (const text of texts) {
    const lines = text.split('\n');
    const rest = lines.pop()!;
    for (const line of lines) {
      yield pieces.join('') + line;
      pieces = [];
      length = 0;
      if (performance.now() - began < longestStretch) continue;
      await nextTurn();
      began = performance.now();
    }
    pieces.push(rest);
    length += rest.length;
    if (length > messageLimit) throw new McpError('protocol', 'the server sent a line larger than 32 MiB');
  }
  if (length > 0) yield pieces.join('');
}
