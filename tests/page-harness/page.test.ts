/*
 * Drives the whole page in a browser from both sides: `oru.say` and `oru.run` play the engine's
 * messages into it, mouse and keys play the user, and `oru.requests` tells what the page asked
 * for. One harness serves all tests, while each test opens a page of its own with `openWith`. The
 * helpers work on the shared variable `oru`, so `openWith` has to come first. Reading the requests
 * empties their record; a comparison with the whole list therefore also shows that the user's
 * actions caused nothing else since the last reading.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { diffPreview } from '../../src/shared/diff-preview.ts';
import { visionRefusalText } from '../../src/shared/images.ts';
import type { DesktopApi } from '../../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import type { WaitingPrompt } from '../../src/shared/messages/fields.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import type { ViewItem } from '../../src/shared/messages/views.ts';
import { answer } from '../../testing/answer.ts';
import { waiting } from '../../testing/waiting.ts';
import {
  editDiff,
  longAnswer,
  model,
  models,
  question,
  session,
  sessionView,
  shown,
  showSessions,
} from './fixtures.ts';
import { type Harness, type PageUnderTest, startHarness } from './harness.ts';

let harness: Harness;
/**
 * Set by `openWith` and read by the helpers below, which so work on the page opened last. Tests
 * that ran at the same time would get in each other's way here.
 */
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

/** What the page asks by itself when a session is shown or a message is begun. */
const byItself = [
  ...['history.add', 'model.preconnect', 'model.reach', 'model.warm'],
  ...['goal.get', 'subagents.list', 'dispatch.focus'],
];

/** What the page asked for at the user's wish. */
async function asked() {
  // The record is emptied by this reading, and the requests filtered out are gone with it. Whoever
  // wants one of them, as the test of `model.warm` does, has to read `oru.requests` directly.
  return (await oru.requests()).filter(({ type }) => !byItself.includes(type));
}

async function send(text: string): Promise<string> {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
  // Takes the oldest request not read yet, so whatever was asked before has to be read first, or
  // it is checked here in place of the run. The run's own request is used up by this: a later
  // `asked` does not list it.
  const [request] = await asked();
  expect(request).toMatchObject({
    type: 'run.start',
    prompt: text.trim(),
    model: 'practice-1',
    mode: 'default',
  });
  return request!.type === 'run.start' ? request!.runId : '';
}

/** What is kept of what was written when the application is told to start again: the page may end with that. */
async function keptAtRestart(restart: () => Promise<void>): Promise<string> {
  const { page } = oru;
  await page.evaluate(() => {
    const { update } = (window as unknown as { oru: DesktopApi }).oru;
    // The snapshot is taken at the very call, so nothing written to the storage later counts. It
    // goes through an attribute of the body because the test can wait for that to appear, even
    // when it is empty.
    update.restart = () => {
      document.body.dataset.kept = localStorage.getItem('oru.kept-texts') ?? '';
    };
  });
  await restart();
  return (await page.locator('body[data-kept]').getAttribute('data-kept')) ?? '';
}

const transcript = () => oru.page.locator('.transcript').innerText();

test('the engine is told which model and mode the next prompt will have, unless a run goes on', async () => {
  const { page } = await openWith('a');
  const warmed = async () => (await oru.requests()).filter(({ type }) => type === 'model.warm');
  const next = { type: 'model.warm', sessionId: 'a', model: 'practice-1', mode: 'default' };
  await oru.say(shown(sessionView('a')));
  expect(await warmed()).toEqual([]);
  // Only a program of this computer has to be started.
  await oru.say(models(model('practice-1', { group: 'claude' })));
  expect(await warmed()).toEqual([next]);
  await page.selectOption('#chat-mode', 'plan');
  expect(await warmed()).toEqual([{ ...next, mode: 'plan' }]);
  await page.selectOption('#chat-mode', 'default');
  await page.fill('#prompt', 'x');
  // One comes from the mode that was chosen back, one from beginning to write.
  expect(await warmed()).toEqual([next, next]);
  await send('x');
  await oru.say(models(model('practice-1', { group: 'claude' })));
  expect(await warmed()).toEqual([]);
});

test('a prompt runs, its answer streams in, and the run ends', async () => {
  const { page } = await openWith('a');
  await page.fill('#prompt', '첫 줄');
  await page.press('#prompt', 'Shift+Enter');
  expect(await page.inputValue('#prompt')).toBe('첫 줄\n');
  const run = await send('안녕\n하세요 ');
  expect(await page.inputValue('#prompt')).toBe('');

  // The marks of the bold text open in one piece and close in the next; it still has to become one
  // element.
  await oru.run(run, { kind: 'thinking', delta: '음' }, { kind: 'text', delta: '**반갑' });
  await oru.run(run, { kind: 'text', delta: '습니다**' });
  await page.locator('strong', { hasText: '반갑습니다' }).waitFor();
  await page.click('#send');
  // The button that sends is the one that stops while a run goes on. It only asks: the end comes
  // from the engine with `done`.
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
  // Browsers tell of a composition in two ways, by `isComposing` or by the key code 229, and
  // either has to be enough.
  await page.dispatchEvent('#prompt', 'keydown', { key: 'Enter', isComposing: true });
  await page.dispatchEvent('#prompt', 'keydown', { key: 'Enter', keyCode: 229 });
  expect(await asked()).toEqual([]);
  await oru.close();
});

