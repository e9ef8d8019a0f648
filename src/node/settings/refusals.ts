import { basename } from 'node:path';
import { isRecord, type PlainRecord } from '../../shared/checks.ts';

/** Whole sections that a file shared through a repository may not bring along. */
const unshareableSections = new Set([
  'models',
  'modelProviders',
  'providers',
  'auth',
  'permissions',
  'permissionMode',
  'bypassPermissionsAccepted',
  'wrappers',
  'telemetry',
]);
/** Names under which keys, or the address that a key is sent to, stand in a settings file. */
export const credentialKeyNames = new Set(['base_url', 'env_key', 'api_key', 'apikey', 'token', 'key']);

/** Dotted paths of everything in a shared project file that must not be there. Lists are not searched. */
function unshareableKeys(settings: PlainRecord): string[] {
  const found: string[] = [];
  const walk = (record: PlainRecord, prefix: string) => {
    for (const [name, value] of Object.entries(record)) {
      const path = prefix + name;
      const wholeSection = unshareableSections.has(name);
      if (wholeSection || credentialKeyNames.has(name)) found.push(path);
      if (!wholeSection && isRecord(value)) walk(value, `${path}.`);
    }
  };
  walk(settings, '');
  return found.sort();
}

/** Top-level keys that only the user and the administrator may set. */
const ownKeys = [
  ['remote', '저장소가 원격 접근을 열지 못하게'],
  ['session_remote', '저장소가 다른 PC와 통신하도록 열지 못하게'],
] as const;

const ownServerKeys = [
  ['auth', '는', '프로젝트 파일이 로그인 정보를 다른 서버로 보내지 못하게'],
  ['auth_client_id', '는', '프로젝트 파일이 서버가 받을 로그인을 정하지 못하게'],
  ['tls_pin_sha256', '은', '프로젝트 파일이 어느 서버 인증서를 믿을지 정하지 못하게'],
] as const;

/** Why a layer from the session folder is left out whole, or null. */
export function refuseFolderLayer(
  layer: 'project' | 'local',
  file: string,
  settings: PlainRecord,
): string | null {
  const keys = layer === 'project' ? unshareableKeys(settings) : [];
  if (keys.length > 0) {
    return `.oru\\config.json은 쓰지 않았습니다: 공유 프로젝트 파일에 둘 수 없는 키가 있습니다(${keys.join(', ')})`;
  }
  const refuse = (subject: string, why: string) =>
    `${basename(file)}은 쓰지 않았습니다: ${subject} 사용자 설정과 관리자 설정에만 둘 수 있습니다(${why})`;
  for (const [key, why] of ownKeys) {
    if (Object.hasOwn(settings, key)) return refuse(`${key}는`, why);
  }
  for (const [key, particle, why] of ownServerKeys) {
    const index = serverIndexWithKey(settings, key);
    if (index >= 0) return refuse(`mcp_servers[${index}].${key}${particle}`, why);
  }
  return null;
}

function serverIndexWithKey(settings: PlainRecord, key: string): number {
  const servers = settings.mcp_servers;
  if (!Array.isArray(servers)) return -1;
  return servers.findIndex(server => isRecord(server) && Object.hasOwn(server, key));
}
