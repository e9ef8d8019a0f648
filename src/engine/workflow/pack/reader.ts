/*
 * Cuts the wanted part out of one document, or looks for a phrase through many. Both ways decode
 * the bytes as UTF-8, split them into lines numbered from 1, and build a table of contents for
 * Markdown paths only. Showing uses that table to turn a section into a line range; searching uses
 * it to name the section around a hit.
 */
import type { CatalogEntry } from './catalog.ts';
import { findSection } from './find.ts';
import {
  documentLines,
  headerFields,
  isMarkdownPath,
  sectionAt,
  type TocEntry,
  tableOfContents,
} from './markdown.ts';

/** Sections were asked of a document that has none. */
export class NotMarkdownError extends Error {
  constructor() {
    super('only Markdown files have sections; read the whole file or use a line range');
  }
}

/**
 * At most one may be set; false, null and an empty text all count as not set.
 */
export type ShowOptions = { toc?: boolean; section?: string | null; lines?: string | null };

export type ShowResult = {
  entry: CatalogEntry;
  /** What a Markdown document says of its own version; else empty. */
  headerVersion: string;
  totalLines: number;
  toc: TocEntry[];
  /** The section that was asked for. */
  section: TocEntry | null;
  /** The first and the last line shown; 0 when there is none. */
  from: number;
  to: number;
  lines: { n: number; text: string }[];
  /**
   * In bytes of the whole document, whatever part is shown.
   */
  size: number;
};

/** "a-b", "a-" or "a", from 1. */
export function parseLineRange(text: string, total: number): [number, number] {
  const label = `line range ${JSON.stringify(text)}`;
  const wrong = new Error(`${label}: want a-b with 1 <= a <= b`);
  const number = (part: string): number => {
    if (!/^[+-]?[0-9]+$/.test(part.trim())) throw wrong;
    return Number(part);
  };
  const trimmed = text.trim();
  // The first dash splits the text, so "-3" has an empty start and is refused.
  const dash = trimmed.indexOf('-');
  const from = number(dash < 0 ? trimmed : trimmed.slice(0, dash));
  const rest = trimmed.slice(dash + 1);
  // An open end becomes infinity and is cut to the last line below: "7-" of 120 lines gives 7 to
  // 120.
  const to = dash < 0 ? from : rest.trim() === '' ? Number.POSITIVE_INFINITY : number(rest);
  if (from < 1 || to < from) throw wrong;
  // In an empty document this refuses any range, since a start is at least 1.
  if (from > total) throw new Error(`${label}: the document has ${total} lines`);
  return [from, Math.min(to, total)];
}

export function showDocument(data: Uint8Array, entry: CatalogEntry, options: ShowOptions): ShowResult {
  if ([options.toc, options.section, options.lines].filter(Boolean).length > 1) {
    throw new Error('choose one of the table of contents, a section or a line range');
  }
  const text = Buffer.from(data).toString('utf8');
  const lines = documentLines(text);
  const isMarkdown = isMarkdownPath(entry.path);
  if ((options.toc || options.section) && !isMarkdown) throw new NotMarkdownError();
  const toc = isMarkdown ? tableOfContents(text) : [];
  const section = options.section ? findSection(toc, options.section) : null;
  const whole: [number, number] = section ? [section.line, section.end] : [1, lines.length];
  const [from, to] = options.lines ? parseLineRange(options.lines, lines.length) : whole;
  // With the table of contents no text lines are returned, and 0 marks both ends.
  const isEmpty = options.toc || lines.length === 0;
  return {
    entry,
    headerVersion: isMarkdown ? (headerFields(text).get('Version') ?? '') : '',
    totalLines: lines.length,
    toc,
    section,
    from: isEmpty ? 0 : from,
    to: isEmpty ? 0 : to,
    lines: isEmpty ? [] : lines.slice(from - 1, to).map((text, index) => ({ n: from + index, text })),
    size: data.length,
  };
}

export type SearchHit = Pick<CatalogEntry, 'kind' | 'id' | 'path'> & {
  line: number;
  /** Number and title of the deepest section that holds the line; empty when none does. */
  section: string;
  sectionTitle: string;
  text: string;
};

/** Every line that holds the phrase, whatever its letter case. A limit of 0 lets all hits through. */
export function searchDocument(
  entries: readonly CatalogEntry[],
  content: (path: string) => Uint8Array,
  query: string,
  limit: number,
): { hits: SearchHit[]; total: number } {
  const phrase = query.trim().toLowerCase();
  const hits: SearchHit[] = [];
  let total = 0;
  for (const { kind, id, path } of entries) {
    const text = Buffer.from(content(path)).toString('utf8');
    // Spares documents without the phrase the work of splitting and building a table of contents.
    if (!text.toLowerCase().includes(phrase)) continue;
    const toc = isMarkdownPath(path) ? tableOfContents(text) : [];
    for (const [index, line] of documentLines(text).entries()) {
      if (!line.toLowerCase().includes(phrase)) continue;
      total += 1;
      // Goes on counting after the limit: with a limit of 1 and three matching lines there is one
      // hit and a total of 3.
      if (limit > 0 && hits.length >= limit) continue;
      const section = sectionAt(toc, index + 1);
      hits.push({
        ...{ kind, id, path, line: index + 1, text: line },
        section: section?.number ?? '',
        sectionTitle: section?.title ?? '',
      });
    }
  }
  return { hits, total };
}