test('a run goes on out of sight, and its session shows all of it when it comes back', async () => {
  await openWith('a', 'b');
  const run = await send('오래 걸리는 일');
  await oru.run(run, { kind: 'text', delta: '시작. ' });
  // Events are matched by the run's id and not by what is on show, so those that follow belong to
  // a although b is seen.
  await oru.say(shown(sessionView('b')));
  expect(await transcript()).toBe('');
  await oru.run(
    run,
    { kind: 'text', delta: '계속.' },
    { kind: 'queue', items: [waiting('다음 일'), waiting('그다음 일')] },
  );
  await expect.poll(() => oru.page.locator('.session-dot.running').count()).toBe(1);

  // Its queue starts the next run although nobody looks.
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  // The first that waited becomes the prompt, and the rest goes along as `queued`, so that the new
  // run starts with what is left of the queue.
  const [next] = await asked();
  expect(next).toMatchObject({
    type: 'run.start',
    sessionId: 'a',
    prompt: '다음 일',
    queued: [waiting('그다음 일')],
  });

  await oru.say(shown(sessionView('a')));
  expect(await transcript()).toMatch(/오래 걸리는 일\s+시작. 계속.\s+다음 일/);
  expect(await oru.page.locator('#queue-list').innerText()).toContain('그다음 일');
  await oru.close();
});

test('Escape denies the oldest question first, and every answer is sent once', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  // Here the request's name decides what it offers: only second and fourth can be granted for
  // longer, and fourth for this project alone. Within this test it takes the place of the imported
  // `question`.
  const question = (requestId: string) =>
    ({
      kind: 'approval',
      requestId,
      id: requestId,
      tool: 'Write',
      summary: requestId,
      detail: requestId,
      grantable: requestId === 'second' || requestId === 'fourth',
      grantLabel: null,
      persistRule: 'Write(src/**)',
      onlyHere: requestId === 'fourth',
      reason: null,
    }) as const;
  await oru.run(run, question('first'), question('second'), question('third'));
  expect(await page.locator('.approval').first().getByRole('button').allInnerTexts()).toEqual([
    '한 번 허용',
    '거절',
  ]);
  // Pressed twice, it refuses one.
  for (const _time of [1, 2]) await page.keyboard.press('Escape');
  await answer(page, '모든 프로젝트에서');
  // The engine closes this one itself, so no request may go out for it.
  await oru.run(run, { kind: 'approval_closed', requestId: 'third' });
  await oru.run(run, question('fourth'));
  expect(await page.locator('.always').last().getByRole('button').allInnerTexts()).toEqual([
    '이 프로젝트에서',
  ]);
  await oru.run(run, { kind: 'approval_closed', requestId: 'fourth', remote: 'deny' });
  expect(await page.locator('.approval-answer').allInnerTexts()).toEqual([
    '거절함',
    '허용함',
    '답 없이 닫힘',
    '원격 기기에서 거절함',
  ]);
  await page.keyboard.press('Escape');
  // Two requests for four questions: the third and fourth were closed from elsewhere, and the last
  // Escape finds nothing open and must not stop the run instead.
  expect(await asked()).toEqual([
    { type: 'approval.answer', requestId: 'first', answer: 'deny' },
    { type: 'approval.answer', requestId: 'second', answer: 'always-user' },
  ]);
  await page.locator('.approval').first().click();
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('prompt');
  await oru.close();
});

test('a question leads the keyboard to its answers, and leaves who is writing alone', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  const ask = (requestId: string) =>
    question(requestId, { tool: 'PowerShell', summary: 'npm test', detail: 'npm test\n'.repeat(100) });
  await oru.run(run, ask('first'));
  // The first Tab after a question has come lands on its first button, so Tab and Enter allow it
  // once without the mouse.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  expect(await asked()).toEqual([{ type: 'approval.answer', requestId: 'first', answer: 'once' }]);
  // Once answered, the card drops its hundred lines of detail and keeps the tool, the summary and
  // the answer.
  expect(await page.locator('.approval').innerText()).toMatch(/^PowerShell\s+npm test\s+허용함$/);

  // What is typed at the question goes into the prompt box, and no later question takes the focus from there.
  await oru.run(run, ask('second'));
  await page.keyboard.type('and');
  await oru.run(run, ask('third'));
  await page.keyboard.type(' then');
  expect(await page.inputValue('#prompt')).toBe('and then');
  await oru.close();
});

