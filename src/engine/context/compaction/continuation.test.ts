/*
 * Puts sessions through compaction and clearing on a real session store in a temporary folder, and
 * reads the outcome from the emitted outputs, the files and the state in memory. `start` builds
 * the sessions and the continuation on one store, one output list and one settings object; its
 * locks, model call and hooks are plain functions that a test can steer. The test about personas
 * and goals runs a whole engine instead. Failing cases expect an answer with a null `to` and an
 * old conversation that is still there.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { TestEngine } from '../../../../testing/engine.ts';
import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import type { ModelRequest } from '../../models/types.ts';
import type { DeletionDeps } from '../../sessions/deletion.ts';
import { type LockBackend, SessionLockRegistry } from '../../sessions/locks.ts';
import { Sessions } from '../../sessions/sessions.ts';
import { SessionStore } from '../../sessions/store.ts';
import { dispatchNameOf, personaOf } from '../../sessions/transcript/transcript.ts';
import { engineSettingsDefaults } from '../../settings/parse-settings.ts';
import { compactionPlan } from '../compaction-plan.ts';
import { transcriptRecords } from '../memory/transcript-stream.ts';
import { contextTokens } from '../request-messages.ts';
import { type ContinuationDeps, SessionContinuation } from './continuation.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'oru-continue-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** An engine's sessions with one open conversation of two messages. */
function start(change: Partial<ContinuationDeps> = {}, trashSession: DeletionDeps['trashSession'] = null) {
  const outputs: EngineOutput[] = [];
  const requests: ModelRequest[] = [];
  const moves: string[][] = [];
  const held = new Set<string>();
  const elsewhere = new Set<string>();
  // A lock is only its path here: `acquire` hands the path back as the handle, so `release` can
  // remove it from `held`. A path in `elsewhere` counts as locked by another instance.
  const backend: LockBackend = {
    acquire: path => (elsewhere.has(path) ? 'busy' : held.add(path) && path),
    release: path => held.delete(path as string),
    heldElsewhere: path => elsewhere.has(path),
  };
  // One object for all calls of `settings`, so a test can change it after the start and the next
  // compaction sees the change.
  const settings = {
    ...engineSettingsDefaults(),
    models: [{ id: 'm', baseUrl: '', key: null, own: true, contextWindow: 32_000 }],
  };
  const store = new SessionStore(folder);
  const sessions = new Sessions({
    store,
    locks: new SessionLockRegistry(store.lockFile, backend),
    emit: output => outputs.push(output),
    settings: () => ({ settings, problems: [] }),
    tools: () => [],
    plan: compactionPlan,
    contextTokens: async (session, model) => contextTokens(session, model),
    anyRunning: () => false,
    hasTasks: () => false,
    trashSession,
    deleting: async () => {},
    detectWindow: () => {},
  });
  const continuation = new SessionContinuation({
    sessions,
    store,
    emit: output => outputs.push(output),
    settings: () => ({ settings }),
    call: async (_model, request) => {
      requests.push(request);
      const blocks = [{ type: 'text' as const, text: 'all of it' }];
      return { blocks, usage: { input: 1, output: 1 }, finishReason: null, complete: true };
    },
    firePreCompact: async () => ({ blocked: false, reason: '' }),
    records: id => transcriptRecords(store.transcriptFile(id)),
    writeMemory: async () => {},
    moved: (from, to) => moves.push([from, to]),
    ...change,
  });
  const { id } = store.create(folder, 'm', 'plan');
  store.append(id, { type: 'persona', payload: { name: 'old' } });
  store.append(id, { type: 'dispatch_name', payload: { name: 'worker' } });
  // The later persona counts: a cleared session has to keep `poet`, not `old`.
  store.append(id, { type: 'persona', payload: { name: 'poet' } });
  store.append(id, { type: 'user', blocks: [{ type: 'text', text: 'go' }] });
  store.append(id, { type: 'assistant', blocks: [{ type: 'text', text: 'done' }] });
  store.writeMeta({ ...store.meta(id), title: 'the title', session_allowed_tools: ['Read'] });
  sessions.focus(id);
  // Finds the first answer there is, so a test that continues more than once empties `outputs` in
  // between.
  const answer = () => outputs.find(output => output.type === 'session.continued');
  return { continuation, sessions, store, settings, id, outputs, requests, moves, held, elsewhere, answer };
}

