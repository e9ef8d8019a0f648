/*
 * Picks from a list of sessions the devices that an address reaches, with the keys of each. For a
 * workgroup address workgroupMemberSet has to run first, since isReached looks sessions up in its
 * set. Its error result must be handled before receivingDevices, which takes a set or null.
 */
import type { PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { McpCall, McpCallResult } from '../../mcp/connection.ts';
import { isCalled } from '../bus/registrations.ts';
import type { E2eDeviceKeys } from './device-keys.ts';
import type { KnownDevices } from './known-devices.ts';
import { type E2ePublicKeys, readPublicKeys } from './public-keys.ts';

export type ReceivingDevice = { id: string; keys: E2ePublicKeys };

/**
 * The NUL between the parts keeps pairs such as "ab", "c" and "a", "bc" apart.
 */
const sessionKey = (session: PlainRecord) =>
  `${textIn(session, 'client_kind')}\0${textIn(session, 'session_id')}`;

const toGroup = ({ kind }: PlainRecord) => kind === 'workgroup' || kind === 'workgroup_member';

/** The members that an address inside a workgroup means; null for every other address, or why they are not known. */
export async function workgroupMemberSet(
  call: McpCall,
  address: PlainRecord,
): Promise<ReadonlySet<string> | McpCallResult | null> {
  if (!toGroup(address)) return null;
  const { text, isError } = await call('dispatch_workgroups', {});
  const answer = isError ? null : parseRecord(text);
  if (!answer) {
    const problem = isError ? `workgroups: ${text}` : 'unexpected dispatch_workgroups answer';
    return { text: `e2e: ${problem}`, isError: true };
  }
  // A workgroup address means every member except this session; a member address narrows that down
  // to the matching alias.
  const members = recordsIn(answer, 'workgroups')
    .filter(({ workgroup_id }) => workgroup_id === address.workgroup_id)
    .flatMap(group => recordsIn(group, 'members'))
    .filter(({ self, alias }) => self !== true && (address.kind === 'workgroup' || alias === address.alias));
  return new Set(members.map(sessionKey));
}

/**
 * The devices whose sessions an address reaches, each once; how many of those sessions cannot read anything; and those on
 * devices to which nothing goes before the user has said yes.
 */
export function receivingDevices(
  sessions: readonly PlainRecord[],
  address: PlainRecord,
  members: ReadonlySet<string> | null,
  own: E2eDeviceKeys,
  known: KnownDevices,
): { devices: ReceivingDevice[]; keyless: number; unknown: PlainRecord[] } {
  // Keyed by device id: two reached sessions on one device give one entry, while keyless and
  // unknown count and list sessions singly.
  const devices = new Map<string, ReceivingDevice>();
  const unknown: PlainRecord[] = [];
  let keyless = 0;
  for (const session of sessions.filter(each => isReached(each, address, members))) {
    const keys = readPublicKeys(session.e2e);
    const id = textIn(session, 'device_id');
    if (!keys || id === '') keyless += 1;
    else if (id === own.device) devices.set(id, { id, keys: own.public });
    else if (known.asNew(id, keys)) unknown.push(session);
    else devices.set(id, { id, keys });
  }
  return { devices: [...devices.values()], keyless, unknown };
}

function isReached(session: PlainRecord, address: PlainRecord, members: ReadonlySet<string> | null): boolean {
  // An empty field never matches, so a session without a workspace is not reached by an address
  // that lacks one too.
  const same = (field: string) => textIn(session, field) !== '' && session[field] === address[field];
  switch (address.kind) {
    case 'user':
      return session.self !== true;
    case 'agent':
    case 'workspace':
      return same(address.kind);
    case 'session':
      return isCalled(session, address);
    default:
      // Without a member set nothing is reached, which also covers unfamiliar kinds of address.
      return members?.has(sessionKey(session)) === true;
  }
}
