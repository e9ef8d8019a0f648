/*
 * Finds the `claude` executable on the search path and keeps its version and model list in a cache
 * file, so that the program is started as rarely as possible. `probeClaudeCli` goes in a fixed
 * order: locate, version, tested range, models; a failure in the first three ends it with a
 * problem text. Version and models are tied separately to the identity of the executable, since
 * either can be refreshed without the other. `knownClaudeCli` reads the same cache and never
 * starts the program.
 */
import { basename } from 'node:path/win32';
import { recordOf, textOf } from '../../../../shared/loose-json.ts';
import { executableIdentity, type Known, readCache, writeCacheAtomic } from '../process/cli-files.ts';
import { searchPath } from '../search-path.ts';
import { isTested, versionIn } from '../versions.ts';
import { type ClaudeModel, claudeModelsIn, fetchClaudeModels, readClaudeVersion } from './models.ts';
import { claudeWrapperTexts } from './texts.ts';

const tested = { min: '2.1.305', max: '2.2.0' };
/**
 * One day in milliseconds: 24 × 60 × 60 × 1000.
 */
const staleMs = 86_400_000;

export type ClaudeProbe = { path: string | null; models: ClaudeModel[]; problem: string | null };

type ClaudeCache = {
  /** The program whose models these are. */
  cli: string;
  /**
   * ISO time of the last list that was fetched; null makes the list count as stale.
   */
  fetched: string | null;
  models: ClaudeModel[];
  /**
   * Identity of the executable that named `version`. It can be newer than `cli` when an update
   * answered for its version but not for its models.
   */
  versionCli: string;
  version: string;
};

export type ClaudeProbeOptions = {
  refresh?: boolean;
  platform?: NodeJS.Platform;
  now?: () => number;
};

/** What the last look has found, without asking the program; null for nothing that could be used. */
export function knownClaudeCli(env: NodeJS.ProcessEnv, cacheFile: string): Known<ClaudeProbe> | null {
  const found = locateClaude(env, process.platform);
  const { version, versionCli, models } = readClaudeCache(readCache(cacheFile));
  if ('problem' in found || claudeVersionProblem(version)) return null;
  const { path } = found;
  // `isSame` turns false once the file differs from the one whose version was read, so the caller
  // can tell a remembered state from a current one.
  return { state: { path, models, problem: null }, isSame: executableIdentity(path) === versionCli };
}

/** Looks whether the program can be used, and which models it has. It asks the program only for what is new. */
export async function probeClaudeCli(
  env: NodeJS.ProcessEnv,
  cacheFile: string,
  { refresh = false, platform = process.platform, now = Date.now }: ClaudeProbeOptions = {},
): Promise<ClaudeProbe> {
  const fails = (problem: string): ClaudeProbe => ({ path: null, models: [], problem });
  const found = locateClaude(env, platform);
  if ('problem' in found) return fails(found.problem);
  const { path } = found;
  const cache = readClaudeCache(readCache(cacheFile));
  const identity = executableIdentity(path);
  // An empty identity can vouch for nothing, so the version is then asked for on each probe.
  if (!identity || identity !== cache.versionCli || !cache.version) {
    try {
      cache.version = await readClaudeVersion(path, env);
    } catch {
      return fails(claudeWrapperTexts.versionFailed);
    }
    cache.versionCli = identity;
    // Written before the range check, so an untested version is remembered too and the next probe
    // of the same file can refuse it without starting the program.
    await writeCacheAtomic(cacheFile, cache);
  }
  const problem = claudeVersionProblem(cache.version);
  if (problem) return fails(problem);
  if (refresh || claudeCacheStale(cache, identity, now())) {
    const models = await fetchClaudeModels(path, env).catch(() => null);
    if (models) {
      Object.assign(cache, { models, cli: identity, fetched: new Date(now()).toISOString() });
      await writeCacheAtomic(cacheFile, cache);
    }
  }
  // After an update that gave no list the one from before is better than none.
  return { path, models: cache.models, problem: null };
}

export function locateClaude(
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
  exists?: (file: string) => boolean,
): { path: string } | { problem: string } {
  let other: string | null = null;
  for (const file of searchPath('claude', env, platform, exists)) {
    // On Windows a hit without `.exe` is passed over and the search goes on; the first such name
    // is kept for the problem text.
    if (platform !== 'win32' || file.endsWith('.exe')) return { path: file };
    other ??= basename(file);
  }
  return { problem: other ? claudeWrapperTexts.notNative(other) : claudeWrapperTexts.notFound };
}

export function claudeVersionProblem(output: string): string | null {
  const said = output.trim();
  // Only the first word is looked at: of `2.1.305 (x)` that is `2.1.305`. Splitting gives at least
  // one element even for empty output, which is why the `!` holds.
  const version = versionIn(said.split(/\s+/)[0]!);
  if (!version) return `claude CLI의 버전을 알 수 없습니다 (claude wrapper: unknown claude version ${said})`;
  if (isTested(version, tested)) return null;
  const { min, max } = tested;
  return `claude ${version} 버전은 시험하지 않은 버전입니다. ${min} 이상 ${max} 미만을 설치한 뒤 다시 켜세요 (claude wrapper: claude ${version} is outside the tested range (${min} to before ${max}))`;
}

function claudeCacheStale(
  { cli, models, fetched }: Pick<ClaudeCache, 'cli' | 'models' | 'fetched'>,
  identity: string,
  now: number,
): boolean {
  // A missing date is parsed as an empty string and gives NaN, which the next line counts as
  // stale. An age of exactly one day is still fresh.
  const age = now - Date.parse(fetched ?? '');
  return cli !== identity || models.length === 0 || Number.isNaN(age) || age > staleMs;
}

function readClaudeCache(value: unknown): ClaudeCache {
  const { cli, fetched, models, versionCli, version } = recordOf(value);
  return {
    cli: textOf(cli),
    fetched: textOf(fetched) || null,
    models: claudeModelsIn(models),
    versionCli: textOf(versionCli),
    version: textOf(version),
  };
}
