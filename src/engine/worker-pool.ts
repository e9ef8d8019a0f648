import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { ToolError } from '../shared/errors.ts';

/** Where the build puts the workers' programs: beside the engine's own. */
export const workerPrograms = { folder: __dirname };

/** A worker that was told to stop may end its task by itself for so long; then it is ended. */
const stopMs = 50;
const idleMs = 30_000;

/** Searched texts are soon dropped: with more room for them, workers would only take more memory. */
const resourceLimits = { maxYoungGenerationSizeMb: 4 };

export type TaskOptions = {
  signal: AbortSignal;
  limitMs: number;
  /** The error of a task that took longer. */
  tooSlow: string;
};

/** Runs tasks in worker threads, one task in each. Workers stay warm for a while, then they end. */
export class WorkerPool<Task> {
  private readonly program: string;
  /** The one used last is used next, so that the others can end. */
  private readonly idle: { worker: Worker; ending: NodeJS.Timeout }[] = [];
  private busy = 0;

  constructor(program: string) {
    this.program = program;
  }

  /** How many more tasks may well run now: most processors, one being left to the engine. */
  get room(): number {
    return Math.max(2, Math.min(8, availableParallelism() - 1)) - this.busy;
  }

  /** Always starts at once, also when there is no room. Fails with "cancelled" as soon as the signal fires. */
  run<Result>(task: Task, { signal, limitMs, tooSlow }: TaskOptions): Promise<Result> {
    if (signal.aborted) return Promise.reject(new ToolError('cancelled'));
    const worker = this.take();
    return new Promise((resolve, reject) => {
      const end = (warm: boolean) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', cancel);
        worker.off('message', answered).off('error', failed);
        this.busy -= 1;
        if (warm) this.keep(worker);
        else void worker.terminate();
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
