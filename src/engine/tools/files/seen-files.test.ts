/*
 * Tests, in a whole engine with scripted model answers, that Write replaces an existing file only
 * if the conversation has seen all of its present text, or the user agrees. `work` plays calls and
 * the user's own saves in turn and gives the preview of the last result: `refusal` for a file that
 * changed after it was seen, `unseen` for one not seen in full, or a text with `Updated`. The
 * tests share the variable `engine`, which `begin` has to set before another helper is used.
 */
import { existsSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Step } from '../../../../practice/model-server/steps.ts';
import { TestEngine } from '../../../../testing/engine.ts';
import { encodeText } from '../../../node/text-encoding.ts';
import type { RunRequest } from '../../../shared/messages/page-requests.ts';
import { upsertModelRow } from '../../models/table/model-table.ts';

let engine: TestEngine;
afterEach(() => engine.close());

const name = '메모.md';
const lines = '하나\n둘\n셋\n';
/**
 * A function, because the folder is not known until `begin` has started the engine.
 */
const path = () => join(engine.folder, name);
const read = (more = {}) => ({ tool: 'Read', input: { file_path: name, ...more } });
const write = (content = '에이전트\n', file_path = name) => ({
  tool: 'Write',
  input: { file_path, content },
});
const edit = (old_string: string, new_string: string) => ({
  tool: 'Edit',
  input: { file_path: name, old_string, new_string },
});
const command = (command: string) => ({ tool: 'PowerShell', input: { command, description: 'x' } });
/**
 * Gives a function, so that a save can stand among the moments and happen in its turn;
 * `save(text)()` saves at once.
 */
const save = (text: string | Buffer) => () => writeFileSync(path(), text);

/**
 * A step is a call in an answer of its own, an array holds several calls of one answer, and a
 * function is something the user does.
 */
type Moment = Step | Step[] | (() => void);

/** Each call stands in an answer of its own; what the user does happens between them. Gives what became of the last call. */
async function work(
  id: string,
  moments: Moment[],
  prompt = 'go',
  more: Partial<RunRequest> = {},
): Promise<string> {
  let before: (() => void)[] = [];
  // The closing `ok` ends the run. It also takes along what the user does after the last call,
  // which would otherwise not happen.
  for (const moment of [...moments, { text: 'ok' }]) {
    if (typeof moment === 'function') {
      before.push(moment);
      continue;
    }
    // The scripted function runs later, when `before` already holds another list, so it needs a
    // name of its own for this one.
    const happened = before;
    before = [];
    engine.models.script([
      () => {
        for (const happens of happened) happens();
        return [moment].flat();
      },
    ]);
  }
  // The files named with `@` in the prompt are fetched first and sent along as attachments.
  const run = engine.run(id, prompt, { attachments: await attached(id, prompt), ...more });
  await run.done();
  return run.all('tool_end').at(-1)!.preview;
}

async function attached(sessionId: string, text: string): Promise<string[]> {
  const request = { type: 'mentions.attach', requestId: '1', sessionId, cwd: engine.folder, text } as const;
  return (await engine.ask(request, 'mentions.blocks')).blocks;
}

const refusal = /메모\.md has changed since you last saw it/;
const unseen = /메모\.md already exists, and you have not seen all of it .* with Read first/;
const user = '하나\n둘\n셋\n사용자\n';

/**
 * Permissions are bypassed unless a test asks for `default`, the mode in which the user is asked
 * about a Write.
 */
const begin = async (settings: object = {}, mode: 'default' | 'bypassPermissions' = 'bypassPermissions') => {
  engine = await TestEngine.start({}, settings);
  save(lines)();
  return engine.newSession(mode);
};
const inCodePage = (text: string) => save(encodeText(text, 'cp949'));

