/*
 * Tests through a whole engine that the hooks a folder has had go on refusing after its settings
 * have changed, until the user agrees to the new ones or the agreement is taken back. Most tests
 * write settings, agree, run once, change the files and run again; `refusal` boils each run down
 * to one text or null. The first run is needed, since `folderGuards` carries on only hooks that
 * are recorded as having run.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import { takeBack } from '../../node/settings/agreements.ts';

let engine: TestEngine;
beforeEach(async () => {
  engine = await TestEngine.start();
  // Exit code 2 is the one that blocks, and what stands on stderr becomes the reason.
  write('check.sh', 'echo closed >&2; exit 2');
});
afterEach(() => engine.close());

function write(file: string, content: string): void {
  const path = join(engine.folder, file);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/** What the folder's settings say from now on. */
const bring = (hooks: object, more = {}) => write('.oru/config.json', JSON.stringify({ hooks, ...more }));
const onTool = (command: string) => ({ PreToolUse: [{ matcher: 'Write', command }] });
const onPrompt = (command: string) => ({ UserPromptSubmit: [{ command }] });

type Refusal = string | null;

/** Why a write is refused, or the whole run. */
async function refusal(): Promise<Refusal> {
  rmSync(join(engine.folder, 'a.txt'), { force: true });
  engine.models.script([{ tool: 'Write', input: { file_path: 'a.txt', content: 'a' } }, { text: 'ok' }]);
  const run = engine.run(await engine.newSession('acceptEdits'), 'write');
  const { reason, error } = await run.done();
  // A refused prompt ends the run before any tool is called. The `tool_end` below is therefore
  // read only after a run that succeeded.
  if (reason !== 'success') return error ?? reason;
  const { isError, preview } = run.all('tool_end')[0]!;
  return isError ? preview : null;
}

const closed = 'denied by hook: closed';
const gone =
  "denied by hook: its script is gone (check.sh), and the user has yet to agree to the folder's new hooks";

// Old hooks stay only for events where something new waits. In the second row the new hook is for
// prompts, so nothing waits for PreToolUse and the removed `check.sh` lets the write through. In
// the third row the file itself is not read, which counts as waiting for both events.
test.each<[what: string, before: object, after: object, more: object, refused: [Refusal, Refusal]]>([
  ['is another', onTool('sh check.sh'), onTool('sh ./check.sh'), {}, [closed, closed]],
  ['is gone', onTool('sh check.sh'), onPrompt('true'), {}, [closed, null]],
  [
    'is in a file that is not read',
    onTool('sh check.sh'),
    onTool('true'),
    { permissions: {} },
    [closed, closed],
  ],
  [
    'is another, for prompts',
    onPrompt('sh check.sh'),
    onPrompt('true'),
    {},
    ['prompt blocked by hook: closed', 'prompt blocked by hook: closed'],
  ],
])('after a pull a hook that was agreed to %s', async (_, before, after, more, refused) => {
  bring(before);
  engine.agree();
  const first = await refusal();
  bring(after, more);
  engine.restart();
  expect([first, await refusal()]).toEqual(refused);
  // It goes on, too, when the next run begins with it.
  expect(await refusal()).toBe(refused[1]);
  // With no agreement left, neither the new hook nor the one that ran last may refuse.
  takeBack(engine.dataDir, engine.folder, []);
  expect(await refusal()).toBe(null);
});

const speaking = (code: number) => `[ -f check.sh ] || { echo no check.sh >&2; exit ${code}; }; sh check.sh`;

// The third hook shows why the exit code counts: once the script is gone, `grep` finds no "closed"
// and the hook ends with 1. With `speaking(0)` the code is 0, and only the file name in the output
// gives it away. `missing.sh` was not there when the files of its command were collected, so it
// cannot count as missed.
test.each<[hook: object, refused: [Refusal, Refusal]]>([
  [onTool('bash check.sh'), [closed, gone]],
  // As Git's bash sees PowerShell end.
  [onTool(speaking(0)), [closed, gone]],
  [onTool('bash "$PWD/check.sh" 2>&1 1>/dev/null | grep closed >&2 && exit 2 || exit 1'), [closed, gone]],
  // It has never worked.
  [onTool('bash missing.sh'), [null, null]],
  // No run is refused.
  [onPrompt(speaking(2)), ['prompt blocked by hook: closed', null]],
])('when the script has moved together with the hook %j', async (hook, refused) => {
  bring(hook);
  engine.agree();
  const first = await refusal();
  bring({ PreToolUse: [{ command: 'sh new.sh' }], UserPromptSubmit: [{ command: 'sh new.sh' }] });
  renameSync(join(engine.folder, 'check.sh'), join(engine.folder, 'new.sh'));
  expect([first, await refusal()]).toEqual(refused);
  // After the yes both events run `new.sh`. The prompt hook comes first, hence its text and not
  // that of the tool.
  engine.agree();
  expect(await refusal()).toBe('prompt blocked by hook: closed');
});

test('a hook that stands in both files of the folder runs once', async () => {
  const hooks = { UserPromptSubmit: [{ command: 'echo prompt >> ran' }], ...onTool('echo tool >> ran') };
  bring(hooks);
  write('.oru/config.local.json', JSON.stringify({ hooks }));
  engine.agree();
  expect(await refusal()).toBe(null);
  // Had each file's copy run, there would be four lines.
  expect(readFileSync(join(engine.folder, 'ran'), 'utf8')).toBe('prompt\ntool\n');
});

test('a pull in the midst of a run opens nothing either', async () => {
  bring(onTool('bash check.sh'));
  engine.agree();
  const call = { tool: 'Write', input: { file_path: 'a.txt', content: 'a' } };
  // Called when the model is asked for its second answer, so the files change between two tool
  // calls of one run. The same write is then tried again under the old guard, whose script has
  // just moved.
  const pull = () => {
    bring(onTool('bash new.sh'));
    renameSync(join(engine.folder, 'check.sh'), join(engine.folder, 'new.sh'));
    return [call];
  };
  engine.models.script([call, pull, { text: 'ok' }]);
  const run = engine.run(await engine.newSession('acceptEdits'), 'write');
  await run.done();
  expect(run.all('tool_end').map(({ preview }) => preview)).toEqual([closed, gone]);
});