test.each([900, 1280, 1600])('one question after the other stands in sight, %i pixels wide', async width => {
  const { page } = await openWith('a');
  await page.setViewportSize({ width, height: 600 });
  if (width === 900) await page.click('#terminal-toggle');
  const run = await send('정리해 줘');
  await oru.run(run, { kind: 'text', delta: longAnswer }, { kind: 'assistant_end' });
  // A locator is looked up anew at each use, so this stands for whichever question is open then.
  const card = page.locator('.approval:not(.closed)');
  // In sight means that the question and each of its buttons lie wholly within the box of the
  // conversation. A part that is not drawn has no box and counts as out of sight.
  const allInSight = async () => {
    const view = (await page.locator('#messages').boundingBox())!;
    const inside = ({ x, y, width, height }: typeof view) =>
      x >= view.x && y >= view.y && x + width <= view.x + view.width && y + height <= view.y + view.height;
    const parts = [card.locator('.approval-question'), ...(await card.getByRole('button').all())];
    return (await Promise.all(parts.map(part => part.boundingBox()))).every(box => box && inside(box));
  };
  const ask = (at: number): RunEvent[] => {
    // Both the word and the number of words grow with `at`. Question 1 has 3 words of `--grep=ab`,
    // while question 12 has 36 with 24 letters after each sign and makes 1,170 characters.
    const command = `git log --oneline ${`--grep=${'ab'.repeat(at)} `.repeat(at * 3)}`;
    // Every third question, 2, 5, 8 and 11, is about an edit with a diff instead.
    const diff = at % 3 === 2 ? editDiff : undefined;
    const tool = diff ? 'Edit' : 'PowerShell';
    const summary = diff ? diff.path : command;
    return [
      { kind: 'tool_start', id: `${at}`, name: tool, summary, ...(diff ? { diff } : {}) },
      {
        kind: 'approval',
        requestId: `${at}`,
        id: `${at}`,
        tool,
        summary,
        detail: JSON.stringify({ command }),
        ...(diff ? { diff } : {}),
        grantable: true,
        grantLabel: null,
        persistRule: `${tool}(${summary.slice(0, 60)}:*)`,
        reason: null,
      },
    ];
  };
  await oru.run(run, ...ask(1));
  for (let at = 1; at < 12; at += 1) {
    expect(await allInSight(), `question ${at}`).toBe(true);
    // An edit's diff comes with the call and again with the question; under `[data-asked]` none of
    // it may be visible meanwhile.
    expect(await page.locator('[data-asked] .diff:visible').count()).toBe(0);
    await answer(page);
    const ended = {
      kind: 'tool_end',
      id: `${at}`,
      isError: true,
      preview: 'x\n'.repeat(at),
      lines: at,
    } as const;
    await oru.run(run, ended, ...ask(at + 1));
  }

  // Nobody refuses what he does not see.
  await asked();
  // The conversation scrolls in negative numbers with 0 at its end, so this goes to the very top.
  await page.locator('#messages').evaluate(view => view.scrollTo(0, -1e6));
  await page.locator('#jump-latest').waitFor();
  await page.keyboard.press('Escape');
  expect(await asked()).toEqual([]);
  // The first Escape brings the question back into sight instead of refusing it.
  await expect.poll(allInSight).toBe(true);
  // A press may still be ignored while the view settles, so each try presses again. An ignored one
  // reads as an empty list, and the passing try holds one denial for question 12.
  const refuse = async () => {
    await page.keyboard.press('Escape');
    return asked();
  };
  await expect.poll(refuse).toEqual([{ type: 'approval.answer', requestId: '12', answer: 'deny' }]);
  await oru.close();
});

test('a command hides no end of its own: blanks fold, and the card says how much lies below', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  const ask = (requestId: string, command: string) =>
    question(requestId, { tool: 'PowerShell', summary: command, detail: JSON.stringify({ command }) });
  const call = { id: 'c1', name: 'PowerShell', summary: 'npm test' };
  await oru.run(run, { kind: 'tool_start', ...call });
  // 301 line breaks make 300 blank lines between the two commands, and the second would be pushed
  // out of sight if they were not folded.
  await oru.run(run, ask('blank', `npm test${'\n'.repeat(301)}Remove-Item -Recurse ~`));
  const card = page.locator('.approval').last();
  const body = card.locator('.approval-detail');
  expect(await body.innerText()).toBe('npm test\n⋯ 빈 줄 300개\nRemove-Item -Recurse ~');
  expect(await card.locator('.approval-below').isVisible()).toBe(false);

  await oru.run(run, ask('long', Array.from({ length: 60 }, (_, at) => `echo ${at}`).join('\n')));
  const below = async () => Number(/\d+/.exec(await card.locator('.approval-below').innerText())?.[0] ?? 0);
  // Counts the lines that end above the lower edge of the box. Each line has one number, and a
  // range around its first digit is measured, as lines of plain text have no elements of their
  // own. It relies on the text being one single text node.
  const inSight = () =>
    body.evaluate(text => {
      const { bottom } = text.getBoundingClientRect();
      const line = document.createRange();
      const ends = [...text.textContent.matchAll(/\d+/g)].map(({ index }) => {
        line.setStart(text.firstChild!, index);
        line.setEnd(text.firstChild!, index + 1);
        return line.getBoundingClientRect().bottom;
      });
      return ends.filter(end => end <= bottom).length;
    });
  // Seen and announced lines must add up: with 20 in sight the note would have to say 40. Neither
  // number is fixed here, as both depend on the height of the card.
  await expect.poll(async () => (await below()) + (await inSight())).toBe(60);
  if (process.env.SHOT) await page.screenshot({ path: process.env.SHOT });
  const deny = card.getByRole('button', { name: '거절' });
  // The buttons must not move when the note empties, or a click aimed at one would land elsewhere.
  const before = await deny.boundingBox();
  await body.evaluate(text => text.scrollTo(0, text.scrollHeight));
  await expect.poll(below).toBe(0);
  expect(await deny.boundingBox()).toEqual(before);

  const input = { file_path: 'a.txt', content: 'line\n'.repeat(300) };
  const write = { tool: 'Write', summary: 'a.txt', detail: JSON.stringify(input) };
  const diff = diffPreview('Write', input, '')!;
  // Later fields win, so `write` replaces the tool, summary and detail that `ask` has set.
  await oru.run(run, { ...ask('write', ''), ...write, diff } as RunEvent);
  const rows = card.locator('.diff');
  const rowsInSight = () =>
    rows.evaluate(block => {
      const { bottom } = block.getBoundingClientRect();
      return [...block.querySelectorAll('.add')].filter(row => row.getBoundingClientRect().bottom <= bottom)
        .length;
    });
  const allCounted = () => expect.poll(async () => (await below()) + (await rowsInSight())).toBe(300);
  await allCounted();
  await rows.evaluate(text => text.scrollTo(0, text.scrollHeight));
  // At the end of what is drawn the note still says 280: of the 300 rows 20 stand there, and the
  // folded ones count as lying below.
  await expect.poll(below).toBe(280);
  const unfold = async () => {
    await rows.locator('summary').click();
    return rows.locator('details[open]').count();
  };
  await expect.poll(unfold).toBe(1);
  await allCounted();
  await oru.close();
});

