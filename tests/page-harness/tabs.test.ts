/*
 * Drives the settings tabs in a real page and checks both directions: which requests a change
 * sends, and what the page makes of the answers. Session a is shown before each test; `open` then
 * brings up a tab, gives it a view and throws away the requests made so far. Reading
 * `oru.requests()` empties the list, so a test sees what happened since its last read, and
 * `stored` reads through the same list. Answers are said by hand, which lets a test hold them
 * back, let them fail or send them late.
 */
import { beforeEach, expect, test } from 'vitest';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import type { WrapperView } from '../../src/shared/messages/views.ts';
import { openSettingsTab } from '../../testing/settings-tab.ts';
import { pageForEachTest } from './each-test.ts';
import { model, models, showSessions } from './fixtures.ts';
import type { PageUnderTest } from './harness.ts';
import { settings } from './settings-fixtures.ts';
import { spilledTexts } from './spilled.ts';
import { folder, group, modelsTab, programs, row, telemetry, webSearch } from './tab-fixtures.ts';

const oru = pageForEachTest({ width: 900, height: 560 });
beforeEach(() => showSessions(oru, 'a'));

/**
 * The match is exact because names contain each other: '확인' would otherwise also find '다시 확인', and
 * a locator with two hits refuses to click.
 */
const button = (name: string) => oru.page.getByRole('button', { name, exact: true });
/**
 * Looks in the open tab alone, and exactly: '채팅 글꼴 크기' is the slider and '채팅 글꼴 크기(pt)' the number
 * beside it.
 */
const field = (name: string) => oru.page.getByRole('tabpanel').getByLabel(name, { exact: true });
type View = Parameters<PageUnderTest['say']>[0];
/**
 * Checks on the way that no text spills at this window size, so each view that is opened here is a
 * layout test too. The requests that opening the tab caused are read and dropped last; otherwise
 * they would turn up in the first expectation of the test.
 */
const open = async (name: string, view: View) => {
  await openSettingsTab(oru.page, name);
  await oru.say(view);
  expect(await oru.page.evaluate(spilledTexts)).toEqual([]);
  await oru.requests();
};
/** What was asked to be stored: the last part of each key with its value. */
const stored = async () =>
  (await oru.requests())
    .filter(request => request.type === 'settings.set')
    .map(({ key, value }) => [key.at(-1), value]);

/**
 * Returns the change instead of making it, so that it can stand in a table of cases and run later.
 * `fill` replaces the whole text, and Tab leaves the field, which is what ends the typing.
 */
const type = (name: string, text: string) => async () => {
  await field(name).fill(text);
  await field(name).press('Tab');
};
const press = (name: string) => () => button(name).click();
const flip = (name: string) => () => field(name).click();

/**
 * Reads the `input` elements in page order; what is chosen in a `select` is not among them.
 */
const values = () =>
  oru.page
    .getByRole('tabpanel')
    .locator('input')
    .evaluateAll(fields => fields.map(each => (each as HTMLInputElement).value));

/**
 * An empty list as the second part means that the change must be refused or comes to nothing, and
 * that the fields go back to what they showed.
 */
type Case = [change: () => Promise<unknown>, stored: [string, unknown][]];

const search = webSearch({
  provider: 'relay',
  baseUrl: 'https://gateway.example/teams/frontend/한빛물류/warehouse/model-proxy/v1',
  tools: ['tavily', 'x'],
  maxPerSession: 5,
});
/**
 * The address is stored without the blanks around it and refused without a scheme. 'tavily ,x,'
 * comes down to tavily and x, which is the order that already holds, so nothing is sent; 'x,
 * tavily' is a new order. An emptied field or choice is stored as null, which removes the setting.
 */
const searchCases: Case[] = [
  [() => field('제공자').selectOption(''), [['provider', null]]],
  [type('주소', ' https://b.example '), [['base_url', 'https://b.example']]],
  [type('주소', 'b.example'), []],
  [type('도구 순서', 'tavily ,x,'), []],
  [type('도구 순서', '-x'), []],
  [type('도구 순서', 'x, tavily'), [['tool', ['x', 'tavily']]]],
  [type('세션마다', ''), [['max_per_session', null]]],
  [type('세션마다', '100001'), []],
];
const sending = telemetry({ enabled: true, host: 'https://a.example', layers: { enabled: 'user' } });
/**
 * The zero of the last case must arrive as the number 0: a check for a falsy value would turn it
 * into null and remove the setting instead. '1A' begins with a digit and so is no name for an
 * environment variable.
 */