test('a compacted conversation goes on in a new session, and the old one stays as it was', async () => {
  const { continuation, sessions, store, id, outputs, requests, moves, held, answer } = start();
  const before = store.read(id);
  await continuation.compactSession(id, 'keep names');
  const { to } = answer() as { to: string };
  const row = (session: string, compactedFrom?: string) =>
    expect.objectContaining({ id: session, title: 'the title', ...(compactedFrom ? { compactedFrom } : {}) });
  const summary = { kind: 'compacted', summary: 'all of it' };
  // The order matters: the answer tells of the new id before the list and the view use it.
  expect(outputs.slice(-3)).toMatchObject([
    { type: 'session.continued', from: id, to, cause: 'compact', error: null },
    { type: 'sessions.rows', sessions: expect.arrayContaining([row(to, id), row(id)]) },
    {
      type: 'session.view',
      view: { id: to, mode: 'plan', items: [summary, { kind: 'user' }, { kind: 'answer' }] },
    },
  ]);
  expect(requests[0]!.system).toMatch(/keep names$/);
  expect(store.meta(to)).toMatchObject({ cwd: folder, title: 'the title', session_allowed_tools: ['Read'] });
  expect(store.read(id)).toEqual(before);
  // The old session is neither open nor locked any more; the one lock held is that of the new
  // session.
  expect([[...sessions.openIds], [...held], moves]).toEqual([[to], [store.lockFile(to)], [[id, to]]]);
  expect(sessions.load(id).compacting).toBe(false);
});

test('a cleared session keeps its names and nothing else', async () => {
  let digested = 0;
  const { continuation, sessions, store, id, outputs } = start({
    // The memory is written before anything is emptied, so it sees both messages. Its failure ends
    // up as a warning beside a null error and does not stop the clearing.
    writeMemory: async ({ messages }) => {
      digested = messages.length;
      throw new Error('disk full');
    },
  });
  const old = sessions.load(id);
  await continuation.clearSession(id);
  const warning = '자동 메모리를 쓰지 못했습니다: disk full';
  expect(outputs.slice(-3)).toMatchObject([
    { type: 'session.continued', from: id, to: id, cause: 'clear', error: null, warning },
    { type: 'sessions.rows' },
    { type: 'session.view', view: { id, items: [] } },
  ]);
  const records = store.read(id);
  expect([digested, records.length, personaOf(records), dispatchNameOf(records)]).toEqual([
    2,
    3,
    'poet',
    'worker',
  ]);
  // Emptying a session also forgets its state in memory, so the next load builds a new object from
  // the disk.
  expect(sessions.load(id)).not.toBe(old);
  expect(sessions.load(id).messages).toEqual([]);
});

test.each(['trash', 'list'])(
  'a cleared conversation lies in the %s, and opens beside what came after',
  async kept => {
    const bin = join(folder, 'bin');
    let moved = '';
    // Moving the folder of the copy plays the recycle bin. Where this throws, the copy stays among
    // the sessions and the answer says `list`.
    const { continuation, sessions, store, id, answer, outputs } = start({}, async old => {
      if (kept === 'list') throw new Error('no recycle bin');
      moved = old;
      renameSync(store.folder(old), bin);
    });
    const subagent = join('subagents', 'a', 'transcript.jsonl');
    mkdirSync(join(store.folder(id), subagent, '..'), { recursive: true });
    writeFileSync(join(store.folder(id), subagent), 'found it');
    await continuation.clearSession(id);
    expect(answer()).toMatchObject({ to: id, error: null, kept });
    expect(existsSync(join(store.folder(id), subagent))).toBe(false);
    store.append(id, { type: 'user', blocks: [{ type: 'text', text: 'anew' }] });

    // Put back under its own id, the copy is a session like any other, so both cases go the same
    // way from here.
    if (kept === 'trash') renameSync(bin, store.folder(moved));
    const old = store.list().find(meta => meta.id !== id)!;
    expect(old).toMatchObject({ cwd: folder, title: 'the title', permission_mode: 'plan' });
    expect(sessions.focus(old.id)).toBe(true);
    await sessions.sendView(old.id);
    const items = [
      { kind: 'user', text: 'go' },
      { kind: 'answer', text: 'done' },
    ];
    expect(outputs.at(-1)).toMatchObject({ view: { id: old.id, items } });
    expect(readFileSync(join(store.folder(old.id), subagent), 'utf8')).toBe('found it');
    expect(store.read(id).at(-1)).toMatchObject({ blocks: [{ text: 'anew' }] });

    // Nothing is kept of nothing.
    outputs.length = 0;
    store.clear(id);
    sessions.forget(id);
    await continuation.clearSession(id);
    // The two sessions are this one and the earlier copy: without messages `putAside` makes no
    // copy, and `kept` is left out of the answer.
    expect([answer()!.kept, store.list().length]).toEqual([undefined, 2]);
  },
);

