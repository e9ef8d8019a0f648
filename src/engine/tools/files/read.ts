/*
 * Reads part of a text file as numbered rows, or passes an image to the context and returns a line
 * about it. For text, `run` lets `readLines` fetch the wanted range together with the digest and
 * line count of the whole file, and `textOf` formats the rows and cuts them to what may be shown.
 * Afterwards `showLines` learns which lines were shown to their end. That comes last, so a Read
 * that fails reports nothing as shown.
 */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { ToolError } from '../../../shared/errors.ts';
import { isImagePath } from '../../../shared/images.ts';
import { resolveInCwd } from '../../../shared/paths.ts';
import { realPathOf } from '../../places/paths.ts';
import { numberArg, requiredStringArg } from '../arguments.ts';
import { maxShown, shownPart } from '../shown-text.ts';
import { summaryOf } from '../summaries.ts';
import type { BuiltInTool, ToolContext, ToolInput } from '../types.ts';
import { type FileLines, readFileLines } from './file-lines.ts';
import { loadImageFile } from './images.ts';

const defaultLimit = 2_000;

async function run(input: ToolInput, context: ToolContext): Promise<string> {
  const path = resolveInCwd(context, requiredStringArg(input, 'file_path'));
  // Fractions are dropped and small values raised: 2.9 becomes 2, and -5 becomes 1.
  const offset = Math.max(1, Math.trunc(numberArg(input, 'offset') ?? 1));
  const limit = Math.max(1, Math.trunc(numberArg(input, 'limit') ?? defaultLimit));
  const status = await stat(path).catch(() => null);
  if (!status) throw new ToolError(`file not found: ${path}`);
  if (status.isDirectory()) throw new ToolError(`${path} is a directory, not a file`);
  // Stands in front of the check for regular files, since loading an image makes that check
  // itself.
  if (isImagePath(path)) return showImage(path, context);
  // A pipe or a device may never end.
  if (!status.isFile()) throw new ToolError(`cannot read ${path}`);
  const found = await readLines(path, offset, limit, context.signal);
  if (!found) throw new ToolError(`${path} looks like a binary file`);
  const { text, last } = textOf(found, offset);
  // A file read through a link is reported under its real path; the given one serves where none is
  // found.
  const real = realPathOf(path, context.platform) ?? path;
  context.showLines?.({ path: real, text: found.digest, first: offset, last, count: found.count });
  return text;
}

async function showImage(path: string, context: ToolContext): Promise<string> {
  const image = await loadImageFile(path, context.prepareImage);
  context.showImage?.(image);
  return `[image: ${basename(path)}, ${image.width}x${image.height}]`;
}

function readLines(
  path: string,
  offset: number,
  limit: number,
  signal: AbortSignal,
): Promise<FileLines | null> {
  // UTF-8 needs at most three bytes for each UTF-16 unit.
  return readFileLines(path, offset, offset - 1 + limit, 3 * maxShown, signal).catch(cause => {
    throw new ToolError(signal.aborted ? 'cancelled' : `cannot read ${path}`, { cause });
  });
}

const rowOf = (line: string, number: number): string =>
  `${String(number).padStart(6)}\t${line.replace(/\r$/, '')}`;

/** The line of a text file that is too long for any Read; null when there is none. */
export async function endlessLine(path: string, signal: AbortSignal): Promise<number | null> {
  // The range from 1 to 0 is empty, so this pass keeps no text and just finds the line with most
  // bytes. The second pass reads that line alone and measures its row in characters, number
  // included.
  const longest = (await readLines(path, 1, 0, signal))?.longest ?? 1;
  const found = await readLines(path, longest, 1, signal);
  return rowOf(found?.lines[0] ?? '', longest).length > maxShown ? longest : null;
}

/** What the model reads, and the last line that it reads to its end. */
function textOf({ lines, count, isKorean }: FileLines, offset: number): { text: string; last: number } {
  // With `last` at 0, no line counts as shown.
  if (count === 0) return { text: '(empty file)', last: 0 };
  if (offset > count) throw new ToolError(`offset ${offset} is past the end of the file (${count} lines)`);
  const rows = lines.map((line, index) => rowOf(line, offset + index));
  const text = rows.join('\n');
  const end = offset + lines.length - 1;
  const encoding = isKorean ? koreanNote : '';
  if (text.length <= maxShown) return { text: text + encoding + rest(offset, end, count), last: end };
  const shown = shownPart(text);
  // The search includes the position right behind the shown part. A row of exactly 100,000
  // characters has its line feed there, and so counts as whole.
  const cutAt = text.lastIndexOf('\n', shown.length) + 1;
  const whole = text.slice(0, cutAt).split('\n').length - 1;
  // With offset 1 and 33 whole rows this is 33; when not even the first row fits, it is the line
  // before `offset`.
  const last = offset - 1 + whole;
  // The next part begins with the line that was cut, unless no part has room for all of it.
  const isEndless = rows[whole]!.length > maxShown && shown.length > text.indexOf('\t', cutAt) + 1;
  const lost = isEndless ? `; the rest of line ${last + 1} is too long for Read` : '';
  const cut = `\n[output truncated at ${maxShown} characters${lost}]`;
  // The note counts an endless line as shown, so that the model goes on behind it. The returned
  // `last` does not, as its rest was not seen.
  return { text: shown + cut + encoding + rest(offset, isEndless ? last + 1 : last, count), last };
}

/** Else a command would look for UTF-8, and find no Korean. */
const koreanNote = '\n[the file is in CP949: PowerShell reads it with -Encoding Default]';

function rest(first: number, last: number, count: number): string {
  return last < count ? `\n[showing lines ${first}-${last} of ${count}; pass offset/limit to read more]` : '';
}

export const readTool: BuiltInTool = {
  name: 'Read',
  description:
    'Read a text file. Returns lines prefixed with their line numbers. Use offset and limit for large files. An image file (png, jpg, gif, webp) is shown to you as an image.',
  parameters: {
    type: 'object',
    properties: {
      file_path: { type: 'string', description: 'Absolute path, or a path relative to the working folder' },
      offset: { type: 'integer', description: 'First line to read, starting at 1' },
      limit: { type: 'integer', description: 'Number of lines to read' },
    },
    required: ['file_path'],
  },
  parallelSafe: true,
  summary: summaryOf('file_path'),
  run,
};
