/*
 * Drives the decider with scripted verdicts in place of a real classifier and checks what it
 * answers, what it remembers and when it switches itself off. Most tests pass a sequence of calls
 * through one decider, since its block counters, remembered verdicts and noted calls carry over
 * from one decision to the next. The last two tests check the texts that serve as cache key and
 * scope.
 */
import { expect, test } from 'vitest';
import { AutoModeDecider, type AutoModeOffCause, autoModeCacheKey, autoModeScope } from './auto-mode.ts';

/** Asks about one call after another; the verdicts are "a" for allow, "b" for block, "f" for a failure. */
async function judge(decider: AutoModeDecider, verdicts: string, key: string | null = null, scope = 's') {
  const causes: AutoModeOffCause[] = [];
  const kinds: string[] = [];
  // One at a time, since a decider handles a single question at once and the order of verdicts
  // decides the counts.
  for (const verdict of verdicts) {
    const classify = async () => {
      if (verdict === 'f') throw new Error('no answer from https://a.example/?key=1');
      return { allow: verdict === 'a', reason: 'because' };
    };
    const decision = await decider.decide({ tool: 'x', input: {} }, key, scope, classify, cause =>
      causes.push(cause),
    );
    kinds.push(decision.kind);
  }
  return { causes, kinds };
}

// An allowed call ends a row of blocks, but a failure does not: in "bbfb" the last block is the
// third in a row. Six blocks report one cause, as nothing is judged once it is off. Nine times
// "bba" gives 18 blocks, so two more reach the total of 20 with only two in a row.
test.each([
  ['bbabb', []],
  ['bbfb', ['consecutive']],
  ['bbbbbb', ['consecutive']],
  [`${'bba'.repeat(9)}bb`, ['total']],
  [`${'bba'.repeat(9)}b`, []],
])('%s switches off: %j', async (verdicts, expected) => {
  expect((await judge(new AutoModeDecider(), verdicts)).causes).toEqual(expected);
});

test('Switched off, it asks until auto mode is chosen anew', async () => {
  const decider = new AutoModeDecider();
  // The third block is still answered as blocked; the switch shows from the next call on, where
  // even an allowing verdict is not asked for.
  expect((await judge(decider, 'bbba')).kinds).toEqual(['blocked', 'blocked', 'blocked', 'ask']);
  decider.reset();
  expect((await judge(decider, 'bba')).kinds).toEqual(['blocked', 'blocked', 'allowed']);
});

test('An allowed call is remembered until the user speaks or the rules change', async () => {
  const decider = new AutoModeDecider();
  const kinds = async (verdicts: string, scope?: string) =>
    (await judge(decider, verdicts, 'key', scope)).kinds;
  // The second call is answered from memory, so its "b" is never read.
  expect(await kinds('ab')).toEqual(['allowed', 'allowed']);
  expect(await kinds('b', 'other rules')).toEqual(['blocked']);
  // Going back to the first scope does not bring its verdicts back: every change of scope clears
  // them, so "a" has to be judged again.
  expect(await kinds('ab')).toEqual(['allowed', 'allowed']);
  decider.noteUser('stop that');
  expect(await kinds('b')).toEqual(['blocked']);
});

test('An allowed command is judged anew once files were written: it may run them', async () => {
  const decider = new AutoModeDecider();
  const write = 'Write\0{}';
  const command = 'PowerShell\0{"command":"node build.js"}';
  const ask = async (verdict: string, key: string) => (await judge(decider, verdict, key)).kinds[0];
  // Both are stored under the tool named before the \0 of the key, and that name later decides
  // which of them is forgotten.
  for (const key of [write, command]) await ask('a', key);
  decider.noteCall('Read', {});
  expect(await ask('b', command)).toBe('allowed');
  decider.noteCall('Write', { file_path: 'build.js' });
  // The block shows that the command was judged again; the write is still answered from memory.
  expect([await ask('b', command), await ask('b', write)]).toEqual(['blocked', 'allowed']);
});

