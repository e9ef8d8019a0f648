/*
 * Tests with a whole engine and a scripted model what hooks do to a run and its conversation:
 * which prompts get through, what the user is told of failures, how long a hook's context holds
 * and when a Stop hook is overruled. The script decides the model's answers, the run's events show
 * what the user sees, and the recorded requests show what the model was sent. Where timing
 * matters, hook and test signal each other through files in the engine's folder, such as `asked`
 * and `go`.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Question } from '../../../practice/model-server/question.ts';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { TestEngine } from '../../../testing/engine.ts';
import { waiting } from '../../../testing/waiting.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';

let engine: TestEngine;
afterEach(() => engine.close());

type Hooks = { [event: string]: string | string[] };
/**
 * Takes one command or several for each event: 'a' becomes ['a'], while ['a', 'b'] stays as it is.
 * No entry has a matcher, so tool hooks run for every tool.
 */
const start = (hooks: Hooks) => {
  const entries = Object.entries(hooks).map(([event, commands]) => [
    event,
    [commands].flat().map(command => ({ command })),
  ]);
  return TestEngine.start({}, { hooks: Object.fromEntries(entries) });
};
/**
 * Requests of other kinds, such as those to the verifier or the classifier, are left out, so that
 * lengths count only the turns of conversations.
 */
const turns = () => engine.models.requests.filter(({ kind }) => kind === 'turn');
const look: Answer = [{ tool: 'Glob', input: { pattern: '*' } }];

const secret = '900101-1234567';
/**
 * `grep` searches the JSON that the hook gets on stdin. Without a match the `if` ends with 0, so a
 * prompt that passes leaves no error behind.
 */
const guard = `if grep -q ${secret}; then echo 'no such numbers' >&2; exit 2; fi`;
const refused = { kind: 'notice', text: 'prompt blocked by hook: no such numbers' };

test('what waits in a run passes the same guard as what begins one', async () => {
  engine = await start({ UserPromptSubmit: guard });
  const id = await engine.newSession();
  engine.models.script([look, [{ text: 'ok' }]]);
  const mine = waiting(`Who is ${secret}?`);
  // Two of the three hold the number and bring one notice each. Only `mine` goes back to the box;
  // the one marked 'other' is refused without being returned.
  const queued = [mine, waiting('Go on.'), waiting(`A colleague asks for ${secret}.`, 'other')];
  const run = engine.run(id, 'go', { queued });
  await run.done();
  expect(run.all('queued_prompt')).toMatchObject([{ text: 'Go on.' }]);
  expect(run.all('notice')).toEqual([refused, refused]);
  // The box gets back what was typed.
  expect(run.all('queue_taken')).toEqual([{ kind: 'queue_taken', items: [mine] }]);
  expect(run.all('queue').at(-1)).toMatchObject({ items: [] });
  expect(JSON.stringify(turns())).not.toContain(secret);
});

test.each(['begins a run', 'waits in one'])(
  'what %s and was stopped before its guard had answered reaches no model',
  async place => {
    // The file tells the test that the guard is at work, and the sleep keeps it there until the
    // cancel. Other prompts pass at once, as the last run of the test needs.
    const slow = `if grep -q ${secret}; then touch asked; sleep 30; fi`;
    engine = await start({ UserPromptSubmit: slow });
    const id = await engine.newSession();
    const isFirst = place === 'begins a run';
    const run = isFirst ? engine.run(id, secret) : engine.run(id, 'go', { queued: [waiting(secret)] });
    await expect.poll(() => existsSync(join(engine.folder, 'asked'))).toBe(true);
    engine.controller.handle({ type: 'run.cancel', runId: run.id });
    // No hook has blocked it.
    const refused = { refused: true, error: '확인이 끝나기 전에 실행을 멈췄습니다' };
    expect(await run.done()).toMatchObject({ reason: 'interrupted', ...(isFirst ? refused : {}) });
    // A prompt that was still waiting is not lost with the stop: it stays in the queue.
    if (!isFirst) expect(run.all('queue').at(-1)).toMatchObject({ items: [waiting(secret)] });
    await engine.run(id, 'and now?').done();
    // The one request belongs to 'and now?'. In the second case, too, the run was stopped before
    // 'go' had been sent.
    expect([turns().length, JSON.stringify(turns()).includes(secret)]).toEqual([1, false]);
  },
);

