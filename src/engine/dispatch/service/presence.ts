/*
 * Announces one session to a service by HTTP POST: that it is there, that it goes on under another
 * id, and that it has ended. Calls from outside and the timer put their steps on one promise
 * chain, so announcements go out one at a time, in call order, and the shared fields change only
 * between or within those steps. A step goes through `post`, which turns answers and failures
 * alike into an `Outcome`. A change of id that was not heard is kept and takes the place of the
 * next heartbeat, while a hold from a 429 keeps heartbeats back.
 */
import { parseRecord } from '../../../shared/loose-json.ts';
import { isoNow } from '../../sessions/store.ts';
import { clientKind } from '../bus/registrations.ts';
import type { E2ePublicKeys } from '../e2e/public-keys.ts';
import { retryAfterMs } from '../retry-after.ts';
import { type PresenceIdentity, samePresenceIdentity } from './identity.ts';

const periodMs = 20_000;
const limitMs = 5_000;
const mostAnswerBytes = 1024 * 1024;
const personaForm = /^[a-z0-9][a-z0-9-]{0,63}$/;

/**
 * `token` and `keys` are asked again for each request, so a renewed token or new keys are taken up
 * without another client.
 */
export type PresenceOptions = {
  url: string;
  token: () => Promise<string>;
  appVersion: string;
  device: string;
  keys: () => E2ePublicKeys | null;
  fetchImpl: typeof fetch;
  periodMs?: number;
  /** How an announcement went, and how many messages of the session nobody has read. */
  report: (ok: boolean, unread: number | null) => void;
};

type Event = { event: 'heartbeat' | 'rotate' | 'end'; identity: PresenceIdentity; more?: object };
/**
 * `isHeard` is wider than `ok`: a 404 gives `ok` false but `isHeard` true, since the answer is
 * final. A 503 or a timeout leaves both false.
 */
type Outcome = { ok: boolean; unread: number | null; isHeard: boolean };
const failed: Outcome = { ok: false, unread: null, isHeard: false };
/** The service may take the same announcement later. */
const passing = [401, 408, 429];

/** Announces one session to the service for as long as it is there. Nothing that fails here is an error. */
export class PresenceClient {
  private readonly options: PresenceOptions;
  private identity: PresenceIdentity | null = null;
  private chain: Promise<void> = Promise.resolve();
  /**
   * Also tells which schedule is the current one: a callback whose own timer is no longer here
   * does nothing.
   */
  private timer: NodeJS.Timeout | null = null;
  private heldUntil = 0;
  private namesPersona = true;
  /** Until the service has heard of it, the session's messages and groups stay with its former id. */
  private rotation: { previous_session_id: string; rotation_cause: string } | null = null;
  private readonly forksTold = new Set<string>();

  constructor(options: PresenceOptions) {
    this.options = options;
  }

  get current(): PresenceIdentity | null {
    return this.identity;
  }

  /** A cause says that the session goes on under another id. */
  set(next: PresenceIdentity | null, cause: string | null = null): Promise<void> {
    return this.queue(async () => {
      const before = this.identity;
      if (samePresenceIdentity(before, next)) return;
      this.identity = next;
      // Going to null counts as another id too. A change of workspace under the same id does not,
      // and ends in a plain heartbeat.
      const isOther = before !== null && before.id !== next?.id;
      if (isOther && next && cause) {
        // Keeps the oldest id not yet heard of: when a became b unheard and then c, the service is
        // told a to c, with the newest cause.
        const { previous_session_id = before.id } = this.rotation ?? {};
        this.rotation = { previous_session_id, rotation_cause: cause };
        await this.rotate(next, this.rotation);
      } else {
        if (isOther) {
          this.rotation = null;
          await this.post({ event: 'end', identity: before });
        }
        if (next) await this.heartbeat(next);
      }
      if (!next) this.clearTimer();
      else if (!this.timer) this.schedule();
    });
  }

  stop(): Promise<void> {
    return this.set(null);
  }

  beat(): Promise<void> {
    return this.queue(async () => {
      if (this.identity) await this.heartbeat(this.identity);
    });
  }

  private queue(step: () => Promise<void>): Promise<void> {
    // The catch keeps the chain from rejecting, so a step that throws neither blocks the later
    // ones nor reaches the caller.
    this.chain = this.chain.then(step, step).catch(() => {});
    return this.chain;
  }

