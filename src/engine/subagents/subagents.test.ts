/*
 * Drives a whole test engine against a practice model and checks subagents from outside: by run
 * events, engine outputs, the requests that the model received and files on disk. Each test starts
 * an engine of its own in the shared variable, and the hook closes it afterwards. The model is
 * steered either by prompts that carry their steps as JSON, nested so that a subagent's prompt
 * holds its own steps, or by a scripted list of answers. Files that shell commands touch or wait
 * for serve as signals between the test and the work.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { startMcpServer } from '../../../practice/mcp/http-server.ts';
import type { Question } from '../../../practice/model-server/question.ts';
import type { Answer, Step } from '../../../practice/model-server/steps.ts';
import { TestEngine, type TestRun } from '../../../testing/engine.ts';
import type { LiveSubagent } from '../../shared/messages/views.ts';

/**
 * Each test assigns this before anything else, because the hook below closes whatever it holds.
 */
let engine: TestEngine;
afterEach(() => engine.close());

/** A prompt that the practice model plays step by step. */
const play = (...steps: object[]) => `practice: ${JSON.stringify(steps)}`;
/**
 * Runs in the foreground unless told otherwise: `more` is spread last, so a test can override
 * run_in_background or the subagent's name.
 */
const agent = (prompt: string, more: object = {}) => ({
  tool: 'Agent',
  input: { subagent_name: 'general-purpose', prompt, description: 'look', run_in_background: false, ...more },
});
const shell = (command: string) => ({ tool: 'PowerShell', input: { command, description: 'x' } });
/**
 * In the order of the tool_end events, which for calls that run side by side need not be the order
 * in which they were made.
 */
const results = (run: TestRun) => run.all('tool_end').map(({ preview }) => preview);

/**
 * Each output carries the whole list of rows, so the last element is the current state and the
 * earlier ones are its history.
 */
const live = () => engine.outputs.flatMap(output => (output.type === 'subagents.live' ? [output.live] : []));
const pathOf = (name: string) => join(engine.folder, name);

test('those a run waits for work side by side, out of sight, and cost what they cost', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  // Each waits for the other one's file, and the command for both.
  const meet = (mine: string, other: string) =>
    play(shell(`touch ${mine}; until test -e ${other}; do sleep 0.02; done`), { text: `${mine} is done` });
  // One list is one answer with three calls. Run one after another, the first would loop forever
  // on a file that nobody makes, so that the run ends at all shows that they overlap.
  const both = [
    agent(meet('a', 'b')),
    agent(meet('b', 'a')),
    shell('until test -e a -a -e b; do sleep 0.02; done'),
  ];
  const run = engine.run(id, play(both, { text: 'all done' }));
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('tool_start').map(({ name }) => name)).toEqual(['Agent', 'Agent', 'PowerShell']);
  // Either subagent may finish first, so the order is left open.
  expect(results(run)).toEqual(expect.arrayContaining(['a is done', 'b is done']));
  expect(run.text).toBe('all done');
  // Both rows must stand in the same output, with at least one of them showing the tool it is busy
  // with.
  expect(live().some(rows => rows.length === 2 && rows.some(({ tool }) => tool === 'PowerShell'))).toBe(true);
  expect(live().at(-1)).toEqual([]);
  // The highest token count that a single row ever showed, taken over the whole history because
  // the rows are gone by now.
  const used = live()
    .flat()
    .reduce((most: number, { tokens }: LiveSubagent) => Math.max(most, tokens), 0);
  const { input, output } = run.all('result')[0]!;
  expect(used).toBeGreaterThan(0);
  // If the largest row reached 100 tokens, the run has to report more than 200: the like-sized
  // work of both subagents and the parent's own calls on top. A total that left out one subagent
  // would fall short.
  expect(input + output).toBeGreaterThan(2 * used);
  // Each subagent has a session of its own, kept below the folder of the parent session.
  expect(readdirSync(join(engine.dataDir, 'sessions', id, 'subagents', 'sessions'))).toHaveLength(2);
});