test('a conversation that cannot be put aside is not cleared', async () => {
  const { continuation, store, id, answer } = start();
  const before = store.read(id);
  // The copy is made before the session is emptied, so a failure here comes while the old records
  // are still whole.
  store.setAside = () => Promise.reject(new Error('ENOSPC'));
  await continuation.clearSession(id);
  expect(answer()).toMatchObject({ to: null, error: '대화를 지우지 못했습니다: ENOSPC' });
  expect(store.read(id)).toEqual(before);
});

type Prepared = ReturnType<typeof start>;
const running = '실행 중에는 할 수 없습니다';

// A row gives its name, a change to the prepared session, other dependencies for `start`, and a
// part of the expected error. The rows that use `Object.assign` on the loaded session rely on
// `load` returning the same object to the compaction.
test.each<[string, (session: Prepared) => void, Partial<ContinuationDeps>, string]>([
  ['it runs', ({ sessions, id }) => Object.assign(sessions.load(id), { running: true }), {}, running],
  [
    'it is being compacted',
    ({ sessions, id }) => Object.assign(sessions.load(id), { compacting: true }),
    {},
    running,
  ],
  ['a "!" line runs in it', ({ sessions, id }) => sessions.shells.add(id), {}, running],
  [
    'it holds nothing',
    ({ sessions, id }) => Object.assign(sessions.load(id), { messages: [] }),
    {},
    '압축할 대화가 없습니다',
  ],
  [
    'there is no model',
    ({ settings }) => Object.assign(settings, { models: [] }),
    {},
    '쓸 수 있는 모델이 없습니다. 로그인하면 계정의 모델을 씁니다',
  ],
  [
    'the hooks are broken',
    ({ settings }) => Object.assign(settings, { hooksError: 'hooks: x' }),
    {},
    'hooks 설정이 잘못되어 실행하지 않았습니다: hooks: x',
  ],
  [
    'a hook blocks it',
    () => {},
    { firePreCompact: async () => ({ blocked: true, reason: 'later' }) },
    'hook이 압축을 막았습니다: later',
  ],
  [
    'the model fails',
    () => {},
    { call: async () => Promise.reject(new Error('HTTP 500')) },
    '압축하지 못했습니다: HTTP 500',
  ],
  [
    'another instance holds it',
    ({ sessions, elsewhere, store, id }) => {
      // Only a session that is not open here is checked for a lock elsewhere, so it is closed
      // first.
      sessions.close(id);
      elsewhere.add(store.lockFile(id));
    },
    {},
    '세션을 열지 못했습니다: 이 세션은 다른 oru-windows가',
  ],
])('a session is not compacted when %s', async (_name, prepare, change, error) => {
  const session = start(change);
  prepare(session);
  // With an instruction the model is asked even for two messages; without one, the row with the
  // failing model would not reach it.
  await session.continuation.compactSession(session.id, 'short');
  expect(session.answer()).toMatchObject({
    from: session.id,
    to: null,
    error: expect.stringContaining(error),
  });
  expect(session.store.list()).toHaveLength(1);
});

test('who has a short conversation compacted without a word hears that nothing was summed up', async () => {
  const { continuation, id, answer, requests } = start();
  // With no instruction and a size below the compaction point, only stage 1 runs. There are no
  // tool results to clear, so the same array comes back and is copied as it is, which the warning
  // tells.
  await continuation.compactSession(id, null);
  expect(requests).toEqual([]);
  expect(answer()).toMatchObject({
    error: null,
    warning: expect.stringContaining('요약하지 않고 그대로 옮겼습니다'),
  });
});

