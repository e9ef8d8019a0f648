/*
 * Checks an announced event and brings the session map of the exchange up to date with it. A
 * heartbeat stores the session, a rotation first moves its messages and groups to the new id, and
 * an end removes it. Except at an end, the answer carries the number of unread messages.
 */
import {
  isRecord,
  matching,
  oneOf,
  orAbsent,
  type PlainRecord,
  record,
  text,
} from '../../src/shared/checks.ts';
import { type ActiveSession, type Exchange, keyOf } from './exchange.ts';

const id = matching(/^[0-9a-f-]{36}$/);
const isEvent = record({
  schema_version: oneOf('1'),
  event: oneOf('heartbeat', 'rotate', 'end'),
  client_kind: matching(/^[a-z-]{1,32}$/),
  client_version: text(1, 64),
  device_id: id,
  session_id: text(1, 64),
  sent_at: matching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/),
  mode: oneOf('interactive'),
  agent: orAbsent(text(1, 64)),
  persona: orAbsent(matching(/^[a-z0-9][a-z0-9-]{0,63}$/)),
  e2e: orAbsent(record({ suite: oneOf('oru-e2e-1'), kem_public: text(43, 43), sign_public: text(43, 43) })),
  workspace: orAbsent(record({ name: text(1, 64), path_hash: orAbsent(matching(/^[0-9a-f]{64}$/)) })),
  previous_session_id: orAbsent(text(1, 64)),
});

/** Takes an announcement; null for one that no application of ours should send. */
export function announced(exchange: Exchange, user: string, event: unknown): { unread: number } | null {
  if (!isEvent(event) || !isRecord(event)) return null;
  const { client_kind, session_id, device_id, e2e, workspace, agent = '', persona = '', mode } = event;
  const session: Omit<ActiveSession, 'row'> = { user, client_kind, session_id };
  const key = keyOf(session);
  if (event.event === 'end') {
    // Only the session goes; its messages stay in the exchange, so announcing the same id again
    // brings back what is unread.
    exchange.sessions.delete(key);
    return { unread: 0 };
  }
  if (event.event === 'rotate') {
    if (!event.previous_session_id) return null;
    // Has to come before the new row is stored, since the count below must include the messages
    // moved from the old key.
    exchange.rename(keyOf({ client_kind, session_id: event.previous_session_id }), key);
  }
  // Later heartbeats keep the first time. After a rotation to a fresh id there is no row under the
  // new key, so the time starts again with this event.
  const active_since = exchange.sessions.get(key)?.row.active_since ?? event.sent_at;
  const row: PlainRecord = {
    client_kind,
    session_id,
    device_id,
    mode,
    agent,
    persona,
    workspace: workspace?.name ?? '',
    active_since,
    ...(e2e ? { e2e } : {}),
  };
  exchange.sessions.set(key, { ...session, row });
  return { unread: exchange.unread(key) };
}
