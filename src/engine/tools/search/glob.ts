/*
 * Defines the Glob tool, which turns a pattern and an optional folder into a text of paths, one a
 * line. The folder is checked first, then listFiles does the search, and notes about truncation,
 * skipped packages and an early end follow the paths.
 */
import { stat } from 'node:fs/promises';
import { ToolError } from '../../../shared/errors.ts';
import { resolveInCwd } from '../../../shared/paths.ts';
import { requiredStringArg, stringArg } from '../arguments.ts';
import { searchSummary } from '../summaries.ts';
import type { BuiltInTool, ToolContext, ToolInput } from '../types.ts';
import { frontOf, listFiles } from './search.ts';
import { nameEnd } from './tasks.ts';
import { earlyEndNote, packagesNote } from './walk.ts';

const maxResults = 1_000;
const noMatchesText =
  '(no matches: patterns begin at the search folder; folders are never listed, nor what lies in hidden folders or behind links unless path names one)';

async function run(input: ToolInput, context: ToolContext): Promise<string> {
  const pattern = requiredStringArg(input, 'pattern');
  const folder = resolveInCwd(context, stringArg(input, 'path') ?? '.');
  // A failed stat counts as no folder, so a path that does not exist and one that is a file give
  // the same error.
  const status = await stat(folder).catch(() => null);
  if (!status?.isDirectory()) throw new ToolError(`not a folder: ${folder}`);
  if (context.readDenied(folder)) {
    throw new ToolError(`permission denied: ${folder} is covered by a Read deny rule`);
  }
  const { lists, endedIn, packages } = await listFiles(folder, pattern, maxResults, context);
  // A list is one string of joined names. findFiles hands over no empty list, which split would
  // turn into one empty path.
  const paths = lists.flatMap(list => list.split(nameEnd));
  if (paths.length === 0) return noMatchesText + earlyEndNote(endedIn);
  // The search stops on reaching maxResults, so a full count is reported as truncated.
  const note = paths.length === maxResults ? `\n[results truncated at ${maxResults}]` : '';
  return paths.join('\n') + note + packagesNote(packages, frontOf(folder, context)) + earlyEndNote(endedIn);
}

export const globTool: BuiltInTool = {
  name: 'Glob',
  description:
    'Find files by name pattern (* within a name, ** across folders, e.g. **/*.ts or src/**/*.ts). Hidden folders are skipped. Returns paths relative to the search folder, sorted.',
  parameters: {
    type: 'object',
    properties: {
      pattern: { type: 'string', description: 'Glob pattern, e.g. **/*.ts' },
      path: { type: 'string', description: 'Folder to search (default: the working folder)' },
    },
    required: ['pattern'],
  },
  parallelSafe: true,
  summary: searchSummary,
  run,
};
