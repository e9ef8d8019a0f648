/*
 * Holds the fields and pictures of one report and checks them on request. The elements are built
 * once in the constructor and handed out as `content`, so the form can leave the dialog and return
 * with everything in it. Pictures from files, pasting or capture go through `work`, which takes
 * them one after another and reports on the status shared with the owner. `render` redraws what
 * depends on the pictures and on that status, `hint` what depends on the text.
 */
import {
  type BugForm,
  type BugImage,
  type BugKind,
  bugKinds,
  bugProducts,
  bugReportBodyMax,
  bugReportImagesMax,
  bugReportTitleMax,
  checkBugForm,
  defaultBugProduct,
} from '../../shared/bug-report.ts';
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { codePointLength } from '../../shared/text/code-points.ts';
import { matchSecretHints } from '../../shared/text/secret-hints.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { messageBox, type WorkStatus } from '../dispatch/view.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import type { Field } from '../kept-fields.ts';
import { makeChoices } from '../settings/controls/choices.ts';
import { makeSelect } from '../settings/controls/select.ts';
import { addImages, captureWindow, thumbnails } from './screenshots.ts';

export type ReportFormPage = {
  status: WorkStatus;
  captureWindow: DesktopApi['captureWindow'];
  /** Ctrl+Enter in the longer text. */
  submit(): void;
};

/** What looks like a secret in a report, for the warnings. */
export const secretsIn = (title: string, body: string): string =>
  matchSecretHints(`${title}\n${body}`).join(', ');

/**
 * Makes a group of choices look like a single field, so that it can be kept and restored like the
 * others. Reading needs one choice to be checked.
 */
const chosenOf = (choices: HTMLInputElement[]): Field => ({
  get value() {
    return choices.find(({ checked }) => checked)!.value;
  },
  set value(value) {
    // Only ever checks the matching choice and leaves it to the group to let go of the earlier
    // one. A value that matches none, say a kept one that is no longer offered, changes nothing.
    for (const choice of choices) choice.checked ||= choice.value === value;
  },
});

/** Where a report is written. It keeps what is in it while other steps are shown. */
export class ReportForm {
  readonly product = makeSelect(bugProducts, defaultBugProduct);
  readonly text: HTMLTextAreaElement;
  readonly content: HTMLElement[];
  /** What the user has chosen and written, without the pictures. */
  readonly fields: Field[];
  private readonly page: ReportFormPage;
  private readonly kind: Field;
  /**
   * Changed in place and never replaced, since `addImages` is given this very array to fill.
   */
  private readonly images: BugImage[] = [];
  private readonly title = makeElement('input');
  private readonly secrets = makeElement('p', 'problem-line');
  private readonly counts = makeElement('span', 'muted apart');
  private readonly shotsName = makeElement('h3');
  private readonly shots = makeElement('div', 'bug-shots');
  private readonly files = makeElement('input');
  private readonly adders: HTMLButtonElement[];
  /**
   * The end of the queue in `work`; it starts out settled, so the first action need not wait.
   */
  private adding: Promise<void> = Promise.resolve();

