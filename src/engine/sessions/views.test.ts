/*
 * Runs a whole test engine and checks what the page is told of sessions: which views arrive and in
 * what order, what becomes of moved folders, damaged files and locks held elsewhere, and which
 * rows a stored transcript is drawn as. One engine serves all tests, so each makes its own
 * sessions, and those that watch the outputs look only at what came after their start. The later
 * tests write records with stored and read the rows back as a line of words with look. What is put
 * into elsewhere stays there until it is cleared.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import { shellRunMessage } from '../../shared/prompt/shell-lines.ts';
import { taskWords } from '../../shared/text/request-fence.ts';
import { upsertModelRow } from '../models/table/model-table.ts';
import { SessionStore } from './store.ts';
import type { TranscriptEntry } from './transcript/records.ts';

let engine: TestEngine;
/** Lock files that another instance holds. */
const elsewhere = new Set<string>();
beforeAll(async () => {
  engine = await TestEngine.start({
    lockBackend: {
      // Any path can be locked unless a test has put it into elsewhere, which plays the other
      // instance.
      acquire: path => (elsewhere.has(path) ? 'busy' : path),
      release: () => {},
      heldElsewhere: path => elsewhere.has(path),
    },
  });
});
afterAll(() => engine.close());

test('a session that is looked at and then opened ends up open', async () => {
  const sessionId = await engine.newSession();
  await engine.run(sessionId, 'a long conversation').done();
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  // Marks where this test's outputs begin, as the engine keeps those of earlier tests.
  const from = engine.outputs.length;
  // None of the three is awaited, so the preview is overtaken before its view can be sent.
  engine.controller.handle({ type: 'session.preview', sessionId });
  engine.controller.handle({ type: 'session.open', sessionId });
  engine.controller.handle({ type: 'session.create', cwd: engine.folder, model: null, mode: null });
  const views = () =>
    engine.outputs.slice(from).flatMap(output => (output.type === 'session.view' ? [output.view!] : []));
  // The created session is asked for last and has no items, so its empty view shows that the
  // others are through.
  await engine.until(() => views().at(-1)?.items.length === 0);
  // The looked-at session comes once, as opened and not as a preview.
  expect(views().map(({ id, preview = false }) => [id === sessionId, preview])).toEqual([
    [true, false],
    [false, false],
  ]);
});

test('a long output shows both ends on its card, while the run goes on and later', async () => {
  const sessionId = await engine.newSession('bypassPermissions');
  const command = 'seq 1 20000; echo BUILD DONE';
  engine.models.script([[{ tool: 'PowerShell', input: { command } }], [{ text: 'built' }]]);
  const run = engine.run(sessionId, 'build it');
  await run.done();
  const { preview } = run.all('tool_end')[0]!;
  // The first and last lines must be there with a note between them of how many characters were
  // left out. The s flag lets the dots run across lines.
  expect(preview).toMatch(/^1\n2\n.*\n… [\d,]+자 생략 …\n.*\n20000\nBUILD DONE\n$/s);
  const { view } = await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  // The row drawn from the transcript has to match the preview sent during the run.
  expect(view!.items).toContainEqual(expect.objectContaining({ kind: 'tool', preview }));
});

test('a session whose folder was moved says so, runs nothing and makes none anew', async () => {
  const folder = join(engine.folder, 'shop');
  mkdirSync(folder);
  const create = { type: 'session.create', cwd: folder, model: null, mode: 'bypassPermissions' } as const;
  const created = await engine.ask(create, 'session.view');
  const sessionId = created.view!.id;
  renameSync(folder, `${folder}-2`);
  const why = expect.stringContaining(`작업 폴더가 없습니다.`);
  // Both ways of showing the session still give a view; the missing folder is only a notice beside
  // it.
  for (const type of ['session.preview', 'session.open'] as const) {
    expect(await engine.ask({ type, sessionId }, 'session.view')).toMatchObject({ notice: why });
  }
  expect(await engine.run(sessionId, 'go on').done()).toMatchObject({ refused: true, error: why });
  const line = { type: 'shell.run', sessionId, command: 'pwd' } as const;
  expect(await engine.ask(line, 'shell.done')).toMatchObject({ failed: true, output: why });

  // With the folder back the notice goes, since it is looked for anew with each view.
  renameSync(`${folder}-2`, folder);
  expect((await engine.ask({ type: 'session.open', sessionId }, 'session.view')).notice).toBeUndefined();
  // It goes while the agent works.
  engine.models.script([
    [{ tool: 'PowerShell', input: { command: `mv '${folder}' '${folder}-2'` } }],
    [{ tool: 'Write', input: { file_path: 'src/new.txt', content: 'x' } }],
    [{ text: 'gone' }],
  ]);
  const run = engine.run(sessionId, 'go on');
  await run.done();
  // The last call is the Write, which comes after the shell has moved the folder away.
  expect(run.all('tool_end').at(-1)!.preview).toContain('the working folder is gone');
  // Writing src/new.txt must not bring the folder back by making its parents.
  expect(existsSync(folder)).toBe(false);
});

