/** Leads up and down through earlier prompts, and back to what was being written. */
export class HistoryWalker {
  private place: number | null = null;
  private draft = '';

  get walking(): boolean {
    return this.place !== null;
  }

  /** Whether the text is an earlier prompt as it was found. */
  shows(history: readonly string[], text: string): boolean {
    return this.place !== null && history[this.place] === text;
  }

  up(history: readonly string[], text: string): string | null {
    if (history.length === 0) return null;
    if (this.place === null) this.draft = text;
    this.place = Math.max(0, (this.place ?? history.length) - 1);
    return history[this.place]!;
  }

  down(history: readonly string[]): string | null {
    if (this.place === null) return null;
    this.place += 1;
    const entry = history[this.place];
    if (entry !== undefined) return entry;
    const { draft } = this;
    this.reset();
    return draft;
  }

  /** Goes to an entry that was found in another way. */
  jump(history: readonly string[], entry: string, text: string): void {
    if (this.place === null) this.draft = text;
    this.place = history.lastIndexOf(entry);
  }

  /** What only the user has: the draft in whose place an earlier prompt stands, and what was made of that. */
  own(history: readonly string[], text: string): string {
    if (this.draft === '') return text;
    return text === history[this.place!] || text === '' ? this.draft : `${this.draft}\n${text}`;
  }

  reset(): void {
    this.place = null;
    this.draft = '';
  }
}

/** Looks for an earlier prompt by a part of it, the newest first. */
export class HistorySearch {
  private query = '';
  private place: number | null = null;
  private readonly original: string;

  /** `original` comes back when the search leads nowhere. */
  constructor(original: string) {
    this.original = original;
  }

  type(query: string, history: readonly string[]): void {
    this.query = query;
    this.place = this.find(history, history.length - 1);
  }

  older(history: readonly string[]): void {
    if (this.place) this.place = this.find(history, this.place - 1) ?? this.place;
  }

  /** The line that shows what was found. */
  shown(history: readonly string[]): string {
    const match = this.match(history);
    if (match !== null) return match.replaceAll('\n', ' ⏎ ');
    return this.query === '' ? '' : '(no match)';
  }

  accepted(history: readonly string[]): string {
    return this.match(history) ?? this.original;
  }

  private match(history: readonly string[]): string | null {
    return this.place === null ? null : (history[this.place] ?? null);
  }

  private find(history: readonly string[], from: number): number | null {
    if (this.query === '') return null;
    const place = history.findLastIndex((entry, at) => at <= from && entry.includes(this.query));
    return place < 0 ? null : place;
  }
}
