/*
 * Shows the user's own bug reports with their count and a button that fetches them again. `load`
 * queues a request and keeps the answer in `reports`; `render`, handed to the status as its
 * callback, redraws from that field and the busy state. Nothing is fetched until `load` runs.
 */
import type { BugRecord } from '../../shared/bug-report.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { waitingLine } from '../dialogs/waiting.ts';
import { type Ask, headingWith, WorkStatus } from '../dispatch/view.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { reportTable } from './report-table.ts';

/** What the user has reported so far. */
export class ReportList {
  readonly content: HTMLElement[];
  readonly status = new WorkStatus(() => this.render());
  private readonly ask: Ask;
  private readonly count = makeElement('span', 'muted');
  private readonly refresh = makeButton('plain', catalogText('desktop.bug.refresh'), () => this.load());
  private readonly list = makeElement('div');
  /**
   * Null until the first answer, unlike an empty array, which means that nothing was reported.
   */
  private reports: BugRecord[] | null = null;
  private loading: Promise<void> = Promise.resolve();

  constructor(ask: Ask) {
    this.ask = ask;
    const heading = headingWith(catalogText('desktop.win.bug.mine'), this.refresh);
    // Comes after `headingWith`, since `before` does nothing for a button that has no parent yet.
    this.refresh.before(this.count);
    const intro = makeElement('p', 'muted', catalogText('desktop.win.bug.intro'));
    this.content = [intro, heading, this.list, this.status.line];
  }

  /** `news` stands below the list until something else is to be said. */
  load(news = ''): void {
    // Each load starts after the one before has settled, so an older answer cannot replace a newer
    // one.
    this.loading = this.loading.then(() =>
      this.status.work(async () => {
        this.status.say(news);
        this.reports = await this.ask<BugRecord[]>({ call: 'bugMine' });
      }),
    );
  }

  private render(): void {
    const { reports, refresh, count, list, status } = this;
    refresh.disabled = status.busy;
    count.textContent = reports && catalogText('desktop.win.bug.count', { n: reports.length });
    // Reports already loaded stay in view during a refresh; the waiting line needs `reports` to be
    // null.
    if (reports?.length) list.replaceChildren(reportTable(reports));
    else if (reports) list.replaceChildren(makeElement('p', 'muted', catalogText('desktop.win.bug.none')));
    else list.replaceChildren(...(status.busy ? [waitingLine(catalogText('desktop.bug.loading'))] : []));
  }
}