test('a stop ends them with the run, and the conversation goes on', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  const wait = play(shell('touch started; tail -f /dev/null'));
  // Three kinds of waiting are cut off at once: a subagent inside a command, a subagent waiting
  // for its model, and a command of the run itself.
  const run = engine.run(id, play([agent(wait), agent(play({ wait: 60_000 })), shell('tail -f /dev/null')]));
  // The file shows that the first subagent's command is really running; a stop before that would
  // test less.
  await expect.poll(() => existsSync(pathOf('started'))).toBe(true);
  const began = performance.now();
  engine.controller.handle({ type: 'run.cancel', runId: run.id });
  expect(await run.done()).toMatchObject({ reason: 'interrupted' });
  // One subagent's model would take 60 seconds, so an end within three shows that the stop reached
  // it and was not merely waited out.
  expect(performance.now() - began).toBeLessThan(3_000);
  // Both subagents still name their transcripts, while the plain command is filtered out.
  expect(results(run).filter(text => text.includes('interrupted (transcript '))).toHaveLength(2);
  const { input, output } = run.all('result')[0]!;
  // After a stop no further turn reports usage, so the last usage event must already hold the
  // subagents' share and agree with the final result.
  expect(run.all('usage').at(-1)).toMatchObject({ input, output });
  expect(await engine.run(id, 'go on').done()).toMatchObject({ reason: 'success' });
});

test('a background task goes on by itself, and its session hears of it once', async () => {
  // The paths locked at this moment, kept by a lock backend in memory, so that the test can see
  // when the session is given up.
  const locked = new Set<unknown>();
  const acquire = (path: string) => {
    locked.add(path);
    return path;
  };
  const release = (path: unknown) => void locked.delete(path);
  engine = await TestEngine.start({ lockBackend: { acquire, release, heldElsewhere: () => false } });
  const id = await engine.newSession('bypassPermissions');
  // The task hangs until the test writes the file, which lets everything up to then be checked
  // while it is surely at work.
  const work = play(shell('until test -e go; do sleep 0.02; done'), { text: 'found 3 files' });
  const run = engine.run(id, play(agent(work, { run_in_background: true }), { text: 'started' }));
  await run.done();
  // The id is taken from the text that the agent gets as the call's result, the same one that it
  // would use to query the task.
  const [, taskId] = /task_id=(\w{8})/.exec(results(run)[0]!)!;
  // The run is over by now, so what refuses the deletion is the background task alone.
  const refused = await engine.ask({ type: 'session.delete', sessionId: id }, 'session.view');
  expect(refused.error).toContain('백그라운드 작업');

  const compacted = await engine.ask({ type: 'session.clear', sessionId: id }, 'session.continued');
  expect(compacted.error).toBe('실행 중에는 할 수 없습니다');
  // Closed or not, nobody else may write into the session before the task's last line.
  const told = () =>
    engine.outputs.flatMap(output =>
      output.type === 'session.notice' && output.sessionId === '' ? [output.text] : [],
    );
  await engine.ask({ type: 'session.close', sessionId: id }, 'session.closed');
  expect(told()).toEqual([expect.stringContaining('백그라운드 작업은 끝날 때까지 계속됩니다')]);
  // The session is closed, yet its one lock is still held, since the task has a line left to
  // append.
  expect(locked.size).toBe(1);
  writeFileSync(pathOf('go'), '');
  const line = await engine.until(() =>
    engine.outputs.find(output => output.type === 'task.line' && output.line.type === 'task_updated'),
  );
  expect(line).toMatchObject({ line: { task: { task_id: taskId, status: 'completed' } } });
  // The task's line goes out before onFree is called, so the lock may disappear a moment after the
  // line was seen.
  await expect.poll(() => locked.size).toBe(0);
  const next = engine.run(id, 'what did it find?');
  await next.done();
  // The task ended while its session was closed, and the first run after that delivers it.
  expect(next.all('task_notification')).toEqual([{ kind: 'task_notification', ids: [taskId] }]);
  const { messages } = engine.models.requests.at(-1)!.body as { messages: object[] };
  // The messages were turned into JSON, so the line break between status and result appears as a
  // backslash and an n.
  expect(JSON.stringify(messages)).toContain('status=completed\\nfound 3 files');
  const last = engine.run(id, 'and now?');
  await last.done();
  // The notification was drained by the run before, so this one has nothing to tell.
  expect(last.all('task_notification')).toEqual([]);
  await engine.ask({ type: 'session.close', sessionId: id }, 'session.closed');
  // No task is at work at this second closing, so the count of notices stays at one.
  expect(told()).toHaveLength(1);
});

