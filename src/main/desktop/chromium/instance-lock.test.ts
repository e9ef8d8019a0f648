/*
 * Tests that a folder can be locked by one instance at a time, and that the lock can be had again
 * after its holder closed it or was killed. The second attempt must give null and also be heard by
 * the first.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { lockInstance } from './instance-lock.ts';

test.each([
  ['short', 'profile'],
  ['longer than the name of a socket may be', `${'프로젝트-'.repeat(12)}/profile`],
])('one instance for a folder whose path is %s, also after one that was killed', async (_name, path) => {
  const root = mkdtempSync(join(tmpdir(), 'oru-lock-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const folder = join(root, path);
  let heard = 0;
  const first = await lockInstance(folder, () => {
    heard += 1;
  });
  // Kept so that another process can later occupy the very same address.
  const address = first!.address() as string;
  expect(await lockInstance(folder, () => {})).toBeNull();
  await expect.poll(() => heard).toBe(1);
  await new Promise(done => first!.close(done));
  // Nothing lies beside the folder that was asked for.
  expect(readdirSync(root)).toEqual([path.split('/')[0]]);

  // SIGKILL leaves the process no chance to clean up, so whatever its listening left at the
  // address must not block the next lock.
  const killed = `require('net').createServer().listen(process.argv[1], () => process.kill(process.pid, 'SIGKILL'))`;
  spawnSync(process.execPath, ['-e', killed, address]);
  const next = await lockInstance(folder, () => {});
  expect(next).not.toBeNull();
  next!.close();
});
