/*
 * Bundles the practice services into one program, runs it as a child process and checks that it
 * serves until its stdin closes or it gets SIGTERM, and that it then exits and answers no more.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'practice-'));
const program = join(folder, 'main.cjs');
beforeAll(() =>
  build({ entryPoints: ['practice/main.ts'], bundle: true, platform: 'node', outfile: program }),
);
afterAll(() => rmSync(folder, { recursive: true }));

test.each<[string, (child: ChildProcess) => void]>([
  ['its stdin closes', child => child.stdin!.end()],
  ['it is told to', child => child.kill('SIGTERM')],
])('serves until %s', async (_when, end) => {
  const child = spawn(process.execPath, [program, folder], { stdio: ['pipe', 'pipe', 'inherit'] });
  // The program prints its addresses only after the services have started, so this waits for them
  // too.
  const [line] = await once(child.stdout, 'data');
  const { model } = JSON.parse(String(line));
  expect((await fetch(`${model}/api/tags`)).status).toBe(200);
  // Listens before the end is asked for, so the event cannot be missed.
  const exit = once(child, 'exit');
  end(child);
  await exit;
  await expect(fetch(`${model}/api/tags`)).rejects.toThrow();
});
