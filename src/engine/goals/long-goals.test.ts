/*
 * Plays whole goals through a `TestEngine`: a test scripts what the model server answers to each
 * kind of request, sets the goal as the page would, and waits for the run to end. The outcome is
 * read from the last `goal.view` and from the requests the server received. Scripts are queues, so
 * the order of answers is the order in which the engine must ask, and `verifier`, `checkpoint`,
 * `compaction` and `classifier` requests are told apart from the `turn` requests of the agent.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Question } from '../../../practice/model-server/question.ts';
import type { Answer, Step } from '../../../practice/model-server/steps.ts';
import { TestEngine, type TestRun } from '../../../testing/engine.ts';
import type { ToolResultBlock } from '../models/types.ts';

let engine: TestEngine;
afterEach(() => engine.close());

const verdict = (decision: string, reason = ''): Step => ({ text: JSON.stringify({ decision, reason }) });
const look: Answer = [{ tool: 'Glob', input: { pattern: '*' } }];
const command: Answer = [{ tool: 'PowerShell', input: { command: 'touch new', description: 'x' } }];
const done: Answer = [{ text: 'done' }];
const busy: Answer = [{ status: 529 }];
const limited: Answer = [{ status: 429 }];
const tooLong: Answer = [{ status: 400, message: 'prompt is too long' }];
const half: Answer = [{ text: 'half an answer' }, { cut: true }];

/**
 * Taken from the newest view at the time of the call, so it belongs after `run.done()`. It throws
 * if no view was sent.
 */
const goal = () => engine.outputs.findLast(output => output.type === 'goal.view')!.view.record!;
const asked = (kind: string) => engine.models.requests.filter(request => request.kind === kind);

/** Sets a goal as the page does, and starts the run that it is asked for. */
async function pursue(id: string): Promise<TestRun> {
  // The engine only asks for a run by `goal.started`; it begins none by itself. The prompt must be
  // passed on as it came, because the goal recognises its own prompt by it.
  const set = { type: 'goal.set', sessionId: id, objective: 'count all files' } as const;
  const { prompt } = await engine.ask(set, 'goal.started');
  return engine.run(id, prompt, { id: 'first' });
}

/**
 * Makes a new `Response` for each call, as a body can be read only once.
 */
const overloaded = async () => new Response('{"error":{"type":"overloaded_error"}}', { status: 529 });
const lost: typeof fetch = async () => {
  throw new TypeError('fetch failed', { cause: Object.assign(new Error('no host'), { code: 'ENOTFOUND' }) });
};

/** A subagent that works in the background, for a model that has little to do beside it. */
const aside = 'count them aside';
const begin: Answer = [
  { tool: 'Agent', input: { subagent_name: 'general-purpose', prompt: aside, description: 'count' } },
];
/**
 * Looks at the first message alone, and for a text block that is exactly this prompt. The main
 * agent also carries these words, but as the input of its `Agent` call.
 */
const isAside = ({ messages }: Question) => JSON.stringify(messages[0]).includes(`"text":"${aside}"`);

/** Whoever asks gets the next answer of his own. */
const scriptBoth = (main: Answer[], sub: () => Answer) =>
  engine.models.script(
    Array(60).fill((question: Question) => (isAside(question) ? sub() : (main.shift() ?? done))),
  );

test('a goal with background tasks, a busy service and a context that fills twice ends as its judge says', async () => {
  // Eleven calls make a round, and only calls 0, 5 and 9 get through. The longest row of failures
  // is four, then three lost connections, then one more 529.
  const troubles = [fetch, ...Array(4).fill(overloaded), fetch, ...Array(3).fill(lost), fetch, overloaded];
  let calls = 0;
  const modelFetch: typeof fetch = (...call) => troubles[calls++ % troubles.length](...call);
  engine = await TestEngine.start({ modelFetch }, { autoCompact: { tokens: 5_000 } });
  // 150 lines of 35 characters are 5,250 a read. Four reads in each part are there to fill the
  // context past the 5,000 tokens set above.
  writeFileSync(join(engine.folder, 'log.txt'), 'a line of the log that says little\n'.repeat(150));
  const id = await engine.newSession('bypassPermissions');
  const read: Answer = [{ tool: 'Read', input: { file_path: 'log.txt' } }];
  // The first `done` comes while the task still runs, so the goal waits instead of asking its
  // judge. Only the second one is judged. The part is played twice because the first verdict is
  // `not_met`.
  const part = [begin, done, ...Array(4).fill(read), done];
  // A task that ends before the model is asked again is told with that question, and nothing waits for it.
  const isAwaited = () =>
    run.all('notice').filter(({ awaits }) => awaits === 'tasks').length > run.all('task_notification').length;
  // The subagent's answer is built only when it asks. `isAwaited` reads `run`, which is declared
  // further down and could not be read yet at this point.
  scriptBoth([...part, ...part], () => [{ until: engine.until(isAwaited) }, { text: '7 files' }]);
  engine.models.script([[verdict('not_met', 'again')], [verdict('met', 'all counted')]], 'verifier');
  const run = await pursue(id);
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(goal()).toMatchObject({ status: 'complete', lastReason: 'all counted' });
  expect(run.all('compact').length).toBeGreaterThan(1);
  expect(run.all('task_notification')).toHaveLength(2);
  const ends = engine.outputs.flatMap(output =>
    output.type === 'task.line' && output.line.type === 'task_updated' ? [output.line.task.status] : [],
  );
  expect(ends).toEqual(['completed', 'completed']);
  // Two parts, two verdicts: neither the stops that wait for a task nor the compactions cost one.
  expect(asked('verifier')).toHaveLength(2);
});

