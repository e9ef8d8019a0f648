import { createHash } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** A longer name of a socket is cut without a word: the file would lie elsewhere, and stay there. */
const longestAddress = 100;

/**
 * The lock is a socket that the first instance listens at; the system closes it with the process, however
 * that ends. Null when another instance holds it, which then hears `onSecond`.
 */
export async function lockInstance(folder: string, onSecond: () => void): Promise<Server | null> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const address = lockAddress(folder);
  const server = createServer(connection => {
    connection.on('error', () => {});
    connection.end();
    onSecond();
  });
  try {
    await listen(server, address);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    if (await tellFirstInstance(folder)) return null;
    // The file outlived the process that made it.
    rmSync(address, { force: true });
    await listen(server, address);
  }
  return server;
}

function lockAddress(folder: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${shortName(folder.toLowerCase())}`;
  const address = join(folder, 'instance');
  return Buffer.byteLength(address) <= longestAddress ? address : join(tmpdir(), shortName(folder));
}

const shortName = (folder: string) => `oru-${createHash('sha256').update(folder).digest('hex').slice(0, 32)}`;

function listen(server: Server, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, () => {
      server.off('error', reject);
      resolve();
    });
  });
}

/** The instance that runs comes to the front; false when there is none. */
export function tellFirstInstance(folder: string): Promise<boolean> {
  return new Promise(resolve => {
    const connection = connect(lockAddress(folder), () => {
      connection.end();
      resolve(true);
    });
    connection.on('error', () => resolve(false));
  });
}
