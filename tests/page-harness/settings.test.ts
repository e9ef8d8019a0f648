/*
 * Drives the settings dialog of the page in a browser: a test feeds the page messages through
 * oru.say, acts as the user would, and checks what the page shows and what it asks for in return.
 * Reading the requests also empties them, so the order of acting, reading and answering matters.
 * openAt therefore ends by throwing away what opening a tab asked for, and changes() then holds
 * just what the test's own actions caused. The answers come from the settings, permissions and
 * servers fixtures, and the last test plays the settings scenes that are also photographed.
 */
import type { Locator } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import type { SettingsLayer } from '../../src/shared/settings/layers.ts';
import { settingsRows, updateRowKeys } from '../../src/shared/settings/rows.ts';
import { weakTexts } from './contrast.ts';
import { pageForEachTest } from './each-test.ts';
import { sessionView, shown, showSessions } from './fixtures.ts';
import { folder, permissions, server, servers, settings } from './settings-fixtures.ts';
import { settingsScenes } from './settings-scenes.ts';
import { spilledTexts } from './spilled.ts';

const oru = pageForEachTest();
// Session a ends up as the shown one, which is why the permission edits below carry sessionId 'a'.
// A test that needs b has to show it first.
beforeEach(() => showSessions(oru, 'a', 'b'));

const dialog = () => oru.page.locator('#settings');
/**
 * Without exact, Playwright would also accept a button whose name merely contains the given text.
 */
const button = (name: string) => dialog().getByRole('button', { name, exact: true });
/** What the page asked for, without questions for what there is. */
const changes = async () => (await oru.requests()).filter(({ type }) => !/\.(get|count|list)$/.test(type));
/**
 * An element without an id has an empty one, which is falsy, so its text is returned instead. That
 * is how a focused remove button can be recognised.
 */
const focused = () =>
  oru.page.evaluate(() => document.activeElement!.id || document.activeElement!.textContent);

/**
 * Needs the dialog to be closed, because it starts at the button that opens it; a test that opens
 * it a second time goes back first. The values of the tab come only with the answer that the test
 * says next.
 */
async function openAt(tab: string): Promise<void> {
  await oru.page.click('#settings-open');
  await dialog().getByRole('tab', { name: tab }).click();
  await oru.requests();
}

/**
 * Leaves out the rows of updateRowKeys except ui.updateNotice. A key is a list of parts, so ['ui',
 * 'updateNotice'] is joined to 'ui.updateNotice' before it is compared.
 */
const shownRows = settingsRows.filter(({ key }) => {
  const name = key.join('.');
  return name === 'ui.updateNotice' || !(updateRowKeys as readonly string[]).includes(name);
});

test.each<[SettingsLayer | null, string, string | null]>([
  [null, '기본값', null],
  ['user', '사용자', null],
  ['project', '프로젝트', '프로젝트 설정(.oru/config.json)이'],
  ['local', '프로젝트 로컬', '프로젝트 로컬 설정(.oru/config.local.json)이'],
  ['managed', '관리자', '관리자 설정(managed)이'],
])('every setting says that it comes from the layer %s, and can be changed accordingly', async (...row) => {
  // A lock of null means that the control stays usable and has no lock line. Otherwise it is the
  // part of the line that names where the setting is fixed.
  const [layer, badge, lock] = row;
  await openAt('일반');
  await oru.say(settings(Object.fromEntries(settingsRows.map(({ key }) => [key.join('.'), { layer }]))));
  for (const { key, label } of shownRows) {
    // The control's id is the key joined with hyphens, so ui.awaySummary is found at
    // #setting-ui-awaySummary. The surrounding .setting also holds the label, badge, lock line and
    // reset button.
    const setting = dialog().locator('.setting', { has: oru.page.locator(`#setting-${key.join('-')}`) });
    expect(await setting.locator('label').innerText()).toBe(label);
    expect(await setting.locator('.badge').innerText()).toBe(badge);
    expect(await setting.locator('input, select').isDisabled()).toBe(lock !== null);
    expect(await setting.locator('.lock-line').allInnerTexts()).toEqual(
      lock === null ? [] : [expect.stringContaining(lock)],
    );
    const reset = setting.getByRole('button', { name: '기본값' });
    // Only a value from the user layer can be taken back here. A setting at its default has
    // nothing to reset, and the other layers are locked.
    expect(await reset.count()).toBe(layer === 'user' ? 1 : 0);
    // The other layers have no button, and a click on a missing one would wait until the test
    // times out.
    if (layer !== 'user') continue;
    await reset.click();
    // A reset is sent as the value null. Since reading empties the requests, each row is compared
    // with its own message alone.
    expect(await changes()).toEqual([{ type: 'settings.set', cwd: folder, key, value: null }]);
  }
});

