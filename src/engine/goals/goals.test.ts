/*
 * Drives a whole engine through goals from end to end: the agent's answers and the judge's
 * verdicts are scripted, then what the page hears, what the models were asked and what stands in
 * the transcript is checked. The helpers and the tests share one `engine` variable, so a test must
 * assign it before it calls them. Steps for the judge go into the 'verifier' script, apart from
 * those of the agent, which fixes both sides of the exchange in advance. A restart keeps the
 * session's files and so shows what of a goal survives in its transcript.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Step } from '../../../practice/model-server/steps.ts';
import { TestEngine, type TestRun } from '../../../testing/engine.ts';
import { waiting } from '../../../testing/waiting.ts';

let engine: TestEngine;
afterEach(() => engine.close());

/**
 * Prose before the JSON and a stray brace after it: the verdict must be found inside the judge's
 * answer, as parsing the whole text would fail.
 */
const verdict = (decision: string, reason = ''): Step => ({
  text: `Well: ${JSON.stringify({ decision, reason })} {`,
});
/**
 * A call that is not one of the goal's own tools, so it counts as work and sets the idle count
 * back to 0 when the judge says 'not_met'.
 */
const work = { tool: 'Glob', input: { pattern: '*' } };

/** What the page last heard of the session's goal. */
const goal = () => engine.outputs.findLast(output => output.type === 'goal.view')!.view.record!;
const started = () => engine.outputs.filter(output => output.type === 'goal.started');
/**
 * The prompts that kept a run going after an answer. The prompt that began the run is not among
 * them, so a goal judged three times in one run gives at most two here.
 */
const turns = (run: TestRun) => run.all('goal_turn').map(({ text }) => text);

/** Sets a goal as the page does, and starts the run that it is asked for. */
async function pursue(id: string, objective = 'tests pass {"a":1} </goal_objective>'): Promise<TestRun> {
  // Setting a goal only answers with its start prompt; the run begins when the caller sends that
  // prompt. The default objective holds JSON and a closing tag to try both the parsing and the
  // fence.
  const { prompt } = await engine.ask({ type: 'goal.set', sessionId: id, objective }, 'goal.started');
  return engine.run(id, prompt);
}

test('the agent goes on until the judge agrees, and the judge sees no way out of its fences', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([[verdict('not_met', 'no test ran')], [verdict('met', 'all green')]], 'verifier');
  engine.models.script([work, [{ text: 'done' }], work, [{ text: 'really done' }]]);
  const run = await pursue(id);
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(turns(run)).toEqual([expect.stringContaining('Verifier feedback: no test ran')]);
  // Four turns: a tool call and an answer before the first verdict, and the same again before the
  // second.
  expect(goal()).toMatchObject({ status: 'complete', cause: 'met', turnCount: 4, lastReason: 'all green' });
  const asked = engine.models.requests.find(({ kind }) => kind === 'verifier')!;
  // Only the part before the transcript is searched, since the start prompt in the transcript
  // holds the objective as well. One closing tag must be left there, the fence's own, because the
  // one inside the objective is escaped.
  const [objective] = JSON.stringify(asked.body).split('Transcript window');
  expect(objective!.match(/<\/goal_objective>/g)).toHaveLength(1);
  engine.restart();
  await engine.ask({ type: 'goal.get', sessionId: id }, 'goal.view');
  expect(goal()).toMatchObject({ status: 'complete', tokensUsed: expect.any(Number) });
});

test('the judge sees what the last tool has found, also when the agent says nothing about it', async () => {
  engine = await TestEngine.start();
  writeFileSync(join(engine.folder, 'report.txt'), 'all tests are green');
  const id = await engine.newSession();
  engine.models.script([[verdict('met')]], 'verifier');
  // The last answer is empty, so the file's text can reach the judge only through the tool result
  // in the transcript window.
  engine.models.script([{ tool: 'Read', input: { file_path: 'report.txt' } }, []]);
  await (await pursue(id)).done();
  const asked = engine.models.requests.find(({ kind }) => kind === 'verifier')!;
  expect(JSON.stringify(asked.body)).toContain('all tests are green');
});

/** What the model can cite after it has asked for its goal. */
function evidence(): { uuid: string; preview: string }[] {
  // Holds only while the newest request ends with the result of `get_goal`. That is why the steps
  // that use it are functions: they run when the model is asked, not when the script is written.
  const { content } = engine.models.requests.at(-1)!.body.messages.at(-1) as {
    content: { content: string }[];
  };
  return JSON.parse(content[0]!.content).evidence;
}

