/*
 * Searches one list of files for a pattern and returns an entry for each file that matches, in the
 * order of the list. FoundEntries joins such results from several lists, so entries and more have
 * to describe this list alone.
 */
import { lineMatcher, type MatchingLine } from './matching-lines.ts';
import { searchableText } from './searchable-text.ts';
import { type GrepResult, type GrepTask, maxGrepOutput, nameEnd } from './tasks.ts';

/** A longer line is shown around its match: generated code has lines of a megabyte. */
const maxLineLength = 1_000;

export function grepFiles(task: GrepTask): GrepResult {
  const matchingLines = lineMatcher(task.pattern, task.ignoreCase);
  const names = task.names.split(nameEnd);
  const entries: string[] = [];
  const leftOut: GrepResult['leftOut'] = [];
  let searched = false;
  let length = 0;
  let last = -1;
  for (const [index, file] of names.entries()) {
    // Stored before the file is read, so that whoever watches place can name the file even while
    // the expression blocks this thread.
    Atomics.store(task.place, 0, index);
    const found = searchableText(task.root + file);
    const name = task.front + file;
    if ('unsearched' in found) {
      // Of a whole folder, nobody expects its pictures to be searched.
      if (task.root === '' || found.unsearched === 'large') leftOut.push({ name, why: found.unsearched });
      continue;
    }
    searched = true;
    const entry = entryOf(name, matchingLines(found.text), task);
    if (entry === null) continue;
    entries.push(entry);
    length += entry.length;
    last = index;
    if (entries.length === task.limit || length > maxGrepOutput) break;
  }
  // True whenever files stand behind the last entry, or there is no entry; FoundEntries heeds it
  // once its own limits are reached.
  return { entries, leftOut, searched, more: last < names.length - 1 };
}

/** Null without a matching line. */
function entryOf(name: string, lines: Iterable<MatchingLine>, task: GrepTask): string | null {
  const shown: string[] = [];
  for (const { number, text, match } of lines) {
    // One matching line is enough here, so the rest of the file is not searched.
    if (task.mode === 'files_with_matches') return name;
    shown.push(`  ${task.lineNumbers ? `${number}: ` : ''}${excerpt(text, match)}`);
  }
  if (shown.length === 0) return null;
  return task.mode === 'count' ? `${name}:${shown.length}` : `${name}:\n${shown.join('\n')}`;
}

function excerpt(line: string, match: number): string {
  if (line.length <= maxLineLength) return line;
  // A quarter of the window precedes the match. For 10006 characters with the match at 5000, start
  // is 4750 and end 5750; near either end of the line the window shifts but keeps its length.
  const start = Math.max(0, Math.min(match - maxLineLength / 4, line.length - maxLineLength));
  const end = start + maxLineLength;
  return `${start > 0 ? '…' : ''}${line.slice(start, end)}${end < line.length ? '…' : ''}`;
}