// In each row the model sees the file in some way and the user then adds a line. In the fifth, an
// Edit succeeds after the user's change, but it does not make that change seen.
test.each<[string, Moment[], prompt?: string]>([
  ['Read', [read(), save(user)]],
  ['Write', [read(), write('새 글\n'), save(user)]],
  ['Edit', [read(), edit('둘', '2'), save(user)]],
  ['@', [save(user)], `@${name} 고쳐 줘`],
  ['Read, and an Edit of another place', [read(), save(user), edit('둘', '2')]],
  ['Read through a link', [read({ file_path: 'link/메모.md' }), save(user)]],
  ['Read of the Korean code page', [inCodePage(lines), read(), inCodePage(user)]],
])('what the user has changed after %s is not written over', async (_, moments, prompt) => {
  const id = await begin();
  symlinkSync('.', join(engine.folder, 'link'));
  expect(await work(id, [...moments, write()], prompt)).toMatch(refusal);
  expect(readFileSync(path(), 'utf8')).not.toContain('에이전트');
  // Reading the file again is enough to lift the refusal.
  expect(await work(id, [read(), write()])).toContain('Updated');
});

test('a Write does not take the place of a line that was cut', async () => {
  const id = await begin();
  save(`하나\n${'가'.repeat(2_001)}\n셋\n`)();
  expect(await work(id, [write()], `@${name}`)).toMatch(unseen);
  expect(await work(id, [read({ offset: 2 }), write()])).toContain('Updated');
  save(`${'x'.repeat(2_992)}\n`.repeat(34))();
  expect(await work(id, [read(), write()])).toMatch(unseen);
  expect(await work(id, [read({ offset: 34 }), write()])).toContain('Updated');
  // More bytes than Read shows characters.
  save(`하나\n${'가'.repeat(50_000)}\n셋\n`)();
  // One line of three was asked for, so the others remain unseen.
  expect(await work(id, [read({ limit: 1 }), write()])).toMatch(unseen);
  save(`하나\n${'x'.repeat(100_001)}\n셋\n`)();
  expect(await work(id, [read(), read({ offset: 3 }), write()])).toMatch(
    /line 2 is too long for Read; replace it only if the user wants all of it gone: then remove it first$/,
  );
  // Where no file stands any more, Write has nothing to replace and creates one.
  expect(await work(id, [command(`rm ${name}`), write()])).toContain('Created');
});

test.each<[string, Moment[]]>([
  ['that it never saw', []],
  ['that only a command has shown', [command(`cat ${name}`)]],
  ['of which it has seen some lines', [read({ limit: 2 })]],
  ['that it has changed in one place', [edit('둘', '2')]],
  [
    'that has changed since, but for some lines',
    [read({ limit: 2 }), save(`0\n${user}`), read({ offset: 3 })],
  ],
])('a Write does not take the place of a file %s', async (_, moments) => {
  const id = await begin();
  expect(await work(id, [...moments, write()])).toMatch(unseen);
  expect(readFileSync(path(), 'utf8')).toContain('셋');
  expect(await work(id, [read(), write()])).toContain('Updated');
});

// Both contents hold a zero byte; in the second it comes from the line feed in UTF-16.
test.each<[string, Moment[]]>([
  ['a document', [save(Buffer.from(`${lines}\0`)), read()]],
  // As Windows PowerShell appends to it.
  ['a text with ">>"', [read(), save(Buffer.concat([Buffer.from(lines), Buffer.from('넷\n', 'utf16le')]))]],
])('nothing takes the place of what is no text unless the user is asked: %s', async (_, moments) => {
  const id = await begin();
  expect(await work(id, [...moments, write()])).toMatch(/메모\.md already exists and is no text/);
  // Read fails on such a file, so reading it first does not help here as it does with text.
  expect(await work(id, [read(), write()])).toContain('nothing was written');
  expect(readFileSync(path(), 'utf8')).toContain('셋');
  engine.models.script([write(), { text: 'ok' }]);
  // A new session that has seen nothing: the user's yes alone lets the Write through.
  const run = engine.run(await engine.newSession('default'), 'write');
  const { requestId } = await run.until('approval');
  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'once' });
  await run.done();
  expect(readFileSync(path(), 'utf8')).toContain('에이전트');
});

