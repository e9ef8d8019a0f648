/*
 * Lists, as short Korean lines for a question to the user, what a folder's `.oru` brings with it.
 * Both config files are searched for hooks, MCP servers and language servers; permission, service
 * and credential keys are looked up in the local one only. The agent files are counted last.
 * Nothing is changed on disk.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { readSettingsFile } from './files.ts';
import { onOneLine } from './guarded-settings.ts';
import { credentialKeyNames } from './refusals.ts';

const permissionKeys = ['permissions', 'permissionMode', 'bypassPermissionsAccepted'];
const serviceKeys = ['model', 'models', 'providers', 'auth', 'telemetry', 'wrappers'];
/**
 * Counted from 0 at the top: a value at depth 12 is still searched, one at 13 is not.
 */
const deepest = 12;

/** What a folder's own settings would bring in with the user's rights, for the question whether to trust it. */
export function folderOwnSettings(folder: string): string[] {
  const found: string[] = [];
  const local = readObject(join(folder, '.oru', 'config.local.json'));
  found.push(...bothFiles(readObject(join(folder, '.oru', 'config.json'))));
  // The presence of the key is enough, whatever its value, even null.
  if (local && permissionKeys.some(key => Object.hasOwn(local, key)))
    found.push('권한 설정 (config.local.json)');
  if (local && (serviceKeys.some(key => Object.hasOwn(local, key)) || holdsSecretKey(local, 0))) {
    found.push('모델·서버·키 설정 (config.local.json)');
  }
  found.push(...bothFiles(local));
  const agents = countAgents(join(folder, '.oru', 'agents'));
  if (agents > 0) found.push(`에이전트: ${agents}개`);
  // Hooks in both files give the same line twice, which the set reduces to one. MCP lines stay
  // apart when their names differ.
  return [...new Set(found)];
}

function bothFiles(settings: PlainRecord | null): string[] {
  if (!settings) return [];
  const { hooks, mcp_servers: servers, lsp } = settings;
  return [
    isSet(hooks) ? 'hooks (에이전트 이벤트마다 실행하는 명령)' : '',
    Array.isArray(servers) && servers.length > 0 ? `MCP 서버: ${serverNames(servers)}` : '',
    isSet(lsp) ? '언어 서버 명령 (lsp)' : '',
  ].filter(Boolean);
}

/**
 * `false` counts as set here; only a missing or null value does not.
 */
const isSet = (value: unknown) => value !== undefined && value !== null;

function serverNames(servers: unknown[]): string {
  const names = servers
    .map(server => (isRecord(server) && typeof server.name === 'string' ? onOneLine(server.name) : ''))
    .filter(Boolean);
  // Without a usable name the number stands in: two unnamed servers give `2개`.
  return names.length > 0 ? names.sort().join(', ') : `${servers.length}개`;
}

function holdsSecretKey(value: unknown, depth: number): boolean {
  if (typeof value !== 'object' || value === null || depth > deepest) return false;
  // The indexes of a list are no key names, so a list is only searched through its items.
  if (!Array.isArray(value) && Object.keys(value).some(key => credentialKeyNames.has(key))) return true;
  return Object.values(value).some(inner => holdsSecretKey(inner, depth + 1));
}

/**
 * A missing or blank file comes back as an empty record, a failed read as null; the callers get no
 * lines from either.
 */
function readObject(file: string): PlainRecord | null {
  try {
    return readSettingsFile(file);
  } catch {
    return null;
  }
}

function countAgents(folder: string): number {
  try {
    return readdirSync(folder).filter(name => name.endsWith('.md')).length;
  } catch {
    return 0;
  }
}
