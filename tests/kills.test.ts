/*
 * Kills a real engine process at random moments and checks that the lines which stood whole in a
 * transcript beforehand are still there. The rounds share one data folder, one model server and
 * three sessions, so every later engine has to open what a killed one left behind. Within a round
 * the order matters: the engine gets ready, the sessions are opened, runs are started, the files
 * are read, and then comes the kill.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startModelServer } from '../practice/model-server/server.ts';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import type { EngineOutput } from '../src/shared/messages/engine-outputs.ts';
import { EngineProcess } from '../testing/engine-process.ts';

// ORU_KILLS=200 makes a long trial of it.
const kills = Number(process.env.ORU_KILLS ?? 20);
/**
 * The upper bound, in milliseconds, of the random wait between starting the runs and the kill.
 */
const longestWait = 120;

/**
 * Drops a last line that is still being written: 'a\nb' becomes 'a\n'. Without any line break
 * lastIndexOf gives -1, the slice ends at 0 and nothing is left.
 */
const wholeLines = (text: string) => text.slice(0, text.lastIndexOf('\n') + 1);

test(`an engine killed at any moment (${kills} times) loses nothing that was said`, {
  timeout: 600_000,
}, async () => {
  const base = mkdtempSync(join(tmpdir(), 'oru-kills-'));
  const dataDir = join(base, 'data');
  const folder = join(base, 'project');
  mkdirSync(dataDir);
  mkdirSync(folder);
  const models = await startModelServer({ instant: true });
  writeFileSync(join(dataDir, 'settings.json'), '{"permissionMode":"acceptEdits"}');
  const row = { id: 'practice-1', provider: 'anthropic', baseUrl: models.url, key: 'practice' } as const;
  upsertModelRow(join(dataDir, 'settings.json'), row);
  const transcript = (id: string) => join(dataDir, 'sessions', id, 'transcript.jsonl');
  const read = (id: string) => readFileSync(transcript(id), 'utf8');
  // The run thinks, writes a file and reads it, so a kill can fall between a tool call and its
  // result as well as within an answer.
  const script =
    'practice: [{"thinking":"hm"},{"tool":"Write","input":{"file_path":"a","content":"x"}},{"tool":"Read","input":{"file_path":"a"}}]';

  let sessions: string[] = [];
  let runs = 0;
  try {
    // Runs once more than there are kills to survive: 20 makes 21 rounds. The last one waits for
    // its runs to succeed, which proves that the sessions can still be used after all the kills
    // before it.
    for (let round = 0; round <= kills; round += 1) {
      const engine = new EngineProcess();
      engine.hello(dataDir);
      await engine.next(output => output.type === 'engine.ready');
      if (round === 0) {
        for (let count = 0; count < 3; count += 1) {
          engine.post({ type: 'session.create', cwd: folder, model: null, mode: 'acceptEdits' });
          const made = await engine.next(output => output.type === 'session.view');
          // Filled in the first round alone; later rounds open the same ids again.
          sessions = [...sessions, (made as EngineOutput & { type: 'session.view' }).view!.id];
        }
      }
      // What stood there whole when a run was told to be done, or just before the kill.
      const safe = new Map<string, string>();
      for (const id of sessions) {
        engine.post({ type: 'session.open', sessionId: id });
        const { view, error } = (await engine.next(
          output => output.type === 'session.view',
        )) as EngineOutput & {
          type: 'session.view';
        };
        expect(error).toBeNull();
        expect(view!.id).toBe(id);
      }
      for (const sessionId of sessions) {
        runs += 1;
        const runId = `run${runs}`;
        // Waiting starts before the run is posted, so a quick end cannot slip past.
        const done = engine.next(
          output => output.type === 'run.event' && output.runId === runId && output.event.kind === 'done',
        );
        engine.post({ type: 'run.start', runId, sessionId, cwd: folder, prompt: script });
        // In the last round this promise is awaited, so a failed expectation fails the test.
        // Earlier runs may be cut off, and the empty handler there keeps a rejection from going
        // unhandled.
        const finished = done.then(output => {
          safe.set(sessionId, wholeLines(read(sessionId)));
          const { event } = output as EngineOutput & { type: 'run.event' };
          expect(event).toMatchObject({ reason: 'success', error: null });
        });
        // The service refuses a conversation that was not mended, and then this fails.
        if (round === kills) await finished;
        else finished.catch(() => {});
      }
      await sleep(Math.random() * longestWait);
      // Takes the place of what was noted at the end of a run, so the comparison covers the latest
      // whole lines.
      for (const id of sessions) safe.set(id, wholeLines(read(id)));
      await engine.kill();
      // The start is compared, not the whole text: the engine may have written more between the
      // reading and its death.
      for (const [id, text] of safe) expect(read(id).startsWith(text)).toBe(true);
    }
  } finally {
    await models.close();
    rmSync(base, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  }
});
