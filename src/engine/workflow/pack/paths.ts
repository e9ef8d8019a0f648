/** The kinds of documents, in the order in which they are listed. */
export const packKinds = [
  'standard',
  'skill',
  'profile',
  'registry',
  'schema',
  'rule',
  'template',
  'label-policy',
  'seed',
] as const;

export type PackKind = (typeof packKinds)[number];

/** By the bytes of their UTF-8 forms, which JavaScript's own order of texts is not. */
export const compareUtf8 = (a: string, b: string): number => Buffer.compare(Buffer.from(a), Buffer.from(b));

/** The one order of slash paths: part by part, so a/b stands before a.md. */
export function comparePaths(a: string, b: string): number {
  const left = a.split('/');
  const right = b.split('/');
  for (const [index, part] of left.entries()) {
    const other = right[index];
    if (other === undefined) break;
    const order = compareUtf8(part, other);
    if (order !== 0) return order;
  }
  return left.length - right.length;
}

const kindPatterns: [RegExp, PackKind][] = [
  [/^\.agent-workflow\/registry\/[^/]+$/, 'registry'],
  [/^\.agent-workflow\/profiles\/[^/]+$/, 'profile'],
  [/^\.agent-workflow\/standards\/[^/]+\/standard\.md$/, 'standard'],
  [/^\.agent-workflow\/skills\/[^/]+\/SKILL\.md$/, 'skill'],
  [/^\.agent-workflow\/schemas\/[^/]+$/, 'schema'],
  [/^\.agent-workflow\/rules\/[^/]+$/, 'rule'],
  [/^\.agent-workflow\/templates\/[^/]+$/, 'template'],
  [/^\.gitlab\/issue-label-projection\.yaml$/, 'label-policy'],
  [/^(?:AGENTS|BOOTSTRAP|PROJECT-INITIALIZATION)\.md$/, 'seed'],
  [/^\.gitlab\/(?:issue|merge_request)_templates\/[^/]+$/, 'seed'],
  [/^development\//, 'seed'],
];

/** Null for a path that no pack may hold as an original. */
export const packFileKind = (path: string): PackKind | null =>
  kindPatterns.find(([pattern]) => pattern.test(path))?.[1] ?? null;
