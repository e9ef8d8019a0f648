/*
 * Plays the host of the update dialog: pushed states go in through `tell`, and the enabled buttons
 * and the requests the page sends back are compared with what each state allows. Requests are
 * taken out by reading them, so `oru.updateCalls` gives those made since the last read, and the
 * order of reads matters. The tests follow the dialog from the notice, from the settings, through
 * a refused move and during a run.
 */
import { beforeEach, expect, test } from 'vitest';
import type { UpdatePhase } from '../../src/shared/messages/update.ts';
import { pageForEachTest } from './each-test.ts';
import { showSessions } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(() => showSessions(oru, 'a'));

/**
 * The notice falls back to null, so a later `tell` without one also takes an earlier notice away.
 */
const tell = (phase: UpdatePhase, notice: string | null = null) =>
  oru.update({ current: '1.4.0-dev.8', moveLabel: '정식판으로 옮기기…', phase, notice });
const dialog = () => oru.page.locator('#update-dialog');
/** Those that can be pressed. */
const buttons = () => dialog().locator('button:enabled').allInnerTexts();

test('the notice opens the dialog, which offers what can be done', async () => {
  const { page } = oru;
  await tell({ kind: 'idle' });
  expect(await page.locator('#update-new').isVisible()).toBe(false);
  await tell({ kind: 'idle' }, '새 버전이 있습니다: 1.5.0');
  await page.getByTitle('새 버전이 있습니다: 1.5.0').click();
  // The click on the notice asks for a check by itself; no button in the dialog has been pressed
  // yet.
  expect(await oru.updateCalls()).toEqual(['check']);
  const [move, close, install] = ['정식판으로 옮기기…', '닫기', '설치하고 다시 시작'];
  const cases: [UpdatePhase, string[]][] = [
    [{ kind: 'checking' }, [close]],
    [{ kind: 'failed', text: '이유' }, [move, close, '다시 확인']],
    [{ kind: 'upToDate', latest: '1.4.0' }, [move, close, '새 버전 확인']],
    [{ kind: 'move', latest: '1.3.0', text: '옮깁니다' }, [close, '취소', `1.3.0 ${install}`]],
    [{ kind: 'available', latest: '1.5.0' }, [move, close, '새 버전 확인', install]],
    [{ kind: 'working', text: '내려받는 중…' }, []],
  ];
  // The lists are compared in order as well, and disabled buttons are left out. While 'working'
  // the list is empty, so even closing is not offered.
  for (const [phase, offered] of cases) {
    await tell(phase);
    expect(await buttons()).toEqual(offered);
  }
  // The application ends as soon as it can.
  for (const _time of [1, 2]) await page.keyboard.press('Escape');
  // Two presses are tried because a first Escape that is held back does not show that a second one
  // is.
  expect(await dialog().isVisible()).toBe(true);
  await tell({ kind: 'failed', text: '이유' });
  await page.keyboard.press('Escape');
  expect(await dialog().isVisible()).toBe(false);
});

test('the settings look for a version when they are opened, and install it in the dialog', async () => {
  const { page } = oru;
  await tell({ kind: 'idle' });
  await page.keyboard.press('Control+,');
  expect(await oru.updateCalls()).toEqual(['check']);
  await tell({ kind: 'available', latest: '1.5.0' });
  // The search is kept to the settings because the dialog offers a button of the same name.
  const install = page.locator('#settings').getByRole('button', { name: '설치하고 다시 시작' });
  await install.click();
  expect(await oru.updateCalls()).toEqual(['install']);
  await tell({ kind: 'working', text: '내려받는 중…' });
  await dialog().getByText('내려받는 중…').waitFor();
});

test('a move is not agreed to by closing its question, also before it is asked', async () => {
  const { page } = oru;
  const move: UpdatePhase = { kind: 'move', latest: '1.3.0', text: '옮깁니다' };
  // With `early` false the question is on screen when Escape is pressed. With `early` true the
  // page is still checking then, and the question arrives after the dialog is gone.
  for (const early of [false, true]) {
    await tell({ kind: 'upToDate', latest: '1.4.0' });
    await page.locator('#update-check').click();
    await dialog().getByText('정식판으로 옮기기…').click();
    await tell(early ? { kind: 'checking' } : move);
    expect(await oru.updateCalls()).toEqual(['check', 'move']);
    await page.keyboard.press('Escape');
    await dialog().waitFor({ state: 'detached' });
    if (early) await tell(move);
    // A 'move' here would mean that closing, or the late question, was taken for a yes. The
    // earlier pair was already taken out by the read above.
    expect(await oru.updateCalls()).toEqual(['check']);
  }
});

test('nothing is installed or restarted in the middle of something', async () => {
  const { page } = oru;
  const type = async (text: string) => {
    await page.fill('#prompt', text);
    await page.press('#prompt', 'Enter');
  };
  await tell({ kind: 'available', latest: '1.5.0' });
  // The run this message starts is not ended, so the session is busy for the rest of the test.
  await type('일해 줘');
  await page.locator('#update-check').click();
  expect(await buttons()).not.toContain('설치하고 다시 시작');
  await dialog().getByText('실행 중에는 설치할 수 없습니다').waitFor();
});
