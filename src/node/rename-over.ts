import { renameSync } from 'node:fs';

const renameTries = 8;
const heldOpen = new Set(['EPERM', 'EACCES', 'EBUSY']);

/** On Windows a file that a virus scanner or an editor holds open cannot be replaced for a moment. */
export function renameOver(from: string, to: string): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      const held = process.platform === 'win32' && heldOpen.has((error as NodeJS.ErrnoException).code ?? '');
      if (!held || attempt === renameTries) throw error;
      pause(5 * attempt);
    }
  }
}

function pause(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
