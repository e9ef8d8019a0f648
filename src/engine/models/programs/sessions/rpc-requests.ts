/*
 * Matches a program's answers to the requests that were sent to it, by their ids. `call` files
 * each request with a timer and then sends it; an answer through `settle`, the timer, a failing
 * send or `failAll` ends the wait. Whichever comes first removes the entry, so what comes later
 * finds nothing to settle.
 */
import type { PlainRecord } from '../../../../shared/checks.ts';
import { recordOf, textOf } from '../../../../shared/loose-json.ts';
import { WrapperError } from '../../errors.ts';

/** A program's refusal of a request. */
export class RpcRefusal extends WrapperError {
  /**
   * 0 when the refusal carries no finite number.
   */
  readonly code: number;
  readonly rpcMessage: string;

  constructor(place: string, error: unknown) {
    const { code, message } = recordOf(error);
    const said = textOf(message) || 'failed';
    super(`${place}: ${said}`);
    this.code = typeof code === 'number' && Number.isFinite(code) ? code : 0;
    this.rpcMessage = said;
  }
}

type Waiting = {
  place: string;
  timer: NodeJS.Timeout;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
};

/** The requests to a program that wait for their answers. */
export class RpcRequests {
  /** One has waited in vain. */
  timedOut = false;
  private readonly title: string;
  private readonly waiting = new Map<unknown, Waiting>();

  /** `title` begins every error. */
  constructor(title: string) {
    this.title = title;
  }

  /** Sends a request and waits for its answer. */
  call(id: string | number, method: string, timeoutMs: number, send: () => void): Promise<unknown> {
    const place = `${this.title}: ${method}`;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.timedOut = true;
        this.waiting.delete(id);
        reject(new WrapperError(`${place}: no answer in ${Math.round(timeoutMs / 1_000)}s`));
      }, timeoutMs);
      // Filed before sending, so that an answer which arrives while `send` still runs finds its
      // promise.
      this.waiting.set(id, { place, timer, resolve, reject });
      try {
        send();
      } catch (error) {
        this.take(id);
        reject(new WrapperError(`${this.title}: ${(error as Error).message}`));
      }
    });
  }

  /** An answer that nobody waits for is dropped. */
  settle({ id, error, result }: PlainRecord): void {
    const found = this.take(id);
    // An `error` of null counts as success, and a missing result becomes null.
    if (error) found?.reject(new RpcRefusal(found.place, error));
    else found?.resolve(result ?? null);
  }

  failAll(error: Error): void {
    for (const id of [...this.waiting.keys()]) this.take(id)?.reject(error);
  }

  /**
   * Hands out a request at most once and stops its timer, so an answer and a timeout can't both
   * settle it.
   */
  private take(id: unknown): Waiting | undefined {
    const found = this.waiting.get(id);
    this.waiting.delete(id);
    clearTimeout(found?.timer);
    return found;
  }
}
