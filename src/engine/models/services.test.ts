/*
 * Runs whole sessions of a test engine against its own model server, which answers from a script
 * and records the requests. `connect` starts the engine and adds a row for each model, and `say`
 * runs one prompt and demands success. The tests then look at events, notices and recorded
 * requests. All share the variable `engine`, so a test has to call `connect` before anything else,
 * and the engine is closed after each test.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import { waiting } from '../../../testing/waiting.ts';
import { upsertModelRow } from './table/model-table.ts';
import { providerPresets } from './table/provider-presets.ts';

let engine: TestEngine;
afterEach(() => engine.close());

const image = { mediaType: 'image/png', data: 'AAAA' } as const;
/**
 * The path is that of the file which `connect` writes into the engine's folder.
 */
const read = { tool: 'Read', input: { file_path: 'a.md' } };

/** The engine with one model of each service that the test needs. */
async function connect(...models: [preset: string, id: string][]) {
  engine = await TestEngine.start({}, { thinking: { effort: 'medium' } });
  writeFileSync(join(engine.folder, 'a.md'), '# A\n');
  for (const [name, id] of models) {
    // A preset name that does not exist fails right here, when `undefined` is taken apart.
    const { provider, protocol } = providerPresets.find(preset => preset.name === name)!;
    // The address has to fit the protocol: for `openai` it includes `/v1`, for the others it is
    // the bare server.
    const baseUrl = protocol === 'openai' ? `${engine.models.url}/v1` : engine.models.url;
    upsertModelRow(join(engine.dataDir, 'settings.json'), { id, provider, protocol, baseUrl, key: 'k' });
  }
}

/** One run; whatever the service refuses for good is in `error`. */
async function say(sessionId: string, prompt: string, more: object = {}) {
  const run = engine.run(sessionId, prompt, more);
  const { reason, error } = await run.done();
  // The prompt stands on both sides so that a failure shows which turn of a long session it was.
  expect({ prompt, reason, error }).toEqual({ prompt, reason: 'success', error: null });
  // Whoever pays by tokens sees them, whatever the service was asked.
  expect(run.all('result').at(-1)?.input).toBeGreaterThan(0);
  return run;
}

test.each([
  ['anthropic', 'claude-opus-4.7'],
  ['anthropic', 'claude-opus-5.1'],
  ['anthropic', 'claude-haiku-4.5'],
  ['openai', 'gpt-5.6'],
  ['openai', 'gpt-5.4'],
  ['openai', 'gpt-5'],
  ['openai-compatible', 'deepseek-v4'],
  ['openai-compatible', 'kimi-k2.5'],
  ['openai-compatible', 'gemini-3-pro'],
  ['openai-compatible', 'openrouter/gemini-3-pro'],
  ['openai-compatible', 'groq/gpt-oss-120b'],
  ['openai-compatible', 'mistral-large'],
  ['openai-compatible', 'magistral-medium'],
  ['openai-compatible', 'vllm/mistral-small'],
  ['openai-compatible', 'llama.cpp/mistral-small'],
  ['ollama', 'practice-1'],
  ['litellm', 'litellm/claude-opus-4.7'],
  ['litellm', 'litellm/gemini-3-pro'],
])('%s: all that a session does goes through with %s', async (preset, id) => {
  // Where the model under test is one of the other two, its row is simply written again with the
  // same values.
  await connect([preset, id], ['openai-compatible', 'deepseek-v4'], ['openai-compatible', 'mistral-large']);
  const { models } = engine;
  const session = await engine.newSession('default', id);
  // Each inner list is one answer, and an answer with a tool call leads to a further request. So
  // `hello` takes the first and `read it` the other three; the prompt with the image is left to
  // what the server says without a script.
  models.script([
    [{ thinking: 'hm' }, { text: 'hello' }],
    [{ thinking: 'I look' }, read],
    [{ thinking: 'two' }, read, read],
    [{ text: 'read' }],
  ]);
  await say(session, 'hello');
  await say(session, 'read it');
  await say(session, 'what is this?', { images: [image] });

  // The second answer hangs for a minute after its text, so the run is surely still open when it
  // is cancelled.
  models.script([
    [{ thinking: 'long' }, read],
    [{ thinking: 'still' }, { text: 'so' }, { wait: 60_000 }],
  ]);
  // Not through `say`, which would demand success of a run that is to be interrupted.
  const stopped = engine.run(session, 'tell me');
  await stopped.until('text');
  engine.controller.handle({ type: 'run.cancel', runId: stopped.id });
  expect(await stopped.done()).toMatchObject({ reason: 'interrupted' });
  // The conversation now holds an answer that was cut off, and the service has to take it all the
  // same.
  await say(session, 'go on');

  // Typed while a tool runs.
  models.script([[read], [{ text: 'yes' }]]);
  await say(session, 'look again', { queued: [waiting('and be quick')] });

  // What is read again from the disk is as good.
  engine.restart();
  // Each model gets the thinking and the paired tool calls of those before it. The model under
  // test comes last, and so has to take back a conversation that others have continued.
  for (const other of ['practice-1', 'deepseek-v4', 'mistral-large', id]) {
    models.script([[{ thinking: 'mine' }, read, read], [{ text: 'as you see' }]]);
    await say(session, `you are ${other}`, { model: other });
  }

  const command = { tool: 'PowerShell', input: { command: 'touch b.md', description: 'x' } };
  models.script([[command], [{ text: 'done' }]]);
  // That the run succeeds would not show that the command was judged, so the verdict is read from
  // the events.
  const judged = await say(session, 'run it', { mode: 'auto' });
  expect(judged.all('auto').at(-1)?.verdict).toMatchObject({ kind: 'allowed' });

  const { prompt } = await engine.ask(
    { type: 'goal.set', sessionId: session, objective: 'it is read' },
    'goal.started',
  );
  models.script([[read], [{ text: 'done' }]]);
  await say(session, prompt);
  // The last view counts, since earlier ones may show the goal before it was reached.
  const { record } = engine.outputs.findLast(output => output.type === 'goal.view')!.view;
  expect(record).toMatchObject({ status: 'complete' });

  const compacted = await engine.ask(
    { type: 'session.compact', sessionId: session, directive: 'keep it short' },
    'session.continued',
  );
  expect(compacted.error).toBeNull();
  // The conversation goes on in the session that `to` names, and the service has to accept its
  // shortened start as well.
  await say(compacted.to!, 'and now?');
});

