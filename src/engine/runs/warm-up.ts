import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';
import type { AheadOf } from './run-start.ts';

/** While the user clicks through models and modes, none of their programs is worth starting. */
const settleMs = 300;

type StartAhead = (target: AheadOf, isWanted: () => boolean) => Promise<void>;

/** Has the program of a command-line model running before the first prompt is sent. */
export class WarmUp {
  private readonly start: StartAhead;
  private target: AheadOf | null = null;
  private timer: NodeJS.Timeout | undefined;

  constructor(start: StartAhead) {
    this.start = start;
  }

  readonly answers: Answers<'model.warm'> = {
    'model.warm': target => {
      this.target = target;
      this.again();
    },
  };

  /** Models and settings, tools and rules: when the page hears of others, the program has to be another, too. */
  told({ type }: EngineOutput): void {
    if (type === 'models.rows' || type === 'mcp.view' || type === 'permissions.view') this.again();
  }

  private again(): void {
    clearTimeout(this.timer);
    if (!this.target) return;
    this.timer = setTimeout(() => this.warm(), settleMs).unref();
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.target = null;
  }

  private warm(): void {
    const { target } = this;
    // The prompt itself will say what is wrong.
    if (target) this.start(target, () => this.target === target).catch(() => {});
  }
}
