import { oneOf } from '../../../shared/checks.ts';
import type { PlatformKind } from '../../../shared/paths.ts';
import type { Unsearched } from './searchable-text.ts';

/** Names below a folder, joined by `nameEnd`: a long list of texts would take the engine long to receive. */
export type Names = string;
export const nameEnd = '\0';

export type FindTask = {
  kind: 'find';
  /** Ends with a separator. */
  root: string;
  /** Folders below the root, in which the search begins; without them it is the root itself. */
  begin?: string[] | undefined;
  /** Patterns of the Read deny rules. */
  closed: string[];
  platform: PlatformKind;
  glob: string | null;
  /** 0 for all. */
  most: number;
};

export type FoundFiles = {
  lists: Names[];
  /** The folder in which the search ended because there was too much to look at; null when it saw everything. */
  endedIn: string | null;
  /** Folders with packages of others, which are searched only when nothing else matches. */
  packages: string[];
};

export const outputModes = ['content', 'files_with_matches', 'count'] as const;
export type OutputMode = (typeof outputModes)[number];
export const isOutputMode = oneOf(...outputModes);

/** In UTF-16 units: a search without a limit of entries must not fill the memory. */
export const maxGrepOutput = 4_000_000;

export type GrepTask = {
  kind: 'grep';
  pattern: string;
  ignoreCase: boolean;
  mode: OutputMode;
  lineNumbers: boolean;
  /** Entries; 0 for all. */
  limit: number;
  /** Ends with a separator; empty when the names are whole paths. */
  root: string;
  /** Stands in front of each name that is shown. */
  front: string;
  names: Names;
  /** Holds the index of the name whose file is being searched: only from outside can one see that it takes too long. */
  place: Int32Array;
};

export type GrepResult = {
  /** One for each matching file, in the order of the names. */
  entries: string[];
  /** Files that were not searched, and that somebody may believe to be. */
  leftOut: { name: string; why: Unsearched }[];
  /** Whether any file held text. */
  searched: boolean;
  /** There are names behind the last entry's. */
  more: boolean;
};

export type MatchTask = { kind: 'match'; expression: string; text: string };

export type SearchTask = FindTask | GrepTask | MatchTask;