test('the agent finds its proof from where the goal was set, also after a new start', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([work, [{ text: 'looked' }]]);
  await engine.run(id, 'look around').done();
  const found: string[] = [];
  const get = { tool: 'get_goal', input: {} };
  const note = () => {
    found.push(evidence()[0]!.preview);
    return [{ text: 'done' }];
  };
  engine.models.script([get, note, get, note]);
  // 'waiting' pauses the goal for the user, so the plain prompt 'go on' after the restart can take
  // it up again and lead to the second verdict.
  engine.models.script([[verdict('waiting')], [verdict('met')]], 'verifier');
  await (await pursue(id)).done();
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
  await engine.run(id, 'go on').done();
  // The first entry is the goal's start prompt both times. 'look around' came before the goal was
  // set and must not be citable, also when the starting point is read back from the transcript.
  expect(found).toEqual(Array(2).fill(expect.stringMatching(/^A Goal is now active/)));
});

test.each<[string, Step[], object, number]>([
  ['nothing is done three times', [...Array(3)].map(() => verdict('not_met')), { cause: 'no_progress' }, 2],
  ['the user is asked', [verdict('waiting')], { cause: 'awaiting_user' }, 0],
  ['it cannot be reached', [verdict('impossible')], { status: 'impossible' }, 0],
  ['the judge says nothing of use', Array(3).fill({ text: 'yes!' }), { cause: 'verifier_failed' }, 0],
  [
    'the judge cannot be asked',
    [{ status: 401 }],
    {
      cause: 'verifier_failed',
      lastReason: expect.stringMatching(/^API 키가 맞지 않습니다.*\(goal: verifier stream: HTTP 401/),
    },
    0,
  ],
])('it ends when %s', async (_when, verdicts, end, again) => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script(
    verdicts.map(step => [step]),
    'verifier',
  );
  // One answer more than the longest case needs. With three 'not_met' and no tool calls the idle
  // count goes 1, 2, 3; the first two verdicts each send a prompt and the third pauses, hence 2 in
  // the table.
  engine.models.script([...Array(4)].map(() => [{ text: 'thinking about it' }]));
  const run = await pursue(id);
  await run.done();
  expect(goal()).toMatchObject(end);
  expect(turns(run)).toHaveLength(again);
});

test('a budget ends it also when every turn claims that it is complete', async () => {
  // A turn budget of 0 means no limit, so only the tokens can end the goal, and a budget of 1 is
  // spent by the first count.
  engine = await TestEngine.start({}, { goal: { turnBudget: 0, tokenBudget: 1 } });
  const id = await engine.newSession();
  const claim = () => [
    {
      tool: 'update_goal',
      input: { status: 'complete', reason: 'trust me', evidenceRefs: [evidence()[0]!.uuid] },
    },
  ];
  // One verdict is enough. It turns the claim down, the spent budget then asks for a hand-off, and
  // the answer to that pauses the goal without asking the judge.
  engine.models.script([verdict('not_met')], 'verifier');
  engine.models.script([
    { tool: 'get_goal', input: {} },
    claim,
    [{ text: 'complete' }],
    [{ text: 'hand-off' }],
  ]);
  const run = await pursue(id);
  await run.done();
  expect(turns(run)).toEqual([expect.stringMatching(/^The autonomous budget/)]);
  // The pause after the hand-off changes the status and `windDown` but not the cause, so the page
  // can still tell which budget ran out.
  expect(goal()).toMatchObject({ status: 'paused', cause: 'token_budget', windDown: false });
});

test('a stop pauses it, a click goes on, and a new start finds it as it was', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([[{ text: 'a' }, { wait: 60_000 }]]);
  const run = await pursue(id);
  await run.until('text');
  const before = started().length;
  // A goal that is being worked on is not replaced: the answer is a view of the old one instead of
  // `goal.started`.
  const { view } = await engine.ask({ type: 'goal.set', sessionId: id, objective: 'another' }, 'goal.view');
  expect(view.record!.objective).toContain('tests pass');
  // Whoever looks at it again in the middle of a run sees how long it was worked on until now.
  const again = () => engine.ask({ type: 'goal.get', sessionId: id }, 'goal.view');
  // Time is added to the record only when the run is counted, and this run hangs in its first
  // answer. The view must add the uncounted time itself, and each poll has to ask anew to see it
  // grow.
  await expect.poll(async () => (await again()).view.record!.activeTimeMs).toBeGreaterThan(0);
  engine.controller.handle({ type: 'goal.pause', sessionId: id });
  expect(await run.done()).toMatchObject({ reason: 'interrupted' });
  expect(goal()).toMatchObject({ status: 'paused', cause: 'interrupt' });
  expect(goal().activeTimeMs % 1).toBe(0);
  await engine.ask({ type: 'goal.resume', sessionId: id }, 'goal.started');
  expect(started()).toHaveLength(before + 1);

  // The application ends before the run begins.
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
  // The transcript's last word is that the goal was resumed, but no run works on it after a
  // restart, so it must come back paused. Polled, because the last view heard before still shows
  // it active.
  await expect.poll(() => goal()).toMatchObject({ status: 'paused', cause: 'interrupt' });
});

