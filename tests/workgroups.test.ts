/*
 * Plays one long scenario: an orchestrator session starts two background members, hands out work,
 * loses its host to a kill, and is reopened to see the work finished. The dispatch service runs in
 * the test process, so it outlives that host.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ended } from '../practice/application.ts';
import { type DispatchService, startDispatchService } from '../practice/dispatch-service/server.ts';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';

const said = ({ page }: OpenApplication, text: string | RegExp) =>
  page.locator('#messages', { hasText: text }).waitFor();
const member = ({ page }: OpenApplication, name: string) =>
  page.locator('#session-list [role=option]', { hasText: name });

test('an orchestrator shares work out between two members; killed in the middle, they go on', async () => {
  // Opened and closed just to obtain a port number, since the callback below must return the URL
  // without waiting for the real service to start.
  const probe = await startDispatchService({ userOf: () => null });
  const { port } = probe;
  await probe.close();
  let started: Promise<DispatchService> | undefined;
  const first = await openApplication({ session_remote: true }, true, accounts => {
    // Repeated calls keep the first service; a second one would collide on the same port.
    started ??= startDispatchService({ tls: accounts.tls, userOf: accounts.userOf, port });
    return { ORU_DESKTOP_PERSONAL_DISPATCH_URL: `https://127.0.0.1:${port}/mcp` };
  });
  let open = first;
  // Reads the variable when the test ends, so after the reopen it disposes the second application.
  onTestFinished(() => open.dispose());
  const service = await started!;
  onTestFinished(() => service.close());
  const folder = await newSession(first, 'team');
  execFileSync('git', ['init', '-q', folder]);
  await send(first.page, '워크그룹');
  await said(first, '연습 폴더 둘이 생겼어요');

  await send(first.page, '/persona orchestrator');
  await first.page.locator('#app-alert', { hasText: 'orchestrator' }).waitFor();
  await first.page.keyboard.press('Escape');
  await send(
    first.page,
    '/workgroup create --back developer-front-react=./practice-web tester=./practice-api',
  );
  await said(first, '다음 담당을 백그라운드로 시작하고');
  await send(first.page, '/workgroup confirm');
  // Whoever looks at a member while the group is made hears of it all the same.
  await member(first, 'tester (practice-api)').click();
  await first.page.locator('#chat-folder', { hasText: 'practice-api' }).waitFor();
  await expect.poll(() => service.exchange.groups.size).toBe(1);
  await member(first, '워크그룹').click();
  await said(first, '백그라운드 담당 2명');
  await send(first.page, '/workgroup tick');
  await said(first, '담당 2명에게 일을 나눠 주었어요');
  // SIGKILL cannot be caught, so the host gets no chance to save or tidy up on its way out.
  first.host.kill('SIGKILL');
  await ended(first.host);

  const second = await first.reopen();
  open = second;
  await member(second, '워크그룹').click();
  await second.page.getByRole('button', { name: '열기', exact: true }).click();
  await said(second, '백그라운드 담당 2명이 자기 세션으로 다시 시작했습니다');
  for (const name of ['practice-web', 'practice-api']) {
    // The members write these files after the restart, so this wait overrides the configured 10
    // seconds.
    await expect.poll(() => existsSync(join(folder, name, 'hello.md')), { timeout: 40_000 }).toBe(true);
  }
  // The class [\s\S] also matches line breaks, which a dot would not. Separate checks for F-2 and
  // F-1 let either report arrive first.
  await said(second, /\[F-2 → R-1\] 인사말 쓰기: 완료[\s\S]*보고를 받았어요/);
  await said(second, /\[F-1 → R-1\] 인사말 쓰기: 완료[\s\S]*보고를 받았어요/);
  await member(second, 'tester (practice-api)').click();
  await said(second, '끝내고 보고했어요');
}, 120_000);
