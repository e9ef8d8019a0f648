import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { textOf } from '../../../shared/loose-json.ts';
import { plainName } from '../../../shared/text/names.ts';
import type { EnvelopeVersion } from './labels.ts';

/**
 * What goes in clear beside an envelope and belongs to it all the same: the receiver puts it together from the
 * message as it came, and only what the sender had opens the envelope.
 */
export type E2eHeader = {
  senderDevice: string;
  kind: string;
  to: string;
  replyTo: string;
  sentAt: string;
  v: EnvelopeVersion;
  /** Only in version 2. */
  execution: string;
};

export function headerBytes({ senderDevice, kind, to, replyTo, sentAt, v, execution }: E2eHeader): Buffer {
  const parts = [senderDevice, kind, to, replyTo, sentAt, ...(v === 2 ? [execution] : [])];
  return Buffer.from(parts.join('\0'));
}

/** An address as one text. */
export function canonicalAddress(address: unknown): string {
  const { kind, ...fields } = isRecord(address) ? address : { kind: undefined };
  const { agent, workspace, client_kind, session_id, workgroup_id, alias } = fields as {
    [name: string]: unknown;
  };
  switch (kind) {
    case 'user':
      return 'user';
    case 'agent':
      return `agent:${textOf(agent)}`;
    case 'workspace':
      return `workspace:${textOf(workspace)}`;
    case 'session':
      return `session:${textOf(client_kind)}:${textOf(session_id)}`;
    case 'workgroup':
      return `workgroup:${textOf(workgroup_id)}`;
    case 'workgroup_member':
      return `workgroup_member:${textOf(workgroup_id)}:${textOf(alias)}`;
    default:
      throw new Error(`e2e: unknown address kind "${plainName(textOf(kind))}"`);
  }
}

const addressFields: { [kind: string]: string[] } = {
  agent: ['agent'],
  workspace: ['workspace'],
  session: ['client_kind', 'session_id'],
  workgroup: ['workgroup_id'],
  workgroup_member: ['workgroup_id', 'alias'],
};

/** The address without anything that is none of it: it goes in clear. */
export const plainAddress = (address: PlainRecord): PlainRecord =>
  Object.fromEntries(
    Object.entries(address).filter(
      ([field]) => field === 'kind' || addressFields[String(address.kind)]?.includes(field),
    ),
  );

/** The mark that lets a receiver run a request by itself; empty for none. */
export function canonicalExecution(mark: unknown): string {
  if (mark === undefined || mark === null) return '';
  const fail = (problem: string) => new Error(`e2e: execution${problem}`);
  if (!isRecord(mark)) throw fail(' is not an object');
  const { auto, workgroup_id: group, hop } = mark;
  if (typeof auto !== 'boolean') throw fail('.auto is not true or false');
  if (typeof group !== 'string' || group === '') throw fail('.workgroup_id is missing');
  const place = hop ?? 0;
  if (!Number.isInteger(place)) throw fail('.hop is not a whole number');
  if ((place as number) < 0) throw fail('.hop is negative');
  return `auto=${auto ? 1 : 0};wg=${group.toLowerCase()};hop=${place}`;
}
