import { setTimeout as sleep } from 'node:timers/promises';
import { parseRecord, recordIn, textIn } from '../../../shared/loose-json.ts';
import { clientKind } from '../bus/registrations.ts';
import { type DispatchMessage, parseDispatchMessage } from '../groups/messages.ts';
import { pushRetryAfterMs } from '../retry-after.ts';

const silenceMs = 45_000;
const firstBackoff = 1_000;
const longestBackoff = 30_000;
const settledMs = 30_000;
const mostKeys = 200;
const longestLine = 1024 * 1024;
const noSuchPath = 300_000;
/** Another connection of the same session is still there; the service lets go of it in this time. */
const takenWait = 22_000;

export type ServerEvent = { event: string; data: string };

export type PushStreamOptions = {
  url: string;
  token: () => Promise<string>;
  sessionId: () => string;
  fetchImpl: typeof fetch;
  /** The events that are wanted, and how one is told from another. */
  event?: string;
  keyOf?: (data: string) => string | null;
  onMessage: (key: string, data: string) => void;
  onUp?: () => void;
  onDown?: (status: number) => void;
  onForbidden?: () => Promise<void> | void;
  silenceMs?: number;
  wait?: (ms: number, signal: AbortSignal) => Promise<unknown>;
};

/** The service tells a session of its messages over one connection, which is made again whenever it is lost. */
export class PushStream {
  private readonly options: PushStreamOptions;
  private life: AbortController | null = null;
  private connection: AbortController | null = null;
  private readonly known = new Set<string>();
  private status = 0;

  constructor(options: PushStreamOptions) {
    this.options = options;
  }

  start(): void {
    if (this.life) return;
    this.life = new AbortController();
    void this.run(this.life.signal);
  }

  stop(): void {
    this.life?.abort();
    this.life = null;
  }

  /** The session has another id now. */
  reopen(): void {
    this.connection?.abort();
  }

  private async run(signal: AbortSignal): Promise<void> {
    const { onDown, onForbidden } = this.options;
    const wait = this.options.wait ?? ((ms, until) => sleep(ms, undefined, { signal: until, ref: false }));
    let backoff = 0;
    while (!signal.aborted) {
      const started = Date.now();
      this.status = 0;
      const asked = await this.connect(signal).catch(() => 0);
      if (signal.aborted) return;
      onDown?.(this.status);
      if (this.status === 403) await Promise.resolve(onForbidden?.()).catch(() => {});
      backoff = asked > 0 ? 0 : pushBackoffMs(backoff, Date.now() - started);
      await wait(asked || backoff, signal).catch(() => {});
    }
  }

  /** How long the service wants to be left alone afterwards; 0 when it says nothing of it. */
  private async connect(life: AbortSignal): Promise<number> {
    const { url, token, sessionId, fetchImpl } = this.options;
    const connection = new AbortController();
    this.connection = connection;
    const signal = AbortSignal.any([life, connection.signal]);
    const bearer = await token();
    const silence = setTimeout(() => connection.abort(), this.options.silenceMs ?? silenceMs);
    silence.unref();
    try {
      const response = await fetchImpl(url, {
        headers: {
          Accept: 'text/event-stream',
          Authorization: `Bearer ${bearer}`,
          'X-Dispatch-Client-Kind': clientKind,
          'X-Dispatch-Session-Id': sessionId(),
        },
        redirect: 'manual',
        signal,
      });
      this.status = response.status;
      const type = response.headers.get('content-type');
      if (response.status !== 200 || !response.body || (type && !type.includes('text/event-stream'))) {
        await response.body?.cancel();
        return waitAfter(response);
      }
      const decoder = new TextDecoder();
      const events = new SseLines();
      for await (const piece of response.body) {
        silence.refresh();
        for (const event of events.feed(decoder.decode(piece, { stream: true }))) {
          if (this.take(event)) return 0;
        }
      }
      return 0;
    } finally {
      clearTimeout(silence);
      connection.abort();
    }
  }

  /** True when the service has ended the session's connection. */
  private take({ event, data }: ServerEvent): boolean {
    const { event: wanted = 'message.created', keyOf = groupMessageId, onMessage, onUp } = this.options;
    if (event === 'ready') onUp?.();
    const key = event === wanted ? keyOf(data) : null;
    if (key !== null && !this.known.has(key)) {
      this.known.add(key);
      const [oldest] = this.known;
      if (this.known.size > mostKeys) this.known.delete(oldest!);
      onMessage(key, data);
    }
    return event === 'session.ended' || event === 'session.replaced';
  }
}

function waitAfter({ status, headers }: Response): number {
  if (status === 404 || status === 405) return noSuchPath;
  if (status === 409) return takenWait;
  return status === 429 ? (pushRetryAfterMs(headers.get('retry-after')) ?? 0) : 0;
}

export function pushBackoffMs(last: number, connectedMs: number): number {
  return last === 0 || connectedMs >= settledMs ? firstBackoff : Math.min(longestBackoff, last * 2);
}

/** Puts the events of a stream together, wherever it was cut. */
export class SseLines {
  private rest = '';
  /** A line feed that comes next belongs to the line end before it. */
  private afterReturn = false;
  private event = '';
  private data: string[] = [];

  feed(text: string): ServerEvent[] {
    if (text === '') return [];
    const piece = this.afterReturn && text.startsWith('\n') ? text.slice(1) : text;
    this.afterReturn = text.endsWith('\r');
    const lines = (this.rest + piece).split(/\r\n|\n|\r/);
    this.rest = lines.pop()!;
    if (this.rest.length > longestLine) throw new Error('push: line too long');
    return lines.flatMap(line => this.take(line));
  }

  private take(line: string): ServerEvent[] {
    if (line === '') {
      const { event, data } = this;
      this.event = '';
      this.data = [];
      return data.length > 0 ? [{ event: event || 'message', data: data.join('\n') }] : [];
    }
    if (line.startsWith(':')) return [{ event: 'ping', data: '' }];
    const [, field, value = ''] = /^([^:]*)(?:: ?(.*))?$/s.exec(line)!;
    if (field === 'event') this.event = value;
    if (field === 'data') this.data.push(value);
    return [];
  }
}

/** Only what is for a group can be run by itself. */
export function groupMessageId(data: string): string | null {
  const message = parseRecord(data) ?? {};
  const { kind } = recordIn(message, 'to');
  return kind === 'workgroup' || kind === 'workgroup_member' ? textIn(message, 'id') || null : null;
}

/** What the push says of a message. That it was written by whom it says is found out when it is read. */
export function pushedMessage(data: string): DispatchMessage | null {
  const message = parseRecord(data);
  if (message?.schema_version !== '1') return null;
  const { e2e, id, kind, from, to, extensions } = message;
  const sender = recordIn(message, 'from');
  const isWhole =
    textIn(message, 'kind') !== '' &&
    typeof recordIn(message, 'to').kind === 'string' &&
    typeof sender.client_kind === 'string' &&
    textIn(sender, 'session_id') !== '';
  if (!isWhole) return null;
  const isSealed = textIn(recordIn({ e2e }, 'e2e'), 'suite') !== '';
  return parseDispatchMessage({
    id,
    kind,
    from,
    to,
    extensions,
    ...(isSealed ? { oru_e2e: 'verified' } : {}),
  });
}
