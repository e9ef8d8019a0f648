import { afterAll, beforeAll, expect, test } from 'vitest';
import { visionRefusalText } from '../../src/shared/images.ts';
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import { session, sessionView, shown, showSessions } from './fixtures.ts';
import { type Harness, type PageUnderTest, startHarness } from './harness.ts';

let harness: Harness;
let oru: PageUnderTest;

beforeAll(async () => {
  harness = await startHarness();
});
afterAll(() => harness.close());

async function openWith(...ids: string[]): Promise<PageUnderTest> {
  oru = await harness.open();
  await showSessions(oru, ...ids);
  return oru;
}

/** What the page asked for, without what only warms a connection. */
async function asked() {
  return (await oru.requests()).filter(request => request.type !== 'model.preconnect');
}

async function send(text: string): Promise<string> {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
  const [request] = await asked();
  expect(request).toMatchObject({
    type: 'run.start',
    prompt: text.trim(),
    model: 'practice-1',
    mode: 'default',
  });
  return request!.type === 'run.start' ? request!.runId : '';
}

const transcript = () => oru.page.locator('.transcript').innerText();

test('a prompt runs, its answer streams in, and the run ends', async () => {
  const { page } = await openWith('a');
  await page.fill('#prompt', '첫 줄');
  await page.press('#prompt', 'Shift+Enter');
  expect(await page.inputValue('#prompt')).toBe('첫 줄\n');
  const run = await send('안녕\n하세요 ');
  expect(await page.inputValue('#prompt')).toBe('');

  await oru.run(run, { kind: 'thinking', delta: '음' }, { kind: 'text', delta: '**반갑' });
  await oru.run(run, { kind: 'text', delta: '습니다**' });
  await page.locator('strong', { hasText: '반갑습니다' }).waitFor();
  await page.click('#send');
  expect(await asked()).toEqual([{ type: 'run.cancel', runId: run }]);
  await oru.run(run, { kind: 'done', reason: 'interrupted', error: null });
  expect(await transcript()).toContain('중단했습니다');
  await oru.close();
});

test('code is copied with a click', async () => {
  const { page } = await openWith('a');
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text: '```sh\nnpm test\n```' }])));
  await page.getByRole('button', { name: '복사' }).click();
  await page.getByRole('button', { name: '복사됨' }).waitFor();
  await page.press('#prompt', 'Control+v');
  expect(await page.inputValue('#prompt')).toBe('npm test');
  await oru.close();
});

test('an Enter that ends a composition sends nothing', async () => {
  const { page } = await openWith('a');
  await page.fill('#prompt', '한글');
  await page.dispatchEvent('#prompt', 'keydown', { key: 'Enter', isComposing: true });
  await page.dispatchEvent('#prompt', 'keydown', { key: 'Enter', keyCode: 229 });
  expect(await asked()).toEqual([]);
  await oru.close();
});

test('a run goes on out of sight, and its session shows all of it when it comes back', async () => {
  await openWith('a', 'b');
  const run = await send('오래 걸리는 일');
  await oru.run(run, { kind: 'text', delta: '시작. ' });
  await oru.say(shown(sessionView('b')));
  expect(await transcript()).toBe('');
  await oru.run(run, { kind: 'text', delta: '계속.' }, { kind: 'queue', items: ['다음 일', '그다음 일'] });
  await expect.poll(() => oru.page.locator('.session-dot.running').count()).toBe(1);

  // Its queue starts the next run although nobody looks.
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  const [next] = await asked();
  expect(next).toMatchObject({ type: 'run.start', sessionId: 'a', prompt: '다음 일', queued: ['그다음 일'] });

  await oru.say(shown(sessionView('a')));
  expect(await transcript()).toMatch(/오래 걸리는 일\s+시작. 계속.\s+다음 일/);
  expect(await oru.page.locator('#queue-list').innerText()).toContain('그다음 일');
  await oru.close();
});

