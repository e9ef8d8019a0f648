import { isShellCommand } from '../../../shared/prompt/shell-lines.ts';
import { isComposing, isWriting, makeElement, requireElement } from '../../dom/elements.ts';
import { catchFocus } from '../../dom/focus.ts';
import { iconElement } from '../../dom/icons.ts';
import { isTooSoon } from '../../dom/press.ts';
import { keyName } from '../../keys.ts';
import { readOn, writeAfterClicks } from './after-clicks.ts';
import { enterKeyAction } from './enter-key.ts';
import { UndoEnd } from './undo-end.ts';

/** `plain`: also a text that begins like a command goes to the model. `now`: it interrupts the run. */
export type SendWay = 'typed' | 'plain' | 'now';

export type ComposerActions = {
  /** Takes the text of the box; false leaves it there. */
  send(text: string, way: SendWay): boolean;
  /** Gives a key to the menus of the box; true when one of them had a use for it. */
  takesKey(event: KeyboardEvent, isHeld: boolean): boolean;
  /** Another text stands in the box than before, and nobody typed it. */
  changed(): void;
  /** What comes to stand in the box when this text goes out. */
  behind(text: string): string;
  /** A syllable has come to its end, and another one may have begun. */
  syllableEnded(): void;
  /** Asks for the waiting prompts back; false when there are none. */
  takeBack(): boolean;
  stop(): void;
  /** The user writes, wherever he is: the box has to be there. */
  wanted(): void;
  /** The user has begun a message in the empty box. */
  begun(): void;
  /** The user does not want the suggested message. */
  dismissed(): void;
};

export type ComposerState = {
  /** Why nothing can be sent now. It stands in the empty box. */
  obstacle: string | null;
  running: boolean;
  /** A message is on its way: until its files are read, nothing else goes out. */
  sending: boolean;
  /** What the empty box says in place of its usual words. */
  hint: string | null;
};

const runningPlaceholder =
  '실행 중입니다. Enter로 보내면 다음 모델 호출 전에 들어갑니다 (Ctrl+Enter 바로 보내기)';
/** What is written there is not meant for this box. */
const elsewhere =
  'input, textarea, [contenteditable], select:open, dialog:not(#app-alert), [role=menu], .pane';
/** As long as it takes to press a button one has aimed at. */
const aimMs = 500;

/** The prompt box with its button. */
export class Composer {
  private readonly form = requireElement<HTMLFormElement>('composer');
  private readonly box = requireElement<HTMLTextAreaElement>('prompt');
  private readonly button = requireElement<HTMLButtonElement>('send');
  private readonly placeholder = this.box.placeholder;
  private readonly actions: ComposerActions;
  private before = '';
  /** The last key in the box went to the input method. */
  private composed = false;
  /** A syllable is being composed. Another text in the box would break it. */
  inSyllable = false;
  /** Where the caret stood in texts of which a part was replaced: Ctrl+Z would mark that part. */
  private readonly carets = new Map<string, number>();
  private readonly undoEnd = new UndoEnd(this.box);
  /** Reads on where the user has clicked in the conversation, if he has not written since. */
  readonly readsOn = writeAfterClicks(this.box, elsewhere);
  private suggestion: string | null = null;
  private state: ComposerState = { obstacle: '', running: false, sending: false, hint: null };
  /** When the last run ended. */
  private endedAt = Number.NEGATIVE_INFINITY;

  constructor(actions: ComposerActions) {
    this.actions = actions;
    this.box.addEventListener('keydown', event => this.onKey(event));
    this.box.addEventListener('blur', () => {
      this.composed = false;
    });
    this.box.addEventListener('compositionstart', () => {
      this.inSyllable = true;
    });
    this.box.addEventListener('compositionend', () => {
      this.inSyllable = false;
      // The key or the click that ended it may be about to send what stands there.
      setTimeout(() => actions.syllableEnded(), aimMs);
    });
    this.box.addEventListener('input', event => this.onInput(event as InputEvent));
    this.button.addEventListener('click', event => {
      event.preventDefault();
      if (this.state.running) actions.stop();
      // Whoever meant to stop the run that has just ended does not want to send what he is writing.
      else if (!isTooSoon(event, this.endedAt)) this.hand('typed');
      this.focus();
    });
    // Who begins to write where nothing can be written means this box.
    document.addEventListener('keydown', event => {
      if (!isWriting(event) || (event.target as Element).closest(elsewhere)) return;
      actions.wanted();
      this.focus();
    });
    this.refresh(this.state);
  }

