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

/** The row's key, looked up anew on every call; null only for a row that can do without. */
export async function lookupApiKey(
  row: ModelRow,
  env: Environment,
  store: KeyStore | null,
): Promise<string | null> {
  const variable = keyEnvVar(row);
  const key =
    environmentKey(row, env) || (await store?.get(credentialName(modelBaseUrl(row)))) || row.key || null;
  if (key === null && needsKey(row)) {
    throw new MissingKeyError(
      `model ${row.id}의 API 키가 없습니다. 설정의 모델 탭에서 키를 넣거나 환경 변수 ${variable}를 두세요`,
    );
  }
  return key;
}

/** Where `lookupApiKey` would find the key, for the user to read. */
export function keySourceLabel(row: ModelRow, env: Environment, stored: boolean): string {
  if (environmentKey(row, env)) return `환경 변수 ${keyEnvVar(row)}`;
  if (stored) return '자격 증명 관리자';
  if (row.key) return '설정 파일';
  return needsKey(row) ? '없음' : '필요 없음';
}

const needsKey = ({ provider }: ModelRow) => providers[provider].keyVariable !== null;

function environmentKey(row: ModelRow, env: Environment): string | undefined {
  const variable = keyEnvVar(row);
  return variable === null ? undefined : env[variable];
}