type Sides = { [kind in 'verifier' | 'compaction' | 'classifier']?: Answer[] };

// A row gives the answers to the agent's own turns and, where needed, to the side requests. The
// judge who chats gives two unusable answers before the good one, which is the most that
// `GoalJudge` puts up with: a third would make it throw.
test.each<[what: string, turns: Answer[], sides?: Sides]>([
  ['a third 429 in all', [limited, look, limited, look, limited, done]],
  ['a service that is overloaded for a while', [...Array(5).fill(busy), done]],
  ['a second full context', [look, tooLong, look, tooLong, done]],
  ['a busy service when the context is full', [look, tooLong, done], { compaction: [busy, limited, busy] }],
  ['an answer that breaks off', [half, [{ text: 'half an answer' }, { error: 'api_error' }], done]],
  ['a judge who is busy or breaks off', [done], { verifier: [busy, limited, limited, busy, half] }],
  ['a judge who chats', [done], { verifier: [[{ text: 'Not yet, I think.' }], [verdict('maybe')]] }],
  ['a busy service in auto mode', [command, done], { classifier: [busy, limited, busy] }],
])('a goal outlasts %s', async (_, turns, { verifier = [], compaction = [], classifier = [] } = {}) => {
  engine = await TestEngine.start();
  // Auto mode is what brings in the classifier, which the last row keeps busy when `command` is to
  // be run.
  const id = await engine.newSession('auto');
  engine.models.script(turns);
  // The verdict stands behind the troubles, so the goal is complete only if the judge was asked
  // until it was reached.
  engine.models.script([...verifier, [verdict('met')]], 'verifier');
  engine.models.script(compaction, 'compaction');
  engine.models.script(classifier, 'classifier');
  const run = await pursue(id);
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(goal()).toMatchObject({ status: 'complete' });
  // Compared by identity, so a row has to use the `tooLong` constant itself. The row with two of
  // them expects two compactions, a row without any expects none.
  expect(run.all('compact')).toHaveLength(turns.filter(answer => answer === tooLong).length);
  // What was received before a break must not stay in the conversation that is sent again.
  expect(JSON.stringify(asked('turn').at(-1)!.body)).not.toContain('half an answer');
});

/** The uuids that the goal has just been told to have. */
function evidence({ messages }: Question): string[] {
  // Works only for the question that directly follows `get_goal`, whose result is then the first
  // block of the last message.
  const { content } = messages.at(-1)!.content[0] as ToolResultBlock;
  return JSON.parse(content).evidence.map(({ uuid }: { uuid: string }) => uuid);
}
const getGoal: Answer = [{ tool: 'get_goal', input: {} }];
const propose = (evidenceRefs: string[]): Answer => [
  { tool: 'update_goal', input: { status: 'complete', reason: 'trust me', evidenceRefs } },
];

test('a goal of many steps ends by what was found last, and what was shown before a checkpoint still counts', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  const step: Answer = [{ text: 'next' }, { tool: 'Read', input: { file_path: 'log.txt' } }];
  let early = '';
  // By now the list holds 100 entries and the first uuid has dropped out of it. The proposal cites
  // that one beside the newest, and must be accepted with both.
  const cite = (question: Question) => {
    const known = evidence(question);
    expect(known).toHaveLength(100);
    expect(known).not.toContain(early);
    return propose([early, known.at(-1)!]);
  };
  const begin = (question: Question) => {
    early = evidence(question)[0]!;
    return step;
  };
  // `begin` answers with a step too, so 61 steps are made before the first `done`. Its verdict is
  // `not_met`, which gives the agent another turn to propose the end.
  engine.models.script([getGoal, begin, ...Array(60).fill(step), done, getGoal, cite, done]);
  engine.models.script([[verdict('not_met')], [verdict('met')]], 'verifier');
  const run = await pursue(id);
  await run.done();
  expect(run.all('tool_end').at(-1)!.preview).toMatch(/^Terminal proposal recorded/);
  expect(goal()).toMatchObject({ status: 'complete' });
  // The first checkpoint had the early entry among the 100 it summed up, which is why it may still
  // be cited.
  const [summedUp] = asked('checkpoint').map(({ body }) => JSON.stringify(body));
  expect(summedUp!.match(/\|proof=/g)).toHaveLength(100);
  expect(summedUp).toContain(early);
});