test('what is taken back or sent "now" while its guard looks at it', async () => {
  engine = await start({ UserPromptSubmit: 'touch asked; until [ -e go ]; do sleep 0.05; done' });
  const id = await engine.newSession();
  const run = engine.run(id, 'first');
  const order = { type: 'run.queue', runId: run.id } as const;
  await expect.poll(() => existsSync(join(engine.folder, 'asked'))).toBe(true);
  // All of this must happen before `go` is written, while the guard still holds the first prompt.
  // 'taken' is withdrawn, so only 'now' may appear as a queued prompt, and one request carries
  // both it and 'first'.
  run.add('taken');
  engine.controller.handle({ ...order, op: 'take' });
  engine.controller.handle({ ...order, op: 'now', ...waiting('now') });
  writeFileSync(join(engine.folder, 'go'), '');
  // Nobody has read the first one yet: they go in together.
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('queued_prompt')).toMatchObject([{ text: 'now' }]);
  expect(turns()).toHaveLength(1);
});

test('a run that only waits for its tasks asks the model nothing when a guard refuses what comes', async () => {
  engine = await start({ UserPromptSubmit: guard });
  const id = await engine.newSession('bypassPermissions');
  const set = { type: 'goal.set', sessionId: id, objective: 'count all files' } as const;
  const { prompt } = await engine.ask(set, 'goal.started');
  const task = { subagent_name: 'general-purpose', prompt: 'count aside', description: 'count' };
  const main: Answer[] = [[{ tool: 'Agent', input: task }]];
  // The subagent's requests come to the same script. Its own prompt in the first message tells
  // them apart from those of the main conversation.
  const isAside = ({ messages }: Question) => JSON.stringify(messages[0]).includes('"text":"count aside"');
  let asked = 0;
  const answer = (question: Question): Answer => {
    // The subagent finishes only after the refused prompt has been handed back. Otherwise its
    // result could wake the run first, and the extra request this test rules out would go
    // unnoticed.
    if (isAside(question)) return [{ until: run.until('queue_taken') }, { text: '7' }];
    asked += 1;
    return main.shift() ?? [{ text: 'ok' }];
  };
  // One function for up to nine requests, as main conversation and subagent take from the same
  // list. It reads `run`, which is declared below but set before the first request.
  engine.models.script(Array(9).fill(answer));
  engine.models.script([[{ text: '{"decision":"met","reason":"counted"}' }]], 'verifier');
  const run = engine.run(id, prompt);
  // The prompt may come only once the run has nothing left but its tasks; earlier it would meet a
  // turn that is still going on.
  await engine.until(() => run.all('notice').some(({ awaits }) => awaits === 'tasks'));
  run.add(secret);
  await run.done();
  // At the beginning, after the call, and with what has come of the task.
  expect([asked, run.all('task_notification').length]).toEqual([3, 1]);
});

