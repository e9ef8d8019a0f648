import type { Answers } from '../answers.ts';
import type { SettingChange } from '../settings/answers.ts';
import type { AheadOf } from './run-start.ts';
import type { Runs } from './runs.ts';

/** While the user clicks through models and modes, none of their programs is worth starting. */
const settleMs = 300;

/** Has the program of a command-line model running before the first prompt is sent. */
export class WarmUp {
  private readonly runs: Runs;
  private target: AheadOf | null = null;
  private timer: NodeJS.Timeout | undefined;

  constructor(runs: Runs) {
    this.runs = runs;
  }

  readonly answers: Answers<'model.warm'> = {
    'model.warm': target => {
      this.target = target;
      this.again();
    },
  };

  settingChanged = ({ key }: SettingChange): void => {
    if (key[0] === 'reasoning') this.again();
  };

  /** What the program is started with has changed. */
  again(): void {
    clearTimeout(this.timer);
    if (!this.target) return;
    this.timer = setTimeout(() => this.warm(), settleMs).unref();
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.target = null;
  }

  private warm(): void {
    try {
      if (this.target) this.runs.warm(this.target);
    } catch {
      // The prompt itself will say what is wrong.
    }
  }
}
