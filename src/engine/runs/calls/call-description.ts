import { type DiffPreview, diffPreview } from '../../../shared/diff-preview.ts';
import { isInside, type PlatformKind, resolvePath } from '../../../shared/paths.ts';
import { codePointLength, firstCodePoints } from '../../../shared/text/code-points.ts';
import { toolDoes, writtenPath } from '../../../shared/tool-acts.ts';
import type { ToolInput } from '../../tools/types.ts';

const descriptionLimit = 100;
// Controls, and marks that turn the direction of what follows: a command must read as it runs.
const unseen = /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/g;

const visible = (value: unknown) => (typeof value === 'string' ? value.replace(unseen, '').trim() : '');

/** What a shell call says of itself, and its command, for the tool's row. */
export function shellCallDescription(tool: string, input: ToolInput): { desc: string; cmd: string } | null {
  if (!toolDoes(tool, 'runs commands') && tool !== 'Bash') return null;
  const [first = ''] = visible(input.description).split('\n');
  const cmd = visible(input.command);
  const line = first.trim();
  const desc =
    codePointLength(line) > descriptionLimit ? `${firstCodePoints(line, descriptionLimit - 1)}…` : line;
  return desc && cmd ? { desc, cmd } : null;
}

const shown = (text: string) => text.replace(unseen, '\ufffd');

/** The diff as it may be shown. Every unseen character keeps its place: the marks of changed parts count on it. */
export function shownDiff(
  tool: string,
  input: ToolInput,
  folder: string,
  replaces?: DiffPreview['replaces'],
): DiffPreview | null {
  const diff = diffPreview(tool, input, folder);
  if (!diff) return null;
  const rows = diff.rows.map(row => ({ ...row, text: shown(row.text) }));
  return { ...diff, path: shown(diff.path), rows, ...(replaces === undefined ? {} : { replaces }) };
}

/**
 * The diff for the question whether the file may be written. Its path is whole: one that is cut, or goes back and
 * forth, does not say where it leads.
 */
export function askedDiff(
  tool: string,
  input: ToolInput,
  folder: string,
  platform?: PlatformKind,
  replaces?: DiffPreview['replaces'],
): DiffPreview | null {
  const diff = shownDiff(tool, input, folder, replaces);
  if (!diff) return null;
  const root = resolvePath(folder, '.', platform);
  const path = resolvePath(folder, writtenPath(tool, input)!, platform);
  const inside = isInside(root, path, platform) ? path.slice(root.length).replace(/^[\\/]/, '') : '';
  return { ...diff, path: shown(inside || path) };
}
