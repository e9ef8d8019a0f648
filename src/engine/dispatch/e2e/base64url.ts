export const toBase64Url = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64url');

/** Nothing but the very form in which it is written: another spelling would pass for another envelope. */
export function fromBase64Url(text: unknown, what: string): Buffer {
  const bytes = Buffer.from(typeof text === 'string' ? text : '', 'base64url');
  if (bytes.length === 0 || toBase64Url(bytes) !== text) throw new Error(`e2e: bad ${what}`);
  return bytes;
}
