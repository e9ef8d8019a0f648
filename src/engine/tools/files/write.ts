/*
 * Writes a whole file for the model and reports what was put on disk. The arguments and the place
 * are checked first, both as the tool's precheck and again when the tool runs. The write itself
 * goes through a guard that compares the old content with what may be replaced. When the guard
 * refuses, nothing is written and the model gets advice that fits how much of the file it knows.
 */
import { stat } from 'node:fs/promises';
import { ToolError } from '../../../shared/errors.ts';
import { platformKind, resolveInCwd } from '../../../shared/paths.ts';
import { requiredStringArg } from '../arguments.ts';
import { summaryOf } from '../summaries.ts';
import type { BuiltInTool, CallPlace, ToolContext, ToolInput } from '../types.ts';
import type { WrittenText } from './overwrite.ts';
import { endlessLine } from './read.ts';
import { misreadNote } from './scripts.ts';
import type { SeenFiles } from './seen-files.ts';
import { unusableWindowsName } from './windows-names.ts';
import { captureWriteTarget, PathChangedError, writeLinkSafe } from './write-target.ts';

type PlannedWrite = { path: string; content: string; exists: boolean };

async function plan(input: ToolInput, context: CallPlace): Promise<PlannedWrite> {
  const path = resolveInCwd(context, requiredStringArg(input, 'file_path'));
  const { content } = input;
  if (typeof content !== 'string') throw new ToolError('content is required (string)');
  // A stat that fails for whatever reason counts as no file, so exists becomes false.
  const status = await stat(path).catch(() => null);
  // It was moved or deleted: a new one in its place would only hide that.
  if (!status && !(await stat(context.cwd).catch(() => null))) {
    throw new ToolError(`the working folder is gone: ${context.cwd} — write nothing until it is back`);
  }
  if (status?.isDirectory()) throw new ToolError(`${path} is a directory`);
  // The name is tested only for a new file on Windows; a file that is already there proves its
  // name usable. The platform given in the context goes before the real one.
  const unusable =
    status || (context.platform ?? platformKind()) !== 'win32' ? null : unusableWindowsName(path);
  if (unusable !== null) {
    throw new ToolError(
      `cannot write ${path}: Windows has no files named "${unusable}" — choose another name`,
    );
  }
  return { path, content, exists: status !== null };
}

const encodingNames = {
  'utf-8': 'UTF-8 with BOM',
  'utf-16le': 'UTF-16',
  'utf-16be': 'UTF-16',
  cp949: 'CP949',
};

async function run(input: ToolInput, context: ToolContext): Promise<string> {
  // exists has to be taken before the write, since afterwards Updated and Created could no longer
  // be told apart.
  const { path, content, exists } = await plan(input, context);
  const { length, encoding, isKept, crLf } = await writeText(path, content, true, context);
  // Whoever means another encoding, or line feeds, has to hear what there is.
  const written = encoding === null ? '' : `, in ${encodingNames[encoding]}${isKept ? ' as before' : ''}`;
  const ends = crLf ? `, lines end in CR LF${crLf === 'kept' ? ' as before' : ''}` : '';
  // With 12 bytes, encoding 'utf-16le' kept and crLf 'kept', this reads "Updated /a/b.txt (12
  // bytes, in UTF-16 as before, lines end in CR LF as before)".
  const done = `${exists ? 'Updated' : 'Created'} ${path} (${length} bytes${written}${ends})`;
  return done + misreadNote(path, content, encoding);
}

/**
 * Writes where the permission decision allowed it, when the call went through one, and only over what the model knows,
 * or the user has agreed to lose. `from` is the digest of the text that was changed into this one, when it was not
 * written anew: then its line ends are meant.
 */
export async function writeText(
  path: string,
  text: string,
  createParents: boolean,
  { signal, platform, writeTarget, seen }: ToolContext,
  from?: string,
): Promise<WrittenText> {
  if (signal.aborted) throw new ToolError('cancelled');
  // Set inside the guard and read in the catch, where any value but 'all' means that the guard
  // refused. The cast keeps the type wide: the compiler does not see the closure's assignment and
  // would otherwise take the value to be 'all' for good.
  let known = 'all' as ReturnType<SeenFiles['knows']>;
  try {
    const target = writeTarget ?? (await captureWriteTarget(path, platform));
    // Returning lets the write go on, throwing stops it. The old content passes at once when it
    // equals from or, for a text written anew, what the target carries as agreed.
    const guard = (old: string) => {
      if (old === (from ?? target.agreed)) return;
      // With from 'a' and 'b' on disk, the edit was based on another text, so the answer is
      // 'older'. Without from, the record of seen files decides; where there is no record, nothing
      // is refused.
      known = from === undefined ? (seen?.knows(target.path, old) ?? 'all') : 'older';
      if (known !== 'all') throw new Error('the old text stays');
    };
    const written = await writeLinkSafe(target, text, createParents, guard, from === undefined);
    // Comes after the write has succeeded, so that a failed one leaves the record as it was.
    seen?.wrote(target.path, written.digest, from);
    return written;
  } catch (error) {
    // The guard's own error message is dropped here; the model reads the refusal text instead.
    if (known !== 'all') throw new ToolError(await refusals[known](path, signal));
    const { message } = error as Error;
    const told = error instanceof PathChangedError ? message : `cannot write ${path}: ${message}`;
    throw new ToolError(told, { cause: error });
  }
}

export const changedText = (path: string): string =>
  `${path} has changed since you last saw it — nothing was written; read all of it again, and keep what others have changed`;

/** By what the model knows of the file. */
const refusals = {
  older: changedText,
  // The file is looked through for a line too long for Read, because advising to read it all would
  // then lead nowhere.
  part: async (path: string, signal: AbortSignal) => {
    const line = await endlessLine(path, signal);
    const advice =
      line === null
        ? 'or read all of it with Read first, then write again'
        : `since line ${line} is too long for Read; replace it only if the user wants all of it gone: then remove it first`;
    return `${path} already exists, and you have not seen all of it — nothing was written; change it with Edit, ${advice}`;
  },
  nothing: (path: string) =>
    `${path} already exists and is no text — nothing was written; choose another name, unless the user wants it gone: then remove it first`,
};

export const writeTool: BuiltInTool = {
  name: 'Write',
  description:
    'Write a file, replacing it if it exists. Parent folders are created. Prefer Edit for changes to an existing file. Read an existing file first.',
  parameters: {
    type: 'object',
    properties: {
      file_path: { type: 'string', description: 'Absolute path, or a path relative to the working folder' },
      content: { type: 'string', description: 'The full file content' },
    },
    required: ['file_path', 'content'],
  },
  parallelSafe: false,
  summary: summaryOf('file_path'),
  precheck: plan,
  run,
};
