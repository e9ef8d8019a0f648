/*
 * Turns the unchecked `lsp` setting into a map from language id to server configuration. Copies of
 * the presets come first; then the entries of the setting are taken in sorted order, and each
 * removes a language or is laid over its preset by `changed`. Bad values end in `fail`, which
 * throws, so a caller gets a whole map or an `LspConfigError`, not a half-read one.
 */
import { isRecord, listOf, type PlainRecord, text } from '../../shared/checks.ts';

export type LspServerConfig = {
  /** Also the language id of the documents sent to the server. */
  language: string;
  command: string;
  args: string[];
  env: { [name: string]: string };
  /** Lower case, each with its dot. */
  extensions: string[];
  startupTimeoutMs: number;
};

export class LspConfigError extends Error {
  override readonly name = 'LspConfigError';
}

const preset = (
  language: string,
  command: string,
  args: string[],
  extensions: string[],
): LspServerConfig => ({
  language,
  command,
  args,
  env: {},
  extensions,
  startupTimeoutMs: 10_000,
});

const lspPresets: readonly LspServerConfig[] = [
  preset('go', 'gopls', [], ['.go']),
  preset(
    'typescript',
    'typescript-language-server',
    ['--stdio'],
    ['.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs'],
  ),
  preset('python', 'pylsp', [], ['.py', '.pyi']),
  preset('rust', 'rust-analyzer', [], ['.rs']),
  preset('cpp', 'clangd', [], ['.c', '.h', '.cpp', '.cc', '.cxx', '.hpp', '.hh']),
  preset('java', 'jdtls', [], ['.java']),
];

/** The servers by language: the presets, changed by what the `lsp` settings say. */
export function parseLspSettings(value: unknown): Map<string, LspServerConfig> {
  if (value === false) return new Map();
  // Cloned, since the presets are shared by every parse and hold arrays and objects that a caller
  // could alter.
  const servers = new Map(lspPresets.map(server => [server.language, structuredClone(server)]));
  if (value === undefined || value === null || value === true) return servers;
  if (!isRecord(value)) fail('"lsp" must be an object keyed by language id');
  for (const language of Object.keys(value).sort()) {
    if (language === '') fail('empty language id');
    const entry = value[language];
    if (entry !== null && !isRecord(entry)) fail(`lsp.${language} must be an object`);
    // A language without a preset starts with an empty command and no extensions, which `changed`
    // then demands from the entry.
    if (entry === null || entry.enabled === false) servers.delete(language);
    else servers.set(language, changed(servers.get(language) ?? preset(language, '', [], []), entry));
  }
  return servers;
}

const isTexts = listOf(text());

function changed(server: LspServerConfig, entry: PlainRecord): LspServerConfig {
  const place = `lsp.${server.language}`;
  const texts = (name: 'args' | 'extensions') => {
    const value = entry[name];
    if (value === undefined) return server[name];
    return isTexts(value) ? value : fail(`${place}.${name}: must be a list of strings`);
  };
  const { command: ownCommand, env, startupTimeoutMs } = entry;
  const command = typeof ownCommand === 'string' && ownCommand !== '' ? ownCommand : server.command;
  // What an entry gives for `args`, `env` or `extensions` replaces the preset's value whole;
  // nothing is merged item by item.
  const result = {
    ...server,
    command,
    args: texts('args'),
    env: env === undefined || env === null ? server.env : environment(`${place}.env`, env),
    extensions: texts('extensions').map(extension => dotted(extension.toLowerCase())),
  };
  if (typeof startupTimeoutMs === 'number') {
    // Written as a negated comparison so that NaN is refused along with zero and negative numbers.
    if (!(startupTimeoutMs > 0)) fail(`${place}.startupTimeoutMs must be positive`);
    result.startupTimeoutMs = startupTimeoutMs;
  }
  const required = (name: string) =>
    fail(`${place}: "${name}" is required (no built-in preset for this language)`);
  // Checked after the merge, so a preset's own command satisfies it and only a language with
  // neither fails.
  if (command === '') required('command');
  if (result.extensions.length === 0) required('extensions');
  return result;
}

function environment(place: string, value: unknown): { [name: string]: string } {
  if (!isRecord(value)) fail(`${place}: must be an object of string values`);
  for (const [name, item] of Object.entries(value)) {
    if (typeof item !== 'string') fail(`${place}: env.${name} must be a string`);
  }
  return value as { [name: string]: string };
}

/**
 * An extension given as "TS" arrives here as "ts" and becomes ".ts"; one that has its dot stays as
 * it is.
 */
const dotted = (extension: string) => (extension.startsWith('.') ? extension : `.${extension}`);

function fail(problem: string): never {
  throw new LspConfigError(`lsp: ${problem}`);
}
