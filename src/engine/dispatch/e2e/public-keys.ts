import { isRecord } from '../../../shared/checks.ts';

export const e2eSuite = 'oru-e2e-1';

/** What others need to know of a device to write to it and to know what it has written. */
export type E2ePublicKeys = { suite: string; kem_public: string; sign_public: string };

/** Null for anything that is none of ours. */
export function readPublicKeys(value: unknown): E2ePublicKeys | null {
  if (!isRecord(value) || value.suite !== e2eSuite) return null;
  const { suite, kem_public, sign_public } = value;
  return typeof kem_public === 'string' && typeof sign_public === 'string'
    ? { suite, kem_public, sign_public }
    : null;
}