const sendingCases: Case[] = [
  [flip('Langfuse로 보내기'), [['enabled', false]]],
  [type('주소', 'ftp://a'), []],
  [type('주소', ''), [['host', null]]],
  [type('비밀 키 환경 변수', '1A'), []],
  [flip('도구 출력 가리기'), [['redact_tool_output', false]]],
  [type('도구 입력·출력 최대 바이트', '0'), [['max_output_chars', 0]]],
];
const unsaid = telemetry({ service: true, host: 'https://a.example', layers: { host: 'user' } });
/**
 * Nothing says whether to send except that a host is set. When the host goes, `enabled: false` has
 * to be stored with it and before it; the lists are compared in order, so the other way round
 * fails.
 */
const unsaidCases: Case[] = [
  [press('oru 서비스로 보내지 않기'), [['enabled', false]]],
  // Without any setting a personal account would begin to send.
  [
    type('주소', ''),
    [
      ['enabled', false],
      ['host', null],
    ],
  ],
];

test.each<[string, View, Case[]]>([
  ['웹 검색', search, searchCases],
  ['사용 기록', sending, sendingCases],
  ['사용 기록', unsaid, unsaidCases],
])('%s: each change is stored, and what cannot be gives way to what is', async (tab, view, cases) => {
  await open(tab, view);
  // Read once for all cases, since the answer after each of them brings the page back to this same
  // view.
  const before = await values();
  for (const [change, expected] of cases) {
    await change();
    expect(await stored()).toEqual(expected);
    if (expected.length === 0) expect(await values()).toEqual(before);
    // Gives one answer for each request that was sent and none where nothing was stored. The view
    // is the old one, so the next case starts from the same values and no change stays pending.
    await oru.say(...expected.map(() => view));
  }
});

// Escape comes while the cursor is still in the field, so closing must not count as the end of
// typing. The fonts have no view from the engine; they are kept in the prefs of the page, which is
// why these are looked at separately at the end.
test('half a text is not stored when the settings are closed over it', async () => {
  for (const [tab, name, view] of [
    ['웹 검색', '세션마다', webSearch({ maxPerSession: 40 })],
    ['사용 기록', '비밀 키 환경 변수', telemetry()],
    ['글꼴', '채팅 글꼴 크기(pt)', null],
  ] as const) {
    await openSettingsTab(oru.page, tab);
    if (view) await oru.say(view);
    await field(name).press('ControlOrMeta+a');
    await oru.page.keyboard.type('1');
    await oru.page.keyboard.press('Escape');
    // The requests are read only when the settings are gone from the document, so that one sent
    // during the closing would still be caught.
    await oru.page.locator('#settings').waitFor({ state: 'detached' });
    expect(await stored()).toEqual([]);
  }
  // `String` turns missing prefs into the text 'null', on which the matcher can work.
  expect(await oru.page.evaluate(() => String(sessionStorage.getItem('prefs')))).not.toContain('"size":9');
});

// Both switches are flipped before the first answer comes. That answer knows of `send_prompts`
// alone and still has `enabled` off, yet the page must go on showing the second change until its
// own answer is there.
test('two changes in a row to a slow disk both land, and the first answer takes neither back', async () => {
  await open('사용 기록', telemetry());
  await flip('프롬프트와 답 보내기')();
  await flip('Langfuse로 보내기')();
  await oru.say(telemetry({ sendPrompts: true, layers: { send_prompts: 'user' } }));
  expect(await field('Langfuse로 보내기').isChecked()).toBe(true);
  // The second answer is the failure of the second change, so now the switch goes back, and the
  // message stands at that setting and not at the first one.
  await oru.say(telemetry({}, '설정을 저장하지 못했습니다: EACCES'));
  await expect.poll(() => field('Langfuse로 보내기').isChecked()).toBe(false);
  expect(await stored()).toEqual([
    ['send_prompts', true],
    ['enabled', true],
  ]);
  await oru.page.locator('.setting', { hasText: 'Langfuse로 보내기' }).getByText('EACCES').waitFor();
  // Another session's settings are none of this tab's business.
  await oru.say(telemetry({ cwd: null, enabled: true }));
  // The view says `enabled: true` but comes with `cwd: null` instead of the folder of this tab, so
  // the switch must not move.
  expect(await field('Langfuse로 보내기').isChecked()).toBe(false);
});