test('Escape denies the oldest question first, and every answer is sent once', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  const question = (requestId: string) =>
    ({
      kind: 'approval',
      requestId,
      tool: 'Write',
      summary: requestId,
      detail: requestId,
      grantable: requestId === 'second',
      grantLabel: null,
      persistRule: 'Write(src/**)',
      reason: null,
    }) as const;
  await oru.run(run, question('first'), question('second'), question('third'));
  expect(await page.locator('.approval').first().getByRole('button').allInnerTexts()).toEqual([
    '한 번 허용',
    '거절',
  ]);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '모든 프로젝트에서' }).click();
  await oru.run(run, { kind: 'approval_closed', requestId: 'third' });
  await page.keyboard.press('Escape');
  expect(await asked()).toEqual([
    { type: 'approval.answer', requestId: 'first', answer: 'deny' },
    { type: 'approval.answer', requestId: 'second', answer: 'always-user' },
  ]);
  await oru.close();
});

test('a question leads the keyboard to its answers, and leaves who is writing alone', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  const question = (requestId: string) =>
    ({
      kind: 'approval',
      requestId,
      tool: 'PowerShell',
      summary: 'npm test',
      detail: 'npm test\n'.repeat(100),
      grantable: false,
      grantLabel: null,
      persistRule: null,
      reason: null,
    }) as const;
  await oru.run(run, question('first'));
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  expect(await asked()).toEqual([{ type: 'approval.answer', requestId: 'first', answer: 'once' }]);
  expect(await page.locator('.approval').innerText()).toMatch(
    /^PowerShell 실행을 허용할까요\?\s+npm test\s+허용함$/,
  );

  // What is typed at the question goes into the prompt box, and no later question takes the focus from there.
  await oru.run(run, question('second'));
  await page.keyboard.type('and');
  await oru.run(run, question('third'));
  await page.keyboard.type(' then');
  expect(await page.inputValue('#prompt')).toBe('and then');
  await oru.close();
});

test('keys typed into a terminal stay there', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  await page.click('#terminal-toggle');
  await page.click('#terminal .xterm');
  await oru.run(run, {
    kind: 'approval',
    requestId: 'first',
    tool: 'Write',
    summary: 'a.ts',
    detail: 'a.ts',
    grantable: false,
    grantLabel: null,
    persistRule: null,
    reason: null,
  });
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+o');
  expect(await page.evaluate(() => document.activeElement?.closest('.xterm') !== null)).toBe(true);
  expect(await asked()).toEqual([]);
  await oru.close();
});

test('the end of the transcript stays in view while it grows, but not what the reader opens', async () => {
  const { page } = await openWith('a');
  const run = await send('길게');
  const hidden = () =>
    page.locator('#messages').evaluate(view => view.scrollHeight - view.clientHeight - view.scrollTop);
  const button = page.locator('#jump-latest');
  for (let at = 0; at < 40; at += 1) {
    await oru.run(run, { kind: 'text', delta: `문단 ${at}\n\n` });
    if (at % 10 === 9) await oru.run(run, { kind: 'notice', text: '한 줄\n두 줄\n세 줄' });
  }
  await oru.run(run, { kind: 'assistant_end' });
  const read = (id: string) =>
    [
      { kind: 'tool_start', id, name: 'Read', summary: 'a.ts' },
      { kind: 'tool_end', id, isError: false, preview: '1', lines: 1 },
    ] as const;
  await oru.run(run, ...Array.from({ length: 30 }, (_, at) => read(`${at}`)).flat());
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  await expect.poll(hidden).toBeLessThan(1);
  expect(await button.isVisible()).toBe(false);

  const group = page.locator('.tool-group > summary').last();
  const top = (await group.boundingBox())!.y;
  await group.click();
  await button.waitFor();
  expect((await group.boundingBox())!.y).toBe(top);
  await group.click();
  await button.waitFor({ state: 'hidden' });
  await oru.close();
});

test('a click counts although the page changes under it', async () => {
  const { page } = await openWith('a');
  const rows: PageOutput = { type: 'sessions.rows', sessions: [session('old', '지난 일')] };
  await oru.say(rows);
  await page.hover('[data-key=old]');
  await page.mouse.down();
  await oru.say(rows);
  await page.mouse.up();
  expect(await asked()).toEqual([{ type: 'session.preview', sessionId: 'old' }]);
  await oru.close();
});

