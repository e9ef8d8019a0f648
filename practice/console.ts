/*
 * Drives the application's window from the terminal: each typed line goes into the prompt box, and
 * what the page puts out is printed until the run ends. Before it reads a line, `runConsole`
 * connects, signs in and creates a session in a scratch folder. The prompt loop and the questions
 * about approvals draw on the same lines, and every wait draws on the same stream of outputs.
 */
import type { ChildProcess } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { DesktopApi } from '../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../src/shared/messages/engine-outputs.ts';
import type { PageRequest } from '../src/shared/messages/page-requests.ts';
import type { RunEvent } from '../src/shared/messages/run-events.ts';
import { shellCommandOf } from '../src/shared/prompt/shell-lines.ts';
import { connect } from './application.ts';
import { listenToPage } from './page-outputs.ts';

type Approval = Extract<RunEvent, { kind: 'approval' }>;

/** Many commands start no run. */
const commandMs = 3_000;

/**
 * The window without a display: every line typed here goes into its prompt box, the answer is printed,
 * and a picture of the window is kept.
 */
export async function runConsole(
  application: ChildProcess,
  dataRoot: string,
  /** Confirms the code of a sign-in; null when somebody has to do that himself. */
  approve: ((userCode: string) => void) | null,
): Promise<void> {
  const scratch = join(dataRoot, 'scratch');
  const picture = join(dataRoot, 'window.png');
  mkdirSync(scratch, { recursive: true });
  const { page } = await connect(dataRoot, application);
  const next = await listenToPage(page);
  // The output that was asked for but has not come yet. When a wait runs out of time, the promise
  // stays here for the next one; asking anew would leave its news to a promise that nobody reads.
  let coming: ReturnType<typeof next> | null = null;
  /** False when no run has begun in that time. */
  const until = async (
    wanted: (output: PageOutput) => boolean | Promise<boolean>,
    waitMs?: number,
  ): Promise<boolean> => {
    // One timer for the whole wait, which other outputs do not restart. It resolves to null, and
    // that is how the loop knows that the time is over.
    let over = waitMs === undefined ? null : sleep(waitMs, null);
    for (;;) {
      coming ??= next();
      const news = await (over ? Promise.race([coming, over]) : coming);
      if (!news) return false;
      coming = null;
      if ('output' in news) {
        // The limit is only for the beginning of a run. Once an event has come, the run may take
        // as long as it needs.
        if (news.output.type === 'run.event') over = null;
        if (await wanted(news.output)) return true;
      }
      if ('state' in news && news.state.kind === 'stopped') throw new Error('The engine has ended.');
    }
  };
  // The inner function runs in the page and sees no variables from here, so the request is passed
  // to it as an argument.
  const request = (wanted: PageRequest) =>
    page.evaluate(request => {
      const { oru } = globalThis as unknown as { oru: DesktopApi };
      oru.engine.request(request);
    }, wanted);

  await page.locator('#status-engine', { hasText: '준비됨' }).waitFor();
  await signIn(page, approve);
  await request({ type: 'session.create', cwd: scratch, model: null, mode: null });
  // Views of sessions in other folders do not count, so no line is typed before the new session is
  // shown.
  await until(output => output.type === 'session.view' && output.view?.cwd === scratch);
  console.error(
    `oru is ready. Type a prompt and press Enter; Ctrl+D ends. The window as it looks: ${picture}`,
  );

  const input = createInterface({ input: process.stdin });
  // Closing the input ends the loop below when the application is gone.
  application.once('exit', () => input.close());
  // Shared on purpose: while an approval is open, the next line typed is its answer and not a
  // prompt.
  const lines = input[Symbol.asyncIterator]();
  const answer = async ({ requestId, summary, detail }: Approval) => {
    console.error(`? ${[summary, detail].filter(Boolean).join('\n')}\nAllow this once? (y/n)`);
    // Anything that does not begin with y or Y denies, and so does the end of the input, which has
    // no value.
    const allowed = /^y/i.test((await lines.next()).value ?? '');
    await request({ type: 'approval.answer', requestId, answer: allowed ? 'once' : 'deny' });
  };
  for await (const line of lines) {
    if (line.trim() === '') continue;
    await page.locator('#prompt').fill(line);
    await page.locator('#prompt').press('Enter');
    // Ends the wait at `shell.done` or at the last event of a run. An approval is answered before
    // the next output is read, since `until` awaits this function.
    const follow = async (output: PageOutput) => {
      if (output.type === 'shell.done') process.stdout.write(`${output.output.trimEnd()}\n`);
      if (output.type !== 'run.event') return output.type === 'shell.done';
      if (output.event.kind === 'approval') await answer(output.event);
      return print(output.event);
    };
    // A line such as `/x`, or one whose shell command is empty, gets three seconds to start a run.
    // Any other line is waited for without a limit.
    const mayStartNothing = line.startsWith('/') || shellCommandOf(line.trim()) === '';
    const hasRun = await until(follow, mayStartNothing ? commandMs : undefined);
    await page.screenshot({ path: picture });
    if (hasRun) continue;
    console.error('That command starts no run: its answer stands in the picture of the window.');
    // The next line is for the prompt box again.
    if (await page.locator('dialog[open]').count()) await page.keyboard.press('Escape');
  }
  await page.close();
}

/** Signs in through the window, as a person would. After that the application does it by itself. */
async function signIn(page: Page, approve: ((userCode: string) => void) | null): Promise<void> {
  // Playwright calls this until it gives something truthy. No state yet, or the phase `restoring`,
  // keeps it waiting; any other phase is itself the result.
  const settled = await page.waitForFunction(async () => {
    const state = await (globalThis as unknown as { oru: DesktopApi }).oru.account.get();
    return state && state.phase !== 'restoring' && state.phase;
  });
  if ((await settled.jsonValue()) === 'signedIn') return;
  const login = page.locator('#login-screen');
  await login.getByRole('button', { name: '로그인' }).click();
  const code = await login.locator('output').innerText();
  if (approve) {
    approve(code);
    console.error('Signing in with the practice account, through the window.');
  } else console.error(`${await login.locator('.muted').first().innerText()}, ${code}`);
  // A timeout of 0 lifts Playwright's limit, as a person may take long to confirm the code.
  await login.waitFor({ state: 'hidden', timeout: 0 });
}

/** True when the run has ended. */
function print(event: RunEvent): boolean {
  if (event.kind === 'text') process.stdout.write(event.delta);
  if (event.kind === 'assistant_end') process.stdout.write('\n');
  if (event.kind === 'tool_start') process.stdout.write(`· ${event.name} ${event.summary}\n`);
  if (event.kind === 'done' && event.error) process.stdout.write(`${event.error}\n`);
  // A run that failed ends with `done` as well, so its error does not keep the console waiting.
  return event.kind === 'done';
}
