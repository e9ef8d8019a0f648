import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type LockBackend, SessionLockRegistry } from '../../sessions/locks.ts';
import { handoverFile, readHandover, readHandoverEntries, writeHandover } from './handover.ts';
import { MemberLocks, OrchestratorLocks, orchestratorWaitText } from './locks.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'oru-home-'));
});
afterEach(() => rmSync(home, { recursive: true }));

/** Programs of one user: each has a registry of its own, over the locks of one system. */
function computer() {
  const held = new Map<string, symbol>();
  return () => {
    const program = Symbol('program');
    const backend: LockBackend = {
      acquire: path => (held.has(path) ? 'busy' : held.set(path, program) && path),
      release: path => held.delete(path as string),
      heldElsewhere: path => held.has(path) && held.get(path) !== program,
    };
    const registry = () => new SessionLockRegistry(path => path, backend);
    return {
      turns: new OrchestratorLocks(home, registry()),
      members: new MemberLocks(home, registry()),
      kill: () => {
        for (const [path, owner] of held) if (owner === program) held.delete(path);
      },
    };
  };
}

test('of several orchestrators in one folder one takes turns, whatever program they are in', () => {
  const program = computer();
  const [here, there] = [program(), program()];
  here.turns.sync(['a', 'b']);
  there.turns.sync(['c']);
  expect(here.turns.enter('a', '/work/app')).toBeNull();
  expect(here.turns.enter('a', '/work/app/')).toBeNull();
  expect(here.turns.enter('b', '/work/app')).toBe(orchestratorWaitText);
  expect(here.turns.enter('b', '/work/app')).toBe('');
  expect(there.turns.enter('c', '/work/app')).toBe(orchestratorWaitText);
  // By hand, without a loop.
  expect(there.turns.enter('d', '/work/app')).toBeNull();
  // Compacted, it goes on; closed, it blocks nobody.
  here.turns.move('a', 'a2');
  expect(there.turns.enter('c', '/work/app')).toBe('');
  expect(here.turns.enter('a2', '/work/app')).toBeNull();
  here.turns.close('a2');
  expect(there.turns.enter('c', '/work/app')).toBeNull();
  expect(here.turns.enter('b', '/work/app')).toBe('');
  // Opened again, its loop waits like any other.
  expect(here.turns.enter('a2', '/work/app')).toBe(orchestratorWaitText);
  there.kill();
  expect(here.turns.enter('b', '/work/app')).toBeNull();
  const again = program();
  again.turns.sync(['c']);
  expect(again.turns.enter('c', '/work/app')).toBe(orchestratorWaitText);
});

test('a folder has one member, whatever program it is in', () => {
  const program = computer();
  const [here, there] = [program(), program()];
  expect([here.members.hold('a', '/api'), here.members.hold('a', '/api')]).toEqual([true, true]);
  expect([here.members.hold('b', '/api'), there.members.hold('c', '/api')]).toEqual([false, false]);
  expect([here.members.busy('/api'), here.members.busy('/api', 'a')]).toEqual([true, false]);
  expect([there.members.busy('/api'), there.members.busy('/web')]).toEqual([true, false]);
  here.members.move('a', 'a2');
  here.members.release('a');
  expect(there.members.busy('/api')).toBe(true);
  here.members.release('a2');
  mkdirSync(join(home, 'api'));
  symlinkSync(join(home, 'api'), join(home, 'link'), 'junction');
  expect([here.members.hold('d', join(home, 'api')), there.members.hold('e', join(home, 'link'))]).toEqual([
    true,
    false,
  ]);
  expect(there.members.hold('c', '/api')).toBe(true);
});

test('the last three reports go to whoever takes over the folder', () => {
  const time = (minute: number) => new Date(2026, 0, 2, 3, minute);
  writeHandover(home, '/app', 'one', '  \n');
  expect(readHandover(home, '/app', 'two')).toBe('');
  ['first', 'second', 'third', `${'가'.repeat(500)}a`].forEach((text, minute) => {
    writeHandover(home, '/app', 'one', text, { time: time(minute) });
  });
  const reports = readHandoverEntries(home, '/app/').map(({ report }) => report);
  expect(reports).toEqual(['second', 'third', `${'가'.repeat(500)} …`]);
  expect(readHandover(home, '/app', 'one')).toBe('');
  const section = readHandover(home, '/app', 'two');
  expect(section).toContain('\n\n### 2026-01-02 03:01\nsecond\n\n### 2026-01-02 03:02\nthird\n\n');
  expect(readHandover(home, '/app', 'one', { force: true })).toBe(section);
  // No character is cut in two.
  writeHandover(home, '/app', 'one', `ab${'가'.repeat(600)}`);
  expect(readHandoverEntries(home, '/app').at(-1)!.report).toBe(`ab${'가'.repeat(499)} …`);

  writeFileSync(handoverFile(home, '/app'), '[{"session":"x","at":"then","report":"r"}, 1, {"at":2}]');
  expect(readHandover(home, '/app', 'two')).toContain('### then\nr\n');
  writeFileSync(handoverFile(home, '/app'), '{torn');
  writeHandover(home, '/app', 'one', 'new');
  expect(readHandoverEntries(home, '/app')).toHaveLength(1);
  expect(readdirSync(join(home, '.oru', 'workgroup'))).toHaveLength(1);
});
