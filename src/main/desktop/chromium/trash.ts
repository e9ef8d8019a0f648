import { existsSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';

/** Where the desktop's file manager looks for deleted files; elsewhere than on Linux a folder of our own. */
export function trashFolder(appData: string): string {
  if (process.platform !== 'linux') return join(appData, 'trash');
  return join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash');
}

/** Moves a file or folder there so that the file manager can restore it. */
export async function moveToTrash(path: string, trash: string): Promise<void> {
  const source = resolve(path);
  await mkdir(join(trash, 'info'), { recursive: true, mode: 0o700 });
  await mkdir(join(trash, 'files'), { recursive: true, mode: 0o700 });
  const { entry, info } = await claimEntry(trash, source);
  try {
    await rename(source, entry);
  } catch (error) {
    await rm(info, { force: true });
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    throw new Error(`${source} was not deleted: it lies on another drive than the recycle bin, ${trash}.`);
  }
}

/** Making the info file anew is what reserves a name. */
async function claimEntry(trash: string, source: string): Promise<{ entry: string; info: string }> {
  const now = new Date();
  const deleted = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const address = source.split('/').map(encodeURIComponent).join('/');
  const text = `[Trash Info]\nPath=${address}\nDeletionDate=${deleted}\n`;
  for (let count = 1; ; count += 1) {
    const name = count === 1 ? basename(source) : `${basename(source)}.${count}`;
    const entry = join(trash, 'files', name);
    const info = join(trash, 'info', `${name}.trashinfo`);
    if (existsSync(entry)) continue;
    try {
      await writeFile(info, text, { flag: 'wx' });
      return { entry, info };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}