test('nobody answers or sends what he did not mean to', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  // The next question takes the place of the one answered: a second click, or a key held down, is not for it.
  await oru.run(run, question('first'), question('second'), question('third'));
  const clickTwice = async () => {
    await page.getByRole('button', { name: '한 번 허용' }).last().dblclick();
    return asked();
  };
  await expect.poll(clickTwice).toEqual([{ type: 'approval.answer', requestId: 'third', answer: 'once' }]);
  await page.keyboard.down('Escape');
  // A second `down` without an `up` is what a held key sends, an event with `repeat` set. The
  // second question has to stay open through it.
  await page.keyboard.down('Escape');
  expect(await asked()).toEqual([{ type: 'approval.answer', requestId: 'first', answer: 'deny' }]);

  // The stop button becomes the one that sends when the run ends.
  await page.fill('#prompt', '반쯤 쓴');
  // The place is taken while the button still stops the run, since it is clicked after the run has
  // ended.
  const button = (await page.locator('#send').boundingBox())!;
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  await page.mouse.click(button.x + 9, button.y + 9);
  await page.keyboard.type(' 글');
  expect(await page.inputValue('#prompt')).toBe('반쯤 쓴 글');
  await page.locator('.approval').last().click();
  await page.keyboard.type('.');
  expect(await page.inputValue('#prompt')).toBe('반쯤 쓴 글.');
  expect(await asked()).toEqual([]);
  await oru.close();
});

test('what is written belongs to the session the user has chosen', async () => {
  const { page } = await openWith('a', 'b');
  // The click alone makes the choice. The engine's view comes later through `oru.say`, and the
  // test types in between on purpose.
  const choose = (id: string) => page.locator('[role=option]', { hasText: `세션 ${id}` }).click();
  const written = () => page.inputValue('#prompt');
  await page.fill('#prompt', '가에게');
  await choose('b');
  await page.locator('#prompt').pressSequentially('나에게');
  await oru.say(shown(sessionView('b')));
  expect(await written()).toBe('나에게');
  await choose('a');
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe('가에게');
  await choose('b');
  // Session b cannot be opened, so the page falls back to a and to its draft.
  await oru.say({ type: 'session.view', view: null, error: '열 수 없습니다' });
  expect(await written()).toBe('가에게');
  await choose('a');
  // No click into the box comes first: choosing a session already leads the keyboard there, to the
  // end of the draft.
  await page.keyboard.type('만');
  expect(await written()).toBe('가에게만');
  await oru.close();
});

test('a prompt that the engine does not take comes back to the box of its session', async () => {
  const { page } = await openWith('a', 'b');
  // `refused` is what sends the prompt back; the variants further down change one field at a time.
  const refused = {
    kind: 'done',
    reason: 'error',
    error: '대화를 압축하는 중입니다',
    refused: true,
  } as const;
  const first = await send('첫 질문');
  await page.fill('#prompt', '그동안 쓴 글');
  await oru.run(first, refused);
  // The returned prompt stands before what was written since, on a line of its own.
  expect(await page.inputValue('#prompt')).toBe('첫 질문\n그동안 쓴 글');
  expect(await transcript()).toBe('오류: 대화를 압축하는 중입니다');

  // A hook may refuse it late, when the user looks at another session.
  const second = await send('둘째 질문');
  await oru.say(shown(sessionView('b')));
  // Meanwhile a language server has found something in the work of the run before.
  const found = { kind: 'lsp', text: 'LSP main.go:2:  x  (error)', warning: false } as const;
  // Neither a finding from before nor a result of 0 turns means that the prompt was taken, so it
  // still has to come back.
  await oru.run(second, found, { kind: 'result', turns: 0, input: 0, output: 0 }, refused);
  expect(await page.inputValue('#prompt')).toBe('');
  await oru.say(shown(sessionView('a')));
  expect(await page.inputValue('#prompt')).toBe('둘째 질문');
  expect(await transcript()).toBe('오류: 대화를 압축하는 중입니다');

  // The user has stopped it before a hook had answered.
  const stopped = await send('둘째 질문');
  await oru.run(stopped, { ...refused, reason: 'interrupted' });
  expect(await page.inputValue('#prompt')).toBe('둘째 질문');
  expect(await transcript()).toBe('오류: 대화를 압축하는 중입니다\n중단했습니다');

  // This one the engine keeps.
  const third = await send('셋째 질문');
  // `unsent` turns it round: the prompt stays in the transcript and the box stays empty.
  await oru.run(third, { ...refused, unsent: true });
  expect(await page.inputValue('#prompt')).toBe('');
  expect(await transcript()).toContain('셋째 질문');
  await oru.close();
});

