import { bindOnce } from '../../node/foreign-functions.ts';
import type { LockBackend } from './locks.ts';

const readAndWrite = 0xc000_0000;
const shareAll = 0x7;
const openExisting = 3;
const openAlways = 4;
const normalFile = 0x80;
const exclusiveAtOnce = 0x3;
/** Another process holds the byte: the system says it in one of two ways. */
const busyErrors = new Set([33, 997]);
/** Who only asks whether a session is in use holds the byte as well, for some microseconds. */
const lockTries = 20;

type Handle = number | bigint;

const kernel32LockBinding = bindOnce(koffi => {
  const overlapped = koffi.pointer(
    koffi.struct({
      Internal: 'size_t',
      InternalHigh: 'size_t',
      Offset: 'uint32_t',
      OffsetHigh: 'uint32_t',
      hEvent: 'void *',
    }),
  );
  const kernel32 = koffi.load('kernel32.dll');
  const number = 'uint32_t';
  return {
    CreateFileW: kernel32.func('CreateFileW', 'intptr_t', [
      'str16',
      number,
      number,
      'void *',
      number,
      number,
      'intptr_t',
    ]),
    LockFileEx: kernel32.func('LockFileEx', 'int32_t', [
      'intptr_t',
      number,
      number,
      number,
      number,
      overlapped,
    ]),
    UnlockFileEx: kernel32.func('UnlockFileEx', 'int32_t', ['intptr_t', number, number, number, overlapped]),
    CloseHandle: kernel32.func('CloseHandle', 'int32_t', ['intptr_t']),
    GetLastError: kernel32.func('GetLastError', number, []),
  };
});

/** Always byte 0. */
const place = () => ({ Internal: 0, InternalHigh: 0, Offset: 0, OffsetHigh: 0, hEvent: null });

/** Locks the first byte of the file; Windows drops the lock when the process ends, however it ends. */
export class WindowsFileLockBackend implements LockBackend {
  acquire(path: string): Handle | 'busy' | null {
    try {
      return this.lock(path);
    } catch {
      // Without the system's functions a session still opens, only unlocked.
      return null;
    }
  }

  private lock(path: string): Handle | 'busy' | null {
    const handle = this.openLockFile(path, openAlways);
    if (handle === null) return null;
    const locked = this.tryLockByte(handle);
    if (locked) return handle;
    kernel32LockBinding().CloseHandle(handle);
    return locked === false ? 'busy' : null;
  }

  release(handle: Handle): void {
    this.unlock(handle);
    kernel32LockBinding().CloseHandle(handle);
  }

  heldElsewhere(path: string): boolean {
    const handle = this.openLockFile(path, openExisting);
    if (handle === null) return false;
    const locked = this.tryLockByte(handle);
    if (locked) this.unlock(handle);
    kernel32LockBinding().CloseHandle(handle);
    return locked === false;
  }

  private openLockFile(path: string, disposition: number): Handle | null {
    const api = kernel32LockBinding();
    const handle = api.CreateFileW(path, readAndWrite, shareAll, null, disposition, normalFile, 0);
    return Number(handle) === 0 || Number(handle) === -1 ? null : handle;
  }

  /** False when another process holds the byte, null when the lock failed for another reason. */
  private tryLockByte(handle: Handle): boolean | null {
    const api = kernel32LockBinding();
    for (let tries = 1; ; tries += 1) {
      if (api.LockFileEx(handle, exclusiveAtOnce, 0, 1, 0, place())) return true;
      if (!busyErrors.has(api.GetLastError())) return null;
      if (tries === lockTries) return false;
    }
  }

  private unlock(handle: Handle) {
    kernel32LockBinding().UnlockFileEx(handle, 0, 1, 0, place());
  }
}
