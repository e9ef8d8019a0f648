import { CliInterrupted, WrapperError } from '../../errors.ts';
import type { ModelRequest } from '../../types.ts';
import type { CliSession } from './cli-session.ts';

/** Starts a program for a request. The signal ends a start that nobody waits for any more. */
export type SessionStarter = (request: ModelRequest, signal?: AbortSignal) => Promise<CliSession>;

export type SessionStart = {
  starter: SessionStarter;
  request: ModelRequest;
  /** What `SessionLives.over` was when the program was first wanted. */
  over: AbortSignal;
};

/** A program that is being started ends as soon as it hears of a shutdown. */
const lastStartsMs = 2_000;
export const exitingText = '코딩 프로그램이 꺼졌습니다. 다시 켜거나 다른 모델을 고르세요';

/** Starts and ends programs, and knows which of them are still coming or going. */
export class SessionLives {
  private readonly starting = new Set<Promise<unknown>>();
  private readonly ending = new Set<Promise<void>>();
  private closing = new AbortController();

  /** Fires at the next shutdown: whatever was begun before may not come in any more. */
  get over(): AbortSignal {
    return this.closing.signal;
  }

  /** A program that arrives after a shutdown is ended before anybody has it. */
  start({ starter, request, over }: SessionStart, signal?: AbortSignal): Promise<CliSession> {
    const arriving = starter(request, signal ? AbortSignal.any([signal, over]) : over).then(
      agent => {
        if (!over.aborted) return agent;
        this.end(agent);
        throw new WrapperError(exitingText);
      },
      error => {
        throw over.aborted ? new WrapperError(exitingText) : error;
      },
    );
    const leave = () => void this.starting.delete(settled);
    const settled: Promise<void> = arriving.then(leave, leave);
    this.starting.add(settled);
    return arriving;
  }

  /** Fails as soon as the caller stops; the program that then comes too late is ended. */
  async startFor(call: SessionStart & { signal: AbortSignal }): Promise<CliSession> {
    throwIfAborted(call.signal);
    const starting = this.start(call, call.signal);
    try {
      return await unlessAborted(starting, call.signal);
    } catch (error) {
      starting.then(
        agent => this.end(agent),
        () => {},
      );
      throw error;
    }
  }

  end(agent: CliSession): void {
    const end = agent.kill().finally(() => this.ending.delete(end));
    this.ending.add(end);
  }

  /** Settles when nothing is left of the programs that were being started or ended. */
  async close(): Promise<void> {
    this.closing.abort();
    this.closing = new AbortController();
    await settlesWithin(lastStartsMs, Promise.all(this.starting));
    await Promise.all(this.ending);
  }
}

export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new CliInterrupted([]);
}

/** Waits, and fails as soon as the caller stops. */
export async function unlessAborted<T>(wanted: Promise<T>, signal: AbortSignal): Promise<T> {
  // Nobody may be there any more to hear how it fails.
  wanted.catch(() => {});
  throwIfAborted(signal);
  let leave = () => {};
  const stopped = new Promise<never>((_, reject) => {
    leave = () => reject(new CliInterrupted([]));
    signal.addEventListener('abort', leave, { once: true });
  });
  try {
    return await Promise.race([wanted, stopped]);
  } finally {
    signal.removeEventListener('abort', leave);
  }
}

/** False when it fails, or takes longer. */
export async function settlesWithin(ms: number, operation: Promise<unknown>): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<boolean>(resolve => {
    timer = setTimeout(resolve, ms, false);
  });
  const settled = operation.then(
    () => true,
    () => false,
  );
  const result = await Promise.race([settled, late]);
  clearTimeout(timer);
  return result;
}
