/*
 * Searches file contents for a model and answers with plain text. The input is checked first, so a
 * bad pattern or mode fails before the disk is touched. A folder is then listed into lists of
 * names and those are searched, while a single file skips the listing and goes in as one whole
 * path. What was found is joined, cut to the length that may be shown, and followed by notes on
 * what was not looked at.
 */
import { stat } from 'node:fs/promises';
import { ToolError } from '../../../shared/errors.ts';
import { resolveInCwd } from '../../../shared/paths.ts';
import { booleanArg, numberArg, requiredStringArg, stringArg } from '../arguments.ts';
import { maxShown, shownPart } from '../shown-text.ts';
import { searchSummary } from '../summaries.ts';
import type { BuiltInTool, ToolContext, ToolInput } from '../types.ts';
import { frontOf, type Grep, listFiles, searchFiles } from './search.ts';
import type { Unsearched } from './searchable-text.ts';
import { type FoundFiles, isOutputMode, type Names, outputModes } from './tasks.ts';
import { earlyEndNote, packagesNote } from './walk.ts';

const defaultLimit = 250;
const noFilesText =
  '(no files were searched: check glob and path; binary files are skipped, and hidden folders unless path names one)';

async function run(input: ToolInput, context: ToolContext): Promise<string> {
  const query = queryOf(input);
  const glob = stringArg(input, 'glob');
  const path = resolveInCwd(context, stringArg(input, 'path') ?? '.');
  // Asked before stat, so a denied path gets the same answer whether or not it exists. This covers
  // only the path itself; for files below a folder, listFiles hands the deny rules to the walk.
  if (context.readDenied(path)) {
    throw new ToolError(`permission denied: ${path} is covered by a Read deny rule`);
  }
  const status = await stat(path).catch(() => null);
  if (!status) throw new ToolError(`not found: ${path}`);

  const folder = status.isDirectory();
  // A single file is searched under its whole path, so nothing has to stand in front of it.
  const front = folder ? frontOf(path, context) : '';
  const search = (lists: Names[]) => searchFiles(lists, folder ? path : null, { ...query, front }, context);
  // What is neither folder nor file gives no lists, so nothing is opened and the answer is the
  // text for no files.
  let files: FoundFiles = folder
    ? await listFiles(path, glob, 0, context)
    : { lists: status.isFile() ? [path] : [], endedIn: null, packages: [] };
  let found = await search(files.lists);
  // Packages are searched only when the rest matched nothing. The second walk begins in those
  // folders and replaces both results, so what the first pass left out or searched is carried
  // over; otherwise its large files would go unmentioned.
  if (found.entries.length === 0 && files.packages.length > 0) {
    const { leftOut, searched } = found;
    files = await listFiles(path, glob, 0, context, files.packages);
    found = await search(files.lists);
    found.leftOut.unshift(...leftOut);
    found.searched ||= searched;
  }
  const { entries, leftOut, searched, truncated } = found;
  const { endedIn, packages } = files;
  // In a folder a file left out is only a note, but when it was the one file asked for, "no
  // matches" would mislead.
  if (!folder && leftOut[0]) throw new ToolError(unsearchedText(path, leftOut[0].why));
  // Else a glob that fits no file, or only documents, would make every name look unused.
  const none = searched || leftOut.length > 0 || endedIn !== null ? '(no matches)' : noFilesText;
  const text = entries.join(query.mode === 'content' ? '\n\n' : '\n') || none;
  // Where enough was found, it does not matter what was not looked at.
  const note = truncated
    ? `\n[truncated at ${entries.length} entries]`
    : leftOutNote(leftOut.map(({ name }) => name)) +
      packagesNote(packages, front) +
      earlyEndNote(endedIn === null ? null : front + endedIn);
  // The note is added after the cut, so a long result cannot push it out.
  return withinLimit(text) + note;
}

function unsearchedText(path: string, why: Unsearched): string {
  if (why === 'binary') return `${path} looks like a binary file`;
  if (why === 'unreadable') return `cannot read ${path}`;
  return `${path} is over 1 MiB, so it was not searched — use Select-String with -Encoding UTF8 (Default for CP949), or Read in parts`;
}

const mostNamed = 5;

function leftOutNote(names: string[]): string {
  if (names.length === 0) return '';
  // With 7 names, five are listed and "and 2 more" follows.
  const more = names.length > mostNamed ? ` and ${names.length - mostNamed} more` : '';
  return `\n[not searched, over 1 MiB: ${names.slice(0, mostNamed).join(', ')}${more}]`;
}

function withinLimit(text: string): string {
  if (text.length <= maxShown) return text;
  const shown = shownPart(text);
  const missing = `${text.length - shown.length} more were found`;
  return `${shown}\n[output truncated at ${maxShown} characters; ${missing} — use a narrower pattern, path or glob]`;
}

function queryOf(input: ToolInput): Omit<Grep, 'front'> {
  const pattern = requiredStringArg(input, 'pattern');
  try {
    // Compiled only to reject bad syntax here; the search gets the pattern as text.
    new RegExp(pattern);
  } catch {
    throw new ToolError(`bad pattern: ${pattern}`);
  }
  const ignoreCase = booleanArg(input, 'i') ?? false;
  // Models know it from the command line. Left unheeded, it would make names look unused.
  if (!ignoreCase && booleanArg(input, '-i')) {
    throw new ToolError('invalid input: key "-i" must be spelled "i"');
  }
  const mode = stringArg(input, 'output_mode') ?? 'content';
  if (!isOutputMode(mode)) throw new ToolError(`unknown output_mode ${mode}`);
  // The limit becomes a whole number from 0 up, where 0 means all: 2.9 gives 2, -3 gives 0, and a
  // missing one gives 250.
  return {
    pattern,
    ignoreCase,
    mode,
    lineNumbers: booleanArg(input, 'n') ?? true,
    limit: Math.max(0, Math.trunc(numberArg(input, 'head_limit') ?? defaultLimit)),
  };
}

export const grepTool: BuiltInTool = {
  name: 'Grep',
  description:
    'Search file contents with a regular expression (JavaScript syntax). output_mode: "content" (matching lines, default), "files_with_matches" or "count". Hidden folders, binary files and files over 1 MiB are skipped.',
  parameters: {
    type: 'object',
    properties: {
      pattern: { type: 'string', description: 'Regular expression' },
      path: { type: 'string', description: 'File or folder to search (default: the working folder)' },
      glob: { type: 'string', description: 'Only files whose name matches, e.g. *.ts' },
      i: { type: 'boolean', description: 'Ignore case' },
      output_mode: { type: 'string', enum: outputModes },
      n: { type: 'boolean', description: 'Line numbers in content mode (default true)' },
      head_limit: { type: 'integer', description: 'Most output entries (default 250, 0 = no limit)' },
    },
    required: ['pattern'],
  },
  parallelSafe: true,
  summary: searchSummary,
  run,
};