// Answers are matched to changes by their order: the first answer fails and belongs to the first
// click, the second succeeds and belongs to the second. The two tabs get their answers in
// different kinds of views, so both ways are tried.
test.each<[string, string, string, View[]]>([
  [
    '사용 기록',
    '프롬프트와 답 보내기',
    'Langfuse로 보내기',
    [telemetry({}, 'EBUSY'), telemetry({ enabled: true, layers: { enabled: 'user' } })],
  ],
  [
    '일반',
    '생각 모드',
    '자리 비움 요약',
    [settings({}, {}, 'EBUSY'), settings({ 'ui.awaySummary': { value: false, layer: 'user' } })],
  ],
])('%s: a change that failed says so itself, not the next one that landed', async (tab, lost, kept, said) => {
  await open(tab, tab === '일반' ? settings() : telemetry());
  await flip(lost)();
  await flip(kept)();
  await oru.say(...said);
  // The page draws only when the last click is through.
  const row = (name: string) => field(name).locator('..').innerText();
  await expect.poll(() => row(lost)).toContain('EBUSY');
  expect(await row(kept)).not.toContain('EBUSY');
});

// No answer comes between the two changes. Removing the last stored setting would by itself send
// `enabled: false`, as in `unsaidCases`; here the page has to count the switch that is still on
// its way, or it would undo what the user just did.
test('what was just turned on stays on when another setting is removed', async () => {
  await open('사용 기록', telemetry({ host: 'https://a.example', layers: { host: 'user' } }));
  await flip('Langfuse로 보내기')();
  await type('주소', '')();
  expect(await stored()).toEqual([
    ['enabled', true],
    ['host', null],
  ]);
});

test('a key goes to the secret store and nowhere else', async () => {
  await open('사용 기록', telemetry());
  await field('공개 키').fill(' pk-1 ');
  await field('비밀 키').fill('sk-1');
  // Enter in one field sends that key alone, without the blanks around it. The whole request is
  // compared, so the secret key cannot travel along unseen.
  await field('공개 키').press('Enter');
  expect(await oru.requests()).toEqual([
    { type: 'telemetry.setKey', cwd: folder, kind: 'public', key: 'pk-1' },
  ]);
  const saved = { stored: true, label: '자격 증명 관리자' };
  await oru.say(telemetry({ keys: { public: saved, secret: { stored: false, label: '없음' } } }));
  // The other one was still being typed.
  expect([await field('공개 키').inputValue(), await field('비밀 키').inputValue()]).toEqual(['', 'sk-1']);
  await oru.page.keyboard.press('Escape');
  const keys = oru.page.locator('[type=password]');
  // Joins the values of all password fields that are still in the document after closing. With
  // none left the result is the empty text as well, so removing the fields and clearing them both
  // pass.
  const left = await keys.evaluateAll(fields =>
    fields.map(each => (each as HTMLInputElement).value).join(''),
  );
  expect(left).toBe('');
});

// Two ways a typed key could go astray: into the probe of a preset that was chosen after typing,
// and into the field of another provider when the tab is drawn again.
test('a key that was typed for one provider goes to no other', async () => {
  const { page } = oru;
  await open('모델', modelsTab());
  await button('provider 추가…').click();
  await field('API 키').fill('sk-1');
  await field('종류').selectOption('ollama');
  await button('확인').click();
  expect(await oru.requests()).toMatchObject([{ type: 'provider.probe', preset: 'ollama', key: null }]);

  await page.getByRole('tab', { name: '웹 검색' }).click();
  await oru.say(webSearch({ provider: 'brave' }));
  await field('새 키').fill('sk-2');
  await field('제공자').selectOption('tavily');
  await oru.say(webSearch({ provider: 'tavily' }));
  await page.keyboard.press('Escape');
  // Comes back to the provider for which 'sk-2' was typed. The key must be gone even there, not
  // kept aside for it.
  await open('웹 검색', webSearch({ provider: 'brave' }));
  expect(await field('새 키').inputValue()).toBe('');
});

test('a coding program is switched on, looked at again, and helped to sign in', async () => {
  const { page } = oru;
  const broken = { ...programs.claude!, on: false, problem: '로그인되어 있지 않습니다', needsLogin: true };
  const [codex, copilot] = programs.wrappers as [WrapperView, WrapperView];
  await open('모델', modelsTab({ claude: broken, wrappers: [codex, copilot] }));
  await button('터미널에서 claude 로그인').click();
  await page.getByLabel('로그인한 claude CLI를 모델로 쓰기').click();
  await button('모델 목록 다시 받기').click();
  await button('다시 확인').click();
  // Copilot is now off, which changes what the same button does: in the first view '다시 확인' asked
  // for a refresh, here it switches the program on. Five clicks therefore make the five requests
  // below, in this order.
  await oru.say(modelsTab({ wrappers: [{ ...copilot, on: false }] }));
  await button('다시 확인').click();
  expect(await oru.requests()).toEqual([
    { type: 'claude.refresh', login: true, selected: 'practice-1' },
    { type: 'claude.set', on: true, selected: 'practice-1' },
    { type: 'wrapper.refresh', name: 'codex', selected: 'practice-1' },
    { type: 'wrapper.refresh', name: 'copilot', selected: 'practice-1' },
    { type: 'wrapper.set', name: 'copilot', on: true, selected: 'practice-1' },
  ]);
});