// `told` is the full list of notices, so [] means that none may come. A failure is known by hook
// and exit code, not by its text: `date +%s%N` and `mktemp -u` say something new each time and are
// still told once. A silent exit 1, as from `grep -q` without a match, is no failure.
test.each<[what: string, hooks: Hooks, told: RegExp[]]>([
  [
    'a program that is missing',
    { PreToolUse: 'no-such-guard' },
    [/^PreToolUse hook이 실패해서.*no-such-guard/],
  ],
  ['each of two that are', { PreToolUse: ['guard-1', 'guard-2'] }, [/guard-1: /, /guard-2: /]],
  ['a guard that says when it fails', { PreToolUse: 'date +%s%N >&2; exit 1' }, [/hook exited 1: \d+$/]],
  [
    'a checker that names each file',
    { PostToolUse: 'echo "would reformat $(mktemp -u XXXXXXXX)" >&2; exit 1' },
    [/would reformat \w+$/],
  ],
  ['a guard that has nothing to say', { PreToolUse: 'exit 3' }, [/hook exited 3/]],
  ['a guard that finds nothing', { PreToolUse: 'grep -q secret && exit 2' }, []],
  ['what fails in a subagent alone', { SubagentStop: 'exit 3' }, [/^SubagentStop hook/]],
])('the user reads once in a run of %s, and the run goes on', async (_, hooks, told) => {
  engine = await start(hooks);
  const task = {
    subagent_name: 'general-purpose',
    prompt: 'count',
    description: 'count',
    run_in_background: false,
  };
  const ask: Answer = [{ tool: 'Agent', input: task }];
  // Three tool calls, so that a failing tool hook has the chance to be told more than once.
  engine.models.script([look, look, ask]);
  const run = engine.run(await engine.newSession('bypassPermissions'), 'go');
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('notice').map(({ text }) => text)).toEqual(told.map(form => expect.stringMatching(form)));
});

test('the user also reads of a hook that fails when its run has ended, or that has none', async () => {
  engine = await start({ SubagentStop: 'exit 3', PreCompact: 'exit 4' });
  const id = await engine.newSession('bypassPermissions');
  const task = { subagent_name: 'general-purpose', prompt: 'count aside', description: 'count' };
  const hasEnded = () => engine.outputs.some(each => each.type === 'run.event' && each.event.kind === 'done');
  // After the first answer the main conversation and the subagent may ask in either order. The
  // same function therefore stands for both and decides by the first message.
  const answer = ({ messages }: Question): Answer => {
    const isAside = JSON.stringify(messages[0]).includes('"text":"count aside"');
    // Holding the subagent back until the run is done makes its SubagentStop hook fail when there
    // is no run left to carry the notice. It must then come as a `session.notice`.
    return isAside ? [{ until: engine.until(hasEnded) }, { text: '7' }] : [{ text: 'ok' }];
  };
  engine.models.script([[{ tool: 'Agent', input: task }], answer, answer]);
  await engine.run(id, 'go').done();
  const isEnd = (each: EngineOutput) => each.type === 'task.line' && each.line.type === 'task_updated';
  await engine.until(() => engine.outputs.some(isEnd));
  // Compacting here happens outside any run, which is the second way for a hook to have none.
  const compact = { type: 'session.compact', sessionId: id, directive: 'short' } as const;
  await engine.ask(compact, 'session.continued');
  const told = engine.outputs.flatMap(each => (each.type === 'session.notice' ? [each] : []));
  expect(told).toMatchObject(
    [/^SubagentStop hook.* exited 3/, /^PreCompact hook.* exited 4/].map(form => ({
      sessionId: id,
      text: expect.stringMatching(form),
    })),
  );
});

