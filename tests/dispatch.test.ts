/*
 * Sends requests between sessions and follows the answers back, once between two windows on one
 * computer and once to a colleague behind a dispatch service. In the first test scripted models
 * call the dispatch tools, and each step reads the ids it needs from the conversation so far. In
 * the second the user writes the message in the dialog, after trusting the other device. Both end
 * with the reply being opened from the unread chip.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fetchTrusting } from '../practice/account-service/trusting-fetch.ts';
import { startColleague } from '../practice/dispatch-service/colleague.ts';
import { type DispatchService, startDispatchService } from '../practice/dispatch-service/server.ts';
import type { Question } from '../practice/model-server/question.ts';
import { answer } from '../testing/answer.ts';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';

/**
 * Shapes one scripted tool call; tool('send', …) becomes a call of mcp__dispatch__dispatch_send.
 */
const tool = (name: string, input: { [key: string]: unknown }) => ({
  tool: `mcp__dispatch__dispatch_${name}`,
  input,
});

function folder(): string {
  const made = mkdtempSync(join(tmpdir(), 'oru-home-'));
  // Removal is bound to the running test, so this has to be called from within one.
  onTestFinished(() => rmSync(made, { recursive: true, force: true }));
  return made;
}

async function open(...given: Parameters<typeof openApplication>): Promise<OpenApplication> {
  const app = await openApplication(...given);
  onTestFinished(() => app.dispose());
  return app;
}

const allow = ({ page }: OpenApplication) => answer(page);
const said = ({ page }: OpenApplication, text: string) =>
  page.locator('#messages', { hasText: text }).waitFor();

test('a request from one window runs in another one of the same user, and its answer comes back', async () => {
  // Both windows get the same home folder, and no service is configured here: that folder is what
  // they have in common.
  const home = { ORU_HOME: folder() };
  const asks = { permissionMode: 'default' };
  const [one, other] = [await open(asks, true, () => home), await open(asks, true, () => home)];
  await newSession(one, 'web-shop');
  await newSession(other, 'payments');

  one.models.script([
    tool('sessions', {}),
    ({ messages }: Question) => {
      // The session list sits in JSON inside JSON, so a quote may have any number of backslashes
      // before it; \\*" accepts them all. The match is tied to the workspace payments, as the list
      // may also hold the asking session.
      const [, id] =
        /session_id\\*":\\*"([^"\\]+)\\*",\\*"agent\\*":\\*"\\*",\\*"workspace\\*":\\*"payments/.exec(
          JSON.stringify(messages),
        )!;
      const to = { kind: 'session', client_kind: 'oru-windows', session_id: id };
      return [tool('send', { to, title: '시험', body: '돌려 주세요.' })];
    },
    { text: 'sent' },
  ]);
  other.models.script([
    ({ messages }: Question) => {
      // Stringified messages contain no real line breaks, so this runs from the request's header
      // to the end of the whole text.
      const [, prompt] = /(dispatch-request id=.*)/.exec(JSON.stringify(messages))!;
      // One level of escaping is taken off before parsing. The lazy match stops at the first
      // closing brace, which is enough as long as the address is a flat object.
      const to = JSON.parse(/ to (\{.*?\})/.exec(prompt!.replaceAll('\\"', '"'))![1]!);
      // The id is read from the text that is still escaped, hence the backslash expected before
      // the quote.
      const reply_to = /id=\\"([^"\\]+)/.exec(prompt!)![1];
      return [tool('send', { kind: 'reply', reply_to, to, title: '끝', body: '통과' })];
    },
    { text: 'answered' },
  ]);
  await send(one.page, '저쪽에 시험을 부탁해');
  // The script makes two tool calls, sessions and send, and in the default mode each is allowed
  // separately.
  await allow(one);
  await allow(one);
  await said(one, 'sent');
  await said(other, '받은 요청: 시험');
  await allow(other);
  await said(other, 'answered');

  await said(one, '답장이 왔습니다');
  // The first script is used up by now; the next turn needs its own, set before the prompt is
  // sent.
  one.models.script([tool('inbox', {}), { text: 'looked' }]);
  await send(one.page, '답이 왔어?');
  await allow(one);
  await said(one, 'looked');
  // Looks at what the model was last given in a turn, since the answer must reach the model and
  // not just the screen. The title 끝 has to come before the word verified.
  expect(JSON.stringify(one.models.requests.findLast(({ kind }) => kind === 'turn'))).toMatch(/끝.*verified/);
  // Its user reads it without the service, too.
  await one.page.locator('.status-chip.unread', { hasText: '요청 1건' }).click();
  const dialog = one.page.locator('#dispatch-dialog');
  await dialog.getByRole('option', { name: /답장: 끝/ }).dblclick();
  await dialog.getByText('통과').waitFor();
  // Reading the one reply must take the unread chip away.
  await one.page.locator('.status-chip.unread').waitFor({ state: 'detached' });
});

test('with "다른 PC 세션 연동" a session on another computer is asked, and its answer waits to be read', async () => {
  let started: Promise<DispatchService> | undefined;
  let url = '';
  // The port is known only once it listens; the application asks for it after the sign-in.
  const probe = await startDispatchService({ userOf: () => null });
  const { port } = probe;
  // The port is freed here and taken again by the service that starts with the application's
  // accounts.
  await probe.close();
  const app = await open({ session_remote: true }, true, accounts => {
    // The colleague's token is mapped to the signed-in user's name, so the service sees two
    // devices of one user.
    const userOf = (token: string) =>
      token === 'colleague' ? accounts.user.username : accounts.userOf(token);
    started ??= startDispatchService({ tls: accounts.tls, userOf, port });
    url = `https://127.0.0.1:${port}/mcp`;
    return { ORU_DESKTOP_PERSONAL_DISPATCH_URL: url };
  });
  // Opening the application has run the callback above, which sets both started and url; neither
  // may be used earlier.
  const service = await started!;
  onTestFinished(() => service.close());
  // The colleague has a folder of its own, unlike the two windows of the first test, so its
  // messages have to travel through the service.
  const colleague = await startColleague({
    url,
    token: 'colleague',
    fetchImpl: fetchTrusting(app.accounts.certificate),
    folder: folder(),
    lookEveryMs: 100,
  });
  onTestFinished(() => colleague.close());
  const { page } = app;
  await newSession(app, 'web-shop');
  await page.locator('.status-chip.dispatch', { hasText: 'web-shop' }).click();
  const dialog = page.locator('#dispatch-dialog');
  await dialog.getByRole('option', { name: /practice/ }).click();
  await dialog.getByText('처음 보는 장치입니다').waitFor();
  // The message is written after the device has been trusted; the confirmation below then counts
  // one device it was encrypted for.
  await dialog.getByRole('button', { name: '이 장치 믿기' }).click();
  await dialog.getByRole('textbox', { name: '보낼 메시지' }).click();
  // The line break is typed as Enter, which must not send yet. The first line, 시험, comes back as
  // the title of the reply.
  await page.keyboard.type('시험\n돌려 주세요');
  await page.keyboard.press('Control+Enter');
  await dialog.getByText(/^보냈습니다: .*encrypted for 1 device\(s\) \(암호화해 기기 1대만/).waitFor();
  await page.keyboard.press('Escape');
  await page.locator('.status-chip.unread', { hasText: '요청 1건' }).click({ timeout: 40_000 });
  await dialog.getByRole('option', { name: /답장: 시험/ }).dblclick();
  await dialog.getByText('연습 세션이 "시험" 요청을 받았습니다.').waitFor();
  expect(await dialog.innerText()).toContain('암호화됨(서명 확인)');
});
