import { afterAll, beforeAll, expect, test } from 'vitest';
import { model, models, session, sessionView, shown } from './fixtures.ts';
import { type Harness, type PageUnderTest, startHarness } from './harness.ts';

let harness: Harness;
let oru: PageUnderTest;

beforeAll(async () => {
  harness = await startHarness();
});
afterAll(() => harness.close());

async function openWith(...ids: string[]): Promise<PageUnderTest> {
  oru = await harness.open();
  await oru.engineState({ kind: 'ready', protocol: 67 });
  const rows = ids.map((id, openOrder) => session(id, `세션 ${id}`, { open: true, openOrder }));
  await oru.say(models(model('practice-1')), { type: 'sessions.rows', sessions: rows });
  await oru.say(shown(sessionView(ids[0]!)));
  await oru.requests();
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

test('a pasted picture goes with the message, scaled down, where its mark stands', async () => {
  const { page } = await openWith('a');
  await page.fill('#prompt', '이 화면 ');
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(4_000, 1_000);
    canvas.getContext('2d')!.fillRect(0, 0, 9, 9);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }));
    const event = new ClipboardEvent('paste', { clipboardData, cancelable: true });
    document.getElementById('prompt')!.dispatchEvent(event);
  });
  await page.locator('.image-chip', { hasText: '[Image #1] 붙여 넣은 이미지 · 2000x500' }).waitFor();
  expect(await page.inputValue('#prompt')).toBe('이 화면 [Image #1]');
  await page.press('#prompt', 'Enter');
  const request = (await oru.requests()).find(({ type }) => type === 'run.start');
  expect(request).toMatchObject({ images: [{ mediaType: 'image/png', width: 2_000, height: 500 }] });
  await page.locator('.image-chip').waitFor({ state: 'detached' });
  await oru.close();
});