test('a model is sent the whole pictures of a session that was only looked at before', async () => {
  const sessionId = await engine.newSession();
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  // 300,000 bytes make 400,000 characters of base64, far more than a view needs to tell a
  // picture's size.
  const data = Buffer.alloc(300_000, 'pixels').toString('base64');
  const image = { type: 'image', media_type: 'image/png', data } as const;
  // Written by a store of its own while the session is closed, so the engine has to read it from
  // disk.
  new SessionStore(engine.dataDir).append(sessionId, { type: 'user', blocks: [image] });
  await engine.ask({ type: 'session.preview', sessionId }, 'session.view');
  // Not awaited, so the open that follows meets a preview still on its way. The second open then
  // finds the session open already.
  engine.controller.handle({ type: 'session.preview', sessionId });
  await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  await engine.run(sessionId, 'what is it?').done();
  // The full text must be in a request; a picture cut short for the view would not contain it.
  expect(engine.models.requests.some(({ body }) => JSON.stringify(body).includes(data))).toBe(true);
});

test('a session that is closed while it opens stays closed', async () => {
  const sessionId = await engine.newSession();
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  const from = engine.outputs.length;
  // The close is handled while the view of the open is still being read. The session created after
  // them only marks the end: once its view is there, one of the closed session would have come
  // before it.
  engine.controller.handle({ type: 'session.open', sessionId });
  engine.controller.handle({ type: 'session.close', sessionId });
  engine.controller.handle({ type: 'session.create', cwd: engine.folder, model: null, mode: null });
  const ids = () =>
    engine.outputs.slice(from).flatMap(output => (output.type === 'session.view' ? [output.view!.id] : []));
  // Views come in the order in which they were asked for.
  await engine.until(() => ids().some(id => id !== sessionId));
  expect(ids()).not.toContain(sessionId);
});

test('a session that is no longer there takes no open place', async () => {
  // Each id is new and stored nowhere. If failed opens kept their places, ten of them would have
  // piled up before the last line asks for a real session.
  for (let count = 0; count < 10; count += 1) {
    const gone = { type: 'session.open', sessionId: randomUUID() } as const;
    const { error } = await engine.ask(gone, 'session.view');
    expect(error).toBe('세션을 열지 못했습니다: 저장된 세션이 아닙니다');
  }
  await engine.newSession();
});

test('a session that cannot be read gives its open place back', async () => {
  const sessionId = await engine.newSession();
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  // Not JSON, so reading fails at the first line although the session itself is listed.
  writeFileSync(join(engine.dataDir, 'sessions', sessionId, 'transcript.jsonl'), 'damaged');
  const { error } = await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  expect(error).toBe('세션을 열지 못했습니다: transcript line 1 is not valid JSON');
  const { sessions } = await engine.ask({ type: 'sessions.list' }, 'sessions.rows');
  // The error alone would not show whether the place was given back; the list does.
  expect(sessions.find(({ id }) => id === sessionId)).toMatchObject({ open: false });
});

