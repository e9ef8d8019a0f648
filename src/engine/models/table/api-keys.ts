import { urlHostName } from '../../places/private-addresses.ts';
import { type ModelRow, modelBaseUrl, normalizeBaseUrl, providers } from './model-row.ts';

type Environment = { [name: string]: string | undefined };
type KeyStore = { get(name: string): Promise<string | null> };

/** A row that needs a key and has none anywhere. */
class MissingKeyError extends Error {
  override readonly name = 'MissingKeyError';
}

/** The environment variable that holds the row's key. */
export function keyEnvVar({ envKey, provider }: ModelRow): string | null {
  return envKey ?? providers[provider].keyVariable;
}

/** Where the secret store keeps the key of an address. */
export function credentialName(address: string): string {
  return `provider-${normalizeBaseUrl(address).replace(/[^A-Za-z0-9.-]/g, '_')}`;
}

export function isEnvVarName(name: string): boolean {
  return /^[A-Z_][A-Z0-9_]*$/.test(name);
}

/**
 * Whether the key in the row's variable goes before one that was typed or stored. What a provider's usual variable holds
 * is for its own address; every other name is the user's choice.
 */
export function variableGoesFirst(row: ModelRow): boolean {
  const variable = keyEnvVar(row);
  const owner = Object.values(providers).find(({ keyVariable }) => keyVariable === variable);
  if (!owner?.address) return true;
  // Some have a host for each region below their own.
  return `.${urlHostName(modelBaseUrl(row))}`.endsWith(`.${urlHostName(owner.address)}`);
}

/** The row's key, looked up anew on every call; null only for a row that can do without. */
export async function lookupApiKey(
  row: ModelRow,
  env: Environment,
  store: KeyStore | null,
): Promise<string | null> {
  const variable = environmentKey(row, env);
  if (variable && variableGoesFirst(row)) return variable;
  const stored = await store?.get(credentialName(modelBaseUrl(row))).catch(error => {
    // Some companies forbid to store any: then the variable is all that there is.
    if (!variable) throw error;
  });
  const key = stored || row.key || variable || null;
  if (key === null && needsKey(row)) {
    throw new MissingKeyError(
      `model ${row.id}의 API 키가 없습니다. 설정의 모델 탭에서 키를 넣거나 환경 변수 ${keyEnvVar(row)}를 두세요`,
    );
  }
  return key;
}

/** The variable in which `lookupApiKey` would find the key; null when that comes from elsewhere. */
export function variableInUse(row: ModelRow, env: Environment, stored: boolean): string | null {
  const isUsed = variableGoesFirst(row) || !(stored || row.key);
  return isUsed && environmentKey(row, env) ? keyEnvVar(row) : null;
}

/** Where `lookupApiKey` would find the key, for the user to read. */
export function keySourceLabel(row: ModelRow, env: Environment, stored: boolean): string {
  const variable = variableInUse(row, env, stored);
  if (variable) return `환경 변수 ${variable}`;
  if (stored) return '자격 증명 관리자';
  if (row.key) return '설정 파일';
  return needsKey(row) ? '없음' : '필요 없음';
}

const needsKey = ({ provider }: ModelRow) => providers[provider].keyVariable !== null;

function environmentKey(row: ModelRow, env: Environment): string | undefined {
  const variable = keyEnvVar(row);
  return variable === null ? undefined : env[variable];
}