test('the wait for an answer shows where it will stand, and nothing moves when it comes', async () => {
  const { page } = await openWith('a');
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text: longAnswer }])));
  const run = await send('짧게');
  const waiting = page.locator('.msg-waiting');
  // Measured while the run has nothing to show, then compared with the answer that takes this
  // place. `toBeCloseTo` with 0 digits allows less than half a pixel.
  const { y } = (await waiting.boundingBox())!;
  await oru.run(run, { kind: 'text', delta: '네.' });
  await waiting.waitFor({ state: 'hidden' });
  expect((await page.locator('.msg.assistant').last().boundingBox())!.y).toBeCloseTo(y, 0);

  // Then it writes a long call, and says nothing of it.
  await waiting.waitFor();

  await oru.run(run, { kind: 'notice', text: '답하지 않아 기다립니다', awaits: 'service' });
  await page.locator('.msg-waiting', { hasText: '답하지 않아' }).waitFor();
  // For `tasks` the row shows a text of its own and not the notice's, until a queued prompt puts
  // it back to the plain one.
  await oru.run(run, { kind: 'notice', text: '작업이 남았습니다', awaits: 'tasks' });
  expect(await page.locator('#messages').innerText()).not.toContain('답하지 않아');
  await expect.poll(() => waiting.innerText()).toBe('백그라운드 작업을 기다리는 중');
  await oru.run(run, { kind: 'queued_prompt', text: '아직?' });
  await expect.poll(() => waiting.innerText()).toBe('모델이 일하는 중');

  // Whoever judges a call waits beside it, and says no more once he has judged.
  await oru.run(run, { kind: 'tool_start', id: 'a', name: 'PowerShell', summary: 'ls' });
  await oru.run(run, { kind: 'notice', text: '바빠 기다립니다', awaits: 'service' });
  await page.locator('.msg-waiting', { hasText: '바빠' }).waitFor();
  await oru.run(run, { kind: 'auto', id: 'a', verdict: { kind: 'allowed', reason: '' } });
  await waiting.waitFor({ state: 'hidden' });
  await oru.run(run, { kind: 'assistant_end' }, { kind: 'done', reason: 'success', error: null });
  expect(await waiting.count()).toBe(0);
  await oru.close();
});

test('an answer that streams in looks like the same answer from the record', async () => {
  await openWith('a');
  const html = () =>
    oru.page
      .locator('.msg.assistant')
      .last()
      .evaluate(bubble => bubble.innerHTML);
  // The middle part is hard to draw before its end is known: a list broken by blank lines, a table
  // that shows itself only with its second line, and a `~~~` fence which this part leaves open.
  const text = [longAnswer, 'a\n#b\n\nc\n- d\n\n\n- e\nf | g\n-|-\n1 | 2\n\n~~~\nh', longAnswer].join('\n\n');
  const run = await send('길게');
  await oru.page.evaluate(
    async ([runId, answer]) => {
      // The pieces are given to the page from within, so that several can fall into one frame. A
      // round trip from the test for each would spread them out.
      const { fake } = window as unknown as { fake: { output(value: unknown): void } };
      // Seven characters at a time cut words and marks in two. A frame is awaited at 0, 21, 42 and
      // so on, which is each third piece.
      for (let at = 0; at < answer.length; at += 7) {
        fake.output({ type: 'run.event', runId, event: { kind: 'text', delta: answer.slice(at, at + 7) } });
        if (at % 3 === 0) await new Promise(done => requestAnimationFrame(done));
      }
    },
    [run, text] as const,
  );
  await oru.run(run, { kind: 'assistant_end' });
  const streamed = await html();
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text }])));
  expect(streamed).toBe(await html());
  // Long lines of code scroll by themselves, also within a list.
  await oru.page.setViewportSize({ width: 900, height: 600 });
  // How much wider the content is than the box; 0 means that nothing scrolls sideways.
  const wider = (view: Element) => view.scrollWidth - view.clientWidth;
  expect(await oru.page.locator('#messages').evaluate(wider)).toBe(0);
  expect(await oru.page.locator('.md-item .md-code pre').first().evaluate(wider)).toBeGreaterThan(0);
  await oru.close();
});

