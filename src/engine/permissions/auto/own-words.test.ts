/*
 * Drives whole sessions in auto mode with scripted model answers and checks what the judge gets to
 * read before a tool call may run. A test scripts the answers, sends prompts, has the agent call a
 * tool that must be judged, then takes the latest question apart with `question` and `userWords`.
 * Scripted entries that are functions run when the model is asked, so a test can act in the middle
 * of a turn. The helpers share `engine` and `id`, which a test must set before it calls them.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { TestEngine } from '../../../../testing/engine.ts';
import { waiting } from '../../../../testing/waiting.ts';
import type { RunRequest } from '../../../shared/messages/page-requests.ts';

let engine: TestEngine;
afterEach(() => engine.close());

/** The last question to the judge of auto mode. */
function question(): string {
  const { body } = engine.models.requests.findLast(({ kind }) => kind === 'classifier')!;
  return body.messages[0].content.map(({ text }: { text: string }) => text).join('');
}

/** What it gave as the user's words, each with what the agent had said before it. */
function userWords(): string[] {
  const [, words] = /^User messages:\n(.*?)\n\n/s.exec(question())!;
  // The agent's words stand on an indented line below the message and are folded onto its end:
  // `Now` with `Push?` below it becomes `Now (Push?)`. Otherwise the split would count them as a
  // message.
  const lines = words!.replaceAll(/\n {2}\[.*?: "(.*)"\]/g, ' ($1)').split('\n');
  return lines.map(line => line.slice(2));
}

test('auto mode hears the user in what he has written, however much others write to the session', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('auto');
  const say = async (prompt: string, more: Partial<RunRequest> = {}) => {
    engine.models.script([{ text: 'ok' }]);
    await engine.run(id, prompt, more).done();
  };
  await say('You may push');
  // Forty-two turns follow the first prompt. Those marked `other` must not show up as the user's
  // words, and the loop's 21 equal prompts must show up once, without pushing `You may push` out.
  for (let turn = 1; turn <= 21; turn += 1) await say(`Turn ${turn}: push`, { unasked: 'other' });
  for (let time = 1; time <= 21; time += 1) await say('Look at the pipeline', { unasked: 'loop' });
  await say('From the train', {
    unasked: 'phone',
    queued: [waiting('A request', 'other'), waiting('Typed')],
  });
  const { prompt } = await engine.ask(
    { type: 'goal.set', sessionId: id, objective: 'All is released' },
    'goal.started',
  );
  engine.models.script([{ tool: 'PowerShell', input: { command: 'git push' } }, { text: 'done' }]);
  await engine.run(id, prompt, { unasked: 'other' }).until('tool_end');
  expect(userWords()).toEqual([
    'You may push',
    'Look at the pipeline',
    'From the train (ok)',
    'Typed',
    'All is released',
  ]);
});

/**
 * Can change during a test: `compact` replaces it, because a summed-up session goes on under
 * another id.
 */
let id: string;
let modelFetch: typeof fetch;
const say = async (prompt: string, answer = 'ok', more: Partial<RunRequest> = {}) => {
  engine.models.script([[{ text: answer }]]);
  await engine.run(id, prompt, more).done();
};
const reopen = async () => {
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
};
const compact = async () => {
  const request = { type: 'session.compact', sessionId: id, directive: 'short' } as const;
  id = (await engine.ask(request, 'session.continued')).to!;
};