const type = (text: string) => async (field: Locator) => {
  await field.fill(text);
  await field.press('Enter');
};
/** A number field takes only the digits. */
const typeKeys = (text: string) => async (field: Locator) => {
  // fill throws when a number field is given text such as '10만', so the old content is selected
  // and typed over key by key, as a user would do it.
  await field.press('Control+A');
  await field.pressSequentially(text);
  await field.press('Enter');
};
const choose = (value: string) => (field: Locator) => field.selectOption(value);
const press = (field: Locator) => field.click();

/**
 * Each entry holds the setting, its stored value, what the user does and the values that must be
 * sent; undefined means nothing is stored, and an empty list that nothing may be sent. The
 * threshold is chosen in percent and stored as a fraction, so '35' becomes 0.35. An emptied field
 * sends null. 0 is refused for maxTurns but is a valid goal.tokenBudget. Typing '3000만' must not
 * store 3000, which is far from what was meant.
 */
const controls: [string, unknown, (field: Locator) => Promise<unknown>, unknown[]][] = [
  ['permissionMode', 'bypassPermissions', choose('plan'), ['plan']],
  ['autoCompact.threshold', 0.42, choose('35'), [0.35]],
  ['goal.verifierModel', 'gone', choose(''), [null]],
  ['goal.verifierModel', undefined, choose('practice-1'), ['practice-1']],
  ['thinking.effort', 'high', choose(''), [null]],
  ['ui.thinking', undefined, choose('expanded'), ['expanded']],
  ['ui.awaySummary', undefined, press, [false]],
  ['remote.enabled', undefined, press, [true]],
  ['maxTurns', 120, type('7'), [7]],
  ['maxTurns', 120, type(''), [null]],
  ['maxTurns', 120, type('0'), []],
  ['maxTurns', 120, type('1.5'), []],
  ['goal.tokenBudget', undefined, type('0'), [0]],
  ['autoCompact.tokens', 50_000, typeKeys('10만'), []],
  ['goal.tokenBudget', 50_000, typeKeys('3000만'), []],
];

test('each control sends what may be stored, and nothing else', async () => {
  for (const [key, value, act, sent] of controls) {
    await openAt('일반');
    await oru.say(settings({ [key]: { value, layer: value === undefined ? null : 'user' } }));
    const field = dialog().locator(`#setting-${key.replaceAll('.', '-')}`);
    await act(field);
    // The check for 'value' narrows the union of requests, as not every kind has that field.
    expect((await changes()).map(change => 'value' in change && change.value)).toEqual(sent);
    // Refused input gives way to the stored value: after '1.5' the field shows 120 again.
    if (sent.length === 0) expect(await field.inputValue()).toBe(String(value));
    // Leaves the dialog, so that openAt finds the opening button in the next round.
    await button('뒤로').click();
  }
});

test('changes in a row to a slow disk stay as the user made them, and what fails says so where it was tried', async () => {
  await openAt('일반');
  await oru.say(settings());
  // A locator looks its element up anew at each use, so it still works after an answer has redrawn
  // the dialog.
  const box = (key: string) => dialog().locator(`#setting-${key}`);
  await box('thinking-enabled').click();
  await box('ui-awaySummary').click();
  // Left without Enter on purpose: 12 is an unfinished draft when the first answer arrives.
  await box('maxTurns').fill('12');
  const off = { value: false, layer: 'user' as const };
  // This answer knows only the first change. The second is still on its way, and the box must not
  // jump back to its old state meanwhile.
  await oru.say(settings({ 'thinking.enabled': off }));
  expect(await box('ui-awaySummary').isChecked()).toBe(false);
  // The rest of the number is typed after the answer has drawn everything anew.
  await oru.page.keyboard.type('0');
  await oru.page.keyboard.press('Enter');
  await oru.say(settings({ 'thinking.enabled': off, 'ui.awaySummary': off }));
  expect(await focused()).toBe('setting-maxTurns');
  // 12 and the later 0 arrive as one 120, so the redraw has kept both the draft and the cursor's
  // place in it.
  expect((await changes()).map(change => 'value' in change && change.value)).toEqual([false, false, 120]);

  const error = '설정을 저장하지 못했습니다: EROFS';
  // The third save fails. The error has to stand at maxTurns, the change it belongs to, and the
  // field returns to what is stored, which is nothing.
  await oru.say(settings({ 'thinking.enabled': off, 'ui.awaySummary': off }, {}, error));
  expect(
    await dialog()
      .locator('.setting', { has: oru.page.locator('#setting-maxTurns') })
      .innerText(),
  ).toContain(error);
  expect(await box('maxTurns').inputValue()).toBe('');

  // Half a number is not stored when the settings are closed over it.
  await box('maxTurns').pressSequentially('1');
  // Only a 1 has been typed by now, without Enter, so closing must send nothing.
  await oru.page.keyboard.press('Escape');
  await dialog().waitFor({ state: 'detached' });
  expect(await changes()).toEqual([]);
});

