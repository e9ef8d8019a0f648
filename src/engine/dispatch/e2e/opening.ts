/*
 * Opens encrypted messages in tool answers and decides how much of them a model, as opposed to the
 * user, gets to see. openResults strips marks that came from outside, passes each envelope to
 * openMessage, and turns what that throws into an error for a single read, or into a rejected or
 * dropped entry for a list. openMessage goes from the sender's keys through decryption to the
 * replay check and then the lookup among known devices. The stores are shared with the caller, so
 * opening a message can leave traces in them.
 */
import type { PlainRecord } from '../../../shared/checks.ts';
import { isRecord } from '../../../shared/checks.ts';
import { messageOf } from '../../../shared/errors.ts';
import { parseRecord, recordOf, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { McpCallResult } from '../../mcp/connection.ts';
import { isClear, unsignedText, withoutContent } from './clear-text.ts';
import type { E2eDeviceKeys, E2eEnvelope } from './device-keys.ts';
import { canonicalAddress, canonicalExecution } from './header.ts';
import type { KnownDevices } from './known-devices.ts';
import { readPublicKeys } from './public-keys.ts';
import { copyText, type E2eReplayStore } from './stores.ts';
import type { UnsettledSends } from './unsettled-sends.ts';

export type E2eStores = {
  peers: KnownDevices;
  seen: E2eReplayStore;
  sends: UnsettledSends;
  /** Messages that are for the user alone, as far as a model has seen them listed, with what it is told. */
  unopened: Map<string, string>;
};

const mostDriftMs = 600_000;
const minuteMs = 60_000;
const mostUnopened = 1_000;
export const notOpened = '[encrypted message not opened]';
/** For a model, which can tell the user. */
export const unopenedText =
  'this message was written on a device that the user has not confirmed, and is not shown before. The user can open it in 받은 요청 (Ctrl+Shift+M) and press "이 장치 믿기" there';

/** Only this application says what it has checked: marks, and clear text beside an envelope, count for nothing. */
function withoutClaims(message: PlainRecord): PlainRecord {
  // These marks are dropped even from messages without an envelope, so a mark on a result can only
  // have been set further down in openMessage.
  const { oru_e2e, oru_e2e_warning, oru_e2e_envelope, oru_new_device, ...rest } = message;
  if (rest.enc === undefined || rest.enc === null) return rest;
  return withoutContent(rest);
}

/** Opens what an answer brings. Without keys its messages stay as they are, and none of them counts as checked. */
export function openResults(
  keys: E2eDeviceKeys | null,
  tool: string,
  text: string,
  stores: E2eStores,
  now: number,
  forModel = false,
  unopened: (message: PlainRecord) => void = () => {},
  copied: (id: string) => void = () => {},
): McpCallResult {
  const answer = parseRecord(text);
  // Text that does not parse as a record goes back unchanged and is not turned into an error.
  if (!answer) return { text, isError: false };
  const done = (result: PlainRecord) => ({ text: JSON.stringify(result), isError: false });
  if (tool === 'dispatch_read') {
    const message = withoutClaims(answer);
    if (forModel && isClear(message)) return { text: unsignedText, isError: true };
    if (!keys || !('enc' in message)) return done(message);
    try {
      const opened = openMessage(keys, message, true, stores, now);
      if (!forModel) return done(opened);
      // A model gets neither the envelope digest nor, for a new device, any of the content. The
      // callback still receives the full opened message, digest included.
      const { oru_e2e_envelope, ...shown } = opened;
      if (!('oru_new_device' in shown)) return done(shown);
      unopened(opened);
      return { text: unopenedText, isError: true };
    } catch (error) {
      const problem = `the message could not be opened (${messageOf(error)}) — it is not shown`;
      return { text: problem, isError: true };
    } finally {
      // Runs on failure too: the replay check comes before the body is parsed, so an envelope may
      // have been noted even though the read ends in an error.
      stores.seen.flush(now);
    }
  }
  if (!Array.isArray(answer.messages)) return done(withoutClaims(answer));
  /** A model that asked for the whole would take it out of the user's inbox. */
  const hidden = (message: PlainRecord, why: string): PlainRecord => {
    // The whole map is emptied rather than its oldest entry: with 1,000 entries held, the next
    // hidden message leaves just itself. This keeps the map bounded.
    if (stores.unopened.size >= mostUnopened) stores.unopened.clear();
    stores.unopened.set(textIn(message, 'id'), why);
    return { ...withoutContent(message), title: `[${why}]` };
  };
  let copies = 0;
  // flatMap lets a handler return an empty list, which removes a copy from the answer altogether.
  // Entries that are no records pass through unopened.
  const messages = answer.messages.flatMap((entry): unknown => {
    if (!isRecord(entry)) return entry;
    const message = withoutClaims(entry);
    if (forModel && isClear(message)) return hidden(message, unsignedText);
    if (!keys || message.enc === undefined || message.enc === null) return message;
    try {
      const opened = openMessage(keys, message, false, stores, now);
      if (!forModel) return opened;
      const { oru_e2e_envelope, ...shown } = opened;
      return 'oru_new_device' in shown ? hidden(shown, unopenedText) : shown;
    } catch (error) {
      // A copy is told from other failures by its text alone, so the replay store has to throw
      // exactly copyText. Any other failure keeps the entry in the list, with its title replaced
      // and the reason in oru_e2e.
      if (messageOf(error) === copyText) {
        copies += 1;
        copied(textIn(message, 'id'));
        return [];
      }
      const { enc, from_keys, ...rest } = message;
      return { ...rest, title: notOpened, oru_e2e: `rejected: ${messageOf(error)}` };
    }
  });
  stores.seen.flush(now);
  // Dropped copies must not count as unread: 5 unread with 2 copies gives 3, and the count stops
  // at 0. An unread value that is not a number is left as it came.
  const unread = typeof answer.unread === 'number' ? { unread: Math.max(0, answer.unread - copies) } : {};
  return done({ ...withoutClaims(answer), ...unread, messages });
}

/** The message with what was sealed in it, checked in every part that goes with it in clear; or it throws. */
function openMessage(
  keys: E2eDeviceKeys,
  message: PlainRecord,
  bodyRequired: boolean,
  { peers, seen }: E2eStores,
  now: number,
): PlainRecord {
  const { enc, from_keys, ...clear } = message;
  if (!isRecord(enc) || !Array.isArray(enc.recipients)) throw new Error('bad envelope');
  const senderDevice = textIn(enc, 'sender_device');
  // Messages from this very device are checked against its own public keys, whatever from_keys
  // says.
  const isOwn = senderDevice === keys.device;
  const sender = isOwn ? keys.public : readPublicKeys(from_keys);
  if (!sender) throw new Error("the sender's keys are missing");
  // The device named in the envelope must also be the one in the clear sender address, or a reader
  // would be shown a different sender from the one whose keys were used.
  if (senderDevice === '' || recordOf(clear.from).device_id !== senderDevice) {
    throw new Error('the sender device does not match');
  }
  const to = canonicalAddress(clear.to);
  // A list may bring envelopes without a body, from which just the title is taken. A single read
  // insists on one.
  if (bodyRequired && !enc.ct) throw new Error('the body is missing');
  const v = enc.v === 2 ? 2 : 1;
  const extensions = recordOf(clear.extensions);
  const sentAt = textIn(enc, 'sent_at');
  // Rebuilt from the clear fields that came with the message, because open takes them together
  // with the envelope. Version 1 passes an empty execution, which is why that extension is removed
  // below.
  const header = {
    senderDevice,
    kind: textIn(clear, 'kind'),
    to,
    replyTo: textIn(clear, 'reply_to'),
    sentAt,
    v,
    execution: v === 2 ? canonicalExecution(extensions.execution) : '',
  } as const;
  const recipients = recordsIn(enc, 'recipients');
  const { title, body } = keys.open({ ...enc, recipients } as E2eEnvelope, header, sender);

  const opened: PlainRecord = { ...clear, title };
  if (v === 1 && 'execution' in extensions) {
    // The first version does not vouch for it.
    const { execution, ...others } = extensions;
    if (Object.keys(others).length > 0) opened.extensions = others;
    else delete opened.extensions;
  }
  // Comes after open, so an envelope that fails to open never enters the replay store. The same
  // digest under the same message id passes again, as when a listed message is read later; under
  // another id it throws.
  seen.check(senderDevice, textIn(enc, 'ct_sha256'), textIn(clear, 'id'), sentAt, now);
  if (body) Object.assign(opened, documentIn(body));
  // asNew also remembers these keys under their code, and a later yes from the user depends on
  // that. The own device needs no such lookup.
  const newDevice = isOwn ? null : peers.asNew(senderDevice, sender);
  opened.oru_e2e = newDevice ? 'new device' : 'verified';
  opened.oru_e2e_envelope = textIn(enc, 'ct_sha256');
  if (newDevice) opened.oru_new_device = newDevice;
  const changed = newDevice?.hasOtherKeys
    ? `the e2e keys of device ${senderDevice} changed since they were first seen`
    : null;
  // Both warnings can apply at once and are then joined with a semicolon. They do not stop the
  // message from being returned.
  const told = [changed, driftOf(sentAt, clear.created_at)].filter(warning => warning !== null).join('; ');
  if (told) opened.oru_e2e_warning = told;
  return opened;
}

/** Nothing goes to sessions on new devices: whoever picks one has to be asked. */
export function markNewDevices(
  keys: E2eDeviceKeys | null,
  answer: McpCallResult,
  { peers }: E2eStores,
): McpCallResult {
  const listed = parseRecord(answer.text);
  if (!listed || !Array.isArray(listed.sessions)) return answer;
  const sessions = listed.sessions.map(entry => {
    if (!isRecord(entry)) return entry;
    // A mark that came with the answer is discarded first, so only the local lookup decides.
    // Sessions without readable keys or a device id, and those on this device, stay unmarked.
    const { oru_new_device, ...session } = entry;
    const published = readPublicKeys(session.e2e);
    const id = textIn(session, 'device_id');
    const newDevice = published && id !== '' && id !== keys?.device ? peers.asNew(id, published) : null;
    return newDevice ? { ...session, oru_new_device: newDevice } : session;
  });
  return { ...answer, text: JSON.stringify({ ...listed, sessions }) };
}

function driftOf(sentAt: string, createdAt: unknown): string | null {
  // A difference of 12 minutes is 720,000 ms and gives a warning; exactly 10 minutes gives none.
  // If either date cannot be parsed, the difference is NaN, the comparison is false and there is
  // no warning.
  const drift = Math.abs(Date.parse(sentAt) - Date.parse(String(createdAt)));
  return drift > mostDriftMs
    ? `sent_at and the server's created_at differ by ${Math.round(drift / minuteMs)} minutes`
    : null;
}

function documentIn(bytes: Uint8Array): PlainRecord {
  const document = parseRecord(new TextDecoder().decode(bytes));
  // Only body and links are taken over, so nothing else in the decrypted document can overwrite
  // fields of the message it is merged into.
  if (typeof document?.body !== 'string') throw new Error('the body part is not {"body": ...}');
  const { body, links } = document;
  return { body, ...(links === undefined || links === null ? {} : { links }) };
}