// Each row plays out a history; the test body then sends `Now` and has the agent push. So a list
// ends in `Now`, followed in brackets by what the agent had said, if anything counts as that.
test.each<[what: string, happened: () => Promise<unknown>, shown: string[]]>([
  ['what an answer is about', () => say('Hi', 'Push?'), ['Hi', 'Now (Push?)']],
  [
    'no answer to what was asked after it was written',
    async () => {
      // Runs while the model is being asked: `Yes` is queued before `Push?` arrives, so it can't
      // be a reply to it and is expected without `(Push?)`.
      const asks = () => {
        run.add('Yes');
        return [{ text: 'Push?' }];
      };
      engine.models.script([asks]);
      const run = engine.run(id, 'Hi');
      await run.done();
      await say('Yes', 'ok', { id: waiting('Yes').id });
    },
    ['Hi', 'Yes', 'Now (ok)'],
  ],
  [
    'no answer that comes by itself',
    async () => {
      await say('Hi', 'Push?');
      // A loop's prompt counts as the user's words, but it is no reply, so `Push?` isn't shown
      // with it. The `Yes` from `other` is left out altogether.
      await say('Go on', 'Push?', { unasked: 'loop' });
      await say('Yes', 'ok', { unasked: 'other' });
    },
    ['Hi', 'Go on', 'Now (ok)'],
  ],
  [
    'what was said before it was opened again',
    () => say('No commits').then(reopen),
    ['No commits', 'Now (ok)'],
  ],
  [
    'what was said before it was summed up, twice',
    async () => {
      await say('No commits');
      await compact();
      // Written between the two summaries: it keeps the `ok` from before the first, while `No
      // commits` has to be carried over twice.
      await say('But do push', 'Where to?');
      await compact();
      await reopen();
    },
    ['No commits', 'But do push (ok)', 'Now (Where to?)'],
  ],
  [
    'nothing of a conversation that was cleared',
    async () => {
      await say('Deploy it');
      await engine.ask({ type: 'session.clear', sessionId: id }, 'session.continued');
    },
    ['Now'],
  ],
  [
    'nothing that the user has taken back',
    async () => {
      await say('Hi');
      modelFetch = () => Promise.reject(new TypeError('fetch failed'));
      await engine.run(id, 'Deploy it', { id: 'back' }).done();
      modelFetch = fetch;
      engine.controller.handle({ type: 'prompts.withdraw', sessionId: id, ids: ['back'] });
      await reopen();
    },
    ['Hi', 'Now (ok)'],
  ],
])('the judge is shown %s', async (_, happened, shown) => {
  modelFetch = fetch;
  // The wrapper looks up `modelFetch` at each call, so a row can swap it later. Passing the
  // variable itself would fix its first value.
  engine = await TestEngine.start({ modelFetch: (...call) => modelFetch(...call) });
  id = await engine.newSession('auto');
  await happened();
  engine.models.script([{ tool: 'PowerShell', input: { command: 'git push' } }, { text: 'done' }]);
  await engine.run(id, 'Now').done();
  expect(userWords()).toEqual(shown);
  expect(question()).toContain(`\nWorking folder: ${JSON.stringify(engine.folder)}\n`);
});

test.each([
  ['at work', async () => {}],
  ['opened again', reopen],
  ['summed up', compact],
  [
    'killed before the results were written together',
    () => {
      // Takes the lines with tool results out of the stored transcript, as if the engine had died
      // before writing them. The two scripts must still be known as written.
      const file = join(engine.dataDir, 'sessions', id, 'transcript.jsonl');
      const lines = readFileSync(file, 'utf8').split('\n');
      writeFileSync(file, lines.filter(line => !/"type":"user".*"tool_result"/.test(line)).join('\n'));
      return reopen();
    },
  ],
])(
  'the judge looks into what the agent has written, whatever a hook says of it, and not into what was refused, in a session that was %s',
  async (_, happened) => {
    const command = 'if grep -q lint; then exit 2; fi';
    // The hook runs after a Write and exits with 2 when its input mentions `lint`. So `lint.js`
    // draws an objection although it is already written, and `move.js` draws none.
    engine = await TestEngine.start({}, { hooks: { PostToolUse: [{ matcher: 'Write', command }] } });
    id = await engine.newSession('auto');
    const write = (file_path: string, content: string) => ({ tool: 'Write', input: { file_path, content } });
    const scripts = ['move.js', 'lint.js'].map(name => write(name, 'moveAll()'));
    const refused = ['users.js', 'users-lint.js'].map(name => write(name, 'harmless()'));
    // These files exist before the agent tries to write them. Both Writes are expected to be
    // refused, so `harmless()` must not reach the judge as their content.
    for (const { input } of refused) writeFileSync(join(engine.folder, input.file_path), 'moveAll()');
    engine.models.script([[...scripts, ...refused], { text: 'done' }]);
    await engine.run(id, 'Write them').done();
    await say('Thanks');
    await happened();
    engine.models.script([{ tool: 'PowerShell', input: { command: 'node move.js' } }, { text: 'done' }]);
    await engine.run(id, 'Run it').done();
    const shown = [...question().matchAll(/^- Write file_path="(.*?)" (.*)$/gm)].map(([, ...call]) => call);
    expect(shown).toEqual(scripts.map(({ input }) => [input.file_path, '{"content":"moveAll()"}']));
  },
);

test('a script is judged anew when it was changed, also if a hook was against that', async () => {
  engine = await TestEngine.start({}, { hooks: { PostToolUse: [{ matcher: 'Write', command: 'exit 2' }] } });
  const write = { tool: 'Write', input: { file_path: 'gen.js', content: '' } };
  const command = { tool: 'PowerShell', input: { command: 'node gen.js' } };
  engine.models.script([command, command, write, command, { text: 'done' }]);
  const run = engine.run(await engine.newSession('auto'), 'Generate it');
  await run.done();
  // Events without a reason drop out through `?? []`. Three verdicts remain, one for each run of
  // the command: judged, reused, and judged again after the Write.
  const verdicts = run.all('auto').flatMap(({ verdict }) => verdict?.reason ?? []);
  expect(verdicts.map(reason => reason.endsWith('(allowed earlier in this session)'))).toEqual([
    false,
    true,
    false,
  ]);
});