test('the user hears when the agent gets the result of a task that has ended during its last answer', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  // Set up before the run, because the main agent's answer below waits for it: the task's end then
  // falls inside that last answer.
  const ended = engine.until(() =>
    engine.outputs.find(output => output.type === 'task.line' && output.line.type === 'task_updated'),
  );
  // Either of the two may ask first.
  const answer = ({ messages }: Question): Answer =>
    messages.length === 1 ? [{ text: 'found' }] : [{ until: ended }, { text: 'bye' }];
  engine.models.script([[agent('look', { run_in_background: true })], answer, answer, { text: 'ok' }]);
  const notices = () => engine.outputs.filter(({ type }) => type === 'session.notice');
  await engine.run(id, 'go').done();
  // No turn follows the last answer, so the result stays undelivered and the user is told that the
  // next message will bring it.
  await expect.poll(notices).toMatchObject([{ sessionId: id, text: expect.stringContaining('다음 메시지') }]);
  await engine.run(id, 'and?').done();
  // This run took the result at its start, so nothing is left over at its end and no second notice
  // comes.
  expect(notices()).toHaveLength(1);
});

test('what became of a task is told after a new start, in a copy and in a shorter conversation, and once', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  // Of the two tasks begun this way the first ends at once, while the second would take a minute
  // and is still working at every later step.
  const begin = (...steps: object[]) => agent(play(...steps), { run_in_background: true });
  const run = engine.run(id, play(begin({ text: 'found 3 files' }), begin({ wait: 60_000 }), { text: 'ok' }));
  await run.done();
  await engine.until(() =>
    engine.outputs.find(output => output.type === 'task.line' && output.line.type === 'task_updated'),
  );
  // Both calls return as soon as their task has started, so the ids come in the order of the
  // calls: the finished one, then the one that will be lost.
  const [done, lost] = results(run).map(text => /task_id=(\w{8})/.exec(text)![1]!);
  // Runs one more message in a session and gives both the ids announced to the page and the
  // messages that the model was sent last.
  const told = async (sessionId: string) => {
    const next = engine.run(sessionId, 'and?');
    await next.done();
    const { messages } = engine.models.requests.at(-1)!.body as { messages: object[] };
    return { ids: next.all('task_notification').flatMap(({ ids }) => ids), text: JSON.stringify(messages) };
  };
  // The copy is made while the second one works.
  const copied = await engine.ask({ type: 'session.fork', sessionId: id }, 'session.view');
  const copy = await told(copied.view!.id);
  // The copied transcript has a start but no end for the second task, so it is reported as failed
  // next to the real result of the first.
  expect(copy.ids).toEqual([done, lost]);
  expect(copy.text).toMatch(/found 3 files.*did not reach this session/);

  // What the engine held in memory is gone; from here on the tasks are known from the transcript
  // alone.
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
  // Compacting continues the conversation in another session, and the news must move along with
  // it.
  const { to } = await engine.ask(
    { type: 'session.compact', sessionId: id, directive: null },
    'session.continued',
  );
  // Telling the copy did not count for the original, so both are still news here.
  expect((await told(to!)).ids).toEqual([done, lost]);
  expect((await told(to!)).ids).toEqual([]);
});