const found = [{ id: 'large', contextWindow: 128_000, vision: null }];
const address = 'https://models.example/v1';

// Follows one form through its whole life: the probe, an address changed after the probe, a view
// that arrives while the user types, a failed add, a notice about something else, and the notice
// that ends it.
test('a provider is asked again after another address, and a failed add keeps what was typed', async () => {
  const { page } = oru;
  await open('모델', modelsTab({ groups: [group('https://known.example', [row('old')])] }));
  await button('provider 추가…').click();
  await field('종류').selectOption('openai-compatible');
  // The slash at the end must not matter: the address is still the one of the known group, so its
  // stored key is offered.
  await page.getByPlaceholder('base_url').fill('https://known.example/');
  expect(await page.getByText('이 주소의 키를 씁니다 (자격 증명 관리자).').isVisible()).toBe(true);
  await page.getByPlaceholder('base_url').fill(address);
  await field('API 키').fill('sk-1');
  await page.keyboard.press('Enter');
  // Answers the probe that was sent last, by its id, and returns the request so that its contents
  // can be checked. It consumes the requests, so each call needs a new probe before it.
  const probed = async (error: string | null = null) => {
    const probe = (await oru.requests()).find(request => request.type === 'provider.probe')!;
    await oru.say({
      type: 'provider.probed',
      probeId: probe.probeId,
      models: error === null ? found : null,
      error,
    });
    return probe;
  };
  expect(await probed()).toMatchObject({ preset: 'openai-compatible', baseUrl: address, key: 'sk-1' });
  await button('추가').waitFor();
  // What comes by itself disturbs nobody who types.
  await page.getByPlaceholder('base_url').press('End');
  // A slash is typed, then a new table arrives, then an x. If the form were drawn anew, the focus
  // or the place of the cursor would be lost and the address would not end in '/x'.
  await page.keyboard.type('/');
  await oru.say(modelsTab({ groups: [group('https://known.example', [row('old'), row('new')])] }));
  await page.keyboard.type('x');
  expect(await page.getByPlaceholder('base_url').inputValue()).toBe(`${address}/x`);
  await button('확인').click();
  await probed();
  await button('추가').click();
  const [add] = await oru.requests();
  expect(add).toMatchObject({
    edit: { op: 'add', baseUrl: `${address}/x`, key: 'sk-1', id: 'large', found: found[0] },
  });
  // The table that comes with the error is empty, but the form stays, says what went wrong and
  // still holds the key, so the user can try again without typing it a second time.
  await oru.say(modelsTab({}, 'EACCES'));
  await page.locator('form', { hasText: 'EACCES' }).waitFor();
  expect(await field('API 키').inputValue()).toBe('sk-1');

  // A notice that is not about this model does not close the form; its own does.
  await button('추가').click();
  await oru.say(modelsTab({}, null, '다른 일'));
  expect(await button('추가').count()).toBe(1);
  await oru.say(modelsTab({ groups: [group(address, [row('large')])] }, null, '모델을 추가했습니다: large'));
  // The form held the inputs of this tab, so none is left once it has closed. Opened again, it
  // must not remember the key.
  await expect.poll(() => page.getByRole('tabpanel').locator('input').count()).toBe(0);
  await button('provider 추가…').click();
  expect(await field('API 키').inputValue()).toBe('');
});

