/*
 * Checks that a stored device key which the current protection cannot open makes the call fail
 * with the path of its file and stays on disk unchanged, that the earlier protection still gets
 * the same text back, and that a new key is made once the file has been removed.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fileProtection } from '../../desktop/chromium/protection.ts';
import { dispatchE2eKey } from './device-key.ts';
import { secretCodec } from './secret-files.ts';

test('a key that does not open stays, and the reason names its file: without it there is a new one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-device-key-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const onComputer = (name: string) => secretCodec({ protection: fileProtection(join(folder, name)) });
  const file = join(folder, 'dispatch-e2e.bin');
  const key = dispatchE2eKey(folder, onComputer('old'));
  const stored = readFileSync(file);

  const onNew = () => dispatchE2eKey(folder, onComputer('new'));
  expect(onNew).toThrow(
    `the key file does not open (another Windows user wrote it, or it is damaged): ${file} — `,
  );
  expect(readFileSync(file)).toEqual(stored);
  expect(dispatchE2eKey(folder, onComputer('old'))).toBe(key);
  rmSync(file);
  expect(onNew()).not.toBe(key);
  // The call above stored its new key, so both calls here read that one back.
  expect(onNew()).toBe(onNew());
});
