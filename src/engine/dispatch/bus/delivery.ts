import type { PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { McpCallResult } from '../../mcp/connection.ts';
import { success } from './messages.ts';
import { type BusRegistration, busVersion, isCalled, sessionKey } from './registrations.ts';
import { busRequest } from './request.ts';

/** The same call to the service. */
export type ServerCall = () => Promise<McpCallResult>;
/** A receiver, and the program that it belongs to. */
export type Target = { registration: BusRegistration; session: PlainRecord };

export const addressOf = ({ client_kind, session_id }: PlainRecord) => ({ client_kind, session_id });

/** The address means that session. */
export function matches(session: PlainRecord, to: PlainRecord): boolean {
  if (to.kind === 'user') return true;
  if (to.kind === 'session') return isCalled(session, to);
  if (to.kind !== 'agent' && to.kind !== 'workspace') return false;
  return textIn(session, to.kind) !== '' && session[to.kind] === to[to.kind];
}

/** Hands the message to each program that has sessions among the receivers. */
export async function deliver(targets: Target[], message: PlainRecord) {
  const byProgram = new Map<BusRegistration, PlainRecord[]>();
  for (const { registration, session } of targets) {
    byProgram.set(registration, [...(byProgram.get(registration) ?? []), addressOf(session)]);
  }
  const outcomes = await Promise.all(
    Array.from(byProgram, async ([{ address, token }, sessions]) => {
      const request = { v: busVersion, token, op: 'deliver', message };
      const answer = await busRequest(address, request).catch(() => null);
      return { sessions, taken: answer?.ok === true };
    }),
  );
  const of = (wanted: boolean) =>
    outcomes.filter(({ taken }) => taken === wanted).flatMap(({ sessions }) => sessions);
  return { delivered: of(true), missed: of(false) };
}

/** The service delivers; sessions that only this computer knows do not get it, and the sender learns which. */
export async function viaServer(server: ServerCall, targets: Target[]): Promise<McpCallResult> {
  const answer = await server();
  const result = answer.isError ? null : parseRecord(answer.text);
  if (!result) return answer;
  const reached = new Set(recordsIn(result, 'recipients').map(sessionKey));
  const missed = targets
    .map(({ session }) => addressOf(session))
    .filter(each => !reached.has(sessionKey(each)));
  return missed.length > 0 ? success({ ...result, not_delivered: missed }) : answer;
}