// The added model has the same id as one of the account. The next question therefore has to name
// the service too; the id alone would leave open which of the two is meant.
test.each([
  ['while nothing runs', false],
  ['during a run', true],
])('a model that is added %s answers next, also when the account has one of that name', async (_, runs) => {
  const { page } = oru;
  // Returns the request that starts a run, or undefined if the question started none; the `!` only
  // quiets the type checker.
  const send = async (text: string) => {
    await page.fill('#prompt', text);
    await page.press('#prompt', 'Enter');
    return (await oru.requests()).find(request => request.type === 'run.start')!;
  };
  const before = runs ? await send('첫 질문') : null;
  await open('모델', modelsTab());
  await button('provider 추가…').click();
  await field('종류').selectOption('openai-compatible');
  await page.getByPlaceholder('base_url').fill(address);
  await button('확인').click();
  const probe = (await oru.requests()).find(request => request.type === 'provider.probe')!;
  const same = [{ ...found[0]!, id: 'practice-1' }];
  await oru.say({ type: 'provider.probed', probeId: probe.probeId, models: same, error: null });
  await button('추가').click();
  const groups = [group(address, [row('practice-1')])];
  await oru.say(modelsTab({ groups }, null, '모델을 추가했습니다: practice-1'));
  // The list now holds both: the added one with its address as service, and that of the account
  // under the longer name 'oru/practice-1'.
  const own = model('practice-1', { own: true, group: 'own', service: address });
  await oru.say(models(own, model('oru/practice-1')));
  await page.keyboard.press('Escape');
  // The first run has to end before the next question, so that this question starts a run of its
  // own.
  if (before) await oru.run(before.runId, { kind: 'done', reason: 'success', error: null });
  expect(await send('다음 질문')).toMatchObject({ model: 'practice-1', service: address });
  expect(await page.locator('#messages').innerText()).not.toContain('모델 목록이 바뀌었습니다');
});

test('changes of the table go out one after the other, and each form hears of its own', async () => {
  const { page } = oru;
  const groups = [group(address, [row('a'), row('b')])];
  await open('모델', modelsTab({ groups }));
  await button('키…').click();
  // The keyboard types wherever the focus is, so the test waits until the key field has it.
  await page.locator('[type=password]:focus').waitFor();
  await page.keyboard.type('sk-1');
  await page.keyboard.press('Enter');
  await button('지우기').first().click();
  // The cast holds because only edits of the table are sent in this stretch; `open` has dropped
  // what came before.
  const edits = async () =>
    (await oru.requests()).map(request => (request as PageRequest<'modelsTab.edit'>).edit);
  // The removal was already clicked but is held back until the key is answered. The refusal of the
  // key then sets it free: a failed edit must not block those that wait behind it.
  expect(await edits()).toEqual([{ op: 'key', baseUrl: address, protocol: 'openai', key: 'sk-1' }]);
  await oru.say(modelsTab({ groups }, '엔드포인트 확인에 실패해 키를 저장하지 않았습니다: 401'));
  expect(await edits()).toEqual([{ op: 'remove', id: 'a' }]);
  await page.locator('form', { hasText: '401' }).waitFor();
  await oru.say(modelsTab({ groups: [group(address, [row('b')])] }, null, 'a을 지웠습니다.'));
  // The answer to the removal succeeded, but it is not the answer for this form, so its message
  // has to stay.
  expect(await page.locator('form', { hasText: '401' }).count()).toBe(1);
});

test('a font is tried while its size is dragged and kept when it is let go', async () => {
  const { page } = oru;
  await page.evaluate(() => {
    // The list has a family twice, one that begins with @ and no order. The choices below show the
    // rule: once each, without the @ one, sorted, with the system font in front. The function is
    // replaced before the tab opens.
    const fonts = ['Liberation Mono', 'DejaVu Sans', '@Gulim', 'DejaVu Sans'].map(family => ({ family }));
    Object.assign(window, { queryLocalFonts: async () => fonts });
  });
  await openSettingsTab(page, '글꼴');
  const choices = (name: string) => field(name).locator('option').allInnerTexts();
  await expect.poll(() => choices('채팅 글꼴')).toEqual(['시스템 기본', 'DejaVu Sans', 'Liberation Mono']);
  const size = () => page.evaluate(() => document.documentElement.style.getPropertyValue('--chat-size'));
  const kept = () => page.evaluate(() => JSON.parse(sessionStorage.getItem('prefs') ?? '{}').chatFont?.size);
  const before = await kept();
  // Sends `input` without `change`, as a slider does while it is being dragged. The page must draw
  // at 20px while the prefs keep the old size.
  await field('채팅 글꼴 크기').evaluate((slider: HTMLInputElement) => {
    slider.value = '20';
    slider.dispatchEvent(new Event('input'));
  });
  expect([await size(), await kept()]).toEqual(['20px', before]);
  await field('채팅 글꼴 크기(pt)').fill('40');
  await page.keyboard.press('Tab');
  // The typed 40 is over the limit and is cut to 32, both in what is drawn and in what is kept.
  expect([await size(), await kept()]).toEqual(['32px', 32]);
});