test('an answer of megabytes does not fill the conversation that it is for', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  // The report is 800,000 letters of three UTF-8 bytes each, about 2.4 MB, against a limit of
  // 50,000 code points.
  engine.models.script([agent('write'), [{ text: '가나'.repeat(400_000) }], [{ text: 'long' }]]);
  await engine.run(id, 'go').done();
  const { messages } = engine.models.requests.at(-1)!.body as { messages: object[] };
  const sent = JSON.stringify(messages);
  // Each kept letter adds one to the length, so 50,000 of them leave less than 10,000 for
  // everything else in the messages.
  expect(sent.length).toBeLessThan(60_000);
  // The text repeats two letters and 50,000 is even, so the kept part ends with a whole pair.
  expect(sent).toMatch(
    /가나\\n\\n\[truncated at 50000 characters — the transcript .*transcript\.jsonl holds/,
  );
});

test('a reply that the model could not end is no whole one', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  engine.models.script([[agent('write')], [{ text: 'half a' }, { stop: 'max_tokens' }], [{ text: 'ok' }]]);
  const run = engine.run(id, 'go');
  await run.done();
  // The mark stands in front of the half reply on a line of its own, so the agent reads it before
  // the text. The reply is still returned as a result and not as an error.
  expect(results(run)).toEqual([expect.stringMatching(/^\[cut off .* is missing\]\nhalf a$/)]);
});

test('before its last turn it is told once to sum up, and what it has said is never lost', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  const busy = [{ status: 429 }];
  // The text gives a partial result to keep, and the tool call makes the subagent take another
  // turn.
  const work: Answer = [{ text: 'half of it' }, { tool: 'Glob', input: { pattern: '*' } }];
  const told: number[] = [];
  // Wraps an answer so that it notes how often the last-turn text stands in the messages at the
  // moment of asking. Splitting gives one piece more than there are matches, hence the
  // subtraction.
  const counted =
    (answer: Answer) =>
    ({ messages }: Question) => {
      told.push(JSON.stringify(messages).split('your last turn').length - 1);
      return answer;
    };
  // The first subagent works for one turn and then gets an error. The second has 28 plain turns, a
  // 29th with one refused attempt and a 30th with two, which is its limit.
  engine.models.script([
    ...[[agent('fail')], work, [{ status: 400 }]],
    ...[[agent('work on')], ...Array<Answer>(28).fill(work)],
    // The service is busy at the last turn but one, and at the last.
    ...[busy, work, busy, busy, work].map(counted),
    [{ text: 'ok' }],
  ]);
  const run = engine.run(id, 'go');
  await run.done();
  // Two attempts at turn 29 see nothing and three at turn 30 see the text exactly once: a retry
  // neither uses up a turn nor adds the text again.
  expect(told).toEqual([0, 0, 1, 1, 1]);
  // Both failures carry the last words that the subagent said, although neither ended with a reply
  // of its own.
  expect(results(run)).toEqual([
    expect.stringMatching(/finished with error .*; partial result: half of it$/),
    expect.stringMatching(/finished with error_max_turns .*; partial result: half of it$/),
  ]);
});

test('of a long report from the background the agent hears where to read the rest, unasked', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  // 5,000 letters of three bytes and eight plain characters make 15,008 bytes. That is over the
  // 4,000 bytes of a notice but far below the 50,000 code points of an answer, so the notice does
  // the cutting.
  const report = `${'가'.repeat(5_000)} THE END`;
  // The tool call first puts other records before the report, so the offset in the notice has to
  // point at the right line and not just at the start.
  const work = play({ tool: 'Glob', input: { pattern: '*' } }, { text: report });
  await engine.run(id, play(agent(work, { run_in_background: true }), { text: 'ok' })).done();
  await engine.until(() =>
    engine.outputs.find(output => output.type === 'task.line' && output.line.type === 'task_updated'),
  );
  // The conversation may go on after a new start.
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
  // Plays an agent that follows the notice to the letter: path, offset and limit are taken out of
  // the messages. If the notice had no such hint, the match would be null and the answer would
  // throw.
  const read = ({ messages }: Question): Answer => {
    const [, file_path, offset, limit] = /Read (\S+) with offset (\d+) and limit (\d+)/.exec(
      JSON.stringify(messages),
    )!;
    return [{ tool: 'Read', input: { file_path, offset, limit } }];
  };
  engine.models.script([read, [{ text: 'ok' }]]);
  // In default mode a read that needed the user's consent would show up as an approval.
  const run = engine.run(id, 'and?', { mode: 'default' });
  await run.done();
  expect(run.all('approval')).toEqual([]);
  // The end of the report was cut from the notice, so it can only come from the line that was
  // read.
  expect(results(run)).toEqual([expect.stringContaining(' THE END')]);
});

