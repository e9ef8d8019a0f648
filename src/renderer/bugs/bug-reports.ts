/*
 * Runs the bug report dialog as three steps: the list of earlier reports, the form, and a last
 * question before sending. `step` says which is shown, and each step puts its own title, body and
 * buttons into the dialog through `show`. One `WorkStatus` serves both the preparing of pictures
 * and the sending; its changes come back through `drawButtons`, and its `busy` holds off a second
 * sending and the way back. The form outlives closing and is replaced only after a report has been
 * sent.
 */
import type { BugForm, BugRecord } from '../../shared/bug-report.ts';
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { DispatchCall } from '../../shared/messages/page-requests.ts';
import { codePointLength } from '../../shared/text/code-points.ts';
import { safeOneLine } from '../../shared/text/safe-text.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { type Ask, WorkStatus } from '../dispatch/view.ts';
import { closeButton, openDialog, whenClosed } from '../dom/dialog.ts';
import { isComposing, makeButton, makeElement } from '../dom/elements.ts';
import { holdsText } from '../images/pasted.ts';
import type { KeptFields } from '../kept-fields.ts';
import { ReportForm, secretsIn } from './report-form.ts';
import { ReportList } from './report-list.ts';
import { bugKindLabel, bugProductLabel, bugStatusLabel } from './report-table.ts';
import { thumbnails } from './screenshots.ts';

/**
 * Serves as the id of the dialog element, by which `open` sees that it is already there, and as
 * the name under which the form's fields are kept.
 */
const id = 'bug-report';

export type BugReportsPage = { ask: Ask; captureWindow: DesktopApi['captureWindow']; fields: KeptFields };

/**
 * Shows what the user has reported, and takes a new report: the list, the form, and the question before it is sent. What
 * is half written outlives the dialog, and all of it but the pictures the window.
 */
export class BugReports {
  private readonly page: BugReportsPage;
  /**
   * Set by `open` alone. Later steps drop what `show` returns, while `isOnTop` and `submit` go on
   * using this element, so the dialog must stay the same one from step to step.
   */
  private dialog!: HTMLDialogElement;
  private list!: ReportList;
  /** Of the form and of sending it. */
  private readonly status = new WorkStatus(() => this.drawButtons());
  private form: ReportForm;
  /**
   * Must be set before `show` is called, which reads it to decide whether Escape may close the
   * dialog.
   */
  private step: 'list' | 'form' | 'question' = 'list';
  private readonly check = makeButton('primary apart', catalogText('desktop.bug.send'), () => this.ask());
  private readonly back = makeButton('plain closes', catalogText('desktop.bug.back'), () => this.write());
  private readonly send = makeElement('button', 'primary apart', catalogText('desktop.bug.sendNow'));

  constructor(page: BugReportsPage) {
    this.page = page;
    this.form = this.newForm();
    this.check.title = catalogText('desktop.win.bug.sendTitle');
    this.send.type = 'button';
  }

  open(): void {
    if (document.getElementById(id)) return;
    // A report may still be on its way from before the dialog was closed; its message then stays.
    if (!this.status.busy) this.status.clear();
    this.list = new ReportList(this.page.ask);
    this.dialog = this.showList();
    if (this.form.isBegun) this.write();
    this.list.load();
    // The listeners sit on the document and would outlive the dialog. Aborting on close takes both
    // away; otherwise each opening would add another pair.
    const closed = new AbortController();
    const { signal } = closed;
    whenClosed(this.dialog, () => closed.abort());
    // A click beside the fields takes the focus out of the dialog, and with it what is typed and pasted.
    document.addEventListener('keydown', event => this.onKey(event), { signal });
    document.addEventListener('paste', event => this.onPaste(event), { signal });
  }

  private newForm(): ReportForm {
    const { captureWindow, fields } = this.page;
    const form = new ReportForm({ status: this.status, captureWindow, submit: () => this.ask() });
    // It belongs to no session.
    fields.keep('', id, form.fields);
    return form;
  }

  private show(title: string, body: HTMLElement[], buttons: HTMLButtonElement[]): HTMLDialogElement {
    const dialog = openDialog({ id, title, large: true, body, buttons });
    // From the others Escape leads back, and closes nothing while a report is on its way.
    dialog.setAttribute('closedby', this.step === 'list' ? 'closerequest' : 'none');
    return dialog;
  }

  private showList(): HTMLDialogElement {
    this.step = 'list';
    const write = makeButton('primary apart', catalogText('desktop.win.bug.newReport'), () => {
      this.list.status.clear();
      this.write(this.form.product);
    });
    const buttons = [closeButton(catalogText('desktop.dialog.close')), write];
    return this.show(catalogText('desktop.bug.heading'), this.list.content, buttons);
  }