test('an agent that only says again that it is done is stopped, unless it has worked in between', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  // `get_goal` and `update_goal` are the goal's own tools and do not count as work; `look` does.
  const claim = [getGoal, (question: Question) => propose(evidence(question).slice(0, 1)), done];
  engine.models.script([look, ...claim, ...claim, look, ...claim, ...claim, ...claim]);
  engine.models.script(
    ['a', 'b', 'c', 'd', 'e'].map(reason => [verdict('not_met', reason)]),
    'verifier',
  );
  await (await pursue(id)).done();
  // Verdicts a and c follow a `look`, b, d and e do not. After b the second `look` starts the
  // count afresh, so d is the first idle round and e the second in a row, which pauses the goal.
  expect(goal()).toMatchObject({ status: 'paused', cause: 'no_progress', lastReason: 'e' });
});

test('after ten minutes without its service a goal pauses and says why', async () => {
  const waits: number[] = [];
  let modelFetch = fetch;
  engine = await TestEngine.start({
    // Looks the variable up at each call, so that the service can vanish in the middle of the run.
    modelFetch: (...call) => modelFetch(...call),
    rateLimitSleep: async ms => void waits.push(ms),
  });
  const id = await engine.newSession();
  engine.models.script([
    () => {
      // This answer still arrives, as its request is already through; the next request is the
      // first to be lost. The goal has then begun, so the run keeps trying instead of handing the
      // prompt back.
      modelFetch = lost;
      return look;
    },
  ]);
  const run = await pursue(id);
  expect(await run.done()).toMatchObject({ reason: 'error' });
  expect(goal()).toMatchObject({ status: 'paused', cause: 'unavailable' });
  // The sleeps are only noted, not slept, so their sum is the time the run would have waited: 600
  // seconds, give or take 20.
  const waited = waits.reduce((sum, ms) => sum + ms);
  expect(waited).toBeGreaterThan(580_000);
  expect(waited).toBeLessThan(620_000);
});

test('a goal whose first prompt reached nobody goes on when the page sends it again', async () => {
  let modelFetch = lost;
  engine = await TestEngine.start({ modelFetch: (...call) => modelFetch(...call) });
  const id = await engine.newSession();
  const first = await pursue(id);
  // With nothing sent on turn 1 and no turn counted for the goal, `mustGoOn` is false, and the
  // prompt is left to the page.
  expect(await first.done()).toMatchObject({ reason: 'error', unsent: true });
  expect(goal()).toMatchObject({ status: 'paused', cause: 'unavailable' });
  modelFetch = fetch;
  engine.models.script([look, done]);
  const prompt = engine.outputs.find(output => output.type === 'goal.started')!.prompt;
  // The goal is paused by now. It resumes because `afterPrompt` finds the prompt it waits for.
  const again = engine.run(id, prompt, { resendOf: 'first' });
  expect(await again.done()).toMatchObject({ reason: 'success' });
  expect(goal()).toMatchObject({ status: 'complete' });
});

test('while a goal waits for its background task, a message goes in at once, and a stop is a stop', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('bypassPermissions');
  // The task never ends, so whatever the run does next cannot come from its result.
  scriptBoth([begin, [{ text: 'I wait' }], [{ text: 'nothing yet' }]], () => [
    { until: new Promise(() => {}) },
  ]);
  const run = await pursue(id);
  const waiting = expect.stringContaining('백그라운드 작업이 끝나기를 기다립니다');
  await run.until('notice');
  expect(run.all('notice')).toMatchObject([{ text: waiting }]);
  run.add('how far are you?');
  await run.until('notice', 2);
  // Both answers in a row, with nothing between them: the message was answered while the task was
  // still running.
  expect(run.text).toBe('I waitnothing yet');
  engine.controller.handle({ type: 'goal.pause', sessionId: id });
  expect(await run.done()).toMatchObject({ reason: 'interrupted' });
  // Pausing during a run cancels it, and the end of the run then pauses the goal. Hence the cause
  // is `interrupt` and not `pause`.
  expect(goal()).toMatchObject({ status: 'paused', cause: 'interrupt' });
  expect(asked('verifier')).toEqual([]);
});