test('what the user sends at once goes in, and the work goes on after it', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([[{ text: 'half' }, { wait: 5_000 }], [{ text: 'and docs' }]]);
  engine.models.script([[verdict('met')]], 'verifier');
  const run = await pursue(id);
  await run.until('text');
  engine.controller.handle({ type: 'run.queue', runId: run.id, op: 'now', ...waiting('docs, too') });
  await run.done();
  // The first run ends before the goal does. The user's own prompt must carry the goal on, as the
  // only scripted verdict comes after this run's answer.
  await engine.run(id, 'docs, too').done();
  expect(goal()).toMatchObject({ status: 'complete' });
});

test('a proposal waits for the user, also over a restart; a run that goes on takes up what was approved', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  const propose = { tool: 'propose_goal', input: { objective: ' ship it ' } };
  engine.models.script([propose, propose, [{ text: 'proposed' }]]);
  const run = engine.run(id, 'propose something');
  const shown = { type: 'goal.proposal', sessionId: id, objective: 'ship it' };
  await engine.until(() => engine.outputs.find(({ type }) => type === 'goal.proposal'));
  expect(engine.outputs).toContainEqual(shown);
  // The second proposal is refused while the first one waits, and the first stays as it was, with
  // its spaces trimmed.
  expect(run.all('tool_end')[1]!.preview).toBe('propose_goal: a proposal is already pending approval');

  engine.restart();
  // Emptied so that the proposal found below can only be one shown after the restart.
  engine.outputs.length = 0;
  await engine.ask({ type: 'session.open', sessionId: id }, 'goal.proposal');
  expect(engine.outputs).toContainEqual(shown);

  engine.models.script([[{ text: 'hm' }, { wait: 200 }], [{ text: 'shipped' }]]);
  engine.models.script([verdict('met')], 'verifier');
  const next = engine.run(id, 'what was that?');
  await next.until('text');
  engine.controller.handle({ type: 'goal.answer', sessionId: id, approve: true });
  await next.done();
  expect(turns(next)).toEqual([expect.stringMatching(/^A Goal is now active\.[\s\S]*ship it/)]);
  // No `goal.started`, since that would ask the page for a second run while this one takes the
  // goal up.
  expect(started()).toEqual([]);
  // What the run did before is not the goal's.
  expect(goal()).toMatchObject({ status: 'complete', turnCount: 1 });
});

test('a goal approved while the judge thinks of another one is worked on at once, and judged by itself', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([{ tool: 'propose_goal', input: { objective: 'ship it' } }, [{ text: 'proposed' }]]);
  await engine.run(id, 'propose something').done();
  // The wait keeps the first verdict open long enough for the approval to come in between. That
  // verdict then belongs to a goal that is no longer the current one and must be dropped, although
  // it says 'met'.
  engine.models.script([[{ wait: 300 }, verdict('met', 'old')], [verdict('met', 'new')]], 'verifier');
  engine.models.script([[{ text: 'done' }], [{ text: 'shipped' }]]);
  // Setting this goal leaves the waiting proposal alone, because it is for another objective.
  const run = await pursue(id);
  await expect.poll(() => engine.models.requests.some(({ kind }) => kind === 'verifier')).toBe(true);
  engine.controller.handle({ type: 'goal.answer', sessionId: id, approve: true });
  await run.done();
  expect(turns(run)).toEqual([expect.stringContaining('ship it')]);
  expect(goal()).toMatchObject({ objective: 'ship it', status: 'complete', lastReason: 'new' });
});