const notices = (run: { all(kind: 'notice'): { text: string }[] }) =>
  run.all('notice').map(({ text }) => text);

test('what a service has refused is not sent to it again, and the user hears what it did not get', async () => {
  await connect(['openai-compatible', 'deepseek-v4'], ['openai-compatible', 'mistral-large']);
  // Empties the record while counting, so each call gives the requests since the one before.
  const sent = () => engine.models.requests.splice(0).length;
  for (const [id, first] of [
    ['deepseek-v4', 2],
    ['mistral-large', 2],
  ] as const) {
    const session = await engine.newSession('default', id);
    // Drops what was recorded before the first prompt, the other model's round included.
    sent();
    const told = notices(await say(session, 'what is this?', { images: [image] }));
    // Two requests: one that is refused and one that goes through. Only `deepseek-v4` loses the
    // image by it, so only there is the user told.
    expect(sent()).toBe(first);
    // The image is still in the conversation. No new notice and a single request show that the
    // refusal was remembered.
    expect(notices(await say(session, 'and now?'))).toEqual([]);
    expect(sent()).toBe(1);
    expect(told).toEqual(
      id === 'deepseek-v4' ? ['이 모델은 이미지를 받지 않아 이미지 1개를 빼고 보냈습니다'] : [],
    );
  }
});

test.each([
  ['deepseek-v4', 'reasoning_content', 'I look'],
  ['groq/gpt-oss-120b', 'reasoning', 'I look'],
  ['openrouter/gemini-3-pro', 'reasoning_details', [{ text: 'I look' }, { type: 'reasoning.encrypted' }]],
  ['magistral-medium', 'content', [{ type: 'thinking', thinking: [{ type: 'text', text: 'I look' }] }]],
])(
  '%s has its thinking back as %s, also after a new start, and nobody else has it',
  async (id, name, value) => {
    await connect(['openai-compatible', id], ['openai-compatible', 'vllm/mistral-small']);
    const session = await engine.newSession('default', id);
    engine.models.script([[{ thinking: 'I ' }, { thinking: 'look' }, read], [{ text: 'read' }]]);
    await say(session, 'read it');
    engine.restart();
    await say(session, 'and?');
    const sent = () => engine.models.requests.at(-1)!.body.messages;
    expect(sent().find((message: { tool_calls?: object }) => message.tool_calls)).toMatchObject({
      [name]: value,
    });
    await say(session, 'and you?', { model: 'vllm/mistral-small' });
    // Searches the messages as text, so the thinking is found under whatever name it might be
    // sent.
    expect(JSON.stringify(sent())).not.toContain('I look');
  },
);

test('an Ollama model that cannot see its tools, or takes none, is named before it answers nonsense', async () => {
  await connect(['ollama', 'qwen3:8b'], ['ollama', 'deepseek-r1:14b']);
  const session = await engine.newSession('default', 'qwen3:8b');
  const run = await say(session, 'hello');
  expect(notices(run)).toEqual([
    expect.stringMatching(/4,096토큰 가운데 지침과 도구가 \d,\d{3}토큰.*Context length/),
  ]);
  // A missing notice would give -1 and pass here; the check above has already ruled that out.
  expect(run.events.findIndex(({ kind }) => kind === 'notice')).toBeLessThan(
    run.events.findIndex(({ kind }) => kind === 'text'),
  );
  // Ollama takes settings for a request in `options`. The engine warns of the short context but
  // does not change it by itself.
  expect(engine.models.requests.some(({ body }) => body?.options)).toBe(false);
  expect(notices(await say(session, 'hello again'))).toEqual([]);

  // Run directly, because this model is meant to end in an error.
  const { error } = await engine.run(session, 'hello', { model: 'deepseek-r1:14b' }).done();
  expect(error).toMatch(/도구를 쓰지 못해.*: deepseek-r1:14b$/);
});
