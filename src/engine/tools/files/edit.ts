/*
 * Replaces exact text in a file. `plan` makes the checks, reads the file and finds the places
 * without writing anything; it serves as the precheck and again as the first step of `run`. From
 * the places `run` builds the new text and hands it to `writeText` along with the digest of the
 * bytes it was planned on. Places are offsets in the text as it stands in the file, even where the
 * match was found with CR LF taken for a line feed.
 */
import { readFile, stat } from 'node:fs/promises';
import { decodeText, markedEncoding } from '../../../node/text-encoding.ts';
import { ToolError } from '../../../shared/errors.ts';
import { resolveInCwd } from '../../../shared/paths.ts';
import { booleanArg, requiredStringArg } from '../arguments.ts';
import { summaryOf } from '../summaries.ts';
import type { BuiltInTool, CallPlace, ToolContext, ToolInput } from '../types.ts';
import { misreadNote } from './scripts.ts';
import { TextDigest } from './text-digest.ts';
import { writeText } from './write.ts';

type Place = { at: number; end: number };
/**
 * `path` is the one the model asked for, even when the text came from `writeTarget`; `digest` is
 * of the raw bytes, not of the decoded text.
 */
type PlannedEdit = { path: string; text: string; digest: string; places: Place[] };

/** All that can go wrong before anything is written. */
async function plan(input: ToolInput, context: CallPlace): Promise<PlannedEdit> {
  const path = resolveInCwd(context, requiredStringArg(input, 'file_path'));
  const { old_string: given, new_string: replacement } = input;
  // An empty string would match between every two characters.
  if (typeof given !== 'string' || given === '') throw new ToolError('old_string must not be empty');
  if (typeof replacement !== 'string') throw new ToolError('new_string is required');
  if (given === replacement) throw new ToolError('new_string must differ from old_string');
  const all = booleanArg(input, 'replace_all') ?? false;

  const { text, digest } = await readText(path, context);
  const places = placesOf(text, given);
  if (places.length === 0) {
    throw new ToolError(`old_string not found in ${path} — read the file and copy the exact current text`);
  }
  if (places.length > 1 && !all) {
    const advice = 'add surrounding text to make it unique, or set replace_all';
    throw new ToolError(`old_string is not unique in ${path} (${places.length} occurrences) — ${advice}`);
  }
  return { path, text, digest, places };
}

async function run(input: ToolInput, context: ToolContext): Promise<string> {
  // Planned anew: nothing from an earlier precheck is passed in, and the file may have changed
  // since.
  const { path, text, digest, places } = await plan(input, context);
  const { old_string: old, new_string: replacement } = input as { old_string: string; new_string: string };
  const next = changed(text, places, replacement, old.includes('\r\n'));
  const { encoding } = await writeText(path, next, false, context, digest);
  // Of what was misread before, nothing is said, unless it loses commands: a syllable takes a bare line feed with it.
  const isTold = misreadNote(path, text, encoding) === '' || /[^\0-\x7f]\n/.test(next);
  const note = isTold ? misreadNote(path, next, encoding) : '';
  if (places.length > 1) return `Edited ${path} (${places.length} replacements)${note}`;
  const line = text.slice(0, places[0]!.at).split('\n').length;
  return `Edited ${path} (1 replacement) at line ${line}${note}`;
}

async function readText(path: string, { writeTarget }: CallPlace): Promise<{ text: string; digest: string }> {
  const source = writeTarget?.path ?? path;
  // Whatever makes `stat` fail is told as a missing file, and so is a folder.
  const status = await stat(source).catch(() => null);
  if (!status?.isFile()) throw new ToolError(`file not found: ${path}`);
  const bytes = await readFile(source).catch((error: Error) => {
    throw new ToolError(`cannot read ${path}: ${error.message}`);
  });
  // A byte-order mark stays part of the text, so that it is written back.
  const text = decodeText(bytes);
  if (text !== null) return { text, digest: new TextDigest().add(bytes).end() };
  // Without a byte-order mark the text was expected to be UTF-8, so that is what the message
  // names.
  const encoding = markedEncoding(bytes) ?? 'utf-8';
  const advice = 'change it with a command that knows its encoding';
  throw new ToolError(
    `${path} is not valid ${encoding.toUpperCase()} text, so it was left as it is — ${advice}`,
  );
}

/** Models write line feeds also for lines that end in CR LF, which is never torn apart. */
function placesOf(text: string, old: string): Place[] {
  const isLoose = old.includes('\n') && !old.includes('\r\n');
  const between = (isLoose ? text.replaceAll('\r\n', '\n') : text).split(old);
  let at = 0;
  let crLf = isLoose ? text.indexOf('\r\n') : -1;
  // Moves `at` on by a length in the folded text and adds one for each CR LF passed. For `b\nc` in
  // `a\r\nb\r\nc`, the first piece `a\n` has length 2 and passes one CR LF: `at` is 3. The match
  // of length 3 passes another: `end` is 7. A match that begins with a line feed begins at its CR.
  const pass = (length: number) => {
    at += length;
    for (; crLf >= 0 && crLf < at; crLf = text.indexOf('\r\n', crLf + 2)) at += 1;
    return at;
  };
  // The last piece stands behind the last match and is dropped. `at` has to be worked out before
  // `end`, as both calls move the same counter.
  return between.slice(0, -1).map(({ length }) => ({ at: pass(length), end: pass(old.length) }));
}

/** New lines end as the one does in whose place they stand, or the last one before it that has an end. */
function changed(text: string, places: Place[], replacement: string, asGiven: boolean): string {
  // The optional CR in the pattern keeps an existing CR LF from getting a second CR.
  const converted = replacement.replace(/\r?\n/g, '\r\n');
  const parts: string[] = [];
  let from = 0;
  let lineEnd = -1;
  let isCrLf = false;
  for (const { at, end } of places) {
    // Places in the same line share one search for its end.
    if (lineEnd < at) {
      const next = text.indexOf('\n', at);
      lineEnd = next < 0 ? text.length : next;
      // Behind the last line feed, the end before it decides: in `a\r\nb`, a place at 3 finds the
      // line feed at 2 and the CR at 1. In a text without line feeds the index is negative and
      // gives undefined, so the replacement stays as given.
      isCrLf = text[(next < 0 ? text.lastIndexOf('\n') : next) - 1] === '\r';
    }
    parts.push(text.slice(from, at), isCrLf && !asGiven ? converted : replacement);
    from = end;
  }
  return parts.join('') + text.slice(from);
}

export const editTool: BuiltInTool = {
  name: 'Edit',
  description:
    'Replace exact text in a file. old_string must match the current file exactly and occur once, unless replace_all is true. Read the file first.',
  parameters: {
    type: 'object',
    properties: {
      file_path: { type: 'string', description: 'Absolute path, or a path relative to the working folder' },
      old_string: { type: 'string', description: 'Exact text to replace' },
      new_string: { type: 'string', description: 'Replacement text' },
      replace_all: { type: 'boolean', description: 'Replace every occurrence' },
    },
    required: ['file_path', 'old_string', 'new_string'],
  },
  parallelSafe: false,
  summary: summaryOf('file_path'),
  precheck: plan,
  run,
};
