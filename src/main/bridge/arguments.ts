import { isAbsolute } from 'node:path';
import type { TerminalSize } from '../commands/pseudo-terminal.ts';

// What a page passes is not yet checked, whatever the type of the member says.

const maxTerminalId = 1_000_000;
const maxPathLength = 4_096;

export const isTerminalId = (id: unknown): id is number =>
  Number.isInteger(id) && (id as number) >= 1 && (id as number) <= maxTerminalId;

/** Null for a size that no terminal can have; one too large is cut. */
export function terminalSize(columns: unknown, rows: unknown): TerminalSize | null {
  if (!Number.isFinite(columns) || !Number.isFinite(rows)) return null;
  const size = { columns: Math.floor(columns as number), rows: Math.floor(rows as number) };
  if (size.columns < 2 || size.rows < 1) return null;
  return { columns: Math.min(size.columns, 1_000), rows: Math.min(size.rows, 500) };
}

/** Null stands for the shell's own folder. */
export function startFolder(folder: unknown, platform: NodeJS.Platform = process.platform): string | null {
  if (typeof folder !== 'string' || folder.length > maxPathLength || folder.includes('\0')) return null;
  const rooted = platform === 'win32' ? /^[a-z]:[\\/]/i.test(folder) : isAbsolute(folder);
  return rooted && !folder.split(/[\\/]/).includes('..') ? folder : null;
}