test('who empties a field and leaves it with Tab stays at that setting', async () => {
  await openAt('일반');
  await oru.say(settings({ maxTurns: { value: 120, layer: 'user' } }));
  await dialog().locator('#setting-maxTurns').fill('');
  await oru.page.keyboard.press('Tab');
  // Nothing is stored any more, so the reset button that goes with a user value disappears. The
  // focus must not be lost with it.
  await oru.say(settings());
  expect(await focused()).toBe('setting-maxTurns');
});

test('the settings open from anywhere at what holds for the shown session, and give the focus back', async () => {
  const { page } = oru;
  await page.focus('#prompt');
  // With Shift held it is another shortcut, and the dialog must stay closed.
  await page.keyboard.press('Control+Shift+,');
  expect(await dialog().count()).toBe(0);
  await page.keyboard.press('Control+,');
  expect(await focused()).toBe('settings-tab-general');
  // Three steps to the right lead from the general tab to the permissions, and Enter picks them.
  // The next opening starts there, so the choice outlives closing.
  for (let tab = 0; tab < 3; tab += 1) await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await oru.requests();
  await page.keyboard.press('Escape');
  expect(await focused()).toBe('prompt');

  await oru.say(shown(sessionView('b', [], { cwd: '/work/b' })));
  await page.keyboard.press('Control+,');
  expect(await focused()).toBe('settings-tab-permissions');
  expect(await oru.requests()).toContainEqual({ type: 'permissions.get', sessionId: 'b' });
  // An answer about session a arrives while the dialog is open for b. It has to be ignored, or the
  // rules of a would appear as those of b.
  await oru.say(permissions({ user: { allow: ['Read(of a)'], ask: [], deny: [] } }));
  expect(await dialog().innerText()).not.toContain('Read(of a)');
  await button('뒤로').click();

  for (const [command, tab] of Object.entries({
    config: 'general',
    mcp: 'mcp',
    hooks: 'hooks',
    agents: 'agents',
  })) {
    await page.fill('#prompt', `/${command}`);
    await page.keyboard.press('Enter');
    expect(await focused()).toBe(`settings-tab-${tab}`);
    await page.keyboard.press('Escape');
  }
});

test('an allow rule that the user has not agreed to, or the administrator replaces, is no rule in force', async () => {
  await openAt('권한');
  const local = { allow: ['Edit', 'Bash'], ask: [], deny: [] };
  // Both rules are stored in the local layer, but only Bash waits for agreement, so Edit must stay
  // unmarked.
  await oru.say(permissions({ local, unagreed: ['Bash'] }));
  const marked = dialog().locator('.item', { hasText: '동의 전이라 쓰지 않음' });
  expect(await marked.locator('code').allInnerTexts()).toEqual(['Bash']);
  const replaced = dialog().getByText('허용 규칙은 관리자 설정과 이 세션의 것만 씁니다');
  expect(await replaced.count()).toBe(0);
  await oru.say(permissions({ local, allowIsManaged: true }));
  expect(await replaced.count()).toBe(1);
});

