import { recordOf } from '../../../shared/loose-json.ts';
import { KeptMap } from './kept-map.ts';
import { type E2ePublicKeys, e2eSuite, readPublicKeys } from './public-keys.ts';

const windowMs = 30 * 24 * 60 * 60 * 1_000;

/** Envelopes that have come already: none counts a second time as another message. */
export class E2eReplayStore {
  private readonly seen: KeptMap<{ id: string; sent_at: number }>;

  constructor(file: string) {
    this.seen = new KeptMap(file, value => {
      const { id, sent_at } = recordOf(value);
      return typeof id === 'string' && typeof sent_at === 'number' ? { id, sent_at } : null;
    });
  }

  check(device: string, digest: string, id: string, sentAt: string, now: number): void {
    const sent = Date.parse(sentAt);
    if (Number.isNaN(sent)) return;
    if (now - sent > windowMs) {
      throw new Error('sent more than 30 days ago, so it cannot be checked for replay');
    }
    const key = `${device}\0${digest}`;
    const before = this.seen.get(key);
    if (!before) this.seen.set(key, { id, sent_at: sent });
    else if (before.id !== id) {
      throw new Error('replay: the same envelope came again under another message id');
    }
  }

  flush(now: number): void {
    this.seen.flush(({ sent_at }) => now - sent_at <= windowMs);
  }
}

/** The keys of each device as first seen: whoever has taken a device's place has others. */
export class E2ePeerKeyStore {
  private readonly peers: KeptMap<E2ePublicKeys & { unconfirmed?: true }>;

  constructor(file: string) {
    this.peers = new KeptMap(file, value => {
      const keys = readPublicKeys(value);
      return keys && { ...keys, ...(recordOf(value).unconfirmed === true ? { unconfirmed: true } : {}) };
    });
  }

  /** What there is to warn of, once a change. */
  check(device: string, { kem_public, sign_public }: E2ePublicKeys): string | null {
    const before = this.peers.get(device);
    if (before?.kem_public === kem_public && before.sign_public === sign_public) return null;
    const keys = { suite: e2eSuite, kem_public, sign_public };
    this.peers.set(device, before ? { ...keys, unconfirmed: true } : keys);
    return before ? `the e2e keys of device ${device} changed since they were first seen` : null;
  }

  /** Its keys have changed, and the user has not looked at anything from it since. */
  isUnconfirmed(device: string): boolean {
    return this.peers.get(device)?.unconfirmed === true;
  }

  confirm(device: string): void {
    const { unconfirmed, ...keys } = this.peers.get(device) ?? {};
    if (!unconfirmed) return;
    this.peers.set(device, keys as E2ePublicKeys);
    this.flush();
  }

  flush(): void {
    this.peers.flush();
  }
}
