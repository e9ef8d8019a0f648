/*
 * Finds an installed coding program, checks its version against the tested range and learns which
 * models the Ollama server has for it. The full check goes from the search path to the version and
 * then to the model list, and stops at the first problem. What it learns goes to a cache file,
 * from which the quick check answers without running the program or asking the server. The cache
 * ties the version to the executable's identity and the models to a hash of the server's address,
 * so when one of these changes, that part is asked for again.
 */
import { createHash } from 'node:crypto';
import { basename, dirname, join } from 'node:path/win32';
import { isExistingFile } from '../../../node/programs/find-command.ts';
import { recordOf, textOf } from '../../../shared/loose-json.ts';
import { catalogText } from '../../../shared/texts/catalogue.ts';
import { WrapperError } from '../errors.ts';
import { probeModelList } from '../table/probe.ts';
import type { OllamaServer } from './ollama-server.ts';
import { cliEnvironment } from './process/cli-environment.ts';
import {
  executableIdentity,
  inCliTempDir,
  type Known,
  readCache,
  writeCacheAtomic,
} from './process/cli-files.ts';
import { runCliOnce } from './process/cli-process.ts';
import { searchPath } from './search-path.ts';
import { isTested, versionIn } from './versions.ts';

/** A coding program that runs the models of an Ollama server. */
export type CliWrapper = {
  name: 'codex' | 'copilot';
  cli: string;
  title: string;
  account: string;
  /** Of its models' ids. */
  prefix: string;
  /** The versions it was tested with: the first, and the first that was not. */
  min: string;
  max: string;
  /** Where its installer puts the program behind a command file, in the command file's folder. */
  natives: (processor: string) => string[];
};

/**
 * The places are tried in this order: the processor's package nested in the main one, the same
 * package beside it, then the main package itself. Two names are needed because the package says
 * arm64 where the folder inside says aarch64. Any processor but arm64 counts as x64.
 */
const codexNatives = (processor: string) => {
  const [name, target] = processor === 'arm64' ? ['arm64', 'aarch64'] : ['x64', 'x86_64'];
  const inner = `vendor\\${target}-pc-windows-msvc\\bin\\codex.exe`;
  const bundle = `codex-win32-${name}`;
  return [
    `@openai\\codex\\node_modules\\@openai\\${bundle}\\${inner}`,
    `@openai\\${bundle}\\${inner}`,
    `@openai\\codex\\${inner}`,
  ];
};

const copilotNatives = (processor: string) => {
  const program = `@github\\copilot-win32-${processor === 'arm64' ? 'arm64' : 'x64'}\\copilot.exe`;
  return [`@github\\copilot\\node_modules\\${program}`, program];
};

export const cliWrappers: readonly CliWrapper[] = [
  {
    ...{ name: 'codex', cli: 'codex', title: 'Codex', account: 'OpenAI', prefix: 'codex/' },
    ...{ min: '0.142.4', max: '0.143.0', natives: codexNatives },
  },
  {
    ...{ name: 'copilot', cli: 'copilot', title: 'Copilot', account: 'GitHub', prefix: 'copilot/' },
    ...{ min: '1.0.80', max: '1.1.0', natives: copilotNatives },
  },
];

export const wrapperOnNotice = ({ title, prefix }: CliWrapper): string =>
  `${title} CLI를 Ollama 모델로 씁니다: 모델 메뉴에서 ${prefix}<모델> 을 고르세요`;

/** What a check has found; `problem` says why the program cannot be used. */
export type WrapperState = {
  path: string | null;
  base: string | null;
  rowId: string | null;
  models: string[];
  problem: string | null;
};

/**
 * States made by spreading this share its `models` array, so that array must not be changed in
 * place.
 */
export const emptyWrapperState: WrapperState = {
  path: null,
  base: null,
  rowId: null,
  models: [],
  problem: null,
};

export type WrapperCheck = {
  env: NodeJS.ProcessEnv;
  cacheFile: string;
  server: OllamaServer & { key: () => Promise<string | null> };
  /** It must not carry the key to another server on a redirect. */
  fetch: typeof fetch;
  /** Asks the server anew, whatever is known. */
  fresh: boolean;
};