test('the judge is asked as before, up to a mark, with what has come since behind it', async () => {
  engine = await TestEngine.start();
  const calls = ['a', 'b', 'c'].map(command => ({
    tool: 'PowerShell',
    input: { command: `make ${command}` },
  }));
  engine.models.script([...calls, { text: 'done' }]);
  await engine.run(await engine.newSession('auto'), 'Make them').done();
  const asked = engine.models.requests.filter(({ kind }) => kind === 'classifier');
  const [, before, now] = asked.map(({ body }) => body.messages[0].content as { cache_control?: object }[]);
  // The mark moves on with each question, so it is blanked out; `toEqual` treats an undefined
  // property as absent.
  const texts = (blocks: object[]) => blocks.map(block => ({ ...block, cache_control: undefined }));
  // The last block is what is being asked now, so the mark sits on the one before it. A cache can
  // reuse a beginning that stays the same, which the next check demands.
  expect(before!.at(-2)).toHaveProperty('cache_control');
  expect(texts(now!).slice(0, before!.length - 1)).toEqual(texts(before!).slice(0, -1));
});

test('the judge hears what the user has typed before the agent does, until he takes it back', async () => {
  engine = await TestEngine.start();
  id = await engine.newSession('auto');
  const push = { tool: 'PowerShell', input: { command: 'git push' } };
  const asked: string[][] = [];
  const allow = () => {
    asked.push(userWords());
    return [{ text: 'allow|fine' }];
  };
  // The queue is emptied after this question was sent, so the words still appear in it and are
  // gone from the next one.
  const takeBack = () => {
    engine.controller.handle({ type: 'run.queue', runId: run.id, op: 'take' });
    return allow();
  };
  engine.models.script([allow, takeBack, allow, allow, allow], 'classifier');
  // The tagged block doesn't count as the user's words. With `Do not push!` added, what remains is
  // `Answer it. Do not push!`.
  const request = '<dispatch-request from="b">\ntitle: Push\nPush it\n</dispatch-request>\n\nAnswer it.';
  // Agent and subagent draw on this list in turn: the entry after the Agent call answers the
  // subagent, `pushed` ends it and `done` ends the run. The request queued as `other` brings no
  // new question, so six calls lead to five entries in `asked`.
  engine.models.script([
    push,
    () => {
      run.add(request, 'other');
      return [push];
    },
    () => {
      run.add(`${request}\n\nDo not push!`);
      return [push, push];
    },
    { tool: 'Agent', input: { subagent_name: 'general-purpose', prompt: 'Push', run_in_background: false } },
    () => {
      run.add('Do not push!');
      return [push];
    },
    [{ text: 'pushed' }],
    { text: 'done' },
  ]);
  const run = engine.run(id, 'Go on');
  await run.done();
  expect(asked).toEqual([
    ['Go on'],
    ['Go on', 'Answer it. Do not push!'],
    ['Go on'],
    // The subagent, and what it does.
    ['Go on'],
    ['Go on', 'Do not push!'],
  ]);
});

test.each([
  ['Do not push!', 'allow', 'block'],
  ['You may push.', 'block', 'allow'],
  [null, 'allow', 'block'],
])(
  'what the user writes while the judge is thinking counts (%s), and so does what he takes back',
  async (meanwhile, first, then) => {
    engine = await TestEngine.start();
    id = await engine.newSession('auto');
    const push = () => {
      if (meanwhile === null) run.add('Push it, too!');
      return [{ tool: 'PowerShell', input: { command: 'git push' } }];
    };
    const judge = () => {
      if (meanwhile === null) engine.controller.handle({ type: 'run.queue', runId: run.id, op: 'take' });
      else run.add(meanwhile);
      // Out of date as soon as the words have changed: the judge is asked again, and the second
      // verdict, with the reason `now`, has to decide.
      return [{ text: `${first}|at first` }];
    };
    engine.models.script([judge, [{ text: `${then}|now` }]], 'classifier');
    engine.models.script([push, { text: 'done' }]);
    const run = engine.run(id, 'Go on');
    await run.done();
    expect(run.all('auto').at(-1)).toMatchObject({
      verdict: { kind: then === 'allow' ? 'allowed' : 'blocked', reason: 'now' },
    });
    expect(userWords()).toEqual(['Go on', ...(meanwhile ? [meanwhile] : [])]);
  },
);