  constructor(page: ReportFormPage) {
    this.page = page;
    const { product, title, files, shots } = this;
    const about = makeElement('div', 'bug-about');
    const productField = makeElement('label', 'field');
    productField.append(makeElement('span', '', catalogText('desktop.bug.product')), product);
    const kinds = makeChoices(catalogText('desktop.bug.kind'), bugKinds, 'bug', () => {});
    this.kind = chosenOf([...kinds.querySelectorAll('input')]);
    about.append(kinds, productField);

    title.type = 'text';
    title.placeholder = catalogText('desktop.win.bug.titlePlaceholder', { max: bugReportTitleMax });
    title.ariaLabel = catalogText('desktop.bug.titleLabel');
    title.addEventListener('input', () => this.hint());
    // `submit` is passed on without its object, so it must not rely on `this`.
    this.text = messageBox(catalogText('desktop.win.bug.bodyLabel'), () => this.hint(), page.submit);
    this.text.rows = 8;
    this.text.placeholder = catalogText('desktop.win.bug.bodyPlaceholder');
    this.secrets.role = 'status';
    const hints = makeElement('div', 'line');
    hints.append(this.secrets, this.counts);

    Object.assign(files, {
      type: 'file',
      accept: 'image/png,image/jpeg,image/webp,image/*',
      multiple: true,
      hidden: true,
    });
    files.addEventListener('change', () => {
      // Copied into an array first, because resetting the value below empties the input's own
      // list.
      this.add([...(files.files ?? [])]);
      // Else the same file could not be chosen again.
      files.value = '';
    });
    this.adders = [
      makeButton('plain apart', catalogText('desktop.bug.fromFile'), () => files.click()),
      makeButton('plain', catalogText('desktop.win.bug.captureNow'), () =>
        this.work(async () => addImages(this.images, [await captureWindow(page.captureWindow)])),
      ),
    ];
    const heading = makeElement('div', 'line heading');
    heading.append(this.shotsName, files, ...this.adders);
    const help = makeElement('p', 'muted', catalogText('desktop.win.bug.shotsHelp'));
    this.fields = [title, this.text, product, this.kind];
    this.content = [about, title, this.text, hints, heading, shots, help, page.status.line];
  }

  /**
   * Spaces alone do not count, nor does another product or kind: a form with the title "  " and no
   * picture is not begun, and the dialog then opens with the list.
   */
  get isBegun(): boolean {
    return this.images.length > 0 || `${this.title.value}${this.text.value}`.trim() !== '';
  }

  /** The report as it may be sent, or what has to be mended first. */
  check(): BugForm | string {
    const { product, title, text, images, kind } = this;
    // The pictures go out as a copy of the array, so that adding or removing some later does not
    // alter a report already checked.
    return checkBugForm(product.value, title.value, text.value, [...images], kind.value as BugKind);
  }

  /** Pictures that come while others are being prepared wait for them. */
  add(files: readonly Blob[]): void {
    // An empty choice is passed over, so the status does not flash up for nothing.
    if (files.length > 0) this.work(() => addImages(this.images, files));
  }

  /**
   * Has to run after each change of the status or the pictures; the owner calls it whenever the
   * status changes.
   */
  render(): void {
    const { images, page } = this;
    const { busy } = page.status;
    this.shotsName.textContent = catalogText('desktop.win.bug.shotsHeading', {
      n: images.length,
      max: bugReportImagesMax,
    });
    for (const button of this.adders) button.disabled = busy || images.length >= bugReportImagesMax;
    const remove = (image: BugImage) => {
      // The place is looked up at the press, as earlier removals may have moved the picture: with
      // the first of three gone, the third stands at index 1.
      images.splice(images.indexOf(image), 1);
      page.status.clear();
      this.render();
      // The pressed button has just been replaced along with its picture, so the focus needs a new
      // place.
      this.text.focus();
    };
    this.shots.replaceChildren(...thumbnails(images, { disabled: busy, action: remove }));
    this.hint();
  }

  /**
   * Hangs each action on the end of the one before. If two files are pasted and a capture is asked
   * for at once, the capture starts when the files are done, and the pictures keep the order in
   * which they were asked for.
   */
  private work(action: () => Promise<void>): void {
    const { status } = this.page;
    this.adding = this.adding.then(() =>
      status.work(async () => {
        status.say(catalogText('desktop.win.bug.busy'));
        await action();
        status.clear();
      }),
    );
  }

  /**
   * Searches the text as typed for secrets but counts it trimmed: a title of " ab " counts as 2.
   * With nothing found, the warning is emptied.
   */
  private hint(): void {
    const [title, body] = [this.title.value, this.text.value];
    const hints = secretsIn(title, body);
    this.secrets.textContent = hints && catalogText('desktop.win.bug.secretWarn', { hints });
    this.counts.textContent = catalogText('desktop.bug.counts', {
      title: codePointLength(title.trim()),
      titleMax: bugReportTitleMax,
      body: codePointLength(body.trim()),
      bodyMax: bugReportBodyMax,
    });
  }
}
