import { buildCatalog, type CatalogEntry } from './catalog.ts';
import { findKnownIssues, type KnownIssue } from './known-issues.ts';
import { comparePaths, type PackKind } from './paths.ts';

export type PackFile = {
  /** Relative and with slashes, as it lies in a project. */
  path: string;
  kind: PackKind;
  /** A correction targets it; true for added files too. */
  corrected: boolean;
  /** It came with a correction and has no original. */
  added: boolean;
  data: Uint8Array;
};

export type PackCorrection = {
  id: string;
  decision: string;
  reason: string;
  target: string;
  op: 'text_replace' | 'replace_file' | 'add_file';
  oruAuthored: boolean;
};

export type PackFacts = {
  version: string;
  packDigest: string;
  distributionDigest: string;
  correctionsDigest: string;
  /** In the loader's order: originals, then added files. */
  files: PackFile[];
  originals: Map<string, Uint8Array>;
  /** What the distribution puts into projects besides the pack's own files. */
  distTargets: Set<string>;
  corrections: PackCorrection[];
  manifest: Uint8Array;
};

export const packName = 't3';

/** The pack as every check and tool of the workflow sees it. Nobody changes it. */
export class WorkflowPack {
  readonly name = packName;
  readonly version: string;
  readonly packDigest: string;
  readonly distributionDigest: string;
  readonly correctionsDigest: string;
  readonly byPath: ReadonlyMap<string, PackFile>;
  readonly originals: ReadonlyMap<string, Uint8Array>;
  readonly distTargets: ReadonlySet<string>;
  /** Bytes of the distribution manifest. */
  readonly manifest: Uint8Array;
  private readonly correctionList: PackCorrection[];
  private catalogCache: CatalogEntry[] | null = null;
  private issuesCache: KnownIssue[] | null = null;

  constructor(facts: PackFacts) {
    this.version = facts.version;
    this.packDigest = facts.packDigest;
    this.distributionDigest = facts.distributionDigest;
    this.correctionsDigest = facts.correctionsDigest;
    this.byPath = new Map(facts.files.map(file => [file.path, file]));
    this.originals = facts.originals;
    this.distTargets = facts.distTargets;
    this.manifest = facts.manifest;
    this.correctionList = facts.corrections;
  }

  contents(): Map<string, Uint8Array> {
    return new Map([...this.byPath].map(([path, { data }]) => [path, data]));
  }

  catalog(): CatalogEntry[] {
    this.catalogCache ??= buildCatalog([...this.byPath.values()], this.originals);
    return this.catalogCache;
  }

  knownIssues(): KnownIssue[] {
    this.issuesCache ??= findKnownIssues([...this.byPath.values()], this.distTargets);
    return this.issuesCache;
  }

  corrections(): PackCorrection[] {
    return this.correctionList;
  }

  /** The corrected bytes of a file. */
  content(path: string): Uint8Array {
    const file = this.byPath.get(path);
    if (!file) throw new Error(`workflow pack: no file ${path}`);
    return file.data;
  }

  /** The bytes before any correction; added files and the manifest have none. */
  original(path: string): Uint8Array {
    const data = this.originals.get(path);
    if (!data) throw new Error(`workflow pack: no original of ${path}`);
    return data;
  }

  list(): Pick<PackFile, 'path' | 'kind' | 'corrected'>[] {
    return [...this.byPath.values()]
      .map(({ path, kind, corrected }) => ({ path, kind, corrected }))
      .sort((a, b) => comparePaths(a.path, b.path));
  }
}
