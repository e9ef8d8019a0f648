import {
  boolean,
  type Checked,
  listOf,
  number,
  orAbsent,
  orNull,
  type PlainRecord,
  record,
  text,
} from '../../../shared/checks.ts';
import type { MessageLink, NewDevice } from '../../../shared/dispatch/records.ts';
import type { SessionAddress, Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { recordIn, recordOf, recordsIn, textIn } from '../../../shared/loose-json.ts';
import { plainName } from '../../../shared/text/names.ts';

/** Who a message is for, in the words of the service. */
export type DispatchAddress =
  | { kind: 'user' }
  | { kind: 'agent'; agent: string }
  | { kind: 'workspace'; workspace: string }
  | { kind: 'session'; client_kind: string; session_id: string }
  | { kind: 'workgroup'; workgroup_id: string }
  | { kind: 'workgroup_member'; workgroup_id: string; alias: string };

/** Lets the receiver run a request by itself, as the `hop`th of a chain. */
const isMark = record({ auto: boolean, workgroupId: text(), hop: number });

/** Some wait in a file: a field that you add is `orAbsent`, or an update loses those that were stored without it. */
export const isDispatchMessage = record({
  id: text(),
  kind: text(),
  /** The request that it answers. */
  replyTo: text(),
  title: text(),
  body: text(),
  links: listOf(record({ url: text(), label: text() })),
  from: record({ clientKind: text(), sessionId: text() }),
  to: record({ kind: text(), workgroupId: text() }),
  /** "verified" once this device has checked who wrote it. */
  e2e: text(),
  /** Set while the user has not said yes to the sender's device. */
  newDevice: orNull(record({ id: text(), code: text(), hasOtherKeys: boolean })),
  /** The sender's device, and what tells the envelope from all others. */
  device: text(),
  envelope: text(),
  execution: orAbsent(isMark),
});
export type DispatchMessage = Checked<typeof isDispatchMessage>;

export const nameIn = (from: PlainRecord, key: string): string => plainName(textIn(from, key));

export const addressIn = (from: PlainRecord): SessionAddress => ({
  clientKind: nameIn(from, 'client_kind'),
  sessionId: nameIn(from, 'session_id'),
});

export const peerOf = ({ clientKind, sessionId }: SessionAddress) => ({
  client_kind: clientKind,
  session_id: sessionId,
});

/** As this application has marked it. */
export function newDeviceIn(from: PlainRecord): NewDevice | null {
  const { id, code, hasOtherKeys } = recordIn(from, 'oru_new_device');
  return typeof id === 'string' && typeof code === 'string'
    ? { id, code, hasOtherKeys: hasOtherKeys === true }
    : null;
}

export const linksIn = (message: PlainRecord): MessageLink[] =>
  recordsIn(message, 'links').map(link => ({ url: textIn(link, 'url'), label: textIn(link, 'label') }));

export function parseWorkgroup(value: unknown): Workgroup | null {
  const group = recordOf(value);
  const id = nameIn(group, 'workgroup_id');
  if (id === '') return null;
  return {
    id,
    myAlias: nameIn(group, 'my_alias'),
    members: recordsIn(group, 'members')
      .map(member => ({
        ...addressIn(member),
        alias: nameIn(member, 'alias'),
        self: member.self === true,
        persona: nameIn(member, 'persona'),
      }))
      // Nobody could write to them.
      .filter(({ self, alias, sessionId }) => self || (alias !== '' && sessionId !== '')),
  };
}

export const parseWorkgroups = (answer: PlainRecord): Workgroup[] =>
  recordsIn(answer, 'workgroups').flatMap(entry => parseWorkgroup(entry) ?? []);

export function parseDispatchMessage(value: unknown): DispatchMessage | null {
  const message = recordOf(value);
  const id = nameIn(message, 'id');
  if (id === '') return null;
  const from = recordIn(message, 'from');
  const to = recordIn(message, 'to');
  const execution = readMark(recordIn(recordIn(message, 'extensions'), 'execution'));
  return {
    id,
    kind: textIn(message, 'kind'),
    replyTo: textIn(message, 'reply_to'),
    title: textIn(message, 'title'),
    body: textIn(message, 'body'),
    links: linksIn(message),
    from: addressIn(from),
    to: { kind: textIn(to, 'kind'), workgroupId: textIn(to, 'workgroup_id') },
    e2e: textIn(message, 'oru_e2e'),
    newDevice: newDeviceIn(message),
    device: textIn(from, 'device_id'),
    envelope: textIn(message, 'oru_e2e_envelope'),
    ...(execution ? { execution } : {}),
  };
}

function readMark(mark: PlainRecord): Checked<typeof isMark> | null {
  const { auto, hop } = mark;
  if (typeof auto !== 'boolean') return null;
  return { auto, workgroupId: textIn(mark, 'workgroup_id'), hop: Number.isInteger(hop) ? Number(hop) : 0 };
}
