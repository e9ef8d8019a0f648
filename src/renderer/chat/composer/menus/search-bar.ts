/*
 * Runs a search through earlier prompts in a field of its own and hands the outcome to the prompt
 * box. While the bar is open, one search object holds the state; typing and the step to an older
 * match go to it with the history read anew, and the match line is redrawn after each. Enter, Tab
 * and Escape finish by closing the bar and then passing a text to the page, while moving the focus
 * elsewhere closes it without passing anything.
 */
import { isComposing, requireElement } from '../../../dom/elements.ts';
import { HistorySearch } from './history.ts';

export type SearchPage = {
  history(): readonly string[];
  /** What stands in the prompt box now. */
  written(): string;
  /** The search is over; the text goes into the prompt box. */
  done(text: string): void;
};

/**
 * The physical key counts too, because under a Korean layout the R key may report a Hangul letter.
 */
const isOlderKey = ({ key, code, ctrlKey, altKey, shiftKey, metaKey }: KeyboardEvent): boolean =>
  ctrlKey && !altKey && !shiftKey && !metaKey && (key.toLowerCase() === 'r' || code === 'KeyR');

/** The field above the prompt box that looks for an earlier prompt. */
export class SearchBar {
  static readonly opens = isOlderKey;
  private readonly page: SearchPage;
  private readonly bar = requireElement('history-search');
  private readonly query = requireElement<HTMLInputElement>('history-query');
  private readonly match = requireElement('history-match');
  private search: HistorySearch | null = null;
  private original = '';

  constructor(page: SearchPage) {
    this.page = page;
    const older = requireElement('history-older');
    this.query.addEventListener('input', () => {
      this.search?.type(this.query.value, page.history());
      this.draw();
    });
    this.query.addEventListener('keydown', event => this.onKey(event));
    older.addEventListener('click', () => {
      this.older();
      this.query.focus();
    });
    // Whoever goes on elsewhere has given the search up.
    this.bar.addEventListener('focusout', ({ relatedTarget }) => {
      // Without a related target, as when the window loses the focus, the search stays open.
      if (relatedTarget && !this.bar.contains(relatedTarget as Node)) this.close();
    });
  }

  open(): void {
    this.original = this.page.written();
    this.search = new HistorySearch(this.original);
    this.query.value = '';
    this.bar.hidden = false;
    this.draw();
    this.query.focus();
  }

  private onKey(event: KeyboardEvent): void {
    const { search } = this;
    if (!search || isComposing(event)) return;
    if (event.key === 'Enter' || event.key === 'Tab') this.end(search.accepted(this.page.history()));
    else if (event.key === 'Escape') this.end(search.accepted([]));
    else if (isOlderKey(event)) this.older();
    else return;
    // Only handled keys get here; the others have returned, so they still type into the field.
    event.preventDefault();
    event.stopPropagation();
  }

  private older(): void {
    this.search?.older(this.page.history());
    this.draw();
  }

  private draw(): void {
    this.match.textContent = this.search?.shown(this.page.history()) ?? '';
  }

  private close(): void {
    this.search = null;
    this.bar.hidden = true;
  }

  private end(text: string): void {
    this.close();
    const written = this.page.written();
    // If the box held "a" at the start and now holds "b", finding "c" gives "b" and "c" on two
    // lines, while getting "a" back gives just "b".
    if (written === this.original) this.page.done(text);
    else {
      // Prompts have come back into the box meanwhile, or it is another session's.
      const found = text === this.original ? '' : text;
      this.page.done([written, found].filter(part => part.trim()).join('\n'));
    }
  }
}