test('it is stopped by its own button only', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  // Text and command belong to one answer, so the subagent has already said something when it is
  // cancelled.
  const task = agent(play([{ text: 'half of it' }, shell('touch started; tail -f /dev/null')]), {
    run_in_background: true,
  });
  // The second command holds the run back until the task is inside its own; the third keeps the
  // run going until it is stopped.
  const run = engine.run(
    id,
    play(task, shell('until test -e started; do sleep 0.02; done'), shell('tail -f /dev/null')),
  );
  await run.until('tool_running', 3);
  // This ends the run that started the task, but not the task, which listens to a signal of its
  // own.
  engine.controller.handle({ type: 'run.cancel', runId: run.id });
  await run.done();
  const [, taskId] = /task_id=(\w{8})/.exec(results(run)[0]!)!;
  const other = await engine.newSession();
  // A request from another session has no effect and gives no error; the list below still counts
  // one task at work.
  engine.controller.handle({ type: 'task.cancel', sessionId: other, taskId: taskId! });
  const { running } = await engine.ask({ type: 'subagents.list', sessionId: id }, 'subagents.live');
  expect(running).toBe(1);
  // The session that owns the task can cancel it, and what the subagent had said goes into the
  // reason.
  const ended = await engine.ask({ type: 'task.cancel', sessionId: id, taskId: taskId! }, 'task.line');
  expect(ended.line.task).toMatchObject({
    status: 'cancelled',
    reason: 'cancelled; partial result: half of it',
  });
});

test('it never does what its session may not, nor waits for an answer', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('acceptEdits');
  const write = (name: string) => ({ tool: 'Write', input: { file_path: name, content: 'x' } });
  const asks = play(shell('touch made'), { text: 'refused' });
  const run = engine.run(id, play(agent(asks), { text: 'ok' }));
  // This card is for the Agent call itself. Its answer holds for the session, so the second call
  // further down needs no card.
  const card = await run.until('approval');
  engine.controller.handle({ type: 'approval.answer', requestId: card.requestId, answer: 'session' });
  await run.done();
  // The subagent's command would have needed consent too; it was refused without a second card,
  // and the run did not hang on it.
  expect(run.all('approval')).toHaveLength(1);
  expect(existsSync(pathOf('made'))).toBe(false);

  // The mode is lowered while the task works.
  const work = play(write('one'), { wait: 300 }, write('two'), { text: 'end' });
  await engine.run(id, play(agent(work, { run_in_background: true }), { text: 'ok' })).done();
  await expect.poll(() => existsSync(pathOf('one'))).toBe(true);
  // The first file proves that writing was allowed until now. The subagent's mode is lowered when
  // its next tool starts, so the second write is judged under plan.
  engine.controller.handle({ type: 'session.update', sessionId: id, mode: 'plan' });
  await engine.until(() =>
    engine.outputs.find(output => output.type === 'task.line' && output.line.type === 'task_updated'),
  );
  expect(existsSync(pathOf('two'))).toBe(false);
});

