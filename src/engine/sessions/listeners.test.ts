/*
 * Checks what Sessions tells its listeners, with a real store in a temporary folder and only those
 * other dependencies that the calls reach. One test follows the order of events while a session is
 * opened, read and closed; the other lets a listener fail during a deletion.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { SessionLockRegistry } from './locks.ts';
import { Sessions, type SessionsDeps } from './sessions.ts';
import { SessionStore } from './store.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'oru-listeners-'));
afterAll(() => rmSync(dataDir, { recursive: true }));

test('every listener hears when a session is opened, read again and closed', () => {
  const store = new SessionStore(dataDir);
  const locks = new SessionLockRegistry(store.lockFile, null);
  // Nothing is shown here.
  const sessions = new Sessions({
    store,
    locks,
    emit: () => {},
    hasTasks: () => false,
  } as unknown as SessionsDeps);
  const heard: string[] = [];
  for (const name of ['goals', 'traces']) {
    sessions.listen({
      onOpened: () => heard.push(`${name} opened`),
      onRead: (_session, records) => heard.push(`${name} read ${records.length}`),
      onClosed: () => heard.push(`${name} closed`),
    });
  }
  const { id } = store.create(dataDir, 'm', 'default');
  // Loaded but not open: the state is read from the disk, yet onRead is kept for open sessions.
  sessions.load(id);
  expect(heard).toEqual([]);

  sessions.focus(id);
  // focus has dropped the state loaded above, so this load reads the disk again and is heard. The
  // one after it finds the state in memory and is silent.
  sessions.load(id);
  sessions.load(id);
  sessions.close(id);
  // A second store on the same folder plays another instance that goes on with the closed session.
  // Its record makes the later count 2, which a state left in memory would not show.
  new SessionStore(dataDir).append(id, { type: 'persona', payload: { name: 'theirs' } });
  sessions.focus(id);
  sessions.load(id);
  const all = (what: string) => [`goals ${what}`, `traces ${what}`];
  expect(heard).toEqual(['opened', 'read 1', 'closed', 'opened', 'read 2'].flatMap(all));
});

test('what a deleted session leaves elsewhere, since it cannot be removed, is no failure of the deletion', async () => {
  const store = new SessionStore(dataDir);
  const emit = vi.fn();
  const deps = { store, emit, trashSession: async () => {} } as unknown as SessionsDeps;
  const sessions = new Sessions(deps);
  const heard = vi.fn();
  // The first listener rejects and the second must still be called, since Sessions.deleted catches
  // errors for each listener separately.
  sessions.listen({ onDeleted: () => Promise.reject(new Error('EPERM: a.md')) }, { onDeleted: heard });
  const { id } = store.create(dataDir, 'm', 'default');
  expect(await sessions.moveToTrash(id)).toBe(true);
  expect(heard).toHaveBeenCalledWith(id, dataDir);
  expect(emit).toHaveBeenCalledWith(
    expect.objectContaining({ error: expect.stringMatching(/휴지통으로 옮겼지만.*EPERM: a\.md$/) }),
  );
});
