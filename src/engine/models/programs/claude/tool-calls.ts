import type { PlainRecord } from '../../../../shared/checks.ts';
import { canonicalJson } from '../digests.ts';
import type { ToolAnswer } from '../sessions/cli-session.ts';
import type { ToolUse } from './turn-reader.ts';

/** How long a call waits for the very announcement it belongs to, before one of the same name will do. */
const exactMatchMs = 1_000;

/** What a call at the bridge is answered with; null when there is nobody any more who could. */
export type ToolResult = Omit<ToolAnswer, 'id'>;

type Announced = { id: string; name: string; input: string; claimed: boolean };
type Waiting = {
  name: string;
  input: string;
  toolId: string;
  patient: boolean;
  timer: NodeJS.Timeout;
  reply: (result: ToolResult | null) => void;
};

/**
 * Brings together what comes in any order: the calls that the program has announced in its output, the same calls as
 * they arrive at the bridge, where they have no id, and the engine's results.
 */
export class ToolCalls {
  private uses: Announced[] = [];
  private waits: Waiting[] = [];
  private readonly results = new Map<string, ToolResult>();
  private closed = false;

  announce({ id, name, input }: ToolUse): void {
    this.uses.push({ id, name, input: canonicalJson(input), claimed: false });
    this.settle();
  }

  /** A call at the bridge; answered once its result is there. */
  wait(name: string, input: PlainRecord): Promise<ToolResult | null> {
    if (this.closed) return Promise.resolve(null);
    return new Promise(reply => {
      const wait: Waiting = {
        name,
        input: canonicalJson(input),
        toolId: '',
        patient: true,
        timer: setTimeout(() => {
          wait.patient = false;
          this.settle();
        }, exactMatchMs).unref(),
        reply,
      };
      this.waits.push(wait);
      this.settle();
    });
  }

  answer({ id, ...result }: ToolAnswer): void {
    this.results.set(id, result);
    this.settle();
  }

  /** Answers all that waits, and forgets everything that was announced. */
  drop(result: ToolResult | null): void {
    const { waits } = this;
    this.waits = [];
    this.uses = [];
    this.results.clear();
    for (const wait of waits) finish(wait, result);
  }

  close(): void {
    this.closed = true;
    this.drop(null);
  }

  private settle(): void {
    for (const use of this.uses) use.claimed = false;
    for (const wait of this.waits) wait.toolId = '';
    for (const wait of this.waits) this.match(wait, use => use.input === wait.input);
    for (const wait of this.waits) if (!wait.toolId && !wait.patient) this.match(wait, () => true);
    this.waits = this.waits.filter(wait => {
      const result = this.results.get(wait.toolId);
      if (!result) return true;
      this.results.delete(wait.toolId);
      this.uses = this.uses.filter(({ id }) => id !== wait.toolId);
      finish(wait, result);
      return false;
    });
  }

  private match(wait: Waiting, fits: (use: Announced) => boolean): void {
    const found = this.uses.find(use => !use.claimed && use.name === wait.name && fits(use));
    if (!found) return;
    found.claimed = true;
    wait.toolId = found.id;
  }
}

function finish({ timer, reply }: Waiting, result: ToolResult | null): void {
  clearTimeout(timer);
  reply(result);
}
