import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { replaceFile } from '../../../node/replace-file.ts';
import type { PlainRecord } from '../../../shared/checks.ts';
import { isSessionId } from '../../../shared/session-id.ts';
import { isValidName, nameRuleText } from '../../../shared/text/names.ts';

/** As what a session is announced to the others. */
export type PresenceIdentity = {
  id: string;
  agent: string;
  workspace: string;
  /** Tells two folders of one name apart; empty without a workspace. */
  pathHash: string;
  forkedFrom?: string;
  persona?: string;
};

export type DispatchNames = { agent: string; workspace: string };

/** This computer's id for all its sessions. One that cannot be read for a moment is not replaced. */
export function readDeviceId(dataDir: string): string {
  const file = join(dataDir, 'device-id');
  const read = () => readFileSync(file, 'utf8').trim();
  const id = `${randomUUID()}\n`;
  try {
    const known = read();
    if (isSessionId(known)) return known;
    replaceFile(file, id);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    mkdirSync(dataDir, { recursive: true });
    try {
      writeFileSync(file, id, { mode: 0o600, flag: 'wx' });
    } catch {
      // Another program of this user was quicker.
    }
  }
  return read();
}

/** The user's names for all sessions; throws for one that breaks the rule. */
export function dispatchNamesFromSettings(settings: PlainRecord): DispatchNames {
  const named = (key: string): string => {
    const value = settings[key] ?? '';
    if (typeof value === 'string' && (value === '' || isValidName(value))) return value;
    throw new Error(`settings.json "${key}": ${nameRuleText}`);
  };
  return { agent: named('dispatch_agent'), workspace: named('dispatch_workspace') };
}

export function folderWorkspaceName(name: string): string {
  const plain = name
    .replace(/[^A-Za-z0-9._-]/g, '-')
    .replace(/^[._-]+/, '')
    .slice(0, 64);
  return isValidName(plain) ? plain : '';
}

export const folderPathHash = (folder: string): string =>
  createHash('sha256').update(resolve(folder)).digest('hex');

export function presenceIdentity(session: {
  id: string;
  cwd: string;
  agent: string;
  workspace: string;
  forkedFrom?: string;
  persona?: string;
}): PresenceIdentity {
  const { id, cwd, agent, forkedFrom, persona } = session;
  const workspace = session.workspace || folderWorkspaceName(basename(resolve(cwd)));
  return {
    id,
    agent,
    workspace,
    pathHash: workspace ? folderPathHash(cwd) : '',
    ...(forkedFrom ? { forkedFrom } : {}),
    ...(persona ? { persona } : {}),
  };
}

export function samePresenceIdentity(one: PresenceIdentity | null, other: PresenceIdentity | null): boolean {
  if (!one || !other) return one === other;
  const facts = ({ id, agent, workspace, pathHash, persona }: PresenceIdentity) =>
    [id, agent, workspace, pathHash, persona ?? ''].join('\0');
  return facts(one) === facts(other);
}
