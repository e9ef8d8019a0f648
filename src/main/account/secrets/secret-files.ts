import { randomUUID } from 'node:crypto';
import { accessSync, constants, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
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

/**
 * There is a secret, but it does not open now: it is not missing, and nothing may be deleted or replaced for it. Or one
 * cannot be written or deleted. `place` is what is in the way, when that is a file or a folder.
 */
export class SecretFailure extends Error {
  override readonly name = 'SecretFailure';
  readonly kind: 'secretUnread' | 'secretsBlocked' | 'secretsLeft' | 'unprotected';
  readonly place: string | null;

  constructor(message: string, kind: SecretFailure['kind'], place: string | null = null) {
    super(message);
    this.kind = kind;
    this.place = place;
  }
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

  /** Null when there is none; fails with `SecretFailure` when there is one that does not open. */
  read(name: string): string | null {
    const file = this.file(name);
    const failure = (error: unknown) => `a stored secret does not open: ${messageOf(error)}`;
    let bytes: Uint8Array;
    try {
      bytes = readFileSync(file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw new SecretFailure(failure(error), 'secretsBlocked', this.obstacle(file));
    }
    try {
      return this.codec.decrypt(bytes);
    } catch (error) {
      throw new SecretFailure(failure(error), 'secretUnread');
    }
  }

  write(name: string, text: string): void {
    const file = this.file(name);
    let bytes: Uint8Array;
    try {
      bytes = this.codec.encrypt(text);
    } catch (error) {
      throw new SecretFailure(messageOf(error), 'unprotected');
    }
    try {
      mkdirSync(this.folder, { recursive: true, mode: 0o700 });
      replaceFile(file, bytes, join(this.folder, `.${name}.${randomUUID()}`));
    } catch (error) {
      throw new SecretFailure(messageOf(error), 'secretsBlocked', this.obstacle(file));
    }
  }

  /** What is in the way: the folder, or else the one file. */
  private obstacle(file: string): string {
    try {
      readdirSync(this.folder);
      accessSync(this.folder, constants.W_OK);
      return file;
    } catch {
      return this.folder;
    }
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
        failures.push(new SecretFailure(messageOf(error), 'secretsLeft', this.folder));
      }
    }
    if (failures.length > 0) throw failures[0];
  }
}

/** Tries again for a moment: virus scanners hold new files open. */
function remove(path: string): void {
  rmSync(path, { force: true, recursive: true, maxRetries: 5, retryDelay: 20 });
}
