/*
 * Makes fresh random keys at each call, written as a JSON record for `E2eDeviceKeys` to parse.
 */
import { randomBytes } from 'node:crypto';
import { E2eDeviceKeys } from '../src/engine/dispatch/e2e/device-keys.ts';

/** A device with keys of its own. */
export function newDevice(id: string): E2eDeviceKeys {
  const [kem_private, sign_seed] = [0, 1].map(() => randomBytes(32).toString('base64url'));
  return E2eDeviceKeys.parse(id, JSON.stringify({ suite: 'oru-e2e-1', kem_private, sign_seed }));
}
