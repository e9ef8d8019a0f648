import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, recordIn, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { McpCallResult } from '../../mcp/connection.ts';

export const success = (result: PlainRecord): McpCallResult => ({
  text: JSON.stringify(result),
  isError: false,
});
export const failure = (error: string, message: string): McpCallResult => ({
  text: JSON.stringify({ error, message }),
  isError: true,
});

/** A message as one receiver may have it: a list goes without bodies. */
export function shaped(message: PlainRecord, device: string, whole: boolean): PlainRecord {
  const { enc, body, links, ...rest } = structuredClone(message);
  if (!isRecord(enc)) return whole ? { ...rest, body, ...(links === undefined ? {} : { links }) } : rest;
  const { ct, ...header } = enc;
  const recipients = recordsIn(enc, 'recipients').filter(({ device_id }) => device_id === device);
  return {
    ...rest,
    enc: { ...header, ...(whole && ct !== undefined ? { ct } : {}), recipients },
  };
}

/** By its whole id, or by a start that fits one message only. */
export function findMessage(messages: PlainRecord[], wanted: string): PlainRecord | 'many' | null {
  const id = wanted.toLowerCase();
  const idOf = (message: PlainRecord) => textIn(message, 'id').toLowerCase();
  const whole = messages.find(message => idOf(message) === id);
  if (whole) return whole;
  if (!/^[0-9a-f]{8,32}$/.test(id)) return null;
  const fitting = messages.filter(message => idOf(message).replaceAll('-', '').startsWith(id));
  return fitting.length > 1 ? 'many' : (fitting[0] ?? null);
}

/** What came over the service and over this computer, each message once. */
export function mergeInboxes(own: McpCallResult, served: McpCallResult, limit: number): McpCallResult {
  const local = own.isError ? null : parseRecord(own.text);
  if (!local) return served;
  const answer = served.isError ? null : parseRecord(served.text);
  const count = local.unread as number;
  // The service does not know a session that nobody announces to it: then this computer has all that there is.
  const isUnknown = served.isError && served.text.includes('inactive_session');
  if (!answer) return count === 0 && !isUnknown ? served : own;
  const here = recordsIn(local, 'messages');
  const known = new Set(here.map(envelopeKey));
  const listed = recordsIn(answer, 'messages');
  const others = listed.filter(message => {
    const key = envelopeKey(message);
    return key === null || !known.has(key);
  });
  const unread = typeof answer.unread === 'number' ? answer.unread : listed.length;
  const merged = {
    ...answer,
    unread: count + unread - (listed.length - others.length),
    messages: [...here, ...others].slice(0, limit),
  };
  return { text: JSON.stringify(merged), isError: false };
}

function envelopeKey(message: PlainRecord): string | null {
  const { sender_device, ct_sha256 } = recordIn(message, 'enc');
  return sender_device && ct_sha256 ? `${String(sender_device)}:${String(ct_sha256)}` : null;
}
