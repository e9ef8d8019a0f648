/*
 * Seals one message from device a to device b and opens it again with a single thing changed at a
 * time, to see which check refuses it. Further tests cover the limits on sending, envelopes made
 * from fixed values, and the texts for execution marks and addresses that a header carries. The
 * sealed envelope is shared by the tests, so they spread it into copies and leave it as it is.
 */
import { expect, test } from 'vitest';
import { newDevice } from '../../../../testing/dispatch-device.ts';
import type { E2eEnvelope, FixedValues } from './device-keys.ts';
import { canonicalAddress, canonicalExecution, type E2eHeader } from './header.ts';
import { privateKeyOf } from './raw-keys.ts';

const sender = newDevice('a');
const receiver = newDevice('b');
const to = [{ id: 'b', kemPublic: receiver.public.kem_public }];
const header: E2eHeader = {
  senderDevice: 'a',
  kind: 'request',
  to: 'user',
  replyTo: '',
  sentAt: '2026-12-23T09:00:00Z',
  v: 2,
  execution: 'auto=1;wg=g;hop=0',
};
const body = Buffer.from('{"body":"본문"}');
/**
 * Names the receiver twice; the test below expects one entry, as seal keeps one for each id.
 */
const sealed = sender.seal(header, '제목', body, [...to, ...to]);
const open = (envelope: Partial<E2eEnvelope> = {}, changed: Partial<E2eHeader> = {}, keys = receiver) =>
  keys.open({ ...sealed, ...envelope }, { ...header, ...changed }, sender.public);

test('only the device it is for opens a message, with or without its body', () => {
  expect(open()).toEqual({ title: '제목', body });
  expect(sealed.recipients).toHaveLength(1);
  const { ct: _, ...listed } = sealed;
  expect(receiver.open(listed, header, sender.public)).toEqual({ title: '제목', body: null });
  expect(() => open({}, {}, newDevice('c'))).toThrow('not encrypted for this device');
  expect(() => open({}, {}, newDevice('b'))).toThrow('the content key does not open');
});

/**
 * Changes the first character, not the last: the last may hold unused bits, and then the decoding
 * would refuse the text before the check that is meant.
 */
const bent = (text: string) => (text.startsWith('A') ? 'B' : 'A') + text.slice(1);
// The expected problem shows the order of checks in open. A changed sentAt fails before the
// signature is looked at, and a bent ct fails at its digest. "AA" is well-formed and fails as a
// signature, while "AA==" is refused for its padding; "AAAA" decodes to 3 bytes where a digest has
// 32.
test.each<[string, Partial<E2eEnvelope>, Partial<E2eHeader>]>([
  ['signature check failed', {}, { execution: 'auto=1;wg=g;hop=1' }],
  ['signature check failed', {}, { to: 'agent:x' }],
  ['signature check failed', {}, { kind: 'reply' }],
  ['signature check failed', {}, { replyTo: 'x' }],
  ['signature check failed', { title_ct: bent(sealed.title_ct) }, {}],
  ['signature check failed', { sig: 'AA' }, {}],
  ['ct does not match ct_sha256', { ct: bent(sealed.ct!) }, {}],
  ['sender or time does not match the message', {}, { sentAt: '2026-12-23T09:00:01Z' }],
  ['unknown suite "oru-e2e-1"', { v: 1 }, {}],
  ['unknown suite "x"', { suite: 'x' }, {}],
  ['bad ct_sha256', { ct_sha256: 'AAAA' }, {}],
  ['bad sig', { sig: 'AA==' }, {}],
])('"%s" for %j %j', (problem, envelope, changed) => {
  expect(() => open(envelope, changed)).toThrow(`e2e: ${problem}`);
});

// Limits count bytes, not characters: 267 Korean syllables of 3 bytes each make 801.
test.each<[string, string, number, number]>([
  ['title of 801 bytes (1 to 800)', '한'.repeat(267), 0, 1],
  ['title of 0 bytes (1 to 800)', '', 0, 1],
  ['body part of 131073 bytes (128 KiB at most)', 'x', 131_073, 1],
  ['65 receiving devices (1 to 64)', 'x', 0, 65],
  ['0 receiving devices (1 to 64)', 'x', 0, 0],
])('a send is refused: %s', (problem, title, length, devices) => {
  // The ids must differ, or seal would merge the devices and never count 65.
  const recipients = Array.from({ length: devices }, (_, at) => ({ ...to[0]!, id: `${at}` }));
  expect(() => sender.seal(header, title, Buffer.alloc(length), recipients)).toThrow(`e2e: ${problem}`);
});

test('the same values make the same envelope', () => {
  // Every random input has to be fixed, the ephemeral key too; the Ed25519 signature adds no
  // randomness of its own. The body of 131072 bytes also shows that the limit itself is allowed.
  const fixed: FixedValues = {
    contentKey: Buffer.alloc(32, 1),
    titleNonce: Buffer.alloc(12, 2),
    bodyNonce: Buffer.alloc(12, 3),
    ephemeral: () => privateKeyOf('x25519', Buffer.alloc(32, 4)),
  };
  const make = () => sender.seal(header, 'x', Buffer.alloc(131_072), to, fixed);
  expect(make()).toEqual(make());
});

// The second column is the written text, or else the end of the error. A missing hop is written as
// 0, and the workgroup's id in lower case.
test.each([
  [null, ''],
  [{ auto: true, workgroup_id: 'AB' }, 'auto=1;wg=ab;hop=0'],
  [{ auto: false, workgroup_id: 'a', hop: 3 }, 'auto=0;wg=a;hop=3'],
  [[], 'is not an object'],
  [{ auto: 1 }, '.auto is not true or false'],
  [{ auto: true }, '.workgroup_id is missing'],
  [{ auto: true, workgroup_id: 'a', hop: 1.5 }, '.hop is not a whole number'],
  [{ auto: true, workgroup_id: 'a', hop: -1 }, '.hop is negative'],
])('the mark %j is written as %j', (mark, text) => {
  // A problem that starts with a dot names a field and follows "execution" directly; others need a
  // space between.
  if (text === '' || text.startsWith('auto')) expect(canonicalExecution(mark)).toBe(text);
  else
    expect(() => canonicalExecution(mark)).toThrow(`e2e: execution${text.startsWith('.') ? '' : ' '}${text}`);
});

test('addresses are written as one text', () => {
  const session = { kind: 'session', client_kind: 'oru-win', session_id: '1' };
  expect(canonicalAddress(session)).toBe('session:oru-win:1');
  // An alias that is not a text is written as an empty one, without an error.
  expect(canonicalAddress({ kind: 'workgroup_member', workgroup_id: 'g', alias: 7 })).toBe(
    'workgroup_member:g:',
  );
  expect(() => canonicalAddress({ kind: 'all' })).toThrow('unknown address kind "all"');
});