test('what is stored and does not count does not look as if it did', async () => {
  await openAt('일반');
  // 10 is stored but does not count, so the field stays empty instead of showing it as a limit in
  // force.
  await oru.say(settings({ 'autoCompact.tokens': { value: 10, layer: 'user' } }));
  expect(await dialog().locator('#setting-autoCompact-tokens').inputValue()).toBe('');
  await button('뒤로').click();
  await openAt('권한');
  await oru.say(permissions({ idle: ['Write(a.txt, b.txt)'] }));
  const told = dialog().getByText('아무것도 막지 않는 규칙이 있습니다');
  expect(await told.innerText()).toContain('Write(a.txt, b.txt)');
});

test('a refused rule comes back, and one after the other can be removed by keyboard', async () => {
  await openAt('권한');
  await oru.say(permissions());
  const field = dialog().getByLabel('규칙', { exact: true });
  await field.fill('npm test');
  await field.press('Enter');
  const edit = { type: 'permissions.edit', sessionId: 'a' };
  expect(await changes()).toEqual([
    { ...edit, op: 'add', list: 'allow', rule: 'npm test', scope: 'project' },
  ]);
  expect(await field.inputValue()).toBe('');
  // The field was cleared on sending, before any answer. A refusal brings the text back, so that
  // it can be corrected rather than typed again.
  await oru.say(permissions({}, '잘못된 권한 규칙입니다'));
  expect(await field.inputValue()).toBe('npm test');

  await dialog().getByText('거부', { exact: true }).click();
  await dialog().getByText('모든 프로젝트', { exact: true }).click();
  await field.fill('Read(.env)');
  await field.press('Enter');
  // The next rule is begun before the answer to the last one. An answer without an error must
  // leave this draft alone.
  await field.fill('Read(');
  const user = { allow: ['Edit', 'Grep'], ask: [], deny: ['Read(.env)'] };
  await oru.say(permissions({ user }));
  expect(await field.inputValue()).toBe('Read(');
  await changes();

  const rules = dialog().locator('.item', { has: oru.page.locator('.badge') });
  // The rows are Edit, Grep and Read(.env), so index 1 is Grep.
  await rules.nth(1).getByRole('button').focus();
  await oru.page.keyboard.press('Enter');
  expect(await changes()).toEqual([{ ...edit, op: 'remove', list: 'allow', rule: 'Grep', scope: 'user' }]);
  await oru.say(permissions({ user: { ...user, allow: ['Edit'] } }));
  // Nothing is focused again here: after Grep has gone, the focus must already be on the button of
  // the rule that took its place.
  await oru.page.keyboard.press('Enter');
  expect(await changes()).toMatchObject([{ rule: 'Read(.env)' }]);
});

test('a double click removes one rule and not the one that moves into its place', async () => {
  await openAt('권한');
  const user = (...allow: string[]) => permissions({ user: { allow, ask: [], deny: [] } });
  await oru.say(user('Edit', 'Grep'));
  const remove = dialog().getByTitle('이 규칙 지우기').first();
  await remove.click();
  await oru.say(user('Grep'));
  // The mouse has not moved, and Grep now lies where Edit was. A click count of 2 marks this as
  // the second half of a double click, which must not remove Grep.
  await oru.page.mouse.down({ clickCount: 2 });
  await oru.page.mouse.up({ clickCount: 2 });
  expect(await changes()).toMatchObject([{ op: 'remove', rule: 'Edit' }]);
  // A fresh single click at the same place does count.
  await remove.click();
  expect(await changes()).toMatchObject([{ op: 'remove', rule: 'Grep' }]);
});

test('without a session only rules for all projects can be added; during a run its grants stay', async () => {
  await openAt('권한');
  await oru.say(permissions({ running: true, grants: ['Bash(git status)'] }));
  expect(await dialog().getByTitle('세션이 실행 중이라 지울 수 없습니다').isDisabled()).toBe(true);
  await button('뒤로').click();
  await oru.say({ type: 'session.closed', sessionId: 'a' });
  await openAt('권한');
  // With neither session nor folder there is nothing to attach a session or project rule to, so
  // only the scope for all projects leaves the add button enabled.
  await oru.say(permissions({ sessionId: null, cwd: null, local: null }));
  await dialog().getByLabel('규칙', { exact: true }).fill('Grep');
  for (const [scope, works] of [
    ['이 세션', false],
    ['모든 프로젝트', true],
    ['이 프로젝트', false],
  ] as const) {
    await dialog().getByText(scope, { exact: true }).click();
    expect(await button('더하기').isEnabled()).toBe(works);
  }
});