test('definitions: the folder wins over the user, and a bad one leaves the built-in kind', async () => {
  engine = await TestEngine.start();
  const folders = { user: join(engine.dataDir, 'agents'), project: join(engine.folder, '.oru', 'agents') };
  const write = (where: keyof typeof folders, name: string, text: string) => {
    mkdirSync(folders[where], { recursive: true });
    writeFileSync(join(folders[where], name), text);
  };
  // This file gives no name, so it goes by its file name and competes with the project's finder.
  write('user', 'finder.md', '---\ndescription: finds\n---\nUSER');
  // Windows line ends, a name that differs from the file's and an empty entry between two commas
  // all have to be read correctly.
  write(
    'project',
    'b.md',
    '---\r\nname: finder\r\ndescription: finds here\r\ntools: Read, ,Grep\r\n---\r\n\r\nFIND\r\n',
  );
  const ask = () => engine.ask({ type: 'agents.get', cwd: engine.folder }, 'agents.view');
  const { view } = await ask();
  expect(view.error).toBeNull();
  // Just one finder is left, the project's, and the empty entry is gone. A null tool list means
  // that the definition sets no limit.
  expect(view.defs.map(({ name, description, tools }) => [name, description, tools])).toEqual([
    ['finder', 'finds here', ['Read', 'Grep']],
    ['general-purpose', expect.any(String), null],
  ]);
  const id = await engine.newSession();
  await engine
    .run(id, play(agent(play({ text: 'x' }), { subagent_name: 'finder' }), { text: 'ok' }), {
      mode: 'bypassPermissions',
    })
    .done();
  const asked = engine.models.requests.map(
    ({ body }) => body as { system: unknown; tools: { name: string }[] },
  );
  // The body of the definition becomes the subagent's system prompt, which is how its request is
  // told from those of the main agent.
  const sub = asked.find(({ system }) => JSON.stringify(system).includes('FIND'))!;
  expect(sub.tools.map(({ name }) => name)).toEqual(['Read', 'Grep']);

  const bad: [text: string, error: string][] = [
    ['no dashes', 'missing frontmatter (file must start with ---)'],
    ['---\ndescription: x\n---', 'unterminated frontmatter (want a closing --- line)'],
    ['---\nname: x\n---\n', 'missing required frontmatter key: description'],
  ];
  for (const [text, error] of bad) {
    // The same file is overwritten each time, so there is one defect at a time while the two good
    // files stay in place.
    write('project', 'c.md', text);
    const broken = (await ask()).view;
    expect(broken.error).toBe(`${join(folders.project, 'c.md')}: ${error}`);
    // The good finder is gone as well: a single bad file sets aside every definition from the
    // folders.
    expect(broken.defs.map(({ name }) => name)).toEqual(['general-purpose']);
  }
});

test('it has the tools that its file lists, however it lists them', async () => {
  const server = await startMcpServer();
  onTestFinished(() => server.close());
  engine = await TestEngine.start({}, { mcp_servers: [{ name: 'mine', url: server.url }] });
  engine.controller.handle({ type: 'mcp.reconnect' });
  // The server's tools must be known before the subagents run, or the definitions that name them
  // would come out short.
  await engine.until(() => JSON.stringify(engine.outputs.at(-1)).includes('mcp__mine__add'));
  const folder = join(engine.dataDir, 'agents');
  mkdirSync(folder);
  const both = ['Read', 'mcp__mine__add'];
  // What a definition without a limit gets: at least the writing and shell tools and those of the
  // server.
  const all = expect.arrayContaining(['Write', 'PowerShell', ...both]);
  // The value decides between none and all. An empty list, or one whose entries are commented out,
  // gives no tools; a key with no value, or with mere prose in its comment, gives all of them. The
  // bare name of a server stands for its tools.
  const cases: [lines: string, tools: string[]][] = [
    ['tools: Read, Grep', ['Read', 'Grep']],
    ['tools: [Read, "mcp__mine__add"] # no more', both],
    ["tools:\n  - Read\n\n  # - Write: later\n  - 'mcp__mine__add' # adds\nmodel: x", both],
    ['tools:\n- Read\n- mcp__mine', expect.arrayContaining(['Read', 'mcp__mine__fail'])],
    ['Tools: Read', ['Read']],
    ['"tools": [Read]', ['Read']],
    ['tools: []', []],
    ['tools:\n  # - Read', []],
    ['tools: # [Read, Grep]', []],
    ['tools:', all],
    ['tools: # such as Read, Grep\nmodel: x', all],
    ['tools: ""', all],
    ['tools: ~', all],
  ];
  // Each case gets a file named by its index, and its body repeats that index so that the request
  // can be found again.
  cases.forEach(([lines], at) => {
    writeFileSync(join(folder, `${at}.md`), `---\n${lines}\ndescription: x\n---\nWORK ${at}.`);
  });
  const calls = cases.map((_, at) => agent(play({ text: 'x' }), { subagent_name: String(at) }));
  await engine.run(await engine.newSession('bypassPermissions'), play(...calls, { text: 'ok' })).done();
  // The full stop belongs to the search: without it, case 1 would also match the prompts of cases
  // 10 to 12.
  const toolsOf = (at: number) => {
    const asked = engine.models.requests.find(({ body }) =>
      JSON.stringify(body.system).includes(`WORK ${at}.`),
    );
    return ((asked!.body.tools ?? []) as { name: string }[]).map(({ name }) => name);
  };
  // The frontmatter is passed as the message, so a failure names the case it belongs to.
  for (const [at, [lines, tools]] of cases.entries()) expect(toolsOf(at), lines).toEqual(tools);
});