// The text counts, not the time of the file or its line ends, and parts add up as long as they are
// of the same text.
test.each<[string, Moment[]]>([
  ['an empty file', [save('')]],
  ['a file that was saved again', [read(), () => utimesSync(path(), 1, 1)]],
  ['a file with other line ends', [read(), save(lines.replaceAll('\n', '\r\n'))]],
  ['a long file read in parts', [read({ limit: 2 }), read({ offset: 3 })]],
  ['a changed file read again in parts', [read(), save(user), read({ limit: 2 }), read({ offset: 3 })]],
  ['a file that it read and changed at once', [read(), save(user), [read(), edit('둘', '2')]]],
  ['what hooks have made of its writes', [() => rmSync(path()), write('새 글\n'), edit('새', '헌')]],
])('a Write takes the place of %s', async (_, moments) => {
  // On a busy machine, a matcher may not be heeded.
  const command = `grep -q '"tool_name":"Read"' || echo >> ${name}`;
  // The hook appends an empty line after tool calls other than Read, and once more at the end of a
  // run. The second Write below thus meets a file that hooks have changed since the first, and
  // still passes.
  const id = await begin({ hooks: { PostToolUse: [{ matcher: '', command }], Stop: [{ command }] } });
  expect(await work(id, [...moments, write()])).toContain('Updated');
  expect(await work(id, [write()])).toContain('Updated');
});

test('what it has seen is known after a new start, in a shorter conversation and in a copy, and to no other', async () => {
  const id = await begin();
  writeFileSync(join(engine.folder, 'same.md'), '같은 글\n');
  await work(id, [read(), read({ file_path: 'same.md' })]);
  const again = write('같은 글\n', 'same.md');
  // Only one of the two files changes, so the steps below can tell remembered and changed apart:
  // `same.md` may be written, the other not.
  save(user)();
  engine.restart();
  expect(await work(id, [again])).toContain('Updated');
  expect(await work(id, [write()])).toMatch(refusal);
  // The copy takes over what its original has seen.
  const copy = await engine.ask({ type: 'session.fork', sessionId: id }, 'session.view');
  // The second call was made before the first was answered.
  expect(await work(copy.view!.id, [[read(), write()]])).toMatch(refusal);
  expect(await work(copy.view!.id, [again])).toContain('Updated');
  const shorter = await engine.ask(
    { type: 'session.compact', sessionId: id, directive: 'x' },
    'session.continued',
  );
  // The shorter conversation still knows that it once saw another text, hence `refusal` and not
  // `unseen`.
  expect(await work(shorter.to!, [write()])).toMatch(refusal);
  // A summary does not hold its text.
  expect(await work(shorter.to!, [again])).toContain('you have not seen all of it');
  // Compacting made a new session; the old one keeps its full conversation and what it has seen.
  expect(await work(id, [again])).toContain('Updated');
  expect(await work(shorter.to!, [read({ file_path: 'same.md' }), again])).toContain('Updated');
  await engine.ask({ type: 'session.clear', sessionId: id }, 'session.continued');
  // After a clear not even the older text is known, so the answer changes from `refusal` to
  // `unseen`.
  expect(await work(id, [write()])).toMatch(unseen);
});

test('a text that was cleared from the conversation is not seen any more', async () => {
  const id = await begin();
  // Four commands follow the Read, so that its result is no longer among the latest ones.
  await work(id, [read(), ...Array(4).fill(command('echo'))]);
  const request = { type: 'session.compact', sessionId: id, directive: '' } as const;
  const { to } = await engine.ask(request, 'session.continued');
  expect(await work(to!, [write()])).toMatch(unseen);
});

/**
 * About 53,000 characters, which is less than the 100,000 that Read shows: what cuts this text is
 * the small window.
 */
const long = Array.from({ length: 600 }, (_, at) => `${at}번째 줄 ${'말 '.repeat(40)}\n`).join('');
const short = { file_path: 'short.md' };
const unseenFile = /already exists, and you have not seen all of it/;
const parts = (count: number, limit: number) =>
  Array.from({ length: count }, (_, at) => read({ offset: 1 + at * limit, limit }));