test('an engine that stops ends the run and gives back what waited in it', async () => {
  const { page } = await openWith('a');
  const run = await send('일');
  await oru.run(run, { kind: 'text', delta: '시작' }, { kind: 'queue', items: ['다음 일'] });
  await oru.engineState({ kind: 'stopped', code: 1 });
  expect(await transcript()).toContain('엔진이 멈췄습니다');
  expect(await page.inputValue('#prompt')).toBe('다음 일');
  await page.press('#prompt', 'Enter');
  expect(await page.inputValue('#prompt')).toBe('다음 일');
  expect(await asked()).toEqual([]);
  await oru.close();
});

test('prompts written during a run wait in it, and come back to be changed', async () => {
  const { page } = await openWith('a');
  const run = await send('일');
  await page.fill('#prompt', '이것도');
  await page.press('#prompt', 'Enter');
  await oru.run(run, { kind: 'queue', items: ['이것도'] });
  await page.press('#prompt', 'ArrowUp');
  await oru.run(run, { kind: 'queue', items: [] }, { kind: 'queue_taken', items: ['이것도'] });
  expect(await page.inputValue('#prompt')).toBe('이것도');
  await page.press('#prompt', 'Control+Enter');
  expect(await asked()).toEqual([
    { type: 'run.queue', runId: run, op: 'add', text: '이것도' },
    { type: 'run.queue', runId: run, op: 'take' },
    { type: 'run.queue', runId: run, op: 'now', text: '이것도' },
  ]);
  await oru.close();
});

test('a click looks into a closed session, a double click opens it', async () => {
  const { page } = await openWith('a');
  const closed = session('old', '지난 일');
  await oru.say({ type: 'sessions.rows', sessions: [closed] });
  await page.click('[data-key=old]');
  await oru.say(shown(sessionView('old', [{ kind: 'user', text: '전에 한 말' }], { preview: true })));
  expect(await page.isVisible('#composer')).toBe(false);
  await page.getByRole('button', { name: '열기', exact: true }).click();
  await page.dblclick('[data-key=old]');
  expect((await asked()).map(request => request.type)).toEqual([
    'session.preview',
    'session.open',
    'session.open',
  ]);
  await oru.close();
});

async function pastePicture(width: number, height: number): Promise<void> {
  await oru.page.evaluate(
    async size => {
      const canvas = new OffscreenCanvas(...size);
      canvas.getContext('2d')!.fillRect(0, 0, 9, 9);
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }));
      const event = new ClipboardEvent('paste', { clipboardData, cancelable: true });
      document.getElementById('prompt')!.dispatchEvent(event);
    },
    [width, height] as [number, number],
  );
}

test.each(['Enter', 'Control+Enter'])(
  'a pasted picture goes with the message, scaled down: %s',
  async key => {
    const { page } = await openWith('a');
    await page.fill('#prompt', '이 화면 ');
    await pastePicture(4_000, 1_000);
    await page.locator('.image-chip', { hasText: '[Image #1] 붙여 넣은 이미지 · 2000x500' }).waitFor();
    expect(await page.inputValue('#prompt')).toBe('이 화면 [Image #1]');
    await page.press('#prompt', key);
    const request = (await oru.requests()).find(({ type }) => type === 'run.start');
    expect(request).toMatchObject({ images: [{ mediaType: 'image/png', width: 2_000, height: 500 }] });
    await page.locator('.image-chip').waitFor({ state: 'detached' });

    // A model that turns out not to take pictures leaves the user with what he had.
    const { runId } = request as { runId: string };
    await oru.run(runId, { kind: 'done', reason: 'error', error: visionRefusalText });
    expect(await page.inputValue('#prompt')).toBe('이 화면 [Image #1]');
    await page.locator('.image-chip').waitFor();

    // Pictures stay behind when another session is shown, and so do their marks.
    await oru.say(shown(sessionView('b')));
    expect(await page.locator('.image-chip').count()).toBe(0);
    expect(await page.inputValue('#prompt')).toBe('이 화면 ');
    await oru.close();
  },
);
