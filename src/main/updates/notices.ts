import type { Version } from '../account/version.ts';
import type { UpdaterDeps } from './deps.ts';
import type { UpdateFiles } from './kept-files.ts';
import { fetchLatestVersion } from './latest-version.ts';
import { reasonOf } from './requests.ts';
import type { Found, UpdateSource } from './source.ts';
import { formatVersion } from './versions.ts';

const timeoutMs = 5_000;

/** Asks without anybody waiting for it. A question that failed is no answer, and is not kept as one. */
export async function latestUnasked(
  { fetch, log }: UpdaterDeps,
  files: UpdateFiles,
  source: UpdateSource,
): Promise<Version | null> {
  let latest: Version;
  try {
    latest = await fetchLatestVersion(fetch, source, timeoutMs);
  } catch (error) {
    log('update notice: check failed', reasonOf(error));
    return null;
  }
  try {
    files.keepLatest(formatVersion(latest), Date.now());
  } catch (error) {
    log('update notice: cache not written', error);
  }
  return latest;
}

/** The system's own notification, once for each version. */
export function notifyOnce(deps: UpdaterDeps, files: UpdateFiles, { latest }: Found, text: string): void {
  const version = formatVersion(latest);
  try {
    if (files.notifiedVersion() === version) return;
    const shown = deps.notify(text, deps.openScreen);
    if (shown) files.keepNotified(version);
  } catch (error) {
    deps.log('update notice: OS notification failed', (error as Error).name);
  }
}
