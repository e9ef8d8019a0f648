import type { ChildProcess } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { DesktopApi } from '../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../src/shared/messages/engine-outputs.ts';
import type { RunEvent } from '../src/shared/messages/run-events.ts';
import { connect } from './application.ts';
import { listenToPage } from './page-outputs.ts';

/**
 * The window without a display: every line typed here goes into its prompt box, the answer is printed,
 * and a picture of the window is kept.
 */
export async function runConsole(application: ChildProcess, dataRoot: string): Promise<void> {
  const scratch = join(dataRoot, 'scratch');
  const picture = join(dataRoot, 'window.png');
  mkdirSync(scratch, { recursive: true });
  const { page } = await connect(dataRoot, application);
  const next = await listenToPage(page);
  const until = async (wanted: (output: PageOutput) => boolean) => {
    for (;;) {
      const news = await next();
      if ('output' in news && wanted(news.output)) return;
    }
  };

  await page.locator('#status-engine', { hasText: '준비됨' }).waitFor();
  await page.evaluate(cwd => {
    const { oru } = globalThis as unknown as { oru: DesktopApi };
    oru.engine.request({ type: 'session.create', cwd, model: null, mode: null });
  }, scratch);
  await until(output => output.type === 'session.view' && output.view?.cwd === scratch);
  console.error(
    `oru is ready. Type a prompt and press Enter; Ctrl+D ends. The window as it looks: ${picture}`,
  );

  for await (const line of createInterface({ input: process.stdin })) {
    if (line.trim() === '') continue;
    await page.locator('#prompt').fill(line);
    await page.locator('#prompt').press('Enter');
    await until(output => output.type === 'run.event' && print(output.event));
    await page.screenshot({ path: picture });
  }
  await page.close();
}

/** True when the run has ended. */
function print(event: RunEvent): boolean {
  if (event.kind === 'text') process.stdout.write(event.delta);
  if (event.kind === 'assistant_end') process.stdout.write('\n');
  if (event.kind === 'tool_start') process.stdout.write(`· ${event.name} ${event.summary}\n`);
  if (event.kind === 'done' && event.error) process.stdout.write(`${event.error}\n`);
  return event.kind === 'done';
}
