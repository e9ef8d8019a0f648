import type { CatalogEntry } from './catalog.ts';
import type { TocEntry } from './markdown.ts';

type What = 'document' | 'section';

export class NoMatchError extends Error {
  readonly what: What;
  readonly query: string;

  constructor(what: What, query: string) {
    super(`no ${what} matches ${JSON.stringify(query)}`);
    this.what = what;
    this.query = query;
  }
}

export class AmbiguousMatchError extends Error {
  readonly what: What;
  readonly query: string;
  /** One text for each match. */
  readonly candidates: string[];

  constructor(what: What, query: string, candidates: string[]) {
    super(`${candidates.length} ${what}s match ${JSON.stringify(query)}: ${candidates.join(', ')}`);
    this.what = what;
    this.query = query;
    this.candidates = candidates;
  }
}

/** The first test that matches anything decides; it must match one item alone. */
function onlyMatch<T>(
  items: readonly T[],
  tests: ((item: T) => boolean)[],
  what: What,
  query: string,
  name: (item: T) => string,
): T {
  for (const test of tests) {
    const found = items.filter(test);
    if (found.length > 1) throw new AmbiguousMatchError(what, query, found.map(name));
    if (found[0]) return found[0];
  }
  throw new NoMatchError(what, query);
}

/** By ID or path, else by alias, else by short name. */
export function findDocument(entries: readonly CatalogEntry[], query: string): CatalogEntry {
  const wanted = query.trim();
  return onlyMatch(
    entries,
    [
      ({ id, path }) => id === wanted || path === wanted,
      ({ aliases }) => aliases.includes(wanted),
      ({ id }) => shortNames(id).includes(wanted),
    ],
    'document',
    wanted,
    ({ kind, id }) => `${kind} ${id}`,
  );
}

/** What people call a document: the name of its file, or what follows a dot of its ID. */
export function shortNames(id: string): string[] {
  if (id.includes('/')) {
    const name = id.slice(id.lastIndexOf('/') + 1);
    const dot = name.lastIndexOf('.');
    return dot > 0 ? [name, name.slice(0, dot)] : [name];
  }
  return [...id.matchAll(/\.(?=[A-Za-z])/g)].map(({ index }) => id.slice(index + 1));
}

/** Documents whose names hold the words, for somebody who has missed one. */
export function similarDocuments(entries: readonly CatalogEntry[], query: string, n: number): CatalogEntry[] {
  const wanted = query.trim().toLowerCase();
  if (wanted === '') return [];
  return entries
    .filter(({ id, path, aliases }) =>
      [id, path, ...aliases].some(name => name.toLowerCase().includes(wanted)),
    )
    .slice(0, n);
}

const withoutNumber = (title: string): string => title.replace(/^[0-9]+(?:\.[0-9]+)*\.?\s+/, '');

/** By number, else by title, else by how a title begins. */
export function findSection(toc: readonly TocEntry[], query: string): TocEntry {
  const wanted = query.trim();
  const name = ({ number, title }: TocEntry) => `${number} ${title}`;
  if (/^[0-9]+(?:\.[0-9]+)?$/.test(wanted)) {
    return onlyMatch(toc, [({ number }) => number === wanted], 'section', query, name);
  }
  const title = wanted.replace(/^#+/, '').trim();
  const start = title.toLowerCase();
  const either = (test: (title: string) => boolean) => (entry: TocEntry) =>
    test(entry.title) || test(withoutNumber(entry.title));
  const tests = [
    either(candidate => candidate === title),
    either(candidate => candidate.toLowerCase().startsWith(start)),
  ];
  return onlyMatch(toc, tests, 'section', query, name);
}