test('what another instance wrote after a session was closed here is kept', async () => {
  const sessionId = await engine.newSession();
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  const file = join(engine.dataDir, 'sessions', sessionId, 'meta.json');
  // Read from disk at each call, since the file is what both instances share.
  const meta = () => JSON.parse(readFileSync(file, 'utf8'));
  // Stands for the other instance giving a title. The update below has to add its mode to this and
  // not write back what was known here before the close.
  writeFileSync(file, JSON.stringify({ ...meta(), title: 'theirs' }));
  engine.controller.handle({ type: 'session.update', sessionId, mode: 'plan' });
  expect(meta()).toMatchObject({ title: 'theirs', permission_mode: 'plan' });
  // Whoever holds it now would not hear of a change, and write back what it had.
  elsewhere.add(join(engine.dataDir, 'sessions', sessionId, 'lock'));
  engine.controller.handle({ type: 'session.update', sessionId, mode: 'default', model: 'x' });
  // Neither the mode nor the model of the refused update has reached the file.
  expect(meta()).toMatchObject({ permission_mode: 'plan', model: 'practice-1' });

  // And what it has changed meanwhile stays when it is gone.
  writeFileSync(file, JSON.stringify({ ...meta(), title: 'later' }));
  // The other instance lets go, so the next update is taken again and must keep the title written
  // meanwhile.
  elsewhere.clear();
  engine.controller.handle({ type: 'session.update', sessionId, mode: 'default' });
  expect(meta()).toMatchObject({ title: 'later', permission_mode: 'default' });
});

test('a session knows who has answered it for as long as the user chooses models of that service', async () => {
  const sessionId = await engine.newSession();
  await engine.run(sessionId, 'hello').done();
  const other = { id: 'other', provider: 'openai', baseUrl: 'https://models.test', key: 'k' } as const;
  upsertModelRow(join(engine.dataDir, 'settings.json'), other);
  // The order matters: the first model belongs to the service that has answered and keeps it on
  // record, the second belongs to another and clears it.
  const known = ['practice-mini', other.id].map(model => {
    engine.controller.handle({ type: 'session.update', sessionId, model });
    // A new store reads what was written to disk and not what the engine holds in memory.
    return new SessionStore(engine.dataDir).meta(sessionId).model_service;
  });
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  expect(known).toEqual([engine.models.url, undefined]);
});

const begins = { type: 'system/init' } as TranscriptEntry;
const says = (type: 'user' | 'assistant', text: string): TranscriptEntry => ({
  type,
  blocks: [{ type: 'text', text }],
});
const [asks, answers] = [says('user', 'a'), says('assistant', 'b')];
/**
 * Without unsent the field is left out, which is not the same as an empty list: the tables below
 * use both.
 */
const ends = (subtype: 'success' | 'error', unsent?: string[]) =>
  ({ type: 'result', result: { subtype, ...(unsent ? { unsent } : {}) } }) as TranscriptEntry;

/** A closed session with these records. */
async function stored(records: TranscriptEntry[]): Promise<string> {
  // The session is closed before anything is appended, so that the engine holds no older state of
  // it when look asks for a view.
  const sessionId = await engine.newSession();
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  const store = new SessionStore(engine.dataDir);
  for (const record of records) store.append(sessionId, record);
  return sessionId;
}

/**
 * Looks by preview, so the session is not opened by it. A result gives its subtype and any other
 * row its kind: a question whose run was killed reads "user cancelled".
 */
async function look(sessionId: string): Promise<string> {
  const { view } = await engine.ask({ type: 'session.preview', sessionId }, 'session.view');
  return view!.items.map(item => (item.kind === 'result' ? item.subtype : item.kind)).join(' ');
}

// Each row has the rest of the test's name, the records and the rows expected. An end is made up
// only after an init or a result with a message behind it: an init alone draws nothing, and the
// last case, which has neither, gets no end.
test.each<[string, TranscriptEntry[], string]>([
  ['before any answer', [begins, asks], 'user cancelled'],
  [
    'and the session went on',
    [begins, asks, begins, asks, answers, ends('success')],
    'user cancelled user answer success',
  ],
  [
    'and the user has run a command since',
    [begins, asks, says('user', shellRunMessage('ls', ''))],
    'user cancelled shell',
  ],
  [
    'and its goal was taken up again',
    [begins, asks, { type: 'goal', payload: { action: 'resume' } }, begins, asks, answers, ends('success')],
    'user cancelled goal user answer success',
  ],
  ['before its prompt was there', [begins], ''],
  ['when its prompt waited for the service', [begins, asks, ends('error', ['a'])], 'user error'],
  ['when that was sent again', [begins, asks, ends('error', ['a']), answers], 'user error answer cancelled'],
  ['in the session that this one was compacted from', [asks, answers], 'user answer'],
])('a run that was killed %s', async (_, records, shown) => {
  const sessionId = await stored(records);
  expect(await look(sessionId)).toBe(shown);
  // Another window may be at work on it.
  elsewhere.add(new SessionStore(engine.dataDir).lockFile(sessionId));
  // While the other window holds the lock, the last run may go on, so an end made up at the very
  // end disappears. "user cancelled shell" stays, because the command after it shows that the run
  // was over.
  expect(await look(sessionId)).toBe(shown.replace(/ cancelled$/, ''));
});

