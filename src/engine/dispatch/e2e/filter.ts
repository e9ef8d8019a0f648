/*
 * Seals what goes to other sessions and opens what comes back, around a call that reaches the
 * service. throughSeal sorts by tool: a send goes to sendEncrypted, a session list to
 * markNewDevices, inbox and read answers to openResults, and other answers pass as they are. For a
 * model, e2eFilter adds an outer layer that strips words from inputs and answers. The stores carry
 * state from one call to the next, such as failed sends, known devices and messages a model must
 * not read.
 */
import { createHash } from 'node:crypto';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { messageOf } from '../../../shared/errors.ts';
import { parseRecord, recordOf, recordsIn, textIn } from '../../../shared/loose-json.ts';
import { plainName } from '../../../shared/text/names.ts';
import type { McpCall, McpCallResult } from '../../mcp/connection.ts';
import { isoNow } from '../../sessions/store.ts';
import { addressHints } from './address-hints.ts';
import { onlyNames, withoutAdditions } from './clear-text.ts';
import type { E2eDeviceKeys } from './device-keys.ts';
import { canonicalAddress, canonicalExecution, plainAddress } from './header.ts';
import { type E2eStores, markNewDevices, openResults } from './opening.ts';
import { receivingDevices, workgroupMemberSet } from './receivers.ts';
import { noteFailure } from './unsettled-sends.ts';

const mostTries = 3;

export type E2eParts = {
  keys: E2eDeviceKeys | null;
  /** Why there are no keys. */
  keyWhy: string;
  stores: E2eStores;
  /** What a new device has written is for the user alone, until he has said yes to it. */
  forModel?: boolean;
  /** Hears of one that a model has read all the same: the service counts it as read from then on. */
  unopened?: (message: PlainRecord) => void;
  now?: () => number;
};

const refusal = (text: string): McpCallResult => ({ text, isError: true });
const notSent = (why: string): McpCallResult =>
  refusal(`dispatch: not sent — ${why}; session messages are always encrypted, so nothing was sent`);

/** Stands before every way to other sessions: what goes out is sealed for its receivers, what comes in is opened. */
export async function e2eFilter(
  parts: E2eParts,
  call: McpCall,
  tool: string,
  input: PlainRecord,
): Promise<McpCallResult> {
  // dispatch_send keeps its input whole here, since title and body are words and get sealed;
  // sendEncrypted itself reduces what goes in clear.
  if (!parts.forModel || !tool.startsWith('dispatch_')) return throughSeal(parts, call, tool, input);
  // The service says what its tools take, and could ask for more than names.
  const given = tool === 'dispatch_send' ? input : onlyNames(input);
  return withoutAdditions(tool, await throughSeal(parts, call, tool, given));
}

async function throughSeal(
  { keys, keyWhy, stores, forModel = false, unopened, now = Date.now }: E2eParts,
  call: McpCall,
  tool: string,
  input: PlainRecord,
): Promise<McpCallResult> {
  if (tool === 'dispatch_send') {
    return keys
      ? sendEncrypted(keys, call, input, now, stores)
      : notSent(`this device has no e2e key (${keyWhy})`);
  }
  const hidden = stores.unopened.get(textIn(input, 'id'));
  // Must come before the call: the service counts a fetched message as read, and the user would
  // lose it from the inbox.
  if (forModel && tool === 'dispatch_read' && hidden !== undefined) return refusal(hidden);
  const answer = await call(tool, input);
  if (answer.isError) return answer;
  if (tool === 'dispatch_sessions') return markNewDevices(keys, answer, stores);
  const brings = tool === 'dispatch_inbox' || tool === 'dispatch_read';
  if (!brings) return answer;
  const copies: string[] = [];
  const copied = (id: string) => copies.push(id);
  // copies is filled while openResults runs, which is not awaited, so the list is complete when it
  // returns. A failed read of a copy becomes null and does not spoil the opened answer.
  const opened = openResults(keys, tool, answer.text, stores, now(), forModel, unopened, copied);
  // Nobody will read them, and the service would count them for ever.
  await Promise.all(copies.map(id => call('dispatch_read', { id }).catch(() => null)));
  return opened;
}

