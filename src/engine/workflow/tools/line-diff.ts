export type LineDiff = {
  added: number;
  removed: number;
  /** The first changed lines, each behind "+ " or "- ". */
  lines: string[];
  /** Changed lines that `lines` leaves out. */
  more: number;
  /** Headings of the second level under which something changed. */
  sections: string[];
};

const mostCells = 4_000_000;
const mostLines = 20;

/** What changed between two texts, line by line; too large ones are only counted. */
export function lineDiff(oldText: string, newText: string): LineDiff {
  const [before, after] = [oldText.split('\n'), newText.split('\n')];
  if (before.length * after.length > mostCells) {
    const sections = ['(너무 커서 줄 비교 안 함)'];
    return { added: after.length, removed: before.length, lines: [], more: 0, sections };
  }
  const diff: LineDiff = { added: 0, removed: 0, lines: [], more: 0, sections: [] };
  const common = commonLengths(before, after);
  let section = '';
  const change = (line: string) => {
    const name = section || '(머리)';
    if (!diff.sections.includes(name)) diff.sections.push(name);
    if (diff.lines.length < mostLines) diff.lines.push(line);
    else diff.more += 1;
  };
  let [i, j] = [0, 0];
  while (i < before.length || j < after.length) {
    const [old, next] = [before[i], after[j]];
    if (next?.startsWith('## ') && (old === next || common.prefersNew(i, j))) {
      section = next.slice(3);
    }
    if (old !== undefined && old === next) {
      i += 1;
      j += 1;
    } else if (next !== undefined && common.prefersNew(i, j)) {
      diff.added += 1;
      change(`+ ${next}`);
      j += 1;
    } else {
      diff.removed += 1;
      change(`- ${old}`);
      i += 1;
    }
  }
  return diff;
}

/** How many lines the rests of both texts have in common, for every pair of places. */
function commonLengths(before: string[], after: string[]) {
  const width = after.length + 1;
  const lengths = new Uint32Array((before.length + 1) * width);
  for (let i = before.length - 1; i >= 0; i -= 1) {
    for (let j = after.length - 1; j >= 0; j -= 1) {
      const at = i * width + j;
      lengths[at] =
        before[i] === after[j]
          ? lengths[at + width + 1]! + 1
          : Math.max(lengths[at + width]!, lengths[at + 1]!);
    }
  }
  return {
    /** Taking the new line first loses nothing; a replaced line shows as the new one, then the old one. */
    prefersNew: (i: number, j: number) =>
      i >= before.length ||
      (j < after.length && lengths[i * width + j + 1]! >= lengths[(i + 1) * width + j]!),
  };
}
