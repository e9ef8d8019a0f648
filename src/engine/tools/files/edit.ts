import { readFile, stat } from 'node:fs/promises';
import { decodeText, markedEncoding } from '../../../node/text-encoding.ts';
import { ToolError } from '../../../shared/errors.ts';
import { resolveInCwd } from '../../../shared/paths.ts';
import { booleanArg, requiredStringArg } from '../arguments.ts';
import { summaryOf } from '../summaries.ts';
import type { BuiltInTool, CallPlace, ToolContext, ToolInput } from '../types.ts';
import { TextDigest } from './text-digest.ts';
import { writeText } from './write.ts';

type PlannedEdit = { path: string; text: string; digest: string; change: Change };

/** All that can go wrong before anything is written. */
async function plan(input: ToolInput, context: CallPlace): Promise<PlannedEdit> {
  const path = resolveInCwd(context, requiredStringArg(input, 'file_path'));
  const { old_string: given, new_string: replacement } = input;
  if (typeof given !== 'string' || given === '') throw new ToolError('old_string must not be empty');
  if (typeof replacement !== 'string') throw new ToolError('new_string is required');
  if (given === replacement) throw new ToolError('new_string must differ from old_string');
  const all = booleanArg(input, 'replace_all') ?? false;

  const { text, digest } = await readText(path, context);
  const change = findChange(text, given, replacement);
  if (change.count === 0) {
    throw new ToolError(`old_string not found in ${path} — read the file and copy the exact current text`);
  }
  if (change.count > 1 && !all) {
    const advice = 'add surrounding text to make it unique, or set replace_all';
    throw new ToolError(`old_string is not unique in ${path} (${change.count} occurrences) — ${advice}`);
  }
  return { path, text, digest, change };
}

async function run(input: ToolInput, context: ToolContext): Promise<string> {
  const { path, text, digest, change } = await plan(input, context);
  // A function, because "$&" and its like mean something in a replacement text.
  await writeText(
    path,
    text.replaceAll(change.old, () => change.new),
    false,
    context,
    digest,
  );
  if (change.count > 1) return `Edited ${path} (${change.count} replacements)`;
  const line = text.slice(0, text.indexOf(change.old)).split('\n').length;
  return `Edited ${path} (1 replacement) at line ${line}`;
}

async function readText(path: string, { writeTarget }: CallPlace): Promise<{ text: string; digest: string }> {
  const source = writeTarget?.path ?? path;
  const status = await stat(source).catch(() => null);
  if (!status?.isFile()) throw new ToolError(`file not found: ${path}`);
  const bytes = await readFile(source).catch((error: Error) => {
    throw new ToolError(`cannot read ${path}: ${error.message}`);
  });
  // A byte-order mark stays part of the text, so that it is written back.
  const text = decodeText(bytes);
  if (text !== null) return { text, digest: new TextDigest().add(bytes).end() };
  const encoding = markedEncoding(bytes) ?? 'utf-8';
  const advice = 'change it with a command that knows its encoding';
  throw new ToolError(
    `${path} is not valid ${encoding.toUpperCase()} text, so it was left as it is — ${advice}`,
  );
}

type Change = { old: string; new: string; count: number };

/** Models write line feeds also for files whose lines end in CR LF, or some of them. */
function findChange(text: string, old: string, replacement: string): Change {
  const converted = replacement.replace(/\r?\n/g, '\r\n');
  const hasLineFeeds = old.includes('\n') && !old.includes('\r\n');
  if (text.includes('\r\n') && hasLineFeeds) {
    const lines = old.replaceAll('\n', '\r\n');
    const others = text.split(lines);
    // A line feed is also found inside each CR LF, which must not be torn apart.
    if (!others.some(part => part.includes(old))) {
      if (others.length > 1) return { old: lines, new: converted, count: others.length - 1 };
      const found = mixedLines(text, old);
      if (found) return { old: found, new: endsInCrLf(found, 0) ? converted : replacement, count: 1 };
    }
  }
  // A part of a line says nothing about line ends: new lines get the one that it has.
  const isPart = !old.includes('\n') && endsInCrLf(text, text.indexOf(old));
  return { old, new: isPart ? converted : replacement, count: text.split(old).length - 1 };
}

/** The only place where these lines stand, whatever each of them ends in. */
function mixedLines(text: string, lines: string): string | null {
  const pattern = lines.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll('\n', '\r?\n');
  const [found, ...others] = text.match(new RegExp(pattern, 'g')) ?? [];
  return found !== undefined && others.length === 0 ? found : null;
}

/** The line at this place, or the last one before it that has an end. */
function endsInCrLf(text: string, at: number): boolean {
  const next = text.indexOf('\n', at);
  const end = next < 0 ? text.lastIndexOf('\n') : next;
  return text[end - 1] === '\r';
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
