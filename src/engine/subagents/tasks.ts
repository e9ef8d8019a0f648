import { randomBytes } from 'node:crypto';
import { ToolError } from '../../shared/errors.ts';
import type { RunCosts } from '../runs/run-state.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { taskNotificationPrefix } from '../sessions/view/view-items.ts';
import { pastTasks } from './past-tasks.ts';

export type TaskStatus = 'running' | 'completed' | 'failed' | 'cancelled';

/** A subagent that works on while the main agent does something else. */
export type BackgroundTask = {
  id: string;
  parentSessionId: string;
  subagent: string;
  description: string;
  status: TaskStatus;
  result: string;
  /** Empty until its session is made. */
  transcript: string;
  /** Model calls so far. */
  turns: number;
  started: Date;
};

type Kept = { task: BackgroundTask; abort: AbortController; announced: boolean; costs: RunCosts | null };

export type TaskNotice = {
  text: string;
  ids: string[];
  /** What the announced tasks have used, for the run that takes the notice. */
  costs: RunCosts[];
};

const mostRunning = 20;
const previewLength = 300;

/** Every background task of this engine, also those that have ended, in the order in which they were started. */
export class BackgroundTaskRegistry {
  private tasks: Kept[] = [];

  start(parentSessionId: string, subagent: string, description: string): { id: string; signal: AbortSignal } {
    if (this.running(null).length >= mostRunning) {
      throw new ToolError(`subagent: background task cap reached (${mostRunning} running)`);
    }
    let id: string;
    do id = randomBytes(4).toString('hex');
    while (this.find(id, null));
    const abort = new AbortController();
    const task: BackgroundTask = {
      id,
      parentSessionId,
      subagent,
      description,
      status: 'running',
      result: '',
      transcript: '',
      turns: 0,
      started: new Date(),
    };
    this.tasks.push({ task, abort, announced: false, costs: null });
    return { id, signal: abort.signal };
  }

  /** Takes over what a session's transcript tells of its tasks, so that none ends without a word. */
  recall(parentSessionId: string, records: TranscriptRecord[]): void {
    for (const { task, announced } of pastTasks(parentSessionId, records)) {
      const known = this.find(task.id, parentSessionId);
      if (known) known.announced ||= announced;
      else this.tasks.push({ task, abort: new AbortController(), announced, costs: null });
    }
  }

  /** The conversation goes on in another session, and so does the news for it. */
  move(from: string, to: string): void {
    for (const { task } of this.tasks) if (task.parentSessionId === from) task.parentSessionId = to;
  }

  forget(parentSessionId: string): void {
    this.tasks = this.tasks.filter(({ task }) => task.parentSessionId !== parentSessionId);
  }

  setTranscript(id: string, path: string): void {
    const task = this.atWork(id)?.task;
    if (task) task.transcript = path;
  }

  turn(id: string): void {
    const task = this.atWork(id)?.task;
    if (task) task.turns += 1;
  }

  /** True when the task was running until now. */
  finish(
    id: string,
    status: Exclude<TaskStatus, 'running'>,
    result: string,
    costs: RunCosts | null = null,
  ): boolean {
    const kept = this.atWork(id);
    if (!kept) return false;
    Object.assign(kept.task, { status, result });
    kept.costs = costs;
    return true;
  }

  /** False when it has already ended. The task itself says when it is over. */
  cancel(id: string, parentSessionId: string | null): boolean {
    const kept = this.find(id, parentSessionId);
    if (!kept) throw new ToolError(`subagent: unknown task "${id}"`);
    if (kept.task.status !== 'running') return false;
    kept.abort.abort();
    return true;
  }

  cancelAll(): void {
    for (const { task, abort } of this.tasks) if (task.status === 'running') abort.abort();
  }

  get(id: string, parentSessionId: string | null): BackgroundTask | null {
    const kept = this.find(id, parentSessionId);
    return kept ? { ...kept.task } : null;
  }

  list(parentSessionId: string | null): BackgroundTask[] {
    return this.tasks.flatMap(({ task }) => (belongs(task, parentSessionId) ? [{ ...task }] : []));
  }

  runningCount(parentSessionId: string): number {
    return this.running(parentSessionId).length;
  }

  /** Some task has ended that was not announced yet. */
  hasNews(parentSessionId: string): boolean {
    return this.unannounced(parentSessionId).length > 0;
  }

  /** Announces each ended task once. */
  drainNotifications(parentSessionId: string): TaskNotice | null {
    const ended = this.unannounced(parentSessionId);
    if (ended.length === 0) return null;
    for (const kept of ended) kept.announced = true;
    const blocks = ended.map(({ task }) => taskNotification(task));
    const others = this.running(parentSessionId).map(({ id }) => id);
    if (others.length > 0) {
      const ids = others.join(', ');
      blocks.push(
        `${others.length} other task(s) still running (ids: ${ids}) — do not assume their results.`,
      );
    }
    return {
      text: blocks.join('\n\n'),
      ids: ended.map(({ task }) => task.id),
      costs: ended.flatMap(({ costs }) => (costs ? [costs] : [])),
    };
  }

  private unannounced(parentSessionId: string): Kept[] {
    return this.tasks.filter(
      ({ task, announced }) => belongs(task, parentSessionId) && task.status !== 'running' && !announced,
    );
  }

  private running(parentSessionId: string | null): BackgroundTask[] {
    return this.list(parentSessionId).filter(({ status }) => status === 'running');
  }

  /** A copied session knows the tasks of the other one by the same ids. */
  private find(id: string, parentSessionId: string | null): Kept | undefined {
    return this.tasks.find(({ task }) => task.id === id && belongs(task, parentSessionId));
  }

  private atWork(id: string): Kept | undefined {
    return this.tasks.find(({ task }) => task.id === id && task.status === 'running');
  }
}

const belongs = (task: BackgroundTask, parentSessionId: string | null) =>
  parentSessionId === null || task.parentSessionId === parentSessionId;

const taskNotification = ({ id, subagent, status, result }: BackgroundTask): string =>
  `${taskNotificationPrefix} task_id=${id} subagent=${subagent} status=${status}\n${result}`;

export function taskStatusLine(task: BackgroundTask): string {
  const { id, subagent, status, turns, started, description, result, transcript } = task;
  // By the user's clock, as all that the model is told of days.
  const time = started.toTimeString().slice(0, 8);
  let line = `task_id=${id} subagent=${subagent} status=${status} turns=${turns} started=${time}`;
  if (description) line += ` description="${description.replace(/["\\]/g, '\\$&')}"`;
  if (result) {
    line += `\nresult: ${result.length > previewLength ? `${result.slice(0, previewLength)}…` : result}`;
  }
  return transcript ? `${line}\ntranscript: ${transcript}` : line;
}
