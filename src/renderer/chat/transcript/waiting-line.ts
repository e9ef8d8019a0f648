import { makeElement } from '../../dom/elements.ts';
import { durationText } from './times.ts';

/** Pauses shorter than this are nothing to tell of. */
const patienceMs = 700;
const countedMs = 10_000;
const modelText = '모델이 일하는 중';

/** The sign of life at the end of a conversation, where the next row will stand, while the model says nothing. */
export class WaitingLine {
  private readonly line = makeElement('div', 'msg-waiting');
  private readonly text = makeElement('span');
  private lastSign = 0;
  private awaited = modelText;
  /** What a judge waits for has to be said beside the call that he judges. */
  forService = false;

  constructor() {
    this.line.append(makeElement('span', 'dot working'), this.text);
  }

  /**
   * Something came from the model, or from the user: what he says brings no absent service back. The line keeps its room
   * until a row takes its place: nothing jumps.
   */
  sign(fromUser = false): void {
    this.lastSign = Date.now();
    if (!fromUser || !this.forService) this.await(modelText, false);
    this.line.classList.add('silent');
  }

  await(what: string, forService: boolean): void {
    this.awaited = what;
    this.forService = forService;
  }

  show(list: HTMLElement): void {
    const waited = Date.now() - this.lastSign;
    const text = `${this.awaited}${waited >= countedMs ? ` · ${durationText(waited / 1000)}` : ''}`;
    if (this.text.textContent !== text) this.text.textContent = text;
    this.line.classList.remove('silent');
    if (this.line.parentElement !== list) list.append(this.line);
  }

  showWhenSilent(list: HTMLElement): void {
    if (Date.now() - this.lastSign >= patienceMs) this.show(list);
  }

  remove(): void {
    this.line.remove();
  }
}
