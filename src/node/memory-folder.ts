import { join } from 'node:path';

const longestKey = 200;

/** Where the automatic memory of a folder's sessions lies. Folders that differ only in letters beyond a-z share it. */
export function autoMemoryDir(dataDir: string, folder: string): string {
  return join(dataDir, 'projects', memoryFolderKey(folder), 'memory');
}

export function memoryFolderKey(folder: string): string {
  const key = folder.replace(/[^A-Za-z0-9]/gu, '-');
  if (key.length <= longestKey) return key;
  return `${key.slice(0, longestKey)}-${djb2(Buffer.from(folder)).toString(16).padStart(8, '0')}`;
}

function djb2(bytes: Uint8Array): number {
  return bytes.reduce((hash, byte) => (Math.imul(hash, 33) + byte) >>> 0, 5381);
}
