import type { PlainRecord } from '../../../shared/checks.ts';
import type { MessageLink } from '../../../shared/dispatch/records.ts';
import type { SessionAddress, Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { recordIn, recordOf, recordsIn, textIn } from '../../../shared/loose-json.ts';

/** Who a message is for, in the words of the service. */
export type DispatchAddress =
  | { kind: 'user' }
  | { kind: 'agent'; agent: string }
  | { kind: 'workspace'; workspace: string }
  | { kind: 'session'; client_kind: string; session_id: string }
  | { kind: 'workgroup'; workgroup_id: string }
  | { kind: 'workgroup_member'; workgroup_id: string; alias: string };

/** Lets the receiver run a request by itself, as the `hop`th of a chain. */
export type ExecutionMark = { auto: boolean; workgroupId: string; hop: number };

export type DispatchMessage = {
  id: string;
  kind: string;
  title: string;
  body: string;
  links: MessageLink[];
  from: SessionAddress;
  to: { kind: string; workgroupId: string };
  /** "verified" once this device has checked who wrote it. */
  e2e: string;
  /** The sender's device has other keys than before, and the user has not looked at it yet. */
  unconfirmed: boolean;
  execution?: ExecutionMark;
};

export const addressIn = (from: PlainRecord): SessionAddress => ({
  clientKind: textIn(from, 'client_kind'),
  sessionId: textIn(from, 'session_id'),
});

export const linksIn = (message: PlainRecord): MessageLink[] =>
  recordsIn(message, 'links').map(link => ({ url: textIn(link, 'url'), label: textIn(link, 'label') }));

export function parseWorkgroup(value: unknown): Workgroup | null {
  const group = recordOf(value);
  const id = textIn(group, 'workgroup_id');
  if (id === '') return null;
  return {
    id,
    myAlias: textIn(group, 'my_alias'),
    members: recordsIn(group, 'members').map(member => ({
      ...addressIn(member),
      alias: textIn(member, 'alias'),
      self: member.self === true,
      persona: textIn(member, 'persona'),
    })),
  };
}

export const parseWorkgroups = (answer: PlainRecord): Workgroup[] =>
  recordsIn(answer, 'workgroups').flatMap(entry => parseWorkgroup(entry) ?? []);

export function parseDispatchMessage(value: unknown): DispatchMessage | null {
  const message = recordOf(value);
  const id = textIn(message, 'id');
  if (id === '') return null;
  const to = recordIn(message, 'to');
  const execution = readMark(recordIn(recordIn(message, 'extensions'), 'execution'));
  return {
    id,
    kind: textIn(message, 'kind'),
    title: textIn(message, 'title'),
    body: textIn(message, 'body'),
    links: linksIn(message),
    from: addressIn(recordIn(message, 'from')),
    to: { kind: textIn(to, 'kind'), workgroupId: textIn(to, 'workgroup_id') },
    e2e: textIn(message, 'oru_e2e'),
    unconfirmed: message.oru_e2e_unconfirmed === true,
    ...(execution ? { execution } : {}),
  };
}

function readMark(mark: PlainRecord): ExecutionMark | null {
  const { auto, hop } = mark;
  if (typeof auto !== 'boolean') return null;
  return { auto, workgroupId: textIn(mark, 'workgroup_id'), hop: Number.isInteger(hop) ? Number(hop) : 0 };
}
