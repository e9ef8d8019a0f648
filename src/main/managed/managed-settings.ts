/*
 * Keeps the result of the last reading of the administrator's file and answers the page from it.
 * The file is read once at construction and again only on `managedRecheck`, so an edit has no
 * effect before that.
 */
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import { readManagedSettings } from './managed-file.ts';

/**
 * Whether the administrator's settings can be used. While they cannot, nothing starts that would run without what
 * they forbid.
 */
export class ManagedSettings {
  readonly answers: PageAnswers<'managedState' | 'managedRecheck'> = {
    managedState: async () => this.state,
    managedRecheck: async () => {
      // Taken before the new reading replaces `problem`; afterwards the change could not be seen.
      const blocked = this.blocked;
      this.problem = readManagedSettings(this.file);
      this.log('managed settings', { problem: this.blocked });
      // Runs only on the step from blocked to free, and before the page has its answer.
      if (blocked && !this.blocked) this.onMended();
      return this.state;
    },
  };
  private readonly file: string;
  private readonly log: HostDeps['log'];
  private readonly onMended: () => void;
  private problem: string | null;

  constructor({ managedFile, log }: Pick<HostDeps, 'managedFile' | 'log'>, onMended: () => void) {
    this.file = managedFile;
    this.log = log;
    this.onMended = onMended;
    this.problem = readManagedSettings(managedFile);
    if (this.blocked) log('managed settings', { problem: true });
  }

  get blocked(): boolean {
    return this.problem !== null;
  }

  private get state() {
    return { problem: this.problem, file: this.file };
  }
}
