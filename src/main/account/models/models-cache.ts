/*
 * Keeps the last answers of a session's unlisted endpoints in a JSON file, so that a model list
 * can be built without asking them. Writing stores just those endpoints' models; reading checks
 * the account, then passes the stored models through joinModels, which takes all other models from
 * the session itself. Both sides must digest the same texts, or nothing is found again.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFile } from '../../../node/replace-file.ts';
import { isRecord } from '../../../shared/checks.ts';
import type { AccountModel } from '../../../shared/messages/host-records.ts';
import { readJsonObject } from '../sign-in/http.ts';
import type { ServiceSession } from '../sign-in/service-session.ts';
import { joinModels, type ListedModel, type ModelList, unlistedEndpoints } from './account-models.ts';

const digest = (text: string) => createHash('sha256').update(text).digest('hex');

/** What the session's endpoints answered the last time; null when the file knows nothing of them. */
export function readModelsCache(file: string, session: ServiceSession): ModelList | null {
  const stored = readJsonObject(textOf(file));
  if (stored?.account !== digest(session.user ?? '') || !Array.isArray(stored.endpoints)) return null;
  const known = new Map<string, ListedModel[]>();
  for (const entry of stored.endpoints) {
    if (!isRecord(entry) || typeof entry.endpoint !== 'string' || !Array.isArray(entry.models)) return null;
    known.set(entry.endpoint, entry.models.flatMap(listedModel));
  }
  const modelsOf = (base: string) => known.get(digest(base));
  // One unlisted endpoint that the file does not know makes the whole cache useless. An endpoint
  // stored with an empty list passes, since an empty array is truthy.
  if (!unlistedEndpoints(session).every(({ base_url }) => modelsOf(base_url))) return null;
  return { ...joinModels(session, ({ base_url }) => modelsOf(base_url) ?? []), failed: false };
}

function textOf(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function listedModel(value: unknown): ListedModel[] {
  const { id, context_window: size, vision } = isRecord(value) ? value : {};
  if (typeof id !== 'string' || !id) return [];
  // The file may hold anything: 0, 1.5 or '8000' becomes null, meaning an unknown size.
  const contextWindow = Number.isInteger(size) && (size as number) > 0 ? (size as number) : null;
  return [{ id, contextWindow, ...(typeof vision === 'boolean' ? { vision } : {}) }];
}

/** Names accounts and endpoints by digests only. The next start does without it when it cannot be written. */
export function writeModelsCache(file: string, session: ServiceSession, models: AccountModel[]): void {
  // A model is stored under the endpoint it was joined from, so one that two endpoints offer
  // appears once.
  const endpoints = unlistedEndpoints(session).map(({ base_url }) => ({
    endpoint: digest(base_url),
    models: models
      .filter(({ endpoint }) => endpoint === base_url)
      .map(({ id, contextWindow, vision }) => ({
        id,
        ...(contextWindow === null ? {} : { context_window: contextWindow }),
        ...(typeof vision === 'boolean' ? { vision } : {}),
      })),
  }));
  try {
    // The mode applies to folders created here; an existing one keeps its own.
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    replaceFile(file, JSON.stringify({ account: digest(session.user ?? ''), endpoints }));
  } catch {
    // The models are asked for again.
  }
}

export function deleteModelsCache(file: string): void {
  // With force a missing file is no error, and recursive also removes a folder that sits at this
  // path.
  rmSync(file, { force: true, recursive: true });
}
