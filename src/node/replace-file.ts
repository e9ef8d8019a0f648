import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';

/** Half a second in all. */
const heldTries = 14;
const heldOpen = new Set(['EPERM', 'EACCES', 'EBUSY']);

/**
 * The whole file is replaced at once: whoever reads it finds the old text or the new one, also after a crash. The
 * temporary file must be new, or a link planted under its name would lead the text elsewhere. `check` may still
 * throw at the last moment, and the file stays as it is.
 */
export function replaceFile(
  file: string,
  text: string | Uint8Array,
  temporary = `${file}.${randomUUID()}.tmp`,
  check = () => {},
  lasting = true,
): void {
  try {
    write(temporary, text, lasting);
    onceFree(() => {
      check();
      renameSync(temporary, file);
    });
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** For what is of use only while this program runs: nobody waits until the disk has it. */
export const replaceShortLived = (file: string, text: string, temporary: string): void =>
  replaceFile(file, text, temporary, undefined, false);

function write(file: string, text: string | Uint8Array, lasting: boolean): void {
  const handle = openSync(file, 'wx', 0o600);
  try {
    writeFileSync(handle, text, 'utf8');
    // Without this a power failure may keep the rename and lose the text.
    if (lasting) fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

/**
 * On Windows a file that a virus scanner or an editor holds open can be neither replaced nor opened for a moment. Waits
 * for that moment to pass.
 */
export function onceFree<T>(open: () => T): T {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return open();
    } catch (error) {
      const held = process.platform === 'win32' && heldOpen.has((error as NodeJS.ErrnoException).code ?? '');
      if (!held || attempt === heldTries) throw error;
      pause(5 * attempt);
    }
  }
}

/** Holds up everything in this program: for moments only. */
export function pause(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