test('what scrolls passes under the tabs', async () => {
  // Small enough for the permissions to overflow, so that there is something to scroll.
  await oru.page.setViewportSize({ width: 900, height: 560 });
  await openAt('권한');
  await oru.say(permissions());
  const chosen = dialog()
    .locator('.choice', { has: oru.page.locator(':checked') })
    .first();
  const covered = await chosen.evaluate(choice => {
    const middle = (element: Element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      return [x + width / 2, y + height / 2] as const;
    };
    const settings = choice.closest('dialog')!;
    const tabs = settings.querySelector('.tabs')!;
    // Brings the chosen option to the height of the tabs. The second pass makes up for any shift
    // of the tabs during the first.
    for (let times = 0; times < 2; times += 1) settings.scrollBy(0, middle(choice)[1] - middle(tabs)[1]);
    // elementFromPoint returns the topmost element, so finding the tabs at the option's own middle
    // proves that they cover it.
    return document.elementFromPoint(...middle(choice))!.closest('.tabs') !== null;
  });
  expect(covered).toBe(true);
});

test('a server that is refused stays in its form, and why one cannot be removed is said at it', async () => {
  await openAt('MCP');
  await oru.say(servers([server('issues')]));
  await dialog().getByText('서버 추가').click();
  const form = dialog().locator('form:visible');
  await form.getByLabel('이름').fill(' wiki ');
  await form.getByText('stdio(명령)').click();
  // The quotes around a path with spaces are taken off before sending, while the blanks around the
  // name are sent as typed.
  await form.getByLabel('명령', { exact: true }).fill('"C:\\Program Files\\nodejs\\npx.cmd"');
  await form.getByLabel('인자').fill('-y wiki');
  await form.getByRole('button', { name: '추가' }).click();
  const added = {
    name: ' wiki ',
    isHttp: false,
    address: 'C:\\Program Files\\nodejs\\npx.cmd',
    arguments: '-y wiki',
    signIn: false,
    dispatch: false,
  };
  expect(await changes()).toEqual([{ type: 'mcp.add', form: added }]);
  await oru.say(servers([server('issues')], '설정 파일을 먼저 고치세요: x'));
  expect(await form.innerText()).toContain('설정 파일을 먼저 고치세요: x');
  await form.getByRole('button', { name: '추가' }).click();
  // An English message about the name is shown with a Korean explanation before it, and the
  // original stays in brackets.
  await oru.say(servers([server('issues')], 'mcp: server name "가게" must not contain "__"'));
  expect(await form.innerText()).toContain('이름은 영문자와 숫자로 쓰세요 (mcp: server name "가게"');
  await form.getByRole('button', { name: '추가' }).click();
  // An update without an error is not yet success: wiki is missing from the list, so the form
  // stays with its content. It closes once the server appears, although the name was typed with
  // blanks.
  await oru.say(servers([server('issues', { state: 'connecting' })]));
  expect(await form.getByLabel('이름').inputValue()).toBe(' wiki ');
  await oru.say(servers([server('issues'), server('wiki')]));
  expect(await form.count()).toBe(0);
  expect(await dialog().locator('[name=종류]').first().isChecked()).toBe(true);
  await changes();

  await button('삭제').first().click();
  await oru.page.locator('#mcp-remove-dialog').getByRole('button', { name: '삭제' }).click();
  expect(await changes()).toEqual([{ type: 'mcp.remove', name: 'issues' }]);
  expect(await focused()).toContain('삭제');
  // The removal failed, so the card is still there and the error follows right after it.
  await oru.say(servers([server('issues'), server('wiki')], '설정 파일에 쓰지 못했습니다: EROFS'));
  expect(await dialog().locator('.card + .error-line').innerText()).toContain('EROFS');

  await oru.say(servers([server('issues')], null, true));
  expect(await button('삭제').count()).toBe(0);
  expect(await dialog().getByText('서버 추가').isVisible()).toBe(false);
});

test.each(Object.entries(settingsScenes))('%s keeps long texts within a small window', async (_, play) => {
  // The small window is where long texts run out of room first. Both checks run inside the page
  // and return the offending texts, so a failure lists them.
  await oru.page.setViewportSize({ width: 900, height: 560 });
  await play(oru);
  expect([...(await oru.page.evaluate(spilledTexts)), ...(await oru.page.evaluate(weakTexts))]).toEqual([]);
});