// The first moments make a run of their own, before the prompt with the others. The rows `what was
// cleared` and `what was not` differ in what follows the short file: eight parts of 40 lines, or
// one.
test.each<[string, Moment[], string, Moment[], RegExp]>([
  ['a long file that is cut before the model reads it', [], 'go', [read(), write()], unseenFile],
  ['a long file that came with the prompt', [], `@${name}`, [write()], unseenFile],
  ['what was read last before a long prompt', [read(short)], long, [write('x', 'short.md')], unseenFile],
  ['a long file of which it still has the last part', [], 'go', [...parts(6, 100), write()], unseenFile],
  [
    'what was cleared',
    [],
    'go',
    [...parts(8, 40), read(short), ...parts(8, 40), write('x', 'short.md')],
    unseenFile,
  ],
  [
    'what was not',
    [],
    'go',
    [...parts(7, 40), read(short), ...parts(1, 40), write('x', 'short.md')],
    /^Updated/,
  ],
  ['a short file beside a long one', [], 'go', [[read(), read(short)], write('x', 'short.md')], /^Updated/],
])('in a small window: %s', async (_, before, prompt, moments, expected) => {
  const id = await begin({ autoCompact: { tokens: 16_000 } });
  writeFileSync(join(engine.folder, 'short.md'), user);
  save(long)();
  if (before.length > 0) await work(id, before);
  expect(await work(id, moments, prompt)).toMatch(expected);
  engine.restart();
  // The long file was not seen whole in any row, and a restart does not change that.
  expect(await work(id, [write()])).toMatch(unseen);
});

test('what waits with its message is seen when a model reads it, as it was when it was written', async () => {
  const id = await begin();
  const away = { id: 'away', baseUrl: 'http://127.0.0.1:9', key: 'x' };
  upsertModelRow(join(engine.dataDir, 'settings.json'), { ...away, provider: 'anthropic' });
  // The model `away` cannot be reached, so the message with the file in it stays unsent; then the
  // user changes the file.
  const lose = async (prompt: string) => {
    const more = { id: prompt, model: 'away', attachments: await attached(id, `@${name}`) };
    expect(await engine.run(id, 'go', more).done()).toMatchObject({ unsent: true });
    save(user)();
  };
  await lose('1');
  engine.controller.handle({ type: 'prompts.withdraw', sessionId: id, ids: ['1'] });
  // A withdrawn message was read by no model, so its attachment counts for nothing.
  expect(await work(id, [write()], 'go', { model: 'practice-1' })).toMatch(unseen);

  save(lines)();
  await lose('2');
  const again = { resendOf: '2', model: 'practice-1' };
  // The message that is sent again still holds the file as it was when it was written. The model
  // thereby sees the old text, and the user's line makes it a changed file.
  expect(await work(id, [write()], 'go', again)).toMatch(refusal);

  // A service that refuses a message has not read it to the model.
  engine.models.script([{ status: 401 }]);
  const refused = { id: '3', attachments: await attached(id, `@${name}`) };
  expect(await engine.run(id, 'go', refused).done()).toMatchObject({ reason: 'error' });
  engine.controller.handle({ type: 'prompts.withdraw', sessionId: id, ids: ['3'] });
  // The refused message held the present text. Had it counted as seen, this Write would pass; what
  // counts is still the older text from the message sent again.
  expect(await work(id, [write()])).toMatch(refusal);
});

/** A prompt that the practice model plays, each step in an answer of its own. */
const play = (...steps: Step[]) =>
  `practice: ${JSON.stringify([...steps, { text: 'ok' }].map(step => [step]))}`;

test('a subagent writes over nothing either, nor its session over what came from there', async () => {
  const id = await begin();
  // The subagent plays a script of its own: it reads the file, changes it with a command, and then
  // tries to write.
  const prompt = play(
    read(),
    { tool: 'PowerShell', input: { command: `echo 사용자 >> ${name}`, description: 'x' } },
    write(),
  );
  const how = { subagent_name: 'general-purpose', description: 'x', run_in_background: false };
  const run = engine.run(id, play(read(), { tool: 'Agent', input: { ...how, prompt } }, write()));
  await run.done();
  expect(run.all('tool_end').at(-1)!.preview).toMatch(refusal);
  // The result above is that of the outer Write. The unchanged file shows that the subagent's
  // Write was refused as well.
  expect(readFileSync(path(), 'utf8')).toBe(`${lines}사용자\n`);
});

