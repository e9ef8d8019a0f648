import { type GrepResult, maxGrepOutput } from './tasks.ts';

/** Joins the results of a search in the order of its lists of names, in whatever order they come. */
export class FoundEntries {
  readonly entries: string[] = [];
  readonly leftOut: GrepResult['leftOut'] = [];
  searched = false;
  /** Files behind the last entry were left out. */
  truncated = false;
  /** No result to come can change anything. */
  complete: boolean;
  private readonly results = new Map<number, GrepResult>();
  private readonly lists: number;
  private readonly limit: number;
  private joined = 0;
  private length = 0;

  /** `limit` counts entries; 0 is none. */
  constructor(lists: number, limit: number) {
    this.lists = lists;
    this.limit = limit || Number.POSITIVE_INFINITY;
    this.complete = lists === 0;
  }

  add(index: number, result: GrepResult) {
    this.results.set(index, result);
    while (!this.complete) {
      const next = this.results.get(this.joined);
      if (!next) return;
      this.join(next);
    }
  }

  private join({ entries, leftOut, searched, more }: GrepResult) {
    this.joined += 1;
    this.leftOut.push(...leftOut);
    this.searched ||= searched;
    const room = this.limit - this.entries.length;
    for (const entry of entries.slice(0, room)) {
      this.entries.push(entry);
      this.length += entry.length;
    }
    const full = this.entries.length === this.limit || this.length > maxGrepOutput;
    const left = entries.length > room || more || this.joined < this.lists;
    this.truncated = full && left;
    this.complete = full || this.joined === this.lists;
  }
}
