import { shortFindingText } from '../results.ts';

export type FindingPath = readonly (string | number)[];

/** One violation: where, by which keyword ("false" for a schema that accepts nothing), and what to say of it. */
export type SchemaFinding = {
  path: FindingPath;
  keyword: string;
  message: string;
};

export const findingPathText = ({ path }: Pick<SchemaFinding, 'path'>): string =>
  path.length === 0 ? '$' : path.join('/');

const compareSteps = (a: string | number, b: string | number): number => {
  if (typeof a !== typeof b) return typeof a === 'number' ? -1 : 1;
  if (a === b) return 0;
  return a < b ? -1 : 1;
};

const comparePaths = (a: FindingPath, b: FindingPath): number => {
  for (let at = 0; at < Math.min(a.length, b.length); at++) {
    const order = compareSteps(a[at]!, b[at]!);
    if (order !== 0) return order;
  }
  return a.length - b.length;
};

/**
 * Gathers violations up to a limit; when it is full, the validation ends. Messages are made only for what is
 * reported, since each prints the value it speaks of.
 */
export class FoundViolations {
  private readonly found: { path: FindingPath; keyword: string; message: () => string }[] = [];
  private readonly limit: number;

  constructor(limit: number) {
    this.limit = limit;
  }

  get any(): boolean {
    return this.found.length > 0;
  }

  get full(): boolean {
    return this.found.length >= this.limit;
  }

  add(path: FindingPath, keyword: string, message: () => string): void {
    if (!this.full) this.found.push({ path, keyword, message });
  }

  sorted(): SchemaFinding[] {
    return this.found
      .sort((a, b) => comparePaths(a.path, b.path))
      .map(({ path, keyword, message }) => ({ path, keyword, message: shortFindingText(message()) }));
  }
}