test('what the user saves while he is asked about the Write stays', async () => {
  const id = await begin({}, 'default');
  engine.models.script([read(), { text: 'ok' }]);
  await engine.run(id, 'read').done();
  // Changed between the two runs, so the first Write below is refused before a question comes up.
  save(`0\n${lines}`)();
  // About the first one nobody is asked.
  engine.models.script([[write('first')], [read()], [write()], { text: 'ok' }]);
  const run = engine.run(id, 'write');
  const { requestId } = await run.until('approval');
  save(user)();
  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'once' });
  await run.done();
  // One question for three calls, and it shows the text of the last Write, not `first`.
  expect(run.all('approval').map(({ diff }) => diff!.rows[0]!.text)).toEqual(['에이전트']);
  // The result in the middle is that of the Read.
  const [first, , last] = run.all('tool_end').map(({ preview }) => preview);
  expect([first, last]).toEqual([expect.stringMatching(refusal), expect.stringMatching(refusal)]);
  expect(readFileSync(path(), 'utf8')).toBe(user);
});

// The first yes comes after the user has saved another text, so it does not cover what is there by
// then. The second covers the present text. It holds for the session, so nobody is asked about
// `other.md`, but its unseen text is not given up by that.
test('a yes to a Write lets go of the text that was there, and of no other', async () => {
  const id = await begin({}, 'default');
  writeFileSync(join(engine.folder, 'other.md'), user);
  engine.models.script([write(), write(), write('x', 'other.md'), { text: 'ok' }]);
  const run = engine.run(id, 'write');
  const answer = async (nth: number, answer: 'once' | 'session') => {
    const { requestId } = await run.until('approval', nth);
    if (nth === 1) save(user)();
    engine.controller.handle({ type: 'approval.answer', requestId, answer });
  };
  await answer(1, 'once');
  await answer(2, 'session');
  await run.done();
  expect(run.all('tool_end').map(({ preview }) => preview)).toEqual([
    expect.stringMatching(unseen),
    expect.stringContaining('Updated'),
    expect.stringMatching(/other\.md already exists/),
  ]);
});

// The hook runs after the first Write of `새 글`. A new word in the file is the user's and is kept;
// other spacing and a semicolon pass for the work of the hook.
test.each([
  ['새 글\n사용자\n', refusal],
  ['새\n  글;\n', /^Updated/],
])('while a slow hook is at work the file becomes %j', async (text, expected) => {
  // The hook reports with `begun` that it is running, and waits for `saved`, so the change surely
  // falls into its time.
  const command = 'touch begun; until [ -e saved ]; do sleep 0.02; done';
  const id = await begin({ hooks: { PostToolUse: [{ matcher: 'Write', command }] } });
  rmSync(path());
  engine.models.script([write('새 글\n'), write(), { text: 'ok' }]);
  const run = engine.run(id, 'write');
  await expect.poll(() => existsSync(join(engine.folder, 'begun'))).toBe(true);
  save(text)();
  // An old time on the file, so that the change has to be found by the text.
  utimesSync(path(), 1, 1);
  // Lets the hook end, and so has to come after the save.
  writeFileSync(join(engine.folder, 'saved'), '');
  await run.done();
  expect(run.all('tool_end').at(-1)!.preview).toMatch(expected);
});

test('who is asked about a Write hears that the file exists, and how long it was; so does whoever comes back', async () => {
  const id = await begin({}, 'default');
  engine.models.script([[write(), write('x', 'new.md')], { text: 'ok' }]);
  const run = engine.run(id, 'write');
  for (const nth of [1, 2]) {
    const { requestId } = await run.until('approval', nth);
    engine.controller.handle({ type: 'approval.answer', requestId, answer: 'once' });
  }
  await run.done();
  // The three lines of the existing file, and nothing for `new.md`, which is not there yet.
  const replaced = [3, undefined];
  expect(run.all('approval').map(({ diff }) => diff!.replaces)).toEqual(replaced);
  expect(run.all('tool_start').map(({ diff }) => diff!.replaces)).toEqual(replaced);
  engine.restart();
  const { view } = await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
  // After the restart the number has to come from the stored session.
  const calls = view!.items.flatMap(item => (item.kind === 'tool' ? [item.diff!.replaces] : []));
  expect(calls).toEqual(replaced);
});
