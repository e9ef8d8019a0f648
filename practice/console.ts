import type { ChildProcess } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { DesktopApi } from '../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../src/shared/messages/engine-outputs.ts';
import type { RunEvent } from '../src/shared/messages/run-events.ts';
import { connect } from './application.ts';

/**
 * The window without a display: every line typed here goes into its prompt box, the answer is printed,
 * and a picture of the window is kept.
 */
export async function runConsole(application: ChildProcess, dataRoot: string): Promise<void> {
  const scratch = join(dataRoot, 'scratch');
  const picture = join(dataRoot, 'window.png');
  mkdirSync(scratch, { recursive: true });
  const { browser, page } = await connect(dataRoot, application);

  let runEnded = () => {};
  let sessionShown = () => {};
  const shown = new Promise<void>(resolve => {
    sessionShown = resolve;
  });
  await page.exposeFunction('tellConsole', (output: PageOutput) => {
    if (output.type === 'session.view' && output.view?.cwd === scratch) sessionShown();
    if (output.type === 'run.event' && print(output.event)) runEnded();
  });
  await page.evaluate(folder => {
    const { oru, tellConsole } = globalThis as unknown as {
      oru: DesktopApi;
      tellConsole: (output: PageOutput) => void;
    };
    oru.engine.onOutput(tellConsole);
    const create = () => oru.engine.request({ type: 'session.create', cwd: folder, model: null, mode: null });
    let created = false;
    oru.engine.onState(state => {
      if (state.kind !== 'ready' || created) return;
      created = true;
      create();
    });
  }, scratch);
  await shown;
  console.error(`oru is ready. Type a prompt and press Enter; Ctrl+D ends. The window as it looks: ${picture}`);

  for await (const line of createInterface({ input: process.stdin })) {
    if (line.trim() === '') continue;
    const done = new Promise<void>(resolve => {
      runEnded = resolve;
    });
    await page.locator('#prompt').fill(line);
    await page.locator('#prompt').press('Enter');
    await done;
    await page.screenshot({ path: picture });
  }
  await page.close();
  await browser.close().catch(() => {});
}

/** True when the run has ended. */
function print(event: RunEvent): boolean {
  if (event.kind === 'text') process.stdout.write(event.delta);
  if (event.kind === 'assistant_end') process.stdout.write('\n');
  if (event.kind === 'tool_start') process.stdout.write(`· ${event.name} ${event.summary}\n`);
  if (event.kind === 'done' && event.error) process.stdout.write(`${event.error}\n`);
  return event.kind === 'done';
}
