import { createHmac, timingSafeEqual } from 'node:crypto';

/** Whoever proves something. With a word for each side no proof can be given back as the other's. */
export type RemoteRole = 'provider' | 'host';

const protocol = 'oru-remote-provider/v1';

/** Shows that its maker knows the host's token, without telling it. */
export const remoteProof = (token: string, role: RemoteRole, nonce: string): string =>
  createHmac('sha256', token).update(`${protocol}\n${role}\n${nonce}`).digest('hex');

export function isProofOf(role: RemoteRole, token: string, nonce: string, given: unknown): boolean {
  const expected = Buffer.from(remoteProof(token, role, nonce));
  const value = Buffer.from(typeof given === 'string' ? given : '');
  return value.length === expected.length && timingSafeEqual(value, expected);
}
