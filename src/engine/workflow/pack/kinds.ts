/*
 * Translates the word a user types for a kind of document into pack kinds, and picks the catalog
 * entries of given kinds. parseKindArgument accepts singular and plural forms.
 */
import type { CatalogEntry } from './catalog.ts';
import { type PackKind, packKinds } from './paths.ts';

/**
 * These kinds serve as their own plural and get no "s".
 */
const oneWord: PackKind[] = ['registry', 'seed', 'label-policy'];

/** The word that a list of such documents goes by. */
export const pluralKind = (kind: PackKind): string => (oneWord.includes(kind) ? kind : `${kind}s`);

export const kindChoicesText = packKinds.map(pluralKind).join('|');

/**
 * Plurals that adding "s" does not give are entered by hand.
 */
const kindOfWord = new Map<string, PackKind>([
  ...packKinds.flatMap((kind): [string, PackKind][] => [
    [kind, kind],
    [pluralKind(kind), kind],
  ]),
  ['registries', 'registry'],
  ['label-policies', 'label-policy'],
]);

export function parseKindArgument(text: string): PackKind[] {
  const word = text.trim().toLowerCase();
  // Seeds are left out of "all"; they have to be named or asked for through withSeed.
  if (word === 'all') return packKinds.filter(kind => kind !== 'seed');
  const kind = kindOfWord.get(word);
  if (kind) return [kind];
  throw new Error(`모르는 종류 ${JSON.stringify(word)} (쓸 수 있는 것: ${kindChoicesText}|all)`);
}

/** Who asks for templates also wants those of Issues, which projects receive as seed files. */
export function selectEntries(
  catalog: readonly CatalogEntry[],
  kinds: readonly PackKind[],
  withSeed: boolean,
): CatalogEntry[] {
  const wanted = new Set<PackKind>(withSeed ? [...kinds, 'seed'] : kinds);
  const entries = catalog.filter(({ kind }) => wanted.has(kind));
  // With seeds wanted, the Issue templates are already among the entries and would appear twice.
  if (!wanted.has('template') || wanted.has('seed')) return entries;
  const issueTemplates = catalog.flatMap((entry): CatalogEntry[] => {
    const name = /^\.gitlab\/issue_templates\/([^/]+)\.md$/.exec(entry.path)?.[1];
    // The file "bug.md" becomes a template with the ID "bug", as a copy; the catalog entry keeps
    // its kind.
    return entry.kind === 'seed' && name !== undefined ? [{ ...entry, kind: 'template', id: name }] : [];
  });
  return [...entries, ...issueTemplates];
}
