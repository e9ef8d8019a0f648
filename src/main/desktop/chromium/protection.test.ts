/*
 * Checks the protection that keeps its key in a file, on any platform: round trips, altered data,
 * and a key file that is damaged and later put back.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fileProtection } from './protection.ts';

test('only the key that sealed a secret opens it, and only its owner can read that key', () => {
  const folder = mkdtempSync(join(tmpdir(), 'protection-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The folder `keys` does not exist yet; the first `encrypt` has to make it.
  const file = join(folder, 'keys', 'secrets.key');
  const { encrypt, decrypt } = fileProtection(file);
  const sealed = encrypt('비밀 값');
  expect(Buffer.from(sealed).includes('비밀')).toBe(false);
  // A fresh nonce each time makes equal texts look different.
  expect(encrypt('비밀 값')).not.toEqual(sealed);
  expect(decrypt(sealed)).toBe('비밀 값');
  expect(decrypt(encrypt(''))).toBe('');
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);

  const key = readFileSync(file);
  for (const broken of [
    sealed.slice(0, -1),
    sealed.map(byte => byte ^ 1),
    Buffer.from('rubbish'),
    Buffer.alloc(0),
  ]) {
    expect(() => decrypt(broken)).toThrow();
  }
  // Seven bytes fail the length check, and `encrypt` then writes a new key. Thirty-two pass as a
  // key, so only the tag reveals that it is the wrong one.
  for (const damage of ['rubbish', 'x'.repeat(32)]) {
    writeFileSync(file, damage);
    expect(() => decrypt(sealed)).toThrow();
    expect(decrypt(encrypt('new'))).toBe('new');
  }
  writeFileSync(file, key);
  expect(decrypt(sealed)).toBe('비밀 값');
});