/**
 * `cli` holds the executable's identity, not its path or name, and `server` the hash from
 * `placeOf`; plain comparison shows whether either has changed.
 */
type WrapperCache = { cli: string; version: string; server: string; models: string[] };

/** What the last check has found, without asking anybody; null for nothing that could be used. */
export function knownWrapperState(
  wrapper: CliWrapper,
  {
    env,
    cacheFile,
    server: { base, rowId },
  }: Pick<WrapperCheck, 'env' | 'cacheFile'> & { server: OllamaServer },
): Known<WrapperState> | null {
  const found = locateWrapperCli(wrapper, env, process.platform, process.arch);
  const { cli, version, server, models } = readWrapperCache(readCache(cacheFile));
  // A cache without models gives null, and so does a kept version that is missing or outside the
  // range.
  if ('problem' in found || models.length === 0 || wrapperVersionProblem(wrapper, version)) return null;
  const { path } = found;
  // Another executable or server does not discard the state. It is returned with `isSame` false,
  // and its models may then be those of the earlier server.
  const isSame = executableIdentity(path) === cli && server === placeOf(base);
  return { state: { path, base, rowId, models, problem: null }, isSame };
}

const placeOf = (base: string) => createHash('sha256').update(base).digest('hex');

/** Looks whether the program can be used, and with which models. `later` may still learn of a changed list. */
export async function loadWrapperState(
  wrapper: CliWrapper,
  { env, cacheFile, server, fetch, fresh }: WrapperCheck,
): Promise<{ state: WrapperState; later: Promise<void> }> {
  const found = locateWrapperCli(wrapper, env, process.platform, process.arch);
  // Fills up a partial state, so that one with a problem has no server and no models.
  const ends = (state: Partial<WrapperState>, later = Promise.resolve()) => ({
    state: { ...emptyWrapperState, ...state },
    later,
  });
  if ('problem' in found) return ends(found);
  const { path } = found;
  const known = readWrapperCache(readCache(cacheFile));
  // `known` stays as it was read, so that `save` can compare the two and leave the file alone when
  // nothing has changed.
  const cache = { ...known };
  const save = async () => {
    if (JSON.stringify(cache) !== JSON.stringify(known)) await writeCacheAtomic(cacheFile, cache);
  };

  const identity = executableIdentity(path);
  // The program is run only if its identity cannot be had, differs from the kept one, or has no
  // version beside it.
  if (!identity || identity !== cache.cli || !cache.version) {
    try {
      cache.version = (await readWrapperVersion(wrapper, path, env)).trim();
      cache.cli = identity;
    } catch (error) {
      // Nothing is saved here, so the next check runs the program again.
      return ends({ path, problem: (error as Error).message });
    }
  }
  const problem = wrapperVersionProblem(wrapper, cache.version);
  // The version is saved even when it is not accepted: until the executable changes, the next
  // check can refuse it without running the program.
  if (problem) {
    await save();
    return ends({ path, problem });
  }

  const { base, rowId } = server;
  const place = placeOf(base);
  const list = async () => {
    // A key that cannot be read counts as no key, and the list is still asked for.
    const key = await server.key().catch(() => null);
    return (await probeModelList('ollama', base, key, fetch, 5_000)).map(({ id }) => id);
  };
  let later = Promise.resolve();
  // The caller waits for the server only when asked to or when no list for this server is known.
  // Otherwise it gets the kept list at once, and the server is asked in the background.
  if (fresh || cache.server !== place || cache.models.length === 0) {
    // null stands for a request that failed, an empty list for a server that answered without
    // models. They end in different problems.
    const models = await list().catch(() => null);
    if (!models) {
      // A version just learned is worth keeping although the list failed. The server and models of
      // the earlier check stay in the file.
      await save();
      const { name } = wrapper;
      return ends({ path, problem: catalogText('desktop.win.ollama.unreachable', { name }) });
    }
    // The two are set together, because a list holds only for the server it came from.
    Object.assign(cache, { server: place, models });
    await save();
  } else {
    // This has to be finished before the background request starts: `refreshCache` reads the file
    // again and would otherwise work from the old content.
    await save();
    later = list()
      .then(models => refreshCache(cacheFile, place, models))
      .catch(() => {});
  }
  const { models } = cache;
  if (models.length > 0) return ends({ path, base, rowId, models }, later);
  return ends({ path, problem: catalogText('desktop.win.ollama.noModels', { name: wrapper.name }) });
}

