import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { messageOf } from '../../../shared/errors.ts';
import { parseRecord, recordOf, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { McpCall, McpCallResult } from '../../mcp/connection.ts';
import { isoNow } from '../../sessions/store.ts';
import { addressHints } from './address-hints.ts';
import type { E2eDeviceKeys } from './device-keys.ts';
import { canonicalAddress, canonicalExecution } from './header.ts';
import { type E2eStores, openResults } from './opening.ts';
import { receivingDevices, workgroupMemberSet } from './receivers.ts';

const mostTries = 3;

export type E2eParts = {
  keys: E2eDeviceKeys | null;
  /** Why there are no keys. */
  keyWhy: string;
  stores: E2eStores;
  now?: () => number;
};

const refusal = (text: string): McpCallResult => ({ text, isError: true });
const notSent = (why: string): McpCallResult =>
  refusal(`dispatch: not sent — ${why}; session messages are always encrypted, so nothing was sent`);

/** Stands before every way to other sessions: what goes out is sealed for its receivers, what comes in is opened. */
export async function e2eFilter(
  { keys, keyWhy, stores, now = Date.now }: E2eParts,
  call: McpCall,
  tool: string,
  input: PlainRecord,
): Promise<McpCallResult> {
  if (tool === 'dispatch_send' && ['title', 'body', 'links'].some(field => field in input)) {
    return keys
      ? sendEncrypted(keys, call, input, now, stores)
      : notSent(`this device has no e2e key (${keyWhy})`);
  }
  const answer = await call(tool, input);
  const brings = tool === 'dispatch_inbox' || tool === 'dispatch_read';
  return brings && !answer.isError ? openResults(keys, tool, answer.text, stores, now()) : answer;
}

async function sendEncrypted(
  keys: E2eDeviceKeys,
  call: McpCall,
  input: PlainRecord,
  now: () => number,
  { peers }: E2eStores,
): Promise<McpCallResult> {
  const { to, title, body, links } = input;
  if (
    !isRecord(to) ||
    typeof title !== 'string' ||
    title === '' ||
    typeof body !== 'string' ||
    'enc' in input
  ) {
    return notSent('dispatch_send needs to, title and body (and no enc with them)');
  }
  const kind = textIn(input, 'kind') || 'request';
  const replyTo = textIn(input, 'reply_to');
  const extensions = isRecord(input.extensions) ? input.extensions : null;
  let address: string;
  let execution: string;
  try {
    address = canonicalAddress(to);
    execution = canonicalExecution(extensions?.execution);
  } catch (error) {
    return notSent(messageOf(error));
  }
  const document = JSON.stringify({ body, ...(links === undefined || links === null ? {} : { links }) });

  for (let attempt = 1; ; attempt += 1) {
    const found = await receiversOf(call, to);
    if (!Array.isArray(found)) return found;
    let enc: object;
    try {
      const header = {
        senderDevice: keys.device,
        kind,
        to: address,
        replyTo,
        sentAt: isoNow(new Date(now())),
        v: execution === '' ? 1 : 2,
        execution,
      } as const;
      const recipients = found.map(device => ({ id: device.id, kemPublic: device.keys.kem_public }));
      enc = keys.seal(header, title, Buffer.from(document), recipients);
    } catch (error) {
      return notSent(messageOf(error));
    }
    const answer = await call('dispatch_send', {
      to,
      kind,
      enc,
      ...(replyTo === '' ? {} : { reply_to: replyTo }),
      ...(extensions ? { extensions } : {}),
    });
    if (!answer.isError) {
      const warnings = found.flatMap(device => peers.check(device.id, device.keys) ?? []);
      peers.flush();
      return annotateResult(answer.text, found.length, warnings);
    }
    // Sessions have come or gone since they were listed.
    if (!answer.text.includes('recipient_mismatch') || attempt === mostTries) return answer;
  }
}

async function receiversOf(call: McpCall, to: PlainRecord) {
  const members = await workgroupMemberSet(call, to);
  if (members && 'isError' in members) return members;
  const { text, isError } = await call('dispatch_sessions', {});
  if (isError) return refusal(`e2e: receiving sessions: ${text}`);
  const answer = parseRecord(text);
  if (!answer) return refusal('e2e: unexpected dispatch_sessions answer');
  const sessions = recordsIn(answer, 'sessions');
  const { devices, keyless } = receivingDevices(sessions, to, members);
  if (keyless > 0) {
    return notSent(`${keyless} receiving session(s) have no e2e key (an oru program without encryption yet)`);
  }
  if (devices.length > 0) return devices;
  const nobody = 'dispatch: not sent — no active session has that address (dispatch_sessions lists them)';
  return refusal(nobody + addressHints(sessions, to));
}

function annotateResult(text: string, devices: number, warnings: string[]): McpCallResult {
  const result = parseRecord(text);
  if (!result) return { text, isError: false };
  const { oru_e2e, oru_e2e_warning, ...rest } = recordOf(result);
  const annotated = {
    ...rest,
    oru_e2e: `encrypted for ${devices} device(s)`,
    ...(warnings.length > 0 ? { oru_e2e_warning: warnings.join('; ') } : {}),
  };
  return { text: JSON.stringify(annotated), isError: false };
}