test('whoever may run commands is told of the shell what the main agent is told, and nobody else', async () => {
  engine = await TestEngine.start();
  const folder = join(engine.dataDir, 'agents');
  mkdirSync(folder);
  // Both definitions have the same body and differ in their tools alone, so only the tools can
  // explain a difference in the prompts.
  for (const tools of ['Read', 'PowerShell']) {
    writeFileSync(join(folder, `${tools}.md`), `---\ndescription: x\ntools: ${tools}\n---\nWork.`);
  }
  const names = ['general-purpose', 'PowerShell', 'Read'];
  const calls = names.map(name => agent(play({ text: name }), { subagent_name: name }));
  await engine.run(await engine.newSession('bypassPermissions'), play(...calls, { text: 'ok' })).done();
  const systems = engine.models.requests.map(({ body }) => JSON.stringify(body.system));
  // The first request is the main agent's, and its first sentence on the shell serves as the
  // sample for the others.
  const [told] = /The PowerShell tool runs .*?\. /.exec(systems[0]!)!;
  const toldTo = (start: string) =>
    systems.filter(text => text.includes(start) && text.includes(told)).length;
  // Two subagents have the body "Work." but just one of them has the shell. A count of 2 would
  // mean that the one limited to Read was told as well.
  expect([toldTo('You are a general-purpose subagent'), toldTo('Work.')]).toEqual([1, 1]);
});

test.each([false, true])(
  'too many blocked calls take its session out of auto mode, in the background %s',
  async later => {
    engine = await TestEngine.start();
    const id = await engine.newSession('auto');
    const calls = ['one', 'two', 'three'].map(name => shell(`curl ${name}.example`));
    // One verdict of the classifier for each command, each of them a refusal.
    const blocked = calls.map((): Step[] => [{ text: 'block|no' }]);
    // The run that has begun one in the background is over before its calls are judged.
    let end = () => {};
    const over = new Promise<void>(resolve => {
      end = resolve;
    });
    // The first verdict waits until the parent's run is over, so the refusals count when no run is
    // there to report them.
    if (later) blocked[0]!.unshift({ until: over });
    // The first verdict lets the Agent call itself pass; the three refusals then meet the
    // subagent's commands.
    engine.models.script([[{ text: 'allow|go' }], ...blocked], 'classifier');
    const run = engine.run(id, play(agent(play(...calls), { run_in_background: later }), { text: 'ok' }));
    await run.done();
    end();
    // With the run still going, the change of mode is one of its events; once it is over, the news
    // comes as an output of the engine.
    const told = await engine.until(() =>
      later ? engine.outputs.find(output => output.type === 'session.mode') : run.all('mode')[0],
    );
    expect(told).toMatchObject({ mode: 'default', text: expect.stringMatching(/^auto 꺼짐: .*연속 3회/) });
    // The change must hold for the session itself and not only for the subagent that caused it.
    const { view } = await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
    expect(view!.mode).toBe('default');
  },
);
