import type { ToolSchema } from '../../types.ts';
import { toolListDigest } from '../digests.ts';
import { removeCliTempDir } from '../process/cli-files.ts';
import type { CliProcess } from '../process/cli-process.ts';
import { LineQueue } from '../process/line-queue.ts';
import type { RpcRequests } from './rpc-requests.ts';

const answerMs = 30_000;

/** A conversation with a program that is sent requests: how it is opened, asked and ended. */
export abstract class RpcSession {
  protected abstract readonly proc: CliProcess;
  protected abstract readonly requests: RpcRequests;
  /** For whoever reads the turn. */
  protected readonly events = new LineQueue();
  private readonly folder: string;
  private readonly toolSet: string;
  private killing: Promise<void> | null = null;

  /** `folder` is the session's own, and goes with it. */
  protected constructor(folder: string, tools: readonly ToolSchema[]) {
    this.folder = folder;
    this.toolSet = toolListDigest(tools);
  }

  protected abstract newId(): string | number;
  protected abstract write(message: object): void;
  /** What the program has said before it ended. */
  protected abstract stopped(): Error;

  get dead(): boolean {
    return this.killing !== null || !this.proc.running;
  }

  get writing(): boolean {
    return this.proc.writing;
  }

  sameTools(tools: readonly ToolSchema[]): boolean {
    return toolListDigest(tools) === this.toolSet;
  }

  kill(): Promise<void> {
    this.killing ??= this.end();
    return this.killing;
  }

  /** An abort ends the program until the work is done. From then on it stops a turn, and the program stays. */
  protected async opening(work: () => Promise<void>, signal?: AbortSignal): Promise<void> {
    const leave = () => void this.kill();
    signal?.addEventListener('abort', leave, { once: true });
    if (signal?.aborted) leave();
    try {
      await work();
    } catch (error) {
      await this.kill();
      throw error;
    } finally {
      signal?.removeEventListener('abort', leave);
    }
  }

  protected get isKilled(): boolean {
    return this.killing !== null;
  }

  protected call(method: string, params: object, timeoutMs = answerMs): Promise<unknown> {
    if (this.killing) return Promise.reject(this.stopped());
    const id = this.newId();
    return this.requests.call(id, method, timeoutMs, () => this.write({ id, method, params }));
  }

  /** Nothing more comes from it. */
  protected programEnded(): void {
    this.events.end();
    this.requests.failAll(this.stopped());
  }

  private async end(): Promise<void> {
    this.events.end();
    const stopping = this.proc.stop();
    this.requests.failAll(this.stopped());
    await stopping;
    await removeCliTempDir(this.folder);
  }
}
