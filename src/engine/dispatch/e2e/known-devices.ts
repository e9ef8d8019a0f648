import { createHash } from 'node:crypto';
import type { PlainRecord } from '../../../shared/checks.ts';
import type { NewDevice } from '../../../shared/dispatch/records.ts';
import { recordIn, recordOf, textIn } from '../../../shared/loose-json.ts';
import { KeptMap } from './kept-map.ts';
import { type E2ePublicKeys, readPublicKeys } from './public-keys.ts';

const mostShown = 500;

/** Twenty digits that two people can compare. */
export function deviceCode({ kem_public, sign_public }: E2ePublicKeys): string {
  const digest = createHash('sha256').update(`${kem_public} ${sign_public}`).digest('hex');
  const digits = String(BigInt(`0x${digest}`) % 10n ** 20n).padStart(20, '0');
  return digits.replace(/\d{5}(?=\d)/g, '$& ');
}

const isSame = (one: E2ePublicKeys, other: E2ePublicKeys) =>
  one.kem_public === other.kem_public && one.sign_public === other.sign_public;

/**
 * The devices that the user works on, with their keys. The service says whose keys are whose, and could name its own:
 * so any other device waits for a yes, and one that comes with other keys, too.
 */
export class KnownDevices {
  private readonly known: KeptMap<E2ePublicKeys & { unconfirmed?: true }>;
  /** A yes is for the keys whose code the user has seen. */
  private readonly shown = new Map<string, E2ePublicKeys>();

  constructor(file: string) {
    this.known = new KeptMap(file, value => {
      const keys = readPublicKeys(value);
      // An earlier version took over changed keys and marked them so.
      return keys && { ...keys, ...(recordOf(value).unconfirmed === true ? { unconfirmed: true } : {}) };
    });
  }

  /** Null for a device that is known by these keys. */
  asNew(id: string, keys: E2ePublicKeys): NewDevice | null {
    const before = this.known.get(id);
    if (before && !before.unconfirmed && isSame(before, keys)) return null;
    const code = deviceCode(keys);
    const key = `${code} ${id}`;
    this.shown.delete(key);
    this.shown.set(key, keys);
    const [oldest] = this.shown.keys();
    if (this.shown.size > mostShown) this.shown.delete(oldest!);
    return { id, code, hasOtherKeys: before !== undefined };
  }

  isTrusted(id: string, code: string): boolean {
    const keys = this.known.get(id);
    return keys !== undefined && !keys.unconfirmed && deviceCode(keys) === code;
  }

  /** The user's yes. False for keys that nobody has shown him. */
  trust(id: string, code: string): boolean {
    const keys = this.shown.get(`${code} ${id}`);
    if (keys) this.keep(id, keys);
    return keys !== undefined;
  }

  /** Sessions as this computer itself lists them: no service has a say in that. */
  meet(sessions: readonly PlainRecord[]): void {
    for (const session of sessions) {
      const keys = readPublicKeys(recordIn(session, 'e2e'));
      const id = textIn(session, 'device_id');
      if (keys && id !== '' && this.asNew(id, keys)) this.keep(id, keys);
    }
  }

  private keep(id: string, keys: E2ePublicKeys): void {
    this.known.set(id, keys);
    this.known.flush();
  }
}
