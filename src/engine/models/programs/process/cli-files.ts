import { createHash } from 'node:crypto';
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { replaceFile } from '../../../../node/replace-file.ts';

/** A folder for one run of a program: its instructions, its home, its settings. */
export const makeCliTempDir = (): Promise<string> => mkdtemp(join(tmpdir(), 'oru-claude-'));

/** Once the program has ended. Windows may hold its files for a moment longer. */
export async function removeCliTempDir(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }).catch(() => {});
}

/** For a program that has ended when `use` is done. */
export async function inCliTempDir<T>(use: (folder: string) => Promise<T>): Promise<T> {
  const folder = await makeCliTempDir();
  try {
    return await use(folder);
  } finally {
    await removeCliTempDir(folder);
  }
}

export const writePrivateFile = (path: string, text: string): Promise<void> =>
  writeFile(path, text, { mode: 0o600 });

/** What a program was found to be is only kept to be quick: what cannot be written is asked again. */
export async function writeCacheAtomic(path: string, record: object): Promise<void> {
  try {
    await mkdir(dirname(path), { recursive: true });
    replaceFile(path, `${JSON.stringify(record, null, 2)}\n`);
  } catch {
    // The next check asks the program.
  }
}

/** Undefined for a file that is missing or broken. */
export function readCache(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/** What was found of a program before; `isSame` unless it was updated since. */
export type Known<S> = { state: S; isSame: boolean };

/** Changes with every update of a program; empty when it cannot be read. */
export function executableIdentity(path: string): string {
  try {
    const real = realpathSync(path);
    const { size, mtimeMs } = statSync(real);
    return createHash('sha256')
      .update([real, size, mtimeMs / 1_000].join('\0'))
      .digest('hex');
  } catch {
    return '';
  }
}