  refresh(state: ComposerState): void {
    const changed = state.running !== this.state.running || this.button.childElementCount === 0;
    if (this.state.running && !state.running) this.endedAt = performance.now();
    this.state = state;
    const usable = state.obstacle === null;
    // What cannot be sent any more can still be copied.
    this.box.readOnly = !usable || state.sending;
    this.box.disabled = !usable && this.box.value === '';
    const offer = this.suggestion === null ? this.placeholder : `${this.suggestion}  (Tab)`;
    this.box.placeholder = state.obstacle ?? state.hint ?? (state.running ? runningPlaceholder : offer);
    this.form.classList.toggle('off', !usable);
    this.button.disabled = !state.running && !usable;
    if (!changed) return;
    const label = state.running ? '중단' : '보내기';
    this.button.title = label;
    this.button.classList.toggle('stop', state.running);
    this.button.replaceChildren(
      iconElement(state.running ? 'stop' : 'arrowUp', 16),
      makeElement('span', 'for-readers', label),
    );
  }

  focus(): void {
    if (!this.box.disabled) this.box.focus();
  }

  get text(): string {
    return this.box.value;
  }

  /** The message is on its way, or cannot go anywhere. */
  get locked(): boolean {
    return this.box.readOnly;
  }

  get textBefore(): string {
    return this.box.value.slice(0, this.box.selectionStart);
  }

  /** Offers a message while the box is empty; the Tab key takes it. */
  suggest(text: string | null): void {
    this.suggestion = this.box.value === '' ? text : null;
    this.refresh(this.state);
  }

  /** Puts a text in front of what is being written, which goes on where the caret stands. */
  putBack(text: string, written: string): void {
    const { box } = this;
    const { value, selectionStart, selectionEnd } = box;
    this.setText([text, written].filter(part => part.trim()).join('\n'));
    const before = box.value.length - value.length;
    if (box.value.endsWith(value)) box.setSelectionRange(before + selectionStart, before + selectionEnd);
    catchFocus();
  }

  sendNow(): void {
    this.hand('now');
  }

  /** In place of what is selected. */
  insert(text: string): void {
    this.box.focus();
    // Only this way of inserting can be undone with Ctrl+Z. It inserts wherever the focus is.
    if (document.activeElement === this.box && !this.locked) this.edit('insertText', text);
    else {
      // A dialog keeps the focus, or the message waits for its images.
      this.box.setRangeText(text, this.box.selectionStart, this.box.selectionEnd, 'end');
      this.before = this.box.value;
    }
  }

  /** Puts a text in the place of another, wherever the user is writing now. */
  replace(part: string, text: string, at = this.box.value.indexOf(part)): void {
    const { box } = this;
    if (at < 0) return;
    const end = at + part.length;
    if (document.activeElement === box && !this.locked) {
      // What has been typed can still be undone.
      const [from, to] = [box.selectionStart, box.selectionEnd].map(caret =>
        caret <= at ? caret : Math.max(caret, end) - part.length + text.length,
      );
      this.carets.set(box.value, box.selectionEnd);
      box.setSelectionRange(at, end);
      this.edit(text ? 'insertText' : 'delete', text);
      box.setSelectionRange(from!, to!);
    } else box.setRangeText(text, at, end, 'preserve');
    this.before = box.value;
  }

  /** A step of its own for Ctrl+Z. Otherwise that would also take what was typed before and after it. */
  private edit(command: 'insertText' | 'delete', text: string): void {
    const { box } = this;
    const endStep = () => box.setSelectionRange(box.selectionStart, box.selectionEnd);
    endStep();
    document.execCommand(command, false, text);
    endStep();
  }

