/*
 * Keeps one row for each subagent at work and sends the whole list of a session again after every
 * change, so the receiver needs no earlier message. `start` gives the id that `tool`, `addTokens`
 * and `end` expect.
 */
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { LiveSubagent } from '../../shared/messages/views.ts';

type Row = LiveSubagent & { parentSessionId: string };

/** The subagents at work, as the page lists them. */
export class LiveSubagents {
  private readonly emit: (output: EngineOutput) => void;
  private readonly runningTasks: (sessionId: string) => number;
  private readonly rows = new Map<string, Row>();
  private count = 0;

  constructor(emit: (output: EngineOutput) => void, runningTasks: (sessionId: string) => number) {
    this.emit = emit;
    this.runningTasks = runningTasks;
  }

  /** Gives the row's id: the task's, or one of its own for a subagent that the run waits for. */
  start(taskId: string | null, parentSessionId: string, name: string, description: string): string {
    this.count += 1;
    // Tasks raise the count as well: after one task, the first subagent without a task is `sub-2`.
    const id = taskId ?? `sub-${this.count}`;
    const background = taskId !== null;
    const startedAt = Date.now();
    this.rows.set(id, {
      id,
      name,
      description,
      background,
      tool: null,
      tokens: 0,
      startedAt,
      parentSessionId,
    });
    this.send(parentSessionId);
    return id;
  }

  tool(id: string, text: string | null): void {
    this.change(id, row => {
      row.tool = text;
    });
  }

  addTokens(id: string, count: number): void {
    this.change(id, row => {
      row.tokens += count;
    });
  }

  end(id: string): void {
    const row = this.rows.get(id);
    // Deleted before sending, so that the list goes out without it. Ending twice sends nothing the
    // second time.
    this.rows.delete(id);
    if (row) this.send(row.parentSessionId);
  }

  has(parentSessionId: string): boolean {
    return [...this.rows.values()].some(row => row.parentSessionId === parentSessionId);
  }

  send(sessionId: string): void {
    // The parent's id is only for filtering and is left out of what is sent.
    const live = [...this.rows.values()].flatMap(({ parentSessionId, ...row }) =>
      parentSessionId === sessionId ? [row] : [],
    );
    this.emit({ type: 'subagents.live', sessionId, live, running: this.runningTasks(sessionId) });
  }

  private change(id: string, edit: (row: Row) => void): void {
    const row = this.rows.get(id);
    // News of a subagent that has already ended is dropped and does not bring its row back.
    if (!row) return;
    edit(row);
    this.send(row.parentSessionId);
  }
}