test('who has a conversation compacted hears what it goes on without', async () => {
  // `start` passes neither `persona` nor `hasGoal`, so the warnings about them need an engine that
  // does.
  const engine = await TestEngine.start();
  onTestFinished(() => engine.close());
  let sessionId = await engine.newSession();
  await engine.run(sessionId, 'hello').done();
  const said = async () => {
    const request = { type: 'session.compact', sessionId, directive: 'short' } as const;
    const { to, warning = '' } = await engine.ask(request, 'session.continued');
    sessionId = to!;
    return warning;
  };
  const setPersona = () => engine.ask({ type: 'persona.set', sessionId, name: 'tester' }, 'persona.view');
  const setGoal = () => engine.ask({ type: 'goal.set', sessionId, objective: 'ship it' }, 'goal.started');
  await setPersona();
  expect(await said()).toMatch(/^페르소나는 옮기지 않았으니/);
  await setGoal();
  // The persona set before the first compaction did not come along, so only the goal is named
  // here.
  expect(await said()).toMatch(/^끝나지 않은 목표는 옮기지 않았으니/);
  await setPersona();
  await setGoal();
  expect(await said()).toMatch(/^페르소나와 끝나지 않은 목표는 옮기지 않았으니/);
  expect(await said()).toBe('');
});

test('a full disk leaves no half of a new session behind', async () => {
  const { continuation, store, id, answer } = start();
  const append = store.append.bind(store);
  // Other entries still reach the disk, so the failure strikes while the new session is being
  // written. Only the folder of the old one may be left afterwards.
  store.append = (to, entry) => {
    if (entry.type === 'assistant') throw new Error('ENOSPC');
    return append(to, entry);
  };
  await continuation.compactSession(id, 'short');
  expect(answer()).toMatchObject({ to: null, error: '새 세션을 만들지 못했습니다: ENOSPC' });
  expect(readdirSync(store.dir)).toEqual([id]);
});

test.each<[string, (session: Prepared) => unknown]>([
  ['is cancelled', ({ continuation, id }) => continuation.cancel(id)],
  ['loses its session, which is closed', ({ sessions, id }) => expect(sessions.close(id)).toBe(true)],
])('a compaction that hangs ends when it %s', async (_name, end) => {
  // Never settles and pays no heed to its signal, so only the race in `cancellable` can end the
  // compaction.
  const call = vi.fn<ContinuationDeps['call']>(() => new Promise(() => {}));
  const session = start({ call });
  const { continuation, sessions, store, id, answer } = session;
  const compacting = continuation.compactSession(id, 'short');
  // The end has to come while the model is being asked; before that there is no call whose signal
  // could be looked at.
  await vi.waitFor(() => expect(call).toHaveBeenCalled());
  end(session);
  // Checked before anything is awaited: cancelling aborts the signal and frees the session at
  // once, not when the compaction has wound up.
  expect([call.mock.calls[0]![2]!.signal!.aborted, sessions.load(id).compacting]).toEqual([true, false]);
  await compacting;
  expect(answer()).toMatchObject({ from: id, to: null, error: '대화 압축을 멈췄습니다' });
  expect(store.list()).toHaveLength(1);
});

test('an unknown session, and one that is opened anew meanwhile, are neither cleared nor compacted', async () => {
  const { continuation, sessions, store, id, answer, outputs } = start({
    // This and `firePreCompact` drop the loaded state while the work is going on. The next `load`
    // returns another object, which `refuseOther` takes as a session that may have gone on.
    writeMemory: async () => sessions.forget(id),
    firePreCompact: async () => {
      sessions.forget(id);
      return { blocked: false, reason: '' };
    },
  });
  await continuation.clearSession('nothing');
  expect(answer()).toMatchObject({ to: null, error: '세션을 열지 못했습니다: unknown session' });
  outputs.length = 0;
  // Refused after the memory is written and before a copy is made, so no second session appears.
  await continuation.clearSession(id);
  expect(answer()).toMatchObject({ to: null, error: running });
  outputs.length = 0;
  // The model has already been asked when the check comes, but the new session is not created yet.
  await continuation.compactSession(id, 'short');
  expect(answer()).toMatchObject({ to: null, error: running });
  expect(store.list()).toHaveLength(1);
  expect(store.read(id)).toHaveLength(6);
  expect(existsSync(store.transcriptFile(id))).toBe(true);
});
