/*
 * Turns text into sealed bytes and back, by one of two means chosen by platform. With a key file,
 * `encrypt` creates the key when it is missing or of the wrong length, while `decrypt` only ever
 * reads it. On Windows no key is kept here: both directions go through one helper around a pair of
 * system calls with the same signature.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { bindOnce } from '../../../node/foreign-functions.ts';
import { replaceFile } from '../../../node/replace-file.ts';
import type { Shell } from '../shell.ts';

type Protection = NonNullable<Shell['protection']>;

/** Secrets that only this user can read: with the system's own means on Windows, elsewhere with a key in a file. */
export function userProtection(keyFile: string): Protection {
  return process.platform === 'win32' ? windowsProtection() : fileProtection(keyFile);
}

/**
 * Sealed data carries no mark of its format, so changing the algorithm or one of these sizes makes
 * everything stored earlier unreadable.
 */
const algorithm = 'aes-256-gcm';
const keyBytes = 32;
const nonceBytes = 12;
const tagBytes = 16;

/** What it gives is a nonce, the tag that proves the text, and the text. */
export function fileProtection(keyFile: string): Protection {
  // Null means a file of the wrong length; a missing or unreadable file throws.
  const readKey = () => {
    const key = readFileSync(keyFile);
    return key.length === keyBytes ? key : null;
  };

  /** A damaged key opens nothing any more, so a new one loses nothing. */
  const keyToWriteWith = () => {
    try {
      const key = readKey();
      if (key) return key;
    } catch (error) {
      // Only a missing file leads to a new key. After a failure such as denied access the old key
      // may still be good, and replacing it would lose every secret.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
    const fresh = randomBytes(keyBytes);
    mkdirSync(dirname(keyFile), { recursive: true, mode: 0o700 });
    replaceFile(keyFile, fresh);
    return fresh;
  };

  return {
    encrypt(text) {
      // GCM breaks down when a nonce is used twice with one key, so each text gets its own.
      const nonce = randomBytes(nonceBytes);
      const cipher = createCipheriv(algorithm, keyToWriteWith(), nonce);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      // The tag exists only after `final`. `abc` gives 12 + 16 + 3 = 31 bytes.
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
    },
    decrypt(bytes) {
      const key = readKey();
      if (!key) throw new Error('the key of the stored secrets is damaged');
      // `subarray` does not complain about short input; the missing nonce or short tag makes the
      // cipher calls below throw.
      const [nonce, tag] = [bytes.subarray(0, nonceBytes), bytes.subarray(nonceBytes, nonceBytes + tagBytes)];
      const opener = createDecipheriv(algorithm, key, nonce, { authTagLength: tagBytes }).setAuthTag(tag);
      // `final` throws when the tag does not match, so altered text is never returned.
      const text = Buffer.concat([opener.update(bytes.subarray(nonceBytes + tagBytes)), opener.final()]);
      return text.toString('utf8');
    },
  };
}

const neverAskUser = 1;

const dataProtection = bindOnce(koffi => {
  const blob = koffi.struct({ size: 'uint32_t', data: 'void *' });
  const pointer = koffi.pointer(blob);
  const crypt32 = koffi.load('crypt32.dll');
  const kernel32 = koffi.load('kernel32.dll');
  // Both functions take a blob, four pointers that stay null here, flags, and a blob that the call
  // fills in.
  const convert = (name: string) =>
    crypt32.func(name, 'int32_t', [
      pointer,
      'void *',
      'void *',
      'void *',
      'void *',
      'uint32_t',
      koffi.out(pointer),
    ]);
  return {
    decode: koffi.decode,
    protect: convert('CryptProtectData'),
    unprotect: convert('CryptUnprotectData'),
    LocalFree: kernel32.func('LocalFree', 'void *', ['void *']),
    GetLastError: kernel32.func('GetLastError', 'uint32_t', []),
  };
});

function windowsProtection(): Protection {
  const api = dataProtection();
  const run = (convert: typeof api.protect, input: Uint8Array) => {
    const output: { size?: number; data?: unknown } = {};
    const done = convert({ size: input.length, data: input }, null, null, null, null, neverAskUser, output);
    if (!done) throw new Error(`the data protection of Windows failed: ${api.GetLastError()}`);
    try {
      // The bytes must be read out before `finally` releases the memory they lie in.
      return Buffer.from(api.decode(output.data, 'uint8_t', output.size ?? 0));
    } finally {
      // Windows allocates the result and leaves freeing it to the caller, also when reading it
      // fails.
      api.LocalFree(output.data);
    }
  };
  return {
    encrypt: text => run(api.protect, Buffer.from(text, 'utf8')),
    decrypt: bytes => run(api.unprotect, bytes).toString('utf8'),
  };
}
