/** A numbered part of a Markdown document: "n" for a level-2 heading, "n.m" for a level-3 one under it. */
export type TocEntry = {
  number: string;
  level: 2 | 3;
  title: string;
  /** The heading's line, from 1, and the last line that belongs to it. */
  line: number;
  end: number;
};

type Heading = { level: number; text: string };

const noHeading: Heading = { level: 0, text: '' };

export const isMarkdownPath = (path: string): boolean => path.toLowerCase().endsWith('.md');

export function documentLines(text: string): string[] {
  if (text === '') return [];
  return text
    .replace(/\n$/, '')
    .split('\n')
    .map(line => line.replace(/\r$/, ''));
}

/** The run of backticks or tildes with which a line opens a fenced block, or nothing. */
export const fenceOpener = (line: string): string => /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1] ?? '';

export function closesFence(line: string, run: string): boolean {
  const own = fenceOpener(line);
  return own !== '' && own[0] === run[0] && own.length >= run.length && line.trim() === own;
}

/** Level 0 means that the line is no heading. */
export function parseHeading(line: string): Heading {
  const [, marks, rest] = /^ {0,3}(#{1,6})(?=$|[ \t])(.*)$/s.exec(line) ?? [];
  if (marks === undefined || rest === undefined) return noHeading;
  const text = rest.trim();
  const closing = Math.max(text.lastIndexOf(' '), text.lastIndexOf('\t')) + 1;
  const isClosed = /^#+$/.test(text.slice(closing));
  return { level: marks.length, text: isClosed ? text.slice(0, closing).trim() : text };
}

/** The heading of every line; front matter and fenced blocks hold none. */
export function scanMarkdown(lines: readonly string[]): { headings: Heading[]; bodyStart: number } {
  const opens = lines[0]?.trim() === '---';
  const end = opens
    ? lines.findIndex((line, index) => index > 0 && /^(?:---|\.\.\.)$/.test(line.trim()))
    : -1;
  const bodyStart = end + 1;
  let fence = '';
  const headings = lines.map((line, index) => {
    if (index < bodyStart) return noHeading;
    if (fence !== '') {
      if (closesFence(line, fence)) fence = '';
      return noHeading;
    }
    fence = fenceOpener(line);
    return fence === '' ? parseHeading(line) : noHeading;
  });
  return { headings, bodyStart };
}

export function tableOfContents(text: string): TocEntry[] {
  const lines = documentLines(text);
  const toc: TocEntry[] = [];
  /** The section and the subsection that have not ended yet. */
  const open: TocEntry[] = [];
  let sections = 0;
  let parts = 0;
  const endAt = (line: number, level: number) => {
    while (open.length > 0 && open.at(-1)!.level >= level) open.pop()!.end = line;
  };
  const begin = (number: string, level: 2 | 3, title: string, line: number) => {
    const entry = { number, level, title, line, end: lines.length };
    toc.push(entry);
    open.push(entry);
  };
  for (const [index, { level, text: title }] of scanMarkdown(lines).headings.entries()) {
    if (level === 0 || level > 3) continue;
    endAt(index, level);
    if (level === 2) {
      sections += 1;
      parts = 0;
      begin(`${sections}`, level, title, index + 1);
    } else if (level === 3 && sections > 0) {
      parts += 1;
      begin(`${sections}.${parts}`, level, title, index + 1);
    }
  }
  return toc;
}

export function sectionCounts(toc: readonly TocEntry[]): { h2: number; h3: number } {
  const h2 = toc.filter(({ level }) => level === 2).length;
  return { h2, h3: toc.length - h2 };
}

/** The deepest section that holds the line. */
export const sectionAt = (toc: readonly TocEntry[], line: number): TocEntry | null =>
  toc
    .filter(entry => entry.line <= line && line <= entry.end)
    .reduce<TocEntry | null>((best, entry) => (best && best.level >= entry.level ? best : entry), null);

/** The "Name: value" lines below the title and above the first section. */
export function headerFields(text: string): Map<string, string> {
  const lines = documentLines(text);
  const { headings, bodyStart } = scanMarkdown(lines);
  const fields = new Map<string, string>();
  let hasTitle = false;
  for (const [index, line] of lines.entries()) {
    if (index < bodyStart) continue;
    const { level } = headings[index]!;
    if (level > 1 || (level === 1 && hasTitle)) break;
    if (level === 1) {
      hasTitle = true;
      continue;
    }
    const field = /^(?:\*\*([^*:]+):\*\*|([A-Za-z][A-Za-z ]*):)(.*)$/s.exec(line.trim());
    if (!field) continue;
    const name = (field[1] ?? field[2])!.trim();
    const value = field[3]!.trim();
    if (!fields.has(name)) fields.set(name, /^`([^`]*)`/.exec(value)?.[1] ?? value);
  }
  return fields;
}
