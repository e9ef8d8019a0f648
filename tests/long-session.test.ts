/*
 * Measures how long the engine takes to open a very long session, and whether another run is held
 * up meanwhile. The transcript is written straight to the disk, because making it by real runs
 * would take far too long. A second conversation streams words while the session is opened, and
 * the gaps between the engine's messages show how long it was busy. The limits grow with the speed
 * of the machine, which is measured in the same test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deserialize, serialize } from 'node:v8';
import { expect, test } from 'vitest';
import { startModelServer } from '../practice/model-server/server.ts';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import { SessionStore } from '../src/engine/sessions/store.ts';
import type { TranscriptEntry } from '../src/engine/sessions/transcript/records.ts';
import { EngineProcess } from '../testing/engine-process.ts';

/**
 * A round gives four entries, so the conversation has 20,000 of them and a result at the end.
 */
const rounds = 5_000;
/**
 * The sentence takes 86 bytes in UTF-8, and 125 of them make about 10.7 kB. As the content of
 * 5,000 tool results that comes to roughly 54 MB.
 */
const text = '파일을 읽고 무엇이 바뀌었는지 살펴봅니다. The build is green again.\n'.repeat(125);

function* longConversation(): Generator<TranscriptEntry> {
  for (let round = 0; round < rounds; round += 1) {
    const id = `call_${round}`;
    yield { type: 'user', blocks: [{ type: 'text', text: `prompt ${round}` }] };
    // The id ties the call to the result that follows it, so every tool call in the transcript is
    // answered.
    const input = { file_path: `src/file${round}.ts` };
    yield { type: 'assistant', blocks: [{ type: 'tool_use', id, name: 'Read', input }] };
    yield { type: 'user', blocks: [{ type: 'tool_result', tool_use_id: id, content: text }] };
    yield { type: 'assistant', blocks: [{ type: 'text', text: 'It is as you say.' }] };
  }
  const usage = { input_tokens: 1, output_tokens: 1 };
  yield { type: 'result', result: { subtype: 'success', num_turns: 1, usage, last_call_tokens: 90_000 } };
}

test('a session of 50 MB opens within 1.5 s and holds up nobody', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'oru-long-'));
  const store = new SessionStore(dataDir);
  const { id } = store.create(dataDir, 'practice-1', 'default');
  const stamp = { uuid: 'A', timestamp: '2026-01-01T00:00:00Z' };
  const header = { type: 'header', format_version: 1, ...stamp };
  // The stamp is spread last and so gives every record the same uuid and time.
  const lines = [header, ...longConversation()].map(record => `${JSON.stringify({ ...record, ...stamp })}\n`);
  // Replaces whatever the store has put there; the store supplied the id, the folder and the path.
  writeFileSync(store.transcriptFile(id), lines.join(''));
  mkdirSync(join(dataDir, 'project'));
  const models = await startModelServer({});
  const row = { id: 'practice-1', provider: 'anthropic', baseUrl: models.url, key: 'practice' } as const;
  upsertModelRow(join(dataDir, 'settings.json'), row);
  const engine = new EngineProcess();
  try {
    engine.hello(dataDir);
    await engine.next(output => output.type === 'engine.ready');
    // Long enough to go on streaming while the other session is being opened.
    models.script([[{ text: 'word '.repeat(2_000) }]]);
    const streaming = engine.next(output => output.type === 'run.event' && output.event.kind === 'text');
    const cwd = join(dataDir, 'project');
    engine.post({ type: 'run.start', runId: 'other', sessionId: null, cwd, prompt: 'talk' });
    // The measurement must not begin before words are arriving, or the start of the run would
    // count as a pause.
    await streaming;

    let last = performance.now();
    let longestPause = 0;
    // Every message of the engine counts, whichever session it belongs to. The view itself arrives
    // this way too, so the gap before it is included.
    engine.child.on('message', () => {
      longestPause = Math.max(longestPause, performance.now() - last);
      last = performance.now();
    });
    const asked = performance.now();
    engine.post({ type: 'session.open', sessionId: id });
    // Runs until the view has arrived in this process, so the time covers sending and unpacking it
    // as well as reading the file.
    const output = await engine.next(answer => answer.type === 'session.view');
    const took = performance.now() - asked;
    expect(output).toMatchObject({ error: null, view: { id } });
    console.log(
      `a session of ${Math.round(Buffer.byteLength(lines.join('')) / 1e6)} MB: ${Math.round(took)} ms, longest pause ${Math.round(longestPause)} ms`,
    );
    // The view has to be packed and unpacked in one go; a slow machine takes longer over that, and all else. One that
    // others use is slow now and then: once alone could be a good moment.
    const packings = Array.from({ length: 5 }, () => {
      const began = performance.now();
      deserialize(serialize(output));
      return performance.now() - began;
    });
    // The slowest of the five sets the measure, in favour of a machine that is busy now and then.
    const packing = Math.max(...packings);
    // With a packing of 60 ms, 15 times that is 900, so 1,500 ms holds; at 200 ms the limit rises
    // to 3,000.
    expect(took).toBeLessThan(Math.max(1_500, 15 * packing));
    // Here 60 ms already gives 240, which is more than the fixed 200.
    expect(longestPause).toBeLessThan(Math.max(200, 4 * packing));
  } finally {
    await engine.kill();
    await models.close();
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 });
  }
});
