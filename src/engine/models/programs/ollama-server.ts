import { envValueAnyCase } from '../../../node/programs/environment.ts';
import { ollamaOrigin } from '../../../shared/addresses.ts';
import { withoutEndSlash } from '../table/model-row.ts';

const ollamaPort = '11434';

export type OllamaServer = {
  base: string;
  /** The row of the user's table whose key serves there. */
  rowId: string | null;
};

/** The server whose models the programs run: the environment's, else the first of the user's table, else our own. */
export function ollamaBase(
  env: NodeJS.ProcessEnv,
  rows: readonly { id: string; base: string }[],
): OllamaServer {
  const host = envValueAnyCase(env, 'OLLAMA_HOST');
  if (host?.trim()) return { base: normalizeOllamaHost(host.trim()), rowId: null };
  const [row] = rows;
  return row ? { base: withoutEndSlash(row.base), rowId: row.id } : { base: ollamaOrigin, rowId: null };
}

function normalizeOllamaHost(value: string): string {
  const address = value.includes('://') ? value : `http://${value}`;
  if (!URL.canParse(address)) return ollamaOrigin;
  const url = new URL(address);
  if (!url.hostname) return ollamaOrigin;
  // A port that is the scheme's own is not kept by the parser, but was meant.
  const [, written = ''] = /:\/\/[^/]*:(\d+)(?:\/|$)/.exec(address) ?? [];
  const host = url.hostname === '0.0.0.0' ? '127.0.0.1' : url.hostname;
  const port = url.port || written.replace(/^0+/, '') || ollamaPort;
  return withoutEndSlash(`${url.protocol}//${host}:${port}${url.pathname}`);
}

/** Where the server speaks like most others. */
export const ollamaV1Base = (base: string): string => {
  const plain = withoutEndSlash(base);
  return plain.endsWith('/v1') ? plain : `${plain}/v1`;
};
