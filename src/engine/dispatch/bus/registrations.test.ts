import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { withFault } from '../../../../testing/file-system.ts';
import { busVersion, clientKind, liveRegistrations, writeRegistration } from './registrations.ts';

test('a program is found at once, however busy the disk is', () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-bus-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Whoever waited for the disk would wait for ever.
  onTestFinished(withFault('fsyncSync', () => 'EIO'));
  const registration = {
    v: busVersion,
    endpoint: 'a'.repeat(32),
    client_kind: clientKind,
    pid: 1,
    address: 'a',
    token: 'a',
    updated_at: new Date().toISOString(),
    sessions: [],
  };
  writeRegistration(folder, registration);
  expect(liveRegistrations(folder)).toEqual([registration]);
});