test('nor is it remembered once another command has run, which may have replaced what it runs', async () => {
  const decider = new AutoModeDecider();
  const judged: string[] = [];
  const build = 'node build.js';
  for (const command of [build, build, 'cp new.js build.js', build]) {
    // push returns the new length, so this always allows and also records that the judge was
    // asked.
    const classify = async () => ({ allow: judged.push(command) > 0, reason: '' });
    await decider.decide(
      { tool: 'PowerShell', input: { command } },
      `PowerShell\0${command}`,
      's',
      classify,
      () => {},
    );
  }
  // The second build came from memory. Allowing the copy dropped it, so the third was judged
  // again.
  expect(judged).toEqual([build, 'cp new.js build.js', build]);
});

test('A verdict for an older conversation is used but not remembered', async () => {
  const decider = new AutoModeDecider();
  const late = async () => {
    // The message arrives while the verdict is pending and moves the generation on, so the verdict
    // is returned but not stored.
    decider.noteUser('no more of that');
    return { allow: true, reason: '' };
  };
  expect((await decider.decide({ tool: 'x', input: {} }, 'key', 's', late, () => {})).kind).toBe('allowed');
  expect((await judge(decider, 'b', 'key')).kinds).toEqual(['blocked']);
});

test('What the judge blocks since he cannot see the whole of it is asked, and switches nothing off', async () => {
  const decider = new AutoModeDecider();
  // 2001 characters are over the limit of 2000 for what is shown of a call.
  decider.noteCall('Write', { file_path: 'move.js', content: 'x'.repeat(2001) });
  const causes: AutoModeOffCause[] = [];
  const ask = (command: string) =>
    decider.decide(
      { tool: 'PowerShell', input: { command } },
      null,
      's',
      async () => ({ allow: false, reason: 'cut' }),
      cause => causes.push(cause),
    );
  const reason = 'too long for the auto classifier to see whole; cut';
  // Three blocks in a row would switch auto mode off if these were counted.
  for (let n = 0; n < 3; n += 1) expect(await ask('node move.js')).toEqual({ kind: 'ask', reason });
  // "remove.js" does not name "move.js", as whole words are compared. These two are real blocks,
  // one short of the limit.
  for (const other of ['git push', 'node remove.js'])
    expect(await ask(other)).toEqual({ kind: 'blocked', reason: 'cut' });
  expect(causes).toEqual([]);
});

// The list grows to 45 and the 46th call cuts it to 30. Fifteen more fill it again at 61, and the
// 62nd cuts it once more.
test.each([
  [45, 45],
  [46, 30],
  [61, 45],
  [62, 30],
])('Of %i calls the classifier gets the last %i, and its failure becomes a question', async (made, kept) => {
  const decider = new AutoModeDecider();
  for (let n = 1; n <= made; n += 1) {
    decider.noteUser(`m${n}`);
    decider.noteCall('t', { n });
  }
  const decision = await decider.decide(
    { tool: 'x', input: {} },
    null,
    's',
    async ({ userMessages, history }) => {
      // A mismatch here throws inside the classifier and is caught by the decider, so it shows up
      // as a wrong reason in the last expectation.
      expect([userMessages.length, userMessages[0], history.length, history[0]]).toEqual([
        20,
        `m${made - 19}`,
        kept,
        { tool: 't', input: { n: made - kept + 1 } },
      ]);
      throw new Error('POST (https://a.example/?key=1) failed');
    },
    () => {},
  );
  expect(decision).toEqual({
    kind: 'ask',
    reason: 'the auto-mode classifier could not decide: POST (<url>) failed',
  });
});

test('Only calls that stay in the folder are remembered, whatever the order of their fields', () => {
  const key = (input: { [field: string]: unknown }) =>
    autoModeCacheKey('t', input, path => !path.startsWith('..'));
  // Undefined is dropped as a field but becomes null in a list, where it holds a position. An
  // empty path counts as inside.
  expect(key({ b: [1, undefined], a: undefined, path: '' })).toBe('t\0{"b":[1,null],"path":""}');
  expect(key({ path: '', b: [1, null] })).toBe(key({ b: [1, null], path: '' }));
  // A place that is no string cannot be checked, so it gives no key either.
  expect([key({ directory: '../x' }), key({ cwd: 5 })]).toEqual([null, null]);
});

test('Rules moved to another list are another scope', () => {
  const scope = (allow: string[], ask: string[]) => autoModeScope('id', 'auto', { allow, ask, deny: [] }, []);
  // Joined with one separator for everything, both would hold just "a" and "b" in the same order.
  expect(scope(['a'], ['b'])).not.toBe(scope(['a', 'b'], []));
});