  /** Puts the beginning of a command in front of what is being written, as if it was typed. */
  begin(text: string): void {
    const { box } = this;
    box.setSelectionRange(0, 0);
    this.insert(text);
    box.setSelectionRange(box.value.length, box.value.length);
  }

  /** What the menus of the box put into it, with the caret at its end. */
  fill(text: string): void {
    // The text that is there already can still be undone.
    if (text !== this.box.value) this.renew(text);
    else this.box.setSelectionRange(text.length, text.length);
  }

  setText(text: string): void {
    this.renew(text);
    this.actions.changed();
  }

  private renew(text: string): void {
    // Nobody tells the end of a syllable that this breaks.
    this.inSyllable = false;
    this.box.value = text;
    this.before = text;
    this.carets.clear();
    this.box.setSelectionRange(text.length, text.length);
    this.undoEnd.begin(text);
  }

  /** Gives the text away, as Enter does. */
  hand(way: SendWay): void {
    const { value } = this.box;
    const behind = this.actions.behind(value);
    if (!this.actions.send(value, way)) return;
    const now = this.box.value;
    if (now === value) this.setText(behind);
    // What has come back meanwhile stands in front of it, or in its place.
    else this.setText(now.endsWith(value) ? now.slice(0, -value.length).replace(/\n$/, '') : now);
  }

  private onInput({ inputType }: InputEvent): void {
    const { value } = this.box;
    const caret = inputType === 'historyUndo' ? this.carets.get(value) : undefined;
    if (caret !== undefined) this.box.setSelectionRange(caret, caret);
    const began = this.before === '' && value !== '';
    this.before = value;
    if (began) this.actions.wanted();
    // Commands need no model.
    if (began && !this.state.running && !value.startsWith('/') && !isShellCommand(value))
      this.actions.begun();
  }

  private onKey(event: KeyboardEvent): void {
    const composing = isComposing(event);
    // On Windows the Enter that ends a syllable comes twice: for the input method, and then as if it was held down.
    const isHeld = event.repeat && !this.composed;
    this.composed = composing;
    if (composing) return;
    // An open menu comes first.
    if (this.actions.takesKey(event, isHeld)) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    if (this.answersSuggestion(event)) return;
    if (event.key === 'ArrowUp' && !this.box.value && this.actions.takeBack()) {
      event.preventDefault();
      return;
    }
    if (this.turnsPage(event)) event.preventDefault();
    if (event.key !== 'Enter') return;
    event.preventDefault();
    if (event.altKey && !event.shiftKey && !event.ctrlKey && this.box.value.trimStart().startsWith('/')) {
      if (!isHeld) this.hand('plain');
      return;
    }
    const action = enterKeyAction({
      key: event.key,
      shift: event.shiftKey,
      alt: event.altKey,
      ctrl: event.ctrlKey,
      composing,
      canSend: this.state.obstacle === null && this.box.value.trim() !== '',
    });
    // Only this way of inserting can be undone with Ctrl+Z.
    if (action === 'newLine') document.execCommand('insertText', false, '\n');
    // Held down, it would also send the draft that is in the box again.
    else if (isHeld) return;
    else if (action === 'send') this.hand('typed');
    else if (action === 'sendNow') this.sendNow();
  }

  /** With nothing to turn in the box itself, the keys for it turn the conversation above. */
  private turnsPage(event: KeyboardEvent): boolean {
    const key = keyName(event);
    if (!key.startsWith('Page') || this.box.scrollHeight > this.box.clientHeight) return false;
    readOn(requireElement('messages'), key);
    return true;
  }

  private answersSuggestion(event: KeyboardEvent): boolean {
    const { suggestion, state } = this;
    if (suggestion === null || this.box.value !== '' || state.running || state.obstacle !== null)
      return false;
    const { key, shiftKey, ctrlKey, altKey, metaKey } = event;
    if (shiftKey || ctrlKey || altKey || metaKey) return false;
    if (key === 'Tab' || key === 'ArrowRight') {
      this.suggest(null);
      this.insert(suggestion);
    } else if (key === 'Escape') this.actions.dismissed();
    else return false;
    event.preventDefault();
    return true;
  }
}
