import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { replaceShortLived } from '../../../node/replace-file.ts';
import type { PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { E2ePublicKeys } from '../e2e/public-keys.ts';

// Programs of one user on one computer find each other by the files in a folder that only this user can read.

export const busVersion = 1;
export const clientKind = 'oru-windows';

const staleMs = 90_000;
/** A socket's path may not be longer on every system. */
const mostPathBytes = 100;
const endpointForm = /^[0-9a-f]{32}$/;
const isWindows = process.platform === 'win32';

export type BusSessionEntry = {
  client_kind: string;
  session_id: string;
  agent: string;
  persona?: string;
  workspace?: string;
  mode: string;
  capabilities: string[];
  device_id: string;
  e2e?: E2ePublicKeys;
  active_since: string;
  last_seen_at: string;
  /** Ids that the session had before it went on under this one; others may still write to them. */
  former_ids?: string[];
};

/** How a program can be reached, and its sessions. Those of other programs are read as they come. */
export type BusRegistration<Session = PlainRecord> = {
  v: number;
  endpoint: string;
  client_kind: string;
  pid: number;
  address: string;
  token: string;
  updated_at: string;
  sessions: Session[];
};

export const busRunDir = (home: string): string => join(home, '.oru', 'run');

export function busAddress(endpoint: string, folder: string, temporary = tmpdir()): string {
  if (isWindows) return `\\\\.\\pipe\\oru-bus-${endpoint}`;
  const name = socketName(endpoint);
  const path = join(folder, name);
  if (Buffer.byteLength(path) <= mostPathBytes) return path;
  const shorter = join(temporary, `oru-${process.getuid?.() ?? 0}`);
  makePrivateDir(shorter);
  return join(shorter, name);
}

const socketName = (endpoint: string) => `${endpoint.slice(0, 16)}.sock`;

/** Nobody else can look into the folder afterwards, or it throws. */
export function makePrivateDir(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (isWindows) return;
  // Not what a link points to: in a folder for everybody another user could have put one there.
  const { uid, mode } = lstatSync(folder);
  if (uid !== process.getuid?.()) throw new Error(`${folder} is not owned by this user`);
  if ((mode & 0o077) !== 0) chmodSync(folder, 0o700);
}

export function writeRegistration(folder: string, registration: BusRegistration<BusSessionEntry>): void {
  const { endpoint } = registration;
  const mark = crypto.randomUUID().slice(0, 8);
  const temporary = join(folder, `.${endpoint}.${mark}.tmp`);
  replaceShortLived(join(folder, `${endpoint}.json`), JSON.stringify(registration), temporary);
}

function parseRegistration(name: string, text: string): BusRegistration | null {
  const record = parseRecord(text);
  const endpoint = name.replace(/\.json$/, '');
  if (record?.v !== busVersion || record.endpoint !== endpoint || !endpointForm.test(endpoint)) return null;
  const { address, token, updated_at, sessions } = record;
  const isWhole = [address, token, updated_at].every(value => typeof value === 'string');
  if (!isWhole || !Array.isArray(sessions)) return null;
  return { ...(record as BusRegistration), sessions: recordsIn(record, 'sessions') };
}

/**
 * The programs that can be reached now, the newest last: one that was killed may still name sessions that are open in
 * another by now. What others have left behind goes.
 */
export function liveRegistrations(folder: string, now = Date.now()): BusRegistration[] {
  let names: string[];
  try {
    names = readdirSync(folder).filter(name => /^[0-9a-f]{32}\.json$/.test(name));
  } catch {
    return [];
  }
  const live = names.flatMap(name => {
    const file = join(folder, name);
    let registration: BusRegistration | null = null;
    try {
      registration = parseRegistration(name, readFileSync(file, 'utf8'));
    } catch {
      // Gone since the folder was listed.
    }
    if (!registration) return [];
    const age = now - Date.parse(registration.updated_at);
    if (age <= staleMs) return [registration];
    rmSync(file, { force: true });
    const { address, endpoint } = registration;
    if (!isWindows && basename(address) === socketName(endpoint)) rmSync(address, { force: true });
    return [];
  });
  return live.sort((one, other) => Date.parse(one.updated_at) - Date.parse(other.updated_at));
}

export const sessionKey = (session: { client_kind?: unknown; session_id?: unknown }): string =>
  `${textIn(session, 'client_kind')}\0${textIn(session, 'session_id')}`;

/** Also by an id that it had before. */
export const isCalled = (session: PlainRecord, address: PlainRecord): boolean =>
  session.client_kind === address.client_kind &&
  (session.session_id === address.session_id ||
    (Array.isArray(session.former_ids) && session.former_ids.includes(address.session_id)));