  private clearTimer(): void {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
  }

  private schedule(): void {
    // The longer of the two counts: a period of 20 s under a hold with 120 s left waits 120 s.
    const wait = Math.max(this.options.periodMs ?? periodMs, this.heldUntil - Date.now());
    const timer = setTimeout(() => {
      void this.queue(async () => {
        // The identity may have been taken away while this step stood in the queue.
        if (this.timer !== timer || !this.identity) return;
        await this.heartbeat(this.identity);
        if (this.timer === timer && this.identity) this.schedule();
      });
    }, wait);
    timer.unref();
    this.timer = timer;
  }

  private async rotate(identity: PresenceIdentity, more: object): Promise<void> {
    const outcome = await this.post({ event: 'rotate', identity, more });
    // A final refusal clears it as well; otherwise the same rotation would be sent again at every
    // beat.
    if (outcome.isHeard) this.rotation = null;
    this.report(identity, outcome);
  }

  private async heartbeat(identity: PresenceIdentity): Promise<void> {
    // A held heartbeat is neither sent nor reported. `set` calls `rotate` directly, so a new id
    // does not wait for the hold.
    if (Date.now() < this.heldUntil) return;
    if (this.rotation) return this.rotate(identity, this.rotation);
    const { id, forkedFrom } = identity;
    const tellsFork = forkedFrom !== undefined && !this.forksTold.has(id);
    if (tellsFork) this.forksTold.add(id);
    const more = tellsFork ? { forked_from: forkedFrom } : {};
    this.report(identity, await this.post({ event: 'heartbeat', identity, more }));
  }

  private report(identity: PresenceIdentity, { ok, unread }: Outcome): void {
    if (this.identity === identity) this.options.report(ok, unread);
  }

  private body({ event, identity, more }: Event, withPersona: boolean): string {
    const { appVersion, device, keys } = this.options;
    const { id, agent, workspace, pathHash, persona } = identity;
    const e2e = keys();
    return JSON.stringify({
      schema_version: '1',
      event,
      client_kind: clientKind,
      client_version: appVersion.slice(0, 64) || 'dev',
      device_id: device,
      session_id: id,
      sent_at: isoNow(),
      mode: 'interactive',
      capabilities: ['inbox', 'push'],
      ...(agent ? { agent } : {}),
      ...(withPersona ? { persona } : {}),
      ...(e2e ? { e2e } : {}),
      ...(workspace ? { workspace: { name: workspace, ...(pathHash ? { path_hash: pathHash } : {}) } } : {}),
      ...more,
    });
  }

  private async post(event: Event): Promise<Outcome> {
    const { url, token, fetchImpl } = this.options;
    const withPersona = this.namesPersona && personaForm.test(event.identity.persona ?? '');
    try {
      const response = await fetchImpl(url, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${await token()}` },
        body: this.body(event, withPersona),
        redirect: 'manual',
        signal: AbortSignal.timeout(limitMs),
      });
      const { status } = response;
      if (status === 200) {
        return { ok: true, unread: unreadIn(await textOfAnswer(response)), isHeard: true };
      }
      await response.body?.cancel();
      if (status === 429) {
        const hold = retryAfterMs(response.headers.get('retry-after'));
        if (hold > 0) this.heldUntil = Date.now() + hold;
      }
      // Goes only one level deep: with `namesPersona` false the second try has no persona, so
      // another 400 falls through to the return below.
      if (status === 400 && withPersona) {
        // An older service does not know of them.
        this.namesPersona = false;
        return await this.post(event);
      }
      return { ...failed, isHeard: status >= 400 && status < 500 && !passing.includes(status) };
    } catch {
      return failed;
    }
  }
}

function unreadIn(text: string): number | null {
  // A count that is missing, negative, broken or a string becomes null; the announcement still
  // counts as ok.
  const unread = parseRecord(text)?.unread;
  return Number.isInteger(unread) && Number(unread) >= 0 ? Number(unread) : null;
}

async function textOfAnswer(response: Response): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.length;
    // Leaving the loop ends the connection.
    if (size > mostAnswerBytes) return '';
    pieces.push(piece);
  }
  // Decoded only once joined, because a character of several bytes may be split between two
  // pieces.
  return Buffer.concat(pieces).toString('utf8');
}
