import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';

export function sendJson(
  response: ServerResponse,
  status: number,
  body: unknown,
  headers: { [name: string]: string } = {},
): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers });
  response.end(JSON.stringify(body));
}

/** Small enough that every line and every Korean character is torn somewhere. */
const tornBytes = 5;

/** The way to a client that may hang up: everything here fails once it has. */
export class Outlet {
  /** Sends what follows in pieces that heed neither lines nor characters. */
  torn = false;
  private readonly response: ServerResponse;
  private readonly instant: boolean;
  private readonly gone = new AbortController();

  constructor(response: ServerResponse, instant: boolean) {
    this.response = response;
    this.instant = instant;
    response.once('close', () => this.gone.abort());
  }

  wait(ms: number): Promise<void> {
    return sleep(ms, undefined, { signal: this.gone.signal });
  }

  open(contentType: string): void {
    this.response.writeHead(200, { 'content-type': contentType, 'cache-control': 'no-cache' });
  }

  /** Resolves when the text has left this process, so that a cut right after it loses nothing. */
  async write(text: string): Promise<void> {
    const bytes = Buffer.from(text);
    const size = this.torn ? tornBytes : bytes.length;
    for (let at = 0; at < bytes.length; at += size) {
      this.gone.signal.throwIfAborted();
      await new Promise<void>((resolve, reject) => {
        this.response.write(bytes.subarray(at, at + size), error => (error ? reject(error) : resolve()));
      });
    }
  }

  /** At the speed of a model that finds its words. */
  async say(frames: string[]): Promise<void> {
    if (this.instant) return this.write(frames.join(''));
    for (const frame of frames) {
      await this.write(frame);
      await this.wait(10 + Math.random() * 15);
    }
  }

  end(): void {
    this.response.end();
  }

  cut(): void {
    this.response.destroy();
  }
}