/** The next check shows it. Another one may have asked another server meanwhile. */
async function refreshCache(cacheFile: string, place: string, models: string[]): Promise<void> {
  // The file is read anew, since it may have changed while the server was asked. Only the list is
  // replaced; version and identity stay as they are found now.
  const cache = readWrapperCache(readCache(cacheFile));
  // An empty list is no news here, so it does not wipe out the known models. The comparison minds
  // the order: the same models in another order are written again.
  const isNews = models.length > 0 && JSON.stringify(models) !== JSON.stringify(cache.models);
  if (isNews && cache.server === place) await writeCacheAtomic(cacheFile, { ...cache, models });
}

/**
 * Brings whatever the file held into the expected shape. A list that is missing or no array
 * becomes empty, which both checks take for nothing known.
 */
function readWrapperCache(value: unknown): WrapperCache {
  const { cli, version, server, models } = recordOf(value);
  return {
    cli: textOf(cli),
    version: textOf(version),
    server: textOf(server),
    models: Array.isArray(models) ? models.filter(model => typeof model === 'string') : [],
  };
}

/**
 * Takes the files of the search path in their order. Outside Windows the first one is the program.
 * On Windows an .exe is taken as it is, while a .cmd only leads to the folder in which the native
 * program is looked for.
 */
export function locateWrapperCli(
  { cli, name, natives }: CliWrapper,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
  processor: string,
  exists = isExistingFile,
): { path: string } | { problem: string } {
  let found: string | null = null;
  for (const file of searchPath(cli, env, platform, exists)) {
    if (platform !== 'win32' || file.endsWith('.exe')) return { path: file };
    const places = file.endsWith('.cmd') ? natives(processor) : [];
    const native = places.map(place => join(dirname(file), 'node_modules', place)).find(exists);
    if (native) return { path: native };
    // Keeps the first file that led nowhere, to name it if no later one does better. With it the
    // problem is "only a command file", without it "not found".
    found ??= basename(file);
  }
  const problem = found
    ? catalogText('desktop.win.ollama.shimOnly', { name, cli, found })
    : catalogText('desktop.win.ollama.notFound', { name, cli });
  return { problem };
}

/**
 * Runs the program with `--version` in a temporary folder, for five seconds at most. An exit code
 * other than 0 becomes an error, whose message `loadWrapperState` turns into the state's problem.
 */
function readWrapperVersion(wrapper: CliWrapper, path: string, source: NodeJS.ProcessEnv): Promise<string> {
  return inCliTempDir(async folder => {
    const env = await cliEnvironment('codex', folder, source);
    const { code, output } = await runCliOnce(
      { path, args: ['--version'], env, folder },
      { timeoutMs: 5_000 },
    );
    if (code === 0) return output;
    const { name, cli } = wrapper;
    throw new WrapperError(catalogText('desktop.win.ollama.versionFailed', { name, cli }));
  });
}

/**
 * Takes raw output or a version already trimmed, and returns null when it is within the range. Of
 * "codex-cli 0.142.4" the second word is the version, and it passes, as 0.142.4 is the first one
 * tested.
 */
export function wrapperVersionProblem(wrapper: CliWrapper, output: string): string | null {
  const { name, title, cli, min, max } = wrapper;
  const [line = ''] = output.trim().split('\n');
  // A full stop at the end of a word would hide the version: "1.0.80." has to become "1.0.80".
  const words = line.split(/\s+/).map(word => word.replace(/\.$/, ''));
  const version = words.map(versionIn).find(Boolean);
  // A word must be a version as a whole, so one with a suffix, such as 0.142.4-beta, ends here as
  // unknown.
  if (!version) {
    return `${title} CLI의 버전을 알 수 없습니다 (${name} wrapper: unknown ${cli} version ${line})`;
  }
  if (isTested(version, wrapper)) return null;
  return `${cli} ${version} 버전은 시험하지 않은 버전입니다. ${min} 이상 ${max} 미만을 설치한 뒤 다시 켜세요 (${name} wrapper: ${cli} ${version} is outside the tested range (${min} to before ${max}))`;
}
