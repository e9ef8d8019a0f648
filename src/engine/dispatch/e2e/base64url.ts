export const toBase64Url = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64url');

/** Nothing but the very form in which it is written; `what` names it in the error. */
export function fromBase64Url(text: unknown, what: string): Buffer {
  if (typeof text !== 'string' || !/^[\w-]+$/.test(text)) throw new Error(`e2e: bad ${what}`);
  return Buffer.from(text, 'base64url');
}
