import type { DispatchState } from '../../shared/dispatch/records.ts';
import { arrivalUnknownText } from '../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../shared/errors.ts';
import type { DispatchCall } from '../../shared/messages/page-requests.ts';
import { safeOneLine } from '../../shared/text/safe-text.ts';
import { showAlert } from '../dom/alert.ts';
import { isComposing, makeButton, makeElement } from '../dom/elements.ts';
import { catchFocus } from '../dom/focus.ts';
import { dispatchAddressText, type ListedName } from './texts.ts';

/** Asks the service for something; what went wrong is the error's message. */
export type Ask = <T>(call: DispatchCall) => Promise<T>;

export type ViewPage = {
  ask: Ask;
  state(): DispatchState;
  /** Its title and folder, for a session that stands in the list of this window. */
  listed: ListedName;
  open(view: 'inbox' | 'sessions' | 'workgroups'): void;
  /** The heading of the dialog, when it shows something else now. */
  name(title: string): void;
};

/** What one opening of the dialog shows. It is made anew for the next one. */
export type DispatchView = {
  title: string;
  body: HTMLElement[];
  buttons: HTMLButtonElement[];
  /** What is written in them is there again at the next opening. */
  written?: (HTMLInputElement | HTMLTextAreaElement)[];
  /** Brings it in line with what is known. */
  render(): void;
  load(): void;
};

/** Whether something is being done, and what came of the last thing. */
export class WorkStatus {
  readonly line = makeElement('p');
  busy = false;
  private readonly changed: () => void;

  constructor(changed: () => void) {
    this.changed = changed;
    this.line.role = 'status';
  }

  /** In place of what nobody knows yet, or could not find out. */
  get missing(): string {
    return this.busy ? '불러오는 중…' : '불러오지 못했습니다.';
  }

  say(text: string): void {
    this.line.className = 'muted';
    this.line.textContent = text;
  }

  fail(text: string): void {
    this.line.className = 'error-line';
    this.line.textContent = safeOneLine(text);
  }

  clear(): void {
    this.say('');
  }

  /** A dialog stays in the page for a moment after it was closed. */
  private get isInSight(): boolean {
    return this.line.closest('dialog')?.open === true;
  }

  /** Does one thing at a time. What goes wrong is said, with its beginning. */
  async work(action: () => Promise<void>, beginning = ''): Promise<void> {
    if (this.busy) return;
    const focused = document.activeElement as HTMLElement | null;
    this.busy = true;
    this.changed();
    try {
      await action();
    } catch (error) {
      const why = messageOf(error);
      const text = why.startsWith(arrivalUnknownText) ? why : beginning + why;
      this.fail(text);
      // Whoever closed the dialog in the meantime takes it for done.
      if (beginning && !this.isInSight) showAlert(safeOneLine(text));
    }
    this.busy = false;
    this.changed();
    // A button that was disabled meanwhile has lost it, and with it the keys.
    if (!this.isInSight || document.activeElement !== document.body) return;
    focused?.focus();
    catchFocus();
  }
}

/** What every view has besides: whose address it is. */
export class ViewStatus extends WorkStatus {
  readonly address = makeElement('p', 'muted');
  private readonly page: ViewPage;

  constructor(page: ViewPage, changed: () => void) {
    super(changed);
    this.page = page;
  }

  render(): void {
    const { session } = this.page.state();
    this.address.textContent = session ? `이 세션: ${dispatchAddressText(session)}` : '';
  }
}

/** A box for a longer text that Ctrl+Enter sends. */
export function messageBox(name: string, changed: () => void, send: () => void): HTMLTextAreaElement {
  const box = makeElement('textarea');
  box.rows = 4;
  box.ariaLabel = name;
  box.addEventListener('input', changed);
  box.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || !event.ctrlKey || isComposing(event)) return;
    event.preventDefault();
    send();
  });
  return box;
}

export function reloadButton(load: () => void): HTMLButtonElement {
  return makeButton('plain', '다시 불러오기', load);
}

/** A heading with the button that brings what stands under it up to date. */
export function headingWith(text: string, button: HTMLButtonElement): HTMLElement {
  const line = makeElement('div', 'line heading');
  button.classList.add('apart');
  line.append(makeElement('h3', '', text), button);
  return line;
}

export const keyOf = ({ clientKind, sessionId }: { clientKind: string; sessionId: string }): string =>
  `${clientKind}/${sessionId}`;