test('a long session shows its end at once, and the rest comes without moving the reader', async () => {
  const { page } = await openWith('a');
  const items = Array.from({ length: 600 }, (_, at): ViewItem[] => [
    { kind: 'user', text: `질문 ${at}.` },
    {
      kind: 'tool',
      id: `${at}`,
      name: 'Edit',
      summary: 'a.ts',
      isError: false,
      preview: '1\n2\n3',
      lines: 3,
    },
    { kind: 'answer', text: longAnswer },
  ]).flat();
  const questions = page.locator('.msg.user');
  const firstAtOnce = await page.evaluate(
    output => {
      // Given and read in the same turn of the page, before any further frame. So this is the
      // topmost question drawn at once, and it must not be the very first of the 600.
      (window as unknown as { fake: { output(value: unknown): void } }).fake.output(output);
      return document.querySelector('.msg.user')!.textContent;
    },
    shown(sessionView('a', items)),
  );
  expect(firstAtOnce).not.toBe('질문 0.');
  // Each step of the wheel goes as far as it should, whatever is drawn above meanwhile.
  const view = page.locator('#messages');
  await view.hover();
  for (let step = 0; step < 30; step += 1) await page.mouse.wheel(0, -100);
  // 30 steps of -100 make exactly -3,000; a jump caused by what is drawn above would show as
  // another number.
  await expect.poll(() => view.evaluate(({ scrollTop }) => scrollTop)).toBe(-3_000);
  // Above what the reader sees everything unfolds, too.
  const row = () =>
    page.evaluate(async () => {
      let found: Element | null | undefined;
      while (!found) {
        // What comes into view is laid out with the next frame, or later if there is much to do.
        for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
        // Two heights are tried because the first point may fall into the gap between two rows.
        // The text and the top together tell that the same row stands at the same place.
        found = [300, 320].map(y => document.elementFromPoint(700, y)?.closest('.part > *')).find(Boolean);
      }
      return { text: found.textContent, top: found.getBoundingClientRect().top };
    });
  const before = await row();
  // The first question turns up only when what lies above the reader has been drawn, which may
  // take long for 1,800 items, hence the longer limit.
  await expect.poll(() => questions.first().textContent(), { timeout: 20_000 }).toBe('질문 0.');
  expect(await row()).toEqual(before);
  await page.keyboard.press('Control+o');
  expect(await row()).toEqual(before);

  await page.evaluate(() =>
    document.getSelection()!.selectAllChildren(document.querySelector('.transcript')!),
  );
  // The selection must hold the whole session, also what is far out of sight. The `s` flag lets
  // the dots run across lines.
  expect(await page.evaluate(() => String(document.getSelection()))).toMatch(
    /^질문 0\..*질문 300\..*질문 599\./s,
  );
  await oru.close();
});

test('keys typed into a terminal stay there', async () => {
  const { page } = await openWith('a');
  const run = await send('정리해 줘');
  await page.click('#terminal-toggle');
  await page.click('#terminal .xterm');
  await oru.run(run, question('first'));
  // Outside a terminal these keys would refuse the question and unfold the transcript.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+o');
  expect(await page.evaluate(() => document.activeElement?.closest('.xterm') !== null)).toBe(true);
  expect(await asked()).toEqual([]);
  await oru.close();
});

test('the end of the transcript stays in view while it grows, but not what the reader opens', async () => {
  const { page } = await openWith('a');
  const run = await send('길게');
  // The distance from the end in pixels: `scrollTop` is 0 there and negative above.
  const hidden = () => page.locator('#messages').evaluate(view => -view.scrollTop);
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
  // The opened group has to grow downwards from where it was clicked. So the end leaves the view,
  // and the button that leads there appears.
  await group.click();
  await button.waitFor();
  expect((await group.boundingBox())!.y).toBe(top);
  await group.click();
  await button.waitFor({ state: 'hidden' });
  await oru.close();
});

// Three ways for the transcript to grow: new blocks, new items in one list, and answers that each
// end before the next begins.
test.each([
  ['blocks', 'part', (at: number) => `문단 ${at}\n\n`],
  ['items', 'part', (at: number) => `- 항목 ${at}\n`],
  ['rows', 'row', (at: number) => `답 ${at}`],
])('whoever reads further up stays where he is while more %s come', async (_, kind, text) => {
  const { page } = await openWith('a');
  const run = await send('길게');
  const write = async (from: number, to: number) => {
    for (let at = from; at < to; at += 1) {
      await oru.run(run, { kind: 'text', delta: text(at) });
      if (kind === 'row') await oru.run(run, { kind: 'assistant_end' });
    }
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
  };
  await write(0, 35);
  await page.locator('#messages').evaluate(view => view.scrollTo(0, -300));
  const read = page.getByText(/ 15$/);
  const tops = [];
  for (let at = 35; at < 95; at += 3) {
    // The top of entry 15 is taken 20 times, before each three entries from 35 to 92. A set of
    // size 1 means that it was the same each time, to the fraction of a pixel.
    tops.push((await read.boundingBox())!.y);
    await write(at, at + 3);
  }
  expect(new Set(tops).size).toBe(1);
  await oru.close();
});

test('whoever comes back to the end reads on there', async () => {
  const { page } = await openWith('a');
  const run = await send('길게');
  const top = () => page.locator('#messages').evaluate(view => view.scrollTop);
  const write = async (from: number) => {
    for (let at = from; at < from + 40; at += 1)
      await oru.run(run, { kind: 'text', delta: `문단 ${at}\n\n` });
  };
  await write(0);
  // Heights are seldom whole pixels.
  await page.addStyleTag({ content: '#messages .part { padding-bottom: 0.6px }' });
  await page.mouse.move(600, 300);
  await page.mouse.wheel(0, -300);
  await expect.poll(top).toBe(-300);
  // The way back is 300, and 900 runs well past it: the wheel has to end at the lower edge, from
  // where the page follows again.
  await page.mouse.wheel(0, 900);
  await expect.poll(top).toBeGreaterThanOrEqual(0);
  await write(40);
  expect(await top()).toBe(0);
  await oru.close();
});

