import { recordOf, textOf } from '../../../shared/loose-json.ts';
import { KeptMap } from './kept-map.ts';

/** Its sender may have sent it twice, not knowing that it had arrived. */
export const copyText = 'replay: the same envelope came again under another message id';

const windowMs = 30 * 24 * 60 * 60 * 1_000;

const keyOf = (device: string, digest: string) => `${device}\0${digest}`;
const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(each => typeof each === 'string') : [];

type SeenEnvelope = {
  id: string;
  sent_at: number;
  /** The sessions that were given it to do. */
  given: string[];
  /** Those that may do it once the user trusts the device that has this code. */
  waiting: string[];
  code: string;
  /** Tells an answer that was given to a session from all others; empty for anything else. */
  answer: string;
};
export type KnownEnvelope = SeenEnvelope & { device: string; digest: string };

/** Envelopes that have come already: none counts a second time as another message. */
export class E2eReplayStore {
  private readonly seen: KeptMap<SeenEnvelope>;

  constructor(file: string) {
    this.seen = new KeptMap(file, value => {
      const { id, sent_at, given, waiting, code, answer } = recordOf(value);
      if (typeof id !== 'string' || typeof sent_at !== 'number') return null;
      const texts = { code: textOf(code), answer: textOf(answer) };
      return { id, sent_at, given: textsIn(given), waiting: textsIn(waiting), ...texts };
    });
  }

  check(device: string, digest: string, id: string, sentAt: string, now: number): void {
    const sent = Date.parse(sentAt);
    if (Number.isNaN(sent)) return;
    if (now - sent > windowMs) {
      throw new Error('sent more than 30 days ago, so it cannot be checked for replay');
    }
    const key = keyOf(device, digest);
    const before = this.seen.get(key);
    if (!before) this.seen.set(key, { id, sent_at: sent, given: [], waiting: [], code: '', answer: '' });
    else if (before.id !== id) {
      throw new Error(copyText);
    }
  }

  get(device: string, digest: string): KnownEnvelope | null {
    const envelope = this.seen.get(keyOf(device, digest));
    return envelope ? { ...envelope, device, digest } : null;
  }

  get all(): KnownEnvelope[] {
    return this.seen.all.map(([key, envelope]) => {
      const [device = '', digest = ''] = key.split('\0');
      return { ...envelope, device, digest };
    });
  }

  /** Writes down at once what became of them. */
  note(envelopes: KnownEnvelope[]): void {
    for (const { device, digest, ...envelope } of envelopes) {
      this.seen.set(keyOf(device, digest), envelope);
    }
    this.flush(Date.now());
  }

  flush(now: number): void {
    this.seen.flush(({ sent_at }) => now - sent_at <= windowMs);
  }
}
