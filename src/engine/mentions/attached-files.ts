import type { PlatformKind } from '../../shared/paths.ts';
import type { ModelMessage } from '../models/types.ts';
import type { RunPart } from '../runs/parts.ts';
import { unread } from '../sessions/withdraw.ts';
import { readFileLines } from '../tools/files/file-lines.ts';
import type { ShownLines } from '../tools/files/seen-files.ts';
import { fileBlock } from './blocks.ts';
import { resolveInWorkspace } from './resolve.ts';

const opening = /^<referenced-file path=("(?:[^"\\]|\\.)*") lines="(\d+)"( truncated="true")?>\n/;

/** Fits the digest of no text. */
const olderText = '';

/** Notes for the conversation which texts of files came with its prompts. */
export const attachedFiles = (platform: PlatformKind): RunPart => ({
  join: run => {
    const { meta, seen } = run.session;
    let shown: { block: string; lines: ShownLines }[] = [];
    let prompt: string | undefined;
    const read = () => {
      const held = textsOf(run.session.messages);
      // A long one may have been cut before the model read it.
      for (const { block, lines } of shown) if (held.includes(block)) seen.show(lines);
      shown = [];
    };
    return {
      afterPrompt: async () => {
        prompt = run.session.messages.at(-1)?.id;
        for (const block of textsOf(unread(run.session))) {
          const lines = await linesIn(block, meta.cwd, platform).catch(() => null);
          if (lines) shown.push({ block, lines });
        }
      },
      calling: read,
      // What no model has answered may go back to the user.
      beforeResult: () => {
        if (!unread(run.session).some(({ id }) => id === prompt)) read();
      },
    };
  },
});

const textsOf = (messages: ModelMessage[]): string[] =>
  messages.flatMap(({ content }) => content.flatMap(block => (block.type === 'text' ? [block.text] : [])));

/** The prompt may have waited, and the file be another one by now. */
async function linesIn(block: string, root: string, platform: PlatformKind): Promise<ShownLines | null> {
  const [, name, lines, isCut] = opening.exec(block) ?? [];
  if (name === undefined) return null;
  const found = await resolveInWorkspace({ root, platform }, JSON.parse(name));
  if (found.kind !== 'ok') return null;
  const path = found.loc.real;
  // In this order: what is saved in between makes another block.
  const now = await readFileLines(path, 1, 0, 0).catch(() => null);
  const same = await fileBlock(found.loc).catch(() => null);
  const text = (same?.block === block && now?.digest) || olderText;
  const count = isCut ? Number.POSITIVE_INFINITY : Number(lines);
  return { path, text, first: 1, last: same?.whole ?? 0, count };
}