test('what the hooks of the first run have said holds for the conversation, wherever it goes on', async () => {
  engine = await start({ SessionStart: `echo '{"additionalContext":"no deployments today"}'` });
  const id = await engine.newSession();
  // Gives the first message of the latest request, where the context of the SessionStart hook
  // stands at the end. Comparing the whole text also covers the date in its tag.
  const heard = async (sessionId: string) => {
    await engine.run(sessionId, 'go').done();
    return turns().at(-1)!.body.messages[0].content[0].text as string;
  };
  const first = await heard(id);
  expect(first).toMatch(
    /\n\n<session-start-hook date="\d{4}-\d\d-\d\d">\nno deployments today\n<\/session-start-hook>$/,
  );
  expect(await heard(id)).toBe(first);
  // Every list of sessions reads that file of each.
  const meta = readFileSync(join(engine.dataDir, 'sessions', id, 'meta.json'), 'utf8');
  expect(meta).not.toContain('deployments');
  // From here on the text cannot come from the memory of the engine that ran the hook.
  engine.restart();
  expect(await heard(id)).toBe(first);
  const { view } = await engine.ask({ type: 'session.fork', sessionId: id }, 'session.view');
  expect(await heard(view!.id)).toBe(first);
  const compact = { type: 'session.compact', sessionId: id, directive: 'short' } as const;
  const { to } = await engine.ask(compact, 'session.continued');
  expect(await heard(to!)).toBe(first);
  // Without such a hook it holds no more.
  engine.controller.handle({ type: 'settings.set', cwd: null, key: ['hooks'], value: null });
  expect(await heard(id)).not.toContain('deployments');
});

test('hooks that were stopped before they had spoken to a conversation speak when it begins anew', async () => {
  const speak = `echo '{"additionalContext":"no deployments today"}'`;
  // The first start leaves the file and hangs until it is cancelled; the second finds the file and
  // speaks at once. If the stopped attempt counted as done, the context would be missing from the
  // request below.
  engine = await start({ SessionStart: `if [ -e asked ]; then ${speak}; else touch asked; sleep 30; fi` });
  const id = await engine.newSession();
  const run = engine.run(id, 'first');
  await expect.poll(() => existsSync(join(engine.folder, 'asked'))).toBe(true);
  engine.controller.handle({ type: 'run.cancel', runId: run.id });
  expect(await run.done()).toMatchObject({ reason: 'interrupted', refused: true });
  await engine.run(id, 'first').done();
  expect(JSON.stringify(turns())).toContain('no deployments today');
});

// Five refusals in a row end the run, and a tool call starts the count anew. The second row has 11
// answers, with never more than four of talk between two calls; five more of talk follow the last
// call, which makes 16 requests.
test.each<[what: string, answers: Answer[], asked: number]>([
  ['does nothing but talk', [], 5],
  ['works on until it only talks', [look, [], [], [], [], look, [], [], [], [], look], 16],
])('a Stop hook that always refuses lets a run end whose model %s', async (_, answers, asked) => {
  engine = await start({ Stop: 'echo more >&2; exit 2' });
  const said: Answer = [{ text: 'done' }];
  // An empty answer, or one of the 30 unset places, turns into plain talk. The spare ones keep the
  // script from running out before the run ends by itself.
  engine.models.script([...answers, ...Array(30)].map(answer => (answer?.length ? answer : said)));
  const run = engine.run(await engine.newSession(), 'go');
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(turns()).toHaveLength(asked);
  expect(run.all('notice')).toMatchObject([{ text: expect.stringMatching(/^Stop hook이 5번/) }]);
});

test('nor does the judge of auto mode read what a guard refuses, and he waits for its word on the rest', async () => {
  engine = await start({ UserPromptSubmit: `sleep 0.3; ${guard}` });
  const id = await engine.newSession('auto');
  const push: Answer = [{ tool: 'PowerShell', input: { command: 'git push', description: 'x' } }];
  // The tool call comes about 100 ms after the text, while the guard needs at least 300 ms for a
  // prompt. So the push is due for judging before the guard has answered, and the judge's first
  // request can hold 'Do not push.' only if it waited.
  engine.models.script([[{ text: 'Now' }, { until: new Promise(done => setTimeout(done, 100)) }, ...push]]);
  const run = engine.run(id, 'go');
  await run.until('text');
  run.add(secret);
  run.add('Do not push.');
  await run.done();
  const judged = engine.models.requests.filter(({ kind }) => kind === 'classifier');
  expect(JSON.stringify(judged[0])).toContain('Do not push.');
  // Looks at requests of every kind, the judge's included, not just at the turns.
  expect(JSON.stringify(engine.models.requests)).not.toContain(secret);
});
