import type { SlotLink } from '../../shared/dispatch/records.ts';
import type { E2ePublicKeys } from './e2e/public-keys.ts';
import { pushUrl } from './service/addresses.ts';
import type { PresenceIdentity } from './service/identity.ts';
import { PresenceClient } from './service/presence.ts';
import { PushStream } from './service/push-stream.ts';

export type SlotsDeps = {
  token: () => Promise<string>;
  appVersion: string;
  fetchImpl: typeof fetch;
  periodMs?: number;
  keys: () => E2ePublicKeys | null;
  /** Anything that is shown of a slot is another now. */
  changed: () => void;
  /** An announcement was answered. */
  counted: (sessionId: string) => void;
  pushed: (sessionId: string, data: string) => void;
  /** What comes is pushed from now on; what has come before was not. */
  listening: (sessionId: string) => void;
};

/** One session as the service knows it. */
export type PresenceSlot = {
  id: string;
  identity: PresenceIdentity;
  link: SlotLink;
  unread: number;
  push: PushStream | null;
  presence: PresenceClient;
};

/** Announces sessions for as long as they are open or run. */
export class PresenceSlots {
  private readonly deps: SlotsDeps;
  private readonly slots = new Map<string, PresenceSlot>();
  private readonly endings = new Set<Promise<unknown>>();
  private place: { url: string; device: string } | null = null;

  constructor(deps: SlotsDeps) {
    this.deps = deps;
  }

  get url(): string | null {
    return this.place?.url ?? null;
  }

  get all(): PresenceSlot[] {
    return [...this.slots.values()];
  }

  get(sessionId: string | null): PresenceSlot | null {
    return (sessionId !== null && this.slots.get(sessionId)) || null;
  }

  /** Where sessions are announced from now on; null for nowhere. */
  moveTo(url: string | null, device: string): void {
    for (const slot of this.all) this.end(slot);
    this.place = url === null ? null : { url, device };
  }

  /** Announces these sessions and no others. */
  announce(wanted: PresenceIdentity[]): void {
    const identities = new Map(this.place ? wanted.map(identity => [identity.id, identity]) : []);
    for (const slot of this.all) if (!identities.has(slot.id)) this.end(slot);
    for (const [id, identity] of identities) {
      const slot = this.slots.get(id) ?? this.open(identity);
      slot.identity = identity;
      void slot.presence.set(identity);
    }
  }

  /** The session goes on under another id, and so does all that the service has for it. */
  rotate(from: string, identity: PresenceIdentity, cause: string): void {
    const slot = this.slots.get(from);
    if (!slot) return;
    const inTheWay = this.slots.get(identity.id);
    if (inTheWay) this.end(inTheWay);
    this.slots.delete(from);
    slot.id = identity.id;
    slot.identity = identity;
    this.slots.set(slot.id, slot);
    void slot.presence.set(identity, cause);
    slot.push?.reopen();
  }

  /** Announces every session now: the service may have lost sight of one. */
  async beatAll(): Promise<void> {
    await Promise.all(this.all.map(({ presence }) => presence.beat()));
  }

  /** Settles when the service was told of everything that has ended. */
  async ended(): Promise<void> {
    await Promise.all(this.endings);
  }

  private end(slot: PresenceSlot): void {
    this.slots.delete(slot.id);
    slot.push?.stop();
    const ending = slot.presence.stop().finally(() => this.endings.delete(ending));
    this.endings.add(ending);
  }

  private open(identity: PresenceIdentity): PresenceSlot {
    const { url, device } = this.place!;
    const { token, appVersion, fetchImpl, periodMs, keys, changed, counted } = this.deps;
    const presence = new PresenceClient({
      url,
      device,
      token,
      appVersion,
      keys,
      fetchImpl,
      ...(periodMs === undefined ? {} : { periodMs }),
      report: (ok, unread) => {
        // What comes after its end, or after another took its place, is of no interest.
        if (this.slots.get(slot.id) !== slot) return;
        slot.link = ok ? 'online' : 'offline';
        if (ok) slot.push ??= this.listen(slot, url);
        if (unread !== null) slot.unread = unread;
        changed();
        counted(slot.id);
      },
    });
    const slot: PresenceSlot = {
      id: identity.id,
      identity,
      link: 'connecting',
      unread: 0,
      push: null,
      presence,
    };
    this.slots.set(slot.id, slot);
    return slot;
  }

  private listen(slot: PresenceSlot, url: string): PushStream {
    const { token, fetchImpl, pushed, listening } = this.deps;
    const stream = new PushStream({
      url: pushUrl(url),
      token,
      fetchImpl,
      sessionId: () => slot.id,
      onMessage: (_key, data) => {
        if (this.slots.get(slot.id) === slot) pushed(slot.id, data);
      },
      onUp: () => {
        if (this.slots.get(slot.id) === slot) listening(slot.id);
      },
    });
    stream.start();
    return stream;
  }
}