  /**
   * The default is looked up at each call, so it is the text box of the present form, even after
   * `submit` has put a new one in place.
   */
  private write(start: HTMLElement = this.form.text): void {
    this.step = 'form';
    const cancel = makeButton('plain closes', catalogText('common.dialog.cancel'), () => this.leave());
    this.show(catalogText('desktop.win.bug.newHeading'), this.form.content, [cancel, this.check]);
    this.drawButtons();
    start.focus();
  }

  /**
   * Leaves the form as it is: what was written is there again when the user comes back to it.
   */
  private leave(): void {
    this.status.clear();
    this.showList();
  }

  /** Once more before it is sent, if there is nothing to mend. */
  private ask(): void {
    // Ctrl+Enter in the text box leads here too, and a disabled button does not stop that.
    if (this.status.busy) return;
    const form = this.form.check();
    if (typeof form === 'string') {
      this.status.fail(form);
      return;
    }
    this.status.clear();
    this.step = 'question';
    // Assigned rather than added as a listener: each time the question is asked, the handler for
    // the earlier contents is replaced. With listeners, going back and asking twice would send two
    // reports.
    this.send.onclick = () => this.submit(form);
    const title = catalogText('desktop.win.bug.confirmHeading');
    this.show(title, [...questionOf(form), this.status.line], [this.back, this.send]);
    this.send.focus();
  }

  private submit(form: BugForm): void {
    const { kind, ...report } = form;
    const beginning = catalogText('desktop.bug.sendFailed', { why: '' });
    void this.status.work(async () => {
      this.status.say(catalogText('desktop.win.bug.busy'));
      // The kind goes along only when it is not the usual one: a report of kind `bug` is sent
      // without the field.
      const call = { call: 'bugReport', ...report, ...(kind === 'bug' ? {} : { kind }) };
      try {
        const sent = await this.page.ask<BugRecord>(call as DispatchCall);
        const news = { kind: bugKindLabel(sent.kind), status: safeOneLine(bugStatusLabel(sent.status)) };
        this.status.clear();
        // Comes before `newForm`, which keeps the new fields under the same name; the other way
        // round, the new form's fields would be the ones forgotten.
        this.page.fields.forget('', id);
        this.form = this.newForm();
        // The user may have closed the dialog meanwhile. The form is new all the same, so the next
        // opening starts with the list.
        if (!this.dialog.open) return;
        this.showList();
        this.list.load(catalogText('desktop.bug.submitted', news));
      } catch (error) {
        // The form has not been replaced yet, so everything written is still in it. The error is
        // thrown on for `status.work` to deal with.
        if (this.dialog.open) this.write();
        throw error;
      }
    }, beginning);
  }

  private drawButtons(): void {
    for (const button of [this.check, this.back, this.send]) button.disabled = this.status.busy;
    this.form.render();
  }

  /**
   * Goes by the order in the document: of several open dialogs, the last one found counts as the
   * top.
   */
  private get isOnTop(): boolean {
    return [...document.querySelectorAll('dialog[open]')].at(-1) === this.dialog;
  }

  private onKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    // In the list, Escape is left to the dialog itself, and with an open select it belongs to
    // that.
    if (this.step === 'list' || !this.isOnTop || document.querySelector('select:open')) return;
    event.preventDefault();
    // Checked after `preventDefault`, so these presses are swallowed too. A held key thus goes
    // back one step, from the question to the form, and not on to the list.
    if (event.repeat || this.status.busy) return;
    if (this.step === 'question') this.write();
    else this.leave();
  }

  private onPaste(event: ClipboardEvent): void {
    const images = [...(event.clipboardData?.files ?? [])].filter(({ type }) => type.startsWith('image/'));
    if (this.step !== 'form' || !this.isOnTop || images.length === 0) return;
    // A copy from some programs holds both text and a picture. In a text field the text wins and
    // the browser pastes it as usual.
    if ((event.target as Element).matches('input, textarea') && holdsText(event.clipboardData!)) return;
    event.preventDefault();
    this.form.add(images);
  }
}

/**
 * Shows the title on one line and of the body only its length. The warning about likely secrets is
 * given again here, as the last chance to go back.
 */
function questionOf({ kind, product, title, body, images }: BugForm): HTMLElement[] {
  const summary = catalogText('desktop.win.bug.summary', {
    kind: bugKindLabel(kind),
    product: bugProductLabel(product),
    code: product,
    title: safeOneLine(title),
    chars: codePointLength(body),
    n: images.length,
  });
  const shots = makeElement('div', 'bug-shots');
  shots.append(...thumbnails(images));
  const hints = secretsIn(title, body);
  return [
    makeElement('pre', 'report', summary),
    shots,
    ...(hints ? [makeElement('p', 'problem-line', catalogText('desktop.bug.confirmWarn', { hints }))] : []),
    makeElement('p', 'muted', catalogText('desktop.win.bug.confirmNote')),
  ];
}