async function sendEncrypted(
  keys: E2eDeviceKeys,
  call: McpCall,
  input: PlainRecord,
  now: () => number,
  stores: E2eStores,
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
  if ([kind, replyTo].some(text => text !== '' && plainName(text) === '')) {
    return notSent('kind and reply_to go in clear, so they hold a name and an ID');
  }
  // The execution for the sealed header and the extensions sent in clear come from this same
  // reduced object; a difference between them would fail the receiver's check.
  const extensions = isRecord(input.extensions) ? onlyNames(input.extensions) : null;
  let address: string;
  let execution: string;
  try {
    address = canonicalAddress(to);
    execution = canonicalExecution(extensions?.execution);
  } catch (error) {
    return notSent(messageOf(error));
  }
  const document = JSON.stringify({ body, ...(links === undefined || links === null ? {} : { links }) });
  // Stands for what is said, not for the try: time and receivers are left out, so the same words
  // sent again after a failure find their earlier sending. The JSON list keeps field borders
  // apart, as ["ab","c"] differs from ["a","bc"].
  const message = createHash('sha256')
    .update(JSON.stringify([keys.device, kind, address, replyTo, execution, title, document]))
    .digest('hex');
  const sending = stores.sends.begin(message, now());
  let isDone = false;
  try {
    for (let attempt = 1; ; attempt += 1) {
      const found = await receiversOf(call, to, keys, stores);
      if (!Array.isArray(found)) return found;
      // For a workgroup member the first device found is held for later tries, also those after a
      // failure. If a try went to bob and the next lookup gives carol, bob may already have the
      // message, so nothing goes to carol.
      const device = found.map(({ id }) => id).join();
      // Each of two devices would do what only one member is asked to do.
      if (to.kind === 'workgroup_member' && (found.length > 1 || device !== (sending.device ?? device))) {
        return notSent('that alias stands for sessions on several devices');
      }
      sending.device = device;
      let enc: object;
      try {
        // Uses the start of the sending, not the present time, so a repeat bears the same sentAt.
        // With an empty execution the version is 1 and headerBytes leaves the field out.
        const header = {
          senderDevice: keys.device,
          kind,
          to: address,
          replyTo,
          sentAt: isoNow(new Date(sending.startedAt)),
          v: execution === '' ? 1 : 2,
          execution,
        } as const;
        const recipients = found.map(({ id, keys: { kem_public } }) => ({ id, kemPublic: kem_public }));
        enc = keys.seal(header, title, Buffer.from(document), recipients, sending.values);
      } catch (error) {
        return notSent(messageOf(error));
      }
      const answer = await call('dispatch_send', {
        to: plainAddress(to),
        kind,
        enc,
        ...(replyTo === '' ? {} : { reply_to: replyTo }),
        ...(extensions ? { extensions } : {}),
      }).catch((error: unknown) => {
        noteFailure(error);
        throw error;
      });
      isDone = !answer.isError;
      if (isDone) return annotateResult(answer.text, found.length);
      // Sessions have come or gone since they were listed.
      if (!answer.text.includes('recipient_mismatch') || attempt === mostTries) return answer;
    }
  } finally {
    // Reached on each way out of the loop, exceptions included. What was not accepted is kept so
    // that a repeat can take up the same values; with no device found yet, no envelope was made
    // and there is nothing to keep.
    if (!isDone && sending.device !== null) stores.sends.fail(message, sending);
  }
}

/**
 * Gives a list of devices or a finished error result; the caller tells them apart with
 * Array.isArray. One session without a key or with unconfirmed keys stops the whole send, even if
 * others could receive it.
 */
async function receiversOf(call: McpCall, to: PlainRecord, own: E2eDeviceKeys, { peers }: E2eStores) {
  const members = await workgroupMemberSet(call, to);
  if (members && 'isError' in members) return members;
  const { text, isError } = await call('dispatch_sessions', {});
  if (isError) return refusal(`e2e: receiving sessions: ${text}`);
  const answer = parseRecord(text);
  if (!answer) return refusal('e2e: unexpected dispatch_sessions answer');
  const sessions = recordsIn(answer, 'sessions');
  const { devices, keyless, unknown } = receivingDevices(sessions, to, members, own, peers);
  if (keyless > 0) {
    return notSent(`${keyless} receiving session(s) have no e2e key (an oru program without encryption yet)`);
  }
  if (unknown.length > 0) return refusal(unknownText(unknown));
  if (devices.length > 0) return devices;
  const nobody = 'dispatch: not sent — no active session has that address (dispatch_sessions lists them)';
  return refusal(nobody + addressHints(sessions, to));
}

/** For the user, too, who alone can do something about it. */
function unknownText(sessions: PlainRecord[]): string {
  // Names come from the service, so plainName reduces them before they are shown. A session with
  // agent a and workspace w reads a/w; with neither, the first 8 characters of its ID are used.
  const names = sessions.map(session => {
    const known = ['agent', 'workspace'].map(field => plainName(textIn(session, field)));
    return (
      known.filter(name => name !== '').join('/') || plainName(textIn(session, 'session_id')).slice(0, 8)
    );
  });
  return `dispatch: not sent — 아직 믿지 않은 장치의 세션입니다: ${[...new Set(names)].join(', ')}. 사용자가 세션 창(Ctrl+Shift+D)에서 그 세션을 골라 "이 장치 믿기"를 누르면 보낼 수 있습니다`;
}

function annotateResult(text: string, devices: number): McpCallResult {
  const result = parseRecord(text);
  if (!result) return { text, isError: false };
  // Takes off such fields if the service has set them, so that the mark below is this code's own.
  const { oru_e2e, oru_e2e_warning, ...rest } = recordOf(result);
  const annotated = { ...rest, oru_e2e: `encrypted for ${devices} device(s)` };
  return { text: JSON.stringify(annotated), isError: false };
}