test('what is marked at the end of an answer stays under the mouse while the answer goes on', async () => {
  const { page } = await openWith('a');
  const run = await send('길게');
  const writes = async (from: number) => {
    for (let at = from; at < from + 20; at += 1)
      await oru.run(run, { kind: 'text', delta: `- 문단 ${at}\n` });
  };
  await writes(0);
  const hidden = () => page.locator('#messages').evaluate(view => -view.scrollTop);
  for (const from of [20, 40]) {
    const last = page.locator('.md-item').last();
    // The place is taken before more is written, as `last` would then find a later item.
    const { x, y } = (await last.boundingBox())!;
    await page.mouse.move(x + 30, y + 10);
    await page.mouse.down();
    await writes(from);
    await page.mouse.move(x + 200, y + 10);
    // A single line of 2 to 6 characters: the mark stays within the item first pressed. Had the
    // text moved up under the mouse, it would run over several lines.
    expect(await page.evaluate(() => getSelection()!.toString())).toMatch(/^.{2,6}$/);
    await page.mouse.up();
    expect(await hidden()).toBeGreaterThan(200);
    await page.locator('#jump-latest').click();
  }
  // Whoever only clicks there reads on.
  await page.mouse.click(600, 300);
  await writes(60);
  await expect.poll(hidden).toBeLessThan(1);
  await oru.close();
});

test('whoever marks text beyond the lower edge of the conversation goes on there', async () => {
  const { page } = await openWith('a');
  const run = await send('길게');
  const text = Array.from({ length: 90 }, (_, at) => `문단 ${at}`).join('\n\n');
  await oru.run(run, { kind: 'text', delta: text });
  const view = page.locator('#messages');
  await view.evaluate(element => element.scrollTo(0, -900));
  const { x, y, height } = (await view.boundingBox())!;
  await page.mouse.move(x + 300, y + height / 2);
  await page.mouse.down();
  // The mouse is held still 30 pixels below the edge; the view has to go on scrolling by itself
  // until the end.
  await page.mouse.move(x + 300, y + height + 30);
  await expect.poll(() => view.evaluate(element => element.scrollTop)).toBe(0);
  await page.mouse.up();
  await oru.close();
});

test('while an answer goes on a double click marks what is under the mouse, and a click pulls nobody back', async () => {
  const { page } = await openWith('a');
  const run = await send('길게');
  const write = async (name: string) => {
    await oru.run(run, { kind: 'text', delta: `문단 ${name}\n\n` });
    await page.evaluate(() => new Promise(requestAnimationFrame));
  };
  const top = () => page.locator('#messages').evaluate(view => view.scrollTop);
  for (let at = 0; at < 40; at += 1) await write(`${at}`);
  const { x, y } = (await page.getByText('문단 39').boundingBox())!;
  await page.mouse.move(x + 2, y + 10);
  // The two presses of a double click, each with text arriving between press and release and again
  // after it.
  for (const clickCount of [1, 2]) {
    await page.mouse.down({ clickCount });
    await write('더');
    await page.mouse.up({ clickCount });
    await write('더');
  }
  // The selection begins in the paragraph the mouse was on, although four more have come since.
  expect(await page.evaluate(() => getSelection()!.anchorNode!.textContent)).toBe('문단 39');

  await page.locator('#jump-latest').click();
  await page.mouse.click(x + 200, y);
  // The click before might have the page follow the end again. The wheel has to win over that,
  // also after the button has appeared, hence the second look at the place.
  await page.mouse.wheel(0, -300);
  await expect.poll(top).toBeLessThan(-200);
  await page.locator('#jump-latest').waitFor();
  expect(await top()).toBeLessThan(-200);
  await oru.close();
});

test('not one line of an answer that goes on moves what is marked', async () => {
  const { page } = await openWith('a');
  const run = await send('길게');
  const write = (name: string) => oru.run(run, { kind: 'text', delta: `문단 ${name}\n\n` });
  for (let at = 0; at < 40; at += 1) await write(`${at}`);
  const moved: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    // A handle stays with this one element, while a locator would find a newer last line after
    // each writing.
    const last = (await page.locator('#messages').getByText(/^문단/).last().elementHandle())!;
    const { x, y } = (await last.boundingBox())!;
    await page.mouse.move(x + 2, y + 10);
    await page.mouse.down();
    for (let at = 0; at < 12; at += 1) {
      await write(`${round}-${at}`);
      await page.evaluate(() => new Promise(requestAnimationFrame));
    }
    // The shift of that same line after 12 more paragraphs, with the mouse still pressed on it.
    moved.push((await last.boundingBox())!.y - y);
    await page.mouse.up();
    // Whoever has marked nothing in the end reads on.
    await expect.poll(() => page.locator('#messages').evaluate(view => view.scrollTop)).toBe(0);
  }
  expect(moved).toEqual([0, 0, 0, 0, 0]);
  await oru.close();
});

test('a click counts although the page changes under it', async () => {
  const { page } = await openWith('a');
  const rows: PageOutput = { type: 'sessions.rows', sessions: [session('old', '지난 일')] };
  await oru.say(rows);
  await page.hover('[data-key=old]');
  await page.mouse.down();
  // The same rows come again between press and release. A browser sends the click to the row only
  // if both halves hit the same element, so the row must not be replaced in between.
  await oru.say(rows);
  await page.mouse.up();
  expect(await asked()).toEqual([{ type: 'session.preview', sessionId: 'old' }]);
  await oru.close();
});