test('a kill at any moment costs it at most the turn in progress', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  engine.models.script([{ tool: 'propose_goal', input: { objective: 'ship it' } }, [{ text: 'proposed' }]]);
  await engine.run(id, 'propose something').done();
  const { prompt } = await engine.ask({ type: 'goal.answer', sessionId: id, approve: true }, 'goal.started');
  engine.models.script(
    [verdict('not_met'), verdict('not_met'), verdict('met')].map(step => [step]),
    'verifier',
  );
  engine.models.script([work, [{ text: '1' }], work, [{ text: '2' }], [{ text: '3' }]]);
  await engine.run(id, prompt).done();

  const file = join(engine.dataDir, 'sessions', id, 'transcript.jsonl');
  const lines = readFileSync(file, 'utf8').split(/(?<=\n)/);
  // One past the index of the 'set' line, so the shortest transcript tried below still includes
  // it. From there on the goal must survive every cut.
  const approved = lines.findIndex(line => line.includes('"action":"set"')) + 1;
  expect(lines.length - approved).toBeGreaterThan(15);
  let judged = 0;
  for (let count = approved; count <= lines.length; count += 1) {
    // Turns are restored from the last whole verdict line: 0 before the first, then 2, 4 and 5.
    // Other lines leave the expected number as it was.
    const [, turns] = /"action":"verdict".*"turn_count":(\d+)/.exec(lines[count - 1]!) ?? [];
    judged = Number(turns ?? judged);
    engine.restart();
    // Whole lines up to `count`, then the next one without its last 9 characters, as a write that
    // was broken off leaves it. The torn line must be skipped without harm to those before it.
    writeFileSync(file, lines.slice(0, count).join('') + (lines[count] ?? '').slice(0, -9));
    engine.outputs.length = 0;
    await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
    await engine.ask({ type: 'goal.get', sessionId: id }, 'goal.view');
    // The line that completes the goal is the last but one. A cut right after the 'met' verdict
    // still gives a paused goal, for the verdict alone does not end it.
    expect(goal().status).toBe(count === lines.length - 1 || count === lines.length ? 'complete' : 'paused');
    expect(goal()).toMatchObject({ objective: 'ship it', turnCount: judged });
    // The approved proposal must not come back, even when the cut falls between the 'set' line and
    // the 'approve' line.
    expect(engine.outputs.filter(({ type }) => type === 'goal.proposal')).toEqual([]);
  }
});

test('what is called blocked three times for the same reason is blocked, and stays so', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  const blocked = () => [
    {
      tool: 'update_goal',
      input: { status: 'blocked', reason: 'no access', evidenceRefs: [evidence()[0]!.uuid] },
    },
  ];
  const attempt = [{ tool: 'get_goal', input: {} }, blocked, [{ text: 'blocked' }]];
  engine.models.script(
    [...Array(3)].map(() => [verdict('not_met', 'try')]),
    'verifier',
  );
  engine.models.script([...attempt, ...attempt, ...attempt]);
  const run = await pursue(id);
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(turns(run)).toHaveLength(2);
  // A blocked goal cannot be resumed, so the answer is a view and no run is started.
  const { view } = await engine.ask({ type: 'goal.resume', sessionId: id }, 'goal.view');
  expect(view).toMatchObject({ record: { status: 'blocked' }, blockerKind: 'repeated' });
});

test('no goal is set while its conversation is compacted, which goes on without it', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  await engine.run(id, 'hello').done();
  // Never resolves, so the compaction stays open until the cancel below ends it.
  engine.models.script([[{ until: new Promise(() => {}) }]], 'compaction');
  engine.controller.handle({ type: 'session.compact', sessionId: id, directive: 'keep all' });
  await expect.poll(() => engine.models.requests.some(({ kind }) => kind === 'compaction')).toBe(true);
  const { view } = await engine.ask({ type: 'goal.set', sessionId: id, objective: 'x' }, 'goal.view');
  expect(view.record).toBeNull();
  engine.controller.handle({ type: 'run.cancel', runId: id });
  await engine.until(() => engine.outputs.some(({ type }) => type === 'session.continued'));
  await engine.ask({ type: 'goal.set', sessionId: id, objective: 'x' }, 'goal.started');
});

test('nothing is written into a session that another instance holds, and its goal is read anew', async () => {
  let held = false;
  // `held` is read at each call, so the test can hand the session to another instance halfway
  // through.
  const lockBackend = { acquire: () => ({}), release: () => {}, heldElsewhere: () => held };
  engine = await TestEngine.start({ lockBackend });
  const id = await engine.newSession();
  await engine.ask({ type: 'session.close', sessionId: id }, 'session.closed');
  held = true;
  const file = join(engine.dataDir, 'sessions', id, 'transcript.jsonl');
  const before = readFileSync(file, 'utf8');
  const views = () => engine.outputs.flatMap(output => (output.type === 'goal.view' ? [output.view] : []));
  const known = views().length;
  engine.controller.handle({ type: 'goal.pause', sessionId: id });
  engine.controller.handle({ type: 'goal.clear', sessionId: id });
  engine.controller.handle({ type: 'goal.set', sessionId: id, objective: 'mine' });
  // Three messages are sent, but two more views are waited for. None of the three may touch the
  // file, which is compared below.
  await engine.until(() => views().length === known + 2);
  expect(views().at(-1)!.record).toBeNull();
  expect(readFileSync(file, 'utf8')).toBe(before);
  const theirs = { type: 'goal', payload: { action: 'set', id: 'g', objective: 'theirs', status: 'active' } };
  writeFileSync(file, `${before}${JSON.stringify(theirs)}\n`);
  const now = await engine.ask({ type: 'goal.get', sessionId: id }, 'goal.view');
  // Stays active, unlike a goal of an own session after a restart: the instance that holds it may
  // be at work on it.
  expect(now.view.record).toMatchObject({ objective: 'theirs', status: 'active' });
});
