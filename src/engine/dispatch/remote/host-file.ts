import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseRecord } from '../../../shared/loose-json.ts';
import type { PlatformKind } from '../../../shared/paths.ts';

/** Where the host of the paired phones can be reached, and the secret that only its own user can read. */
export type RemoteHostFile = { port: number; token: string; pid: number };

export const defaultRemoteDir = (home: string): string => join(home, '.oru', 'remote');

/** Null without a host, and for a file that someone else may have written or read. */
export function readRemoteHost(dir: string, platform: PlatformKind): RemoteHostFile | null {
  const file = join(dir, 'host.json');
  try {
    const [folder, entry] = [lstatSync(dir), lstatSync(file)];
    if (!folder.isDirectory() || !entry.isFile()) return null;
    if (platform !== 'win32') {
      if ((entry.mode & 0o077) !== 0 || (folder.mode & 0o022) !== 0) return null;
      const user = process.getuid?.();
      if (user !== undefined && [folder, entry].some(({ uid }) => uid !== user)) return null;
    }
    const { port, token, pid } = parseRecord(readFileSync(file, 'utf8')) ?? {};
    if (!Number.isInteger(port) || (port as number) < 1 || (port as number) > 65_535) return null;
    if (typeof token !== 'string' || token === '') return null;
    return { port: port as number, token, pid: typeof pid === 'number' ? pid : 0 };
  } catch {
    return null;
  }
}
