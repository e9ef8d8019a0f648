/** As much of a prompt as fits into the line of the search, whatever was pasted in it. */
const mostShown = 1_000;

/** Leads up and down through earlier prompts, and back to what was being written. */
export class HistoryWalker {
  private place: number | null = null;
  /** What the user was writing when he began to look. */
  draft = '';
  /** The earlier prompt that was reached last, as it stands in the box. */
  private reached = '';
  private readonly inBox: (entry: string) => string;

  /** `inBox` gives an entry as it stands in the prompt box. */
  constructor(inBox: (entry: string) => string = entry => entry) {
    this.inBox = inBox;
  }

  /** Whether the text is an earlier prompt as it was found. */
  shows(text: string): boolean {
    return this.place !== null && this.reached === text;
  }

  /** Whether the user has written it since, also if it was an earlier prompt before its first change. */
  private isNew(text: string): boolean {
    return text !== '' && text !== this.draft && !this.shows(text);
  }

  /** A draft stands below the last of the earlier prompts, whatever it was made of. */
  private keep(text: string): void {
    if (!this.isNew(text)) return;
    this.draft = this.own(text);
    this.place = null;
  }

  private reach(place: number, history: readonly string[]): string {
    this.place = place;
    this.reached = this.inBox(history[place]!);
    return this.reached;
  }

  up(history: readonly string[], text: string): string | null {
    if (history.length === 0) return null;
    this.keep(text);
    return this.reach(Math.max(0, (this.place ?? history.length) - 1), history);
  }

  down(history: readonly string[], text = this.reached): string | null {
    if (this.place === null) return null;
    this.keep(text);
    if (this.place !== null && this.place + 1 < history.length) return this.reach(this.place + 1, history);
    const { draft } = this;
    this.reset();
    return draft;
  }

  /** Goes to an entry that was found in another way. */
  jump(history: readonly string[], entry: string, text: string): string {
    this.keep(text);
    return this.reach(history.lastIndexOf(entry), history);
  }

  /** What only the user has: the draft in whose place an earlier prompt stands, and what was made of that. */
  own(text: string): string {
    if (this.draft === '') return text;
    return this.isNew(text) ? `${this.draft}\n${text}` : this.draft;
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
    if (match !== null) return match.slice(0, mostShown).replaceAll('\n', ' ⏎ ');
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
