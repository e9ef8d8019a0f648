import {
  chmodSync,
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFile } from '../../../../node/replace-file.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { bindingPath } from '../../checks/gate/seals.ts';
import { checkRepoPath } from './paths.ts';
import type { InstallAction, InstallPlan } from './types.ts';

export const isWritingAction = (action: InstallAction): boolean => action !== 'same' && action !== 'skip';

export const planHasWrites = ({ items }: Pick<InstallPlan, 'items'>): boolean =>
  items.some(({ action }) => isWritingAction(action));

const temporaryIn = (folder: string) => join(folder, `.oru-init-${process.pid}-${Date.now()}`);

/** Writes what the plan shows, up to the first file that refuses. What is written then stays. */
export const writePlanFiles = ({
  dir,
  items,
}: Pick<InstallPlan, 'dir' | 'items'>): { written: string[]; error: string | null } => {
  const written: string[] = [];
  // Also where all files stand by now: whoever commits the project would commit what is left beside them.
  const folders = new Set([...items, { path: bindingPath }].map(({ path }) => dirname(path)));
  for (const folder of folders) removeLeftTemporaries(join(dir, folder));
  for (const { path, action, after, whole, mode } of items) {
    if (!isWritingAction(action)) continue;
    try {
      checkRepoPath(dir, path);
      const file = join(dir, path);
      if (action === 'create') exclusiveCreate(file, after!, mode);
      else replaceIfUnchanged(file, whole, after!, mode);
    } catch (error) {
      return { written, error: `${path}: ${messageOf(error)}` };
    }
    written.push(path);
  }
  return { written, error: null };
};

/** The file lands whole or not at all; one that exists is refused. */
export const exclusiveCreate = (file: string, bytes: Uint8Array, mode: number): void => {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = temporaryIn(dirname(file));
  try {
    writeWhole(temporary, bytes, mode);
    putInPlace(temporary, file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    throw new Error('미리보기 뒤 파일이 생겼다. 덮어쓰지 않았다');
  } finally {
    rmSync(temporary, { force: true });
  }
};

/** Replaces a file only while it holds what the plan read; null when there was none. */
export const replaceIfUnchanged = (
  file: string,
  whole: Uint8Array | null,
  bytes: Uint8Array,
  mode: number,
): void => {
  const check = () => {
    if (whole === null || !readFileSync(file).equals(whole)) {
      throw new Error('미리보기 뒤 파일이 바뀌었다. 쓰지 않았다');
    }
  };
  if (whole === null && !existsSync(file)) {
    exclusiveCreate(file, bytes, mode || 0o644);
    return;
  }
  check();
  const temporary = temporaryIn(dirname(file));
  // Once more at the last moment, when the new text lies ready beside the old.
  replaceFile(file, bytes, temporary, () => {
    chmodSync(temporary, mode || 0o644);
    check();
  });
};

/** A new file with all its bytes on the disk. */
export const writeWhole = (file: string, bytes: Uint8Array | string, mode: number): void => {
  const handle = openSync(file, 'wx', mode);
  try {
    writeFileSync(handle, bytes);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
  // The process may take bits away from new files.
  chmodSync(file, mode);
};

/** Gives a written file its name; fails with EEXIST when the name is taken, where a rename would overwrite. */
export const putInPlace = (temporary: string, file: string): void => {
  try {
    linkSync(temporary, file);
    return;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error;
  }
  // Some file systems know no second names: there an empty file keeps the place for a moment.
  closeSync(openSync(file, 'wx'));
  try {
    renameSync(temporary, file);
  } catch (error) {
    rmSync(file, { force: true });
    throw error;
  }
};

/** The temporary files of all setup actions: what for, the process and the time. */
const temporaryName = /^\.oru-[a-z-]+-(\d+)-\d+(?:-\d+)?$/;

/** Removes what earlier processes left when they were ended while writing. */
export const removeLeftTemporaries = (folder: string): void => {
  try {
    for (const name of readdirSync(folder)) {
      const pid = temporaryName.exec(name)?.[1];
      if (pid !== undefined && !isOtherProcess(Number(pid))) rmSync(join(folder, name), { force: true });
    }
  } catch {
    // There is no such folder, or somebody holds the file: that must not stop the work.
  }
};

/** Files under our own number are from a process before us: we write one at a time and remove each. */
const isOtherProcess = (pid: number): boolean => {
  if (pid === process.pid) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
};