/**
 * Fixed ids, so that the unsent and withdrawn records can name the first message.
 */
const [first, second] = ['a', 'b'].map(uuid => ({ ...says('user', uuid), uuid }) as TranscriptEntry);
const request = `<dispatch-request id="1">\n${taskWords}\ntitle: x\n\n</dispatch-request>\n\nDo it.`;
/**
 * Draws no row itself; it can only mark the message that it names.
 */
const back: TranscriptEntry = { type: 'withdrawn', prompts: ['a'] };

// The mark stands right below its message and so above the run's error. It is expected when the
// prompt came back unread, and not when a later run took it along, even if it was withdrawn after
// that.
test.each<[string, TranscriptEntry[], string]>([
  ['was stopped', [begins, first!, ends('error', ['a']), back], 'user unsent error'],
  ['was written on a phone', [begins, first!, ends('error', []), back], 'user unsent error'],
  ['came back when the program ended', [begins, first!, ends('error', ['a'])], 'user unsent error'],
  [
    'went out with the next one',
    [begins, first!, ends('error', ['a']), begins, second!, answers, ends('success')],
    'user error user answer success',
  ],
  [
    'came back after a service may have read it',
    [begins, first!, ends('error', ['a']), begins, second!, ends('error'), back],
    'user error user error',
  ],
  [
    'another session has written again',
    [begins, { ...says('user', request), uuid: 'a' } as TranscriptEntry, ends('error', []), back],
    'user error',
  ],
])('what stands below a message that %s', async (_, records, shown) => {
  expect(await look(await stored(records))).toBe(shown);
});

test('below a message that waits for its service nothing says that it was not sent, but in a copy', async () => {
  // Nothing is expected to answer at this local address, so the run fails before its message is
  // read.
  const away = { id: 'away', provider: 'anthropic', baseUrl: 'http://127.0.0.1:9', key: 'k' } as const;
  upsertModelRow(join(engine.dataDir, 'settings.json'), away);
  const sessionId = await engine.newSession();
  // The id is chosen here because the withdrawal below has to name the same prompt.
  expect(await engine.run(sessionId, 'a', { id: 'a', model: away.id }).done()).toMatchObject({
    unsent: true,
  });
  expect(await look(sessionId)).toBe('user error');
  // The copy takes over the records but not the waiting, so the same message counts there as not
  // sent.
  const { view } = await engine.ask({ type: 'session.fork', sessionId }, 'session.view');
  expect(await look(view!.id)).toBe('user unsent error');
  engine.controller.handle({ type: 'prompts.withdraw', sessionId, ids: ['a'] });
  // Once withdrawn, the message waits no more in the first session either, and the mark appears.
  expect(await look(sessionId)).toBe('user unsent error');
});

test('a run that goes on is not shown as stopped', async () => {
  const sessionId = await engine.newSession();
  // The promise never settles, so the run stays at work after its first words until it is
  // cancelled.
  engine.models.script([[{ text: 'half' }, { until: new Promise(() => {}) }]]);
  const run = engine.run(sessionId, 'go');
  // Waits for the first words, so that the session is opened in the middle of the run.
  await run.until('text');
  const { view } = await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  // The list must have exactly this one row: no made-up end, and not the half answer either.
  expect(view!.items).toMatchObject([{ kind: 'user' }]);
  // Ends the run, which would otherwise still be waiting when the engine is closed.
  engine.controller.handle({ type: 'run.cancel', runId: run.id });
  await run.done();
});
