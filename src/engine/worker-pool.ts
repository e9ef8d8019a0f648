import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { ToolError } from '../shared/errors.ts';

/** Where the build puts the workers' programs: beside the engine's own. */
export const workerPrograms = { folder: __dirname };

/** A worker that was told to stop may end its task by itself for so long; then it is ended. */
const stopMs = 50;
const idleMs = 30_000;
/** Most processors, one being left to the engine. */
const mostOfSession = Math.max(2, Math.min(8, availableParallelism() - 1));
/** A session whose tasks all take long does not keep another from its first one. */
const mostWorkers = mostOfSession + 1;

/** Searched texts are soon dropped: with more room for them, workers would only take more memory. */
const resourceLimits = { maxYoungGenerationSizeMb: 4 };

export type TaskOptions = {
  /** Whose task it is: where tasks wait for room, sessions take turns. */
  session: string;
  /** The task goes on with a call that has begun, so it comes before the session's new calls. */
  goesOn?: boolean;
  signal: AbortSignal;
  /** From the task's start: what it waits for room does not count. */
  limitMs: number;
  /** The error of a task that took longer. */
  tooSlow: string;
};

/** Starts a task that has waited. */
type Start = () => void;

type SessionTasks = { running: number; begun: Set<Start>; fresh: Set<Start> };

/** Which task is next when there is room. */
class WaitingTasks {
  /** Those whose turn comes first stand first. */
  private readonly sessions = new Map<string, SessionTasks>();

  add(start: Start, { session, goesOn }: TaskOptions) {
    const tasks = this.sessions.get(session) ?? { running: 0, begun: new Set(), fresh: new Set() };
    this.sessions.set(session, tasks);
    tasks[goesOn ? 'begun' : 'fresh'].add(start);
  }

  next(): Start | null {
    for (const [session, tasks] of this.sessions) {
      const [start] = tasks.begun.size > 0 ? tasks.begun : tasks.fresh;
      if (!start || tasks.running === mostOfSession) continue;
      tasks.running += 1;
      this.sessions.delete(session);
      this.sessions.set(session, tasks);
      this.remove(start, session);
      return start;
    }
    return null;
  }

  ended(session: string) {
    this.sessions.get(session)!.running -= 1;
    this.forget(session);
  }

  remove(start: Start, session: string) {
    const tasks = this.sessions.get(session);
    tasks?.begun.delete(start);
    tasks?.fresh.delete(start);
    this.forget(session);
  }

  private forget(session: string) {
    const tasks = this.sessions.get(session);
    if (tasks && tasks.running + tasks.begun.size + tasks.fresh.size === 0) this.sessions.delete(session);
  }
}

/**
 * Runs tasks in worker threads, one task in each, and lets those wait that find no room. Workers stay warm for a
 * while, then they end.
 */
export class WorkerPool<Task> {
  private readonly program: string;
  /** The one used last is used next, so that the others can end. */
  private readonly idle: { worker: Worker; ending: NodeJS.Timeout }[] = [];
  private busy = 0;
  private readonly waiting = new WaitingTasks();

  constructor(program: string) {
    this.program = program;
  }

  /** Fails with "cancelled" as soon as the signal fires. */
  run<Result>(task: Task, options: TaskOptions): Promise<Result> {
    const { signal } = options;
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.waiting.remove(start, options.session);
        reject(new ToolError('cancelled'));
      };
      const start = () => {
        signal.removeEventListener('abort', leave);
        this.start<Result>(task, options).then(resolve, reject);
      };
      if (signal.aborted) return leave();
      signal.addEventListener('abort', leave, { once: true });
      this.waiting.add(start, options);
      this.fill();
    });
  }

  private fill() {
    while (this.busy < mostWorkers) {
      const start = this.waiting.next();
      if (!start) return;
      start();
    }
  }

  private start<Result>(task: Task, { session, signal, limitMs, tooSlow }: TaskOptions): Promise<Result> {
    const worker = this.take();
    return new Promise((resolve, reject) => {
      const end = (warm: boolean) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', cancel);
        worker.off('message', answered).off('error', failed);
        this.busy -= 1;
        if (warm) this.keep(worker);
        else void worker.terminate();
        this.waiting.ended(session);
        this.fill();
      };
      const answered = (result: Result) => {
        end(true);
        resolve(result);
      };
      const failed = (error: Error) => {
        end(false);
        reject(error);
      };
      const cancel = () => {
        reject(new ToolError('cancelled'));
        clearTimeout(timer);
        timer = setTimeout(end, stopMs, false);
      };
      let timer = setTimeout(failed, limitMs, new ToolError(tooSlow));
      signal.addEventListener('abort', cancel, { once: true });
      worker.on('message', answered).on('error', failed);
      worker.postMessage(task);
    });
  }

  private take(): Worker {
    this.busy += 1;
    const warm = this.idle.pop();
    if (!warm) {
      const worker = new Worker(join(workerPrograms.folder, `${this.program}.js`), { resourceLimits });
      // Between tasks nobody listens, and an error that nobody hears would end the engine.
      return worker.on('error', () => {});
    }
    clearTimeout(warm.ending);
    warm.worker.ref();
    return warm.worker;
  }

  private keep(worker: Worker) {
    worker.unref();
    const entry = {
      worker,
      ending: setTimeout(() => {
        this.idle.splice(this.idle.indexOf(entry), 1);
        void worker.terminate();
      }, idleMs).unref(),
    };
    this.idle.push(entry);
  }
}