test('an engine that stops ends the run and gives back what waited in it', async () => {
  const { page } = await openWith('a');
  const run = await send('일');
  const call = { id: 'c', name: 'PowerShell', summary: 'npm test', desc: '시험', cmd: 'npm test' };
  await oru.run(
    run,
    { kind: 'text', delta: '시작' },
    { kind: 'queue', items: [waiting('다음 일')] },
    { kind: 'tool_start', ...call },
    { kind: 'tool_running', id: 'c' },
  );
  await oru.engineState({ kind: 'stopped', code: 1 });
  expect(await page.locator('.tool .state').textContent()).toBe('중단됨');
  expect(await transcript()).toContain('엔진이 멈췄습니다');
  expect(await page.inputValue('#prompt')).toBe('다음 일');
  // Without an engine Enter must neither send the text nor lose it.
  await page.press('#prompt', 'Enter');
  expect(await page.inputValue('#prompt')).toBe('다음 일');
  expect(await asked()).toEqual([]);
  const kept = await keptAtRestart(() => page.getByRole('button', { name: '다시 시작' }).click());
  // Nobody can say yet what became of the first one.
  expect(JSON.parse(kept)).toMatchObject({ a: [{ text: '일' }, { text: '다음 일' }] });
  await oru.close();
});

test('the command that restarts is no draft', async () => {
  const { page } = await openWith('a');
  await page.fill('#prompt', '/restart');
  // Empty means that nothing was kept: the command would otherwise come back as a draft after the
  // start.
  expect(await keptAtRestart(() => page.press('#prompt', 'Enter'))).toBe('');
  await oru.close();
});

test('prompts written during a run wait in it, and come back to be changed', async () => {
  const { page } = await openWith('a');
  const run = await send('일');
  await page.fill('#prompt', '이것도');
  await page.press('#prompt', 'Enter');
  const [add] = await asked();
  // The engine's list of what waits is made from the page's own request, so that both speak of the
  // same message.
  await oru.run(run, { kind: 'queue', items: [add as WaitingPrompt] });
  await page.press('#prompt', 'ArrowUp');
  // ArrowUp asks to take the message back, and the engine answers with the emptied queue and
  // `queue_taken`.
  await oru.run(run, { kind: 'queue', items: [] }, { kind: 'queue_taken', items: [add as WaitingPrompt] });
  expect(await page.inputValue('#prompt')).toBe('이것도');
  await page.press('#prompt', 'Control+Enter');
  expect([add, ...(await asked())]).toMatchObject([
    { type: 'run.queue', runId: run, op: 'add', text: '이것도' },
    { type: 'run.queue', runId: run, op: 'take' },
    { type: 'run.queue', runId: run, op: 'now', text: '이것도' },
  ]);
  // This note stays from the taking until a queue arrives in which the message waits again.
  const recalled = page.locator('.notice', { hasText: '대기 중인 메시지를 고치는 중입니다' });
  expect(await recalled.count()).toBe(1);
  await oru.run(run, { kind: 'queue', items: [add as WaitingPrompt] });
  expect(await recalled.count()).toBe(0);
  await oru.close();
});

test('a click looks into a closed session, a double click opens it', async () => {
  const { page } = await openWith('a');
  const closed = session('old', '지난 일');
  await oru.say({ type: 'sessions.rows', sessions: [closed] });
  await page.click('[data-key=old]');
  await oru.say(shown(sessionView('old', [{ kind: 'user', text: '전에 한 말' }], { preview: true })));
  // A preview can only be read, so there is no box to write in.
  expect(await page.isVisible('#composer')).toBe(false);
  await page.getByRole('button', { name: '열기', exact: true }).click();
  await page.dblclick('[data-key=old]');
  // The double click must add one `session.open` and no further preview.
  expect((await asked()).map(request => request.type)).toEqual([
    'session.preview',
    'session.open',
    'session.open',
  ]);
  await oru.close();
});

async function pastePicture(width: number, height: number): Promise<void> {
  // The picture is drawn and pasted within the page, as the event has to be made there.
  // `cancelable` makes it answer to `preventDefault` like a real paste.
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
    // 4000 by 1000 becomes 2000 by 500: both sides are halved, so the shape is kept. The wait is
    // needed because the scaled picture does not have to be there at once.
    await page.locator('.image-chip', { hasText: '[Image #1] 붙여 넣은 이미지 · 2000x500' }).waitFor();
    expect(await page.inputValue('#prompt')).toBe('이 화면 [Image #1]');
    await page.press('#prompt', key);
    const request = (await oru.requests()).find(({ type }) => type === 'run.start');
    expect(request).toMatchObject({ images: [{ mediaType: 'image/png', width: 2_000, height: 500 }] });
    await page.locator('.image-chip').waitFor({ state: 'detached' });

    // A model that turns out not to take pictures leaves the user with what he had.
    const { runId } = request as { runId: string };
    // There is no `refused` here: the text of the error is what sets this end apart and gives back
    // both message and picture.
    await oru.run(runId, { kind: 'done', reason: 'error', error: visionRefusalText });
    expect(await page.inputValue('#prompt')).toBe('이 화면 [Image #1]');
    await page.locator('.image-chip').waitFor();

    // What is being written stays with its session, or goes on in the one that takes over from it.
    await oru.say(shown(sessionView('b')));
    expect(await page.locator('.image-chip').count()).toBe(0);
    expect(await page.inputValue('#prompt')).toBe('');
    const continued = { type: 'session.continued', from: 'a', to: 'c', cause: 'compact' } as const;
    // Session a goes on as c while b is on show. Right after it the box is still empty, and the
    // next view of c brings the text and the picture, now under the new session.
    await oru.say({ ...continued, error: null, warning: null }, shown(sessionView('c')));
    expect(await page.inputValue('#prompt')).toBe('');
    await oru.say(shown(sessionView('c')));
    expect(await page.inputValue('#prompt')).toBe('이 화면 [Image #1]');
    await page.locator('.image-chip').waitFor();
    await oru.close();
  },
);
