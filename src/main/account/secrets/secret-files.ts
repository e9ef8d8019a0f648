import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../../node/replace-file.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { Shell } from '../../desktop/shell.ts';

/** Turns secrets into bytes that only this user of this machine can read. */
export type SecretCodec = {
  available: boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
};

export const unprotected = 'the data protection of this operating system is not available for this user';

/** Asks the shell once; one that fails to answer has no protection. */
export function secretCodec(shell: Pick<Shell, 'protection'>): SecretCodec {
  let protection: Shell['protection'] = null;
  try {
    protection = shell.protection;
  } catch {
    // As without one.
  }
  const { encrypt, decrypt } = protection ?? { encrypt: refuse, decrypt: refuse };
  return { available: protection !== null, encrypt, decrypt };
}

function refuse(): never {
  throw new Error(unprotected);
}

/** There is a secret, but it does not open now. It is not missing: nothing may be deleted or replaced for it. */
class SecretUnreadable extends Error {
  override readonly name = 'SecretUnreadable';
}

/** Encrypted files, one for each secret. */
export class SecretFileStore {
  readonly folder: string;
  private readonly codec: SecretCodec;

  constructor(folder: string, codec: SecretCodec) {
    this.folder = folder;
    this.codec = codec;
  }

  file(name: string): string {
    if (!/^[A-Za-z0-9][A-Za-z0-9_.-]{0,63}$/.test(name)) throw new Error(`bad secret name: ${name}`);
    return join(this.folder, `${name}.bin`);
  }

  /** Null when there is none; fails with `SecretUnreadable` when there is one that does not open. */
  read(name: string): string | null {
    const file = this.file(name);
    try {
      return this.codec.decrypt(readFileSync(file));
    } catch (error) {
      // What protects it may be missing, too.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT' && !existsSync(file)) return null;
      throw new SecretUnreadable(`a stored secret does not open: ${messageOf(error)}`);
    }
  }

  write(name: string, text: string): void {
    const file = this.file(name);
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    replaceFile(file, this.codec.encrypt(text), join(this.folder, `.${name}.${randomUUID()}`));
  }

  delete(name: string): void {
    remove(this.file(name));
  }

  /** Deletes every secret whose name begins so, and what a write that was cut off has left of them. */
  deleteAll(prefix: string): void {
    let names: string[] = [];
    try {
      names = readdirSync(this.folder);
    } catch {
      // No folder, no secrets.
    }
    const failures: unknown[] = [];
    for (const name of names.filter(one => one.startsWith(prefix) || one.startsWith(`.${prefix}`))) {
      try {
        remove(join(this.folder, name));
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }
}

/** Tries again for a moment: virus scanners hold new files open. */
function remove(path: string): void {
  rmSync(path, { force: true, recursive: true, maxRetries: 5, retryDelay: 20 });
}
