/*
 * Draws conversations in a real page and checks what a reader sees: how answers grow, how calls
 * fold, what spills, what is copied, and which notices and settings hold after a change of
 * session. One harness serves all tests, while each opens a page of its own. Most go through
 * `openSession` and `startRun`, then send run events by the id of that run; stored conversations
 * come in whole through `shown`. The tests of markdown load the drawing code alone into an empty
 * page and call it there.
 */
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { applyMarkdown } from '../../src/renderer/chat/markdown/apply.ts';
import { diffPreview } from '../../src/shared/diff-preview.ts';
import type { DesktopApi } from '../../src/shared/messages/desktop-api.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import type { TaskLine, ViewItem } from '../../src/shared/messages/views.ts';
import { miscopiedLines } from './copied.ts';
import { editDiff, longAnswer, sessionView, shown, showSessions, storedPicture } from './fixtures.ts';
import { type Harness, type PageUnderTest, startHarness } from './harness.ts';
import { folder, settings } from './settings-fixtures.ts';
import { spilledTexts } from './spilled.ts';

/**
 * Set once before the tests and shared by them; the pages opened from it are closed by the test
 * that opened them.
 */
let harness: Harness;

beforeAll(async () => {
  harness = await startHarness();
});
afterAll(() => harness.close());

async function openSession(): Promise<PageUnderTest> {
  const oru = await harness.open();
  // Registered right after opening, so that the page is closed even if a later step of the test
  // fails.
  onTestFinished(() => oru.close());
  await showSessions(oru, 'a');
  return oru;
}

/**
 * The page makes up the id of the run, so it is read from its request; events under another id
 * would not belong to this run. Reading empties the list of requests, and each call leaves the
 * question as a row in the conversation.
 */
async function startRun(oru: PageUnderTest): Promise<string> {
  await oru.page.fill('#prompt', '일');
  await oru.page.press('#prompt', 'Enter');
  const start = (await oru.requests()).find(request => request.type === 'run.start')!;
  return start.runId;
}

/**
 * Works with exactly one thinking block in the page; with two, the locator refuses.
 */
const thinkingIsOpen = ({ page }: PageUnderTest) =>
  page.locator('.thinking').evaluate(block => (block as HTMLDetailsElement).open);
/**
 * The folder can be given to imitate settings that belong to a session other than the shown one.
 */
const thinkingSetting = (value: string, cwd = folder) =>
  settings({ 'ui.thinking': { value, layer: 'project' } }, { cwd });

/**
 * The name exists only in the browser, where the bundle defines it; it may be used inside
 * `evaluate` and nowhere else.
 */
declare const markdown: { applyMarkdown: typeof applyMarkdown };

/** A page with nothing but the drawing of answers. */
async function openMarkdown() {
  // Bundled in memory to one script with a global name, so that the functions can be called from
  // `evaluate` without the rest of the page.
  const { outputFiles } = await build({
    entryPoints: ['src/renderer/chat/markdown/apply.ts'],
    bundle: true,
    globalName: 'markdown',
    write: false,
  });
  const { page } = await harness.open();
  onTestFinished(() => page.context().close());
  // Leaves the page of the app, so that neither its styles nor its own drawing take part.
  await page.goto('about:blank');
  await page.addScriptTag({ content: outputFiles[0]!.text });
  return page;
}

test('however an answer is cut into pieces, in the end it looks like the whole', async () => {
  const page = await openMarkdown();
  // Lines chosen to change the meaning of what stands before them: a row of dashes makes a heading
  // or a rule, a fence swallows what follows, an indented line joins a list item. Joined at random
  // they give openings that are never closed, too.
  const lines = [
    '',
    '',
    '글 **굵게** `code` *기운*',
    '[문서](https://example.com/a) _b_ **열린',
    '- a `b`',
    '   1. c',
    '   ```js',
    '   x',
    '   ```',
    '   문단 **b** `c`',
    '     더 깊은 글',
    '2. d',
    '   | a | b |',
    '   |---|---|',
    '   > e',
    '2026. 3. 1. 계약',
    '> 인용 **b**',
    '> - d',
    '> > e',
    '```ts',
    'let x = 1;\n'.repeat(130),
    '```',
    '| a | b |',
    '|---|:-:|',
    '| 1 | `2` |',
    '---',
    '===',
    '# 제목',
    '~~~',
  ];
  const different = await page.evaluate(lines => {
    // A generator with a fixed seed, so each run tries the same texts and a failure can be
    // repeated. The first step gives 7 × 48271 = 337897, and its rest by 20 is 17, so the first
    // text has 20 lines. The product stays below 2^53 and is therefore exact.
    let seed = 7;
    const below = (most: number) => {
      seed = (seed * 48_271) % 2_147_483_647;
      return seed % most;
    };
    for (let round = 0; round < 400; round += 1) {
      const text = Array.from({ length: 3 + below(20) }, () => lines[below(lines.length)]).join('\n');
      const grown = document.createElement('div');
      const whole = document.createElement('div');
      // The steps are either small, 1 to 9 characters, or up to 400, so cuts fall inside marks as
      // well as across whole blocks. The text may also start out empty.
      for (let end = below(9); end < text.length; end += 1 + below(below(2) ? 9 : 400)) {
        markdown.applyMarkdown(grown, text.slice(0, end), true);
      }
      // The last call leaves out the flag for an unfinished answer. Only now must the two agree;
      // while it grows, a drawing may look different.
      markdown.applyMarkdown(grown, text);
      markdown.applyMarkdown(whole, text);
      // Returns the text with both results instead of throwing, so that the failed expectation
      // shows what to look at.
      if (grown.innerHTML !== whole.innerHTML)
        return { text, grown: grown.innerHTML, whole: whole.innerHTML };
    }
    return null;
  }, lines);
  expect(different).toBeNull();
});

// Each case has a beginning that is drawn once and a line that is repeated 2,000 times before the
// measuring starts. A drawing that begins anew with each character would touch thousands of nodes.
test.each([
  ['code', '```ts\n', 'const a = 1;\n'],
  ['a list', '', '- **a** `b` c\n'],
  ['an item', '- ', '**a** `b` c '],
  ['code in an item', '1. a\n   ```ts\n', '   const a = 1;\n'],
  ['steps with explanations', '', '1. **a**\n\n   `b` c\n\n   - d\n\n'],
  ['a table', '| a | b |\n|---|---|\n', '| 1 | `2` |\n'],
  ['a quote', '', '> **a** b\n'],
  ['a paragraph', '', '**a** b '],
  ['many paragraphs', '', '**a** b\n\n'],
])('%s costs as much to go on at its end as at its beginning', async (_, head, line) => {
  const page = await openMarkdown();
  const drawn = await page.evaluate(
    async ([head, line]) => {
      const answer = document.createElement('div');
      let text = head + line.repeat(2_000);
      markdown.applyMarkdown(answer, text, true);
      let nodes = 0;
      // Set up after the long text is drawn, so that this first drawing is not counted.
      const observer = new MutationObserver(changes => {
        for (const { addedNodes, target } of changes) {
          // Counts a changed text as one and a bit more for its length, so that rewriting one huge
          // text node is not cheap. For an element `length` is undefined, the sum becomes NaN and
          // counts as 0.
          nodes += 1 + (target as Text).length / 1_000 || 0;
          // An added element counts with all that is in it. An added text node has no
          // `querySelectorAll`, so its sum is NaN and counts as 0.
          for (const node of addedNodes) nodes += 1 + (node as Element).querySelectorAll?.('*').length || 0;
        }
      });
      observer.observe(answer, { childList: true, characterData: true, subtree: true });
      // Goes on character by character, as an answer arrives. The line 'const a = 1;' has 13
      // characters with its end, so three of them make 39 drawings, and the limit of 400 leaves
      // about ten nodes for each.
      for (const character of line.repeat(3)) {
        text += character;
        markdown.applyMarkdown(answer, text, true);
      }
      // The observer reports in a microtask; without this wait the count would be returned before
      // it has run.
      await Promise.resolve();
      return nodes;
    },
    [head, line] as const,
  );
  // Zero would mean that nothing was drawn or observed, and the limit below would then prove
  // nothing.
  expect(drawn).toBeGreaterThan(0);
  expect(drawn).toBeLessThan(400);
});

/**
 * Twelve columns, so the table is wider than the page even with short words in it.
 */
const cells = (text: string) => `| ${Array(12).fill(text).join(' | ')} |`;
const wideTable = [
  cells('머리글'),
  cells('---'),
  cells('값 하나'),
  cells('averyveryverylongwordinacell'),
].join('\n');
/**
 * 400 characters without a blank at which a line could break; being an address, it may become a
 * link as well.
 */
const word = 'https://example.com/'.padEnd(400, 'verylongword');
/**
 * About 5,000 characters: 12 times a piece of 416. It does have blanks, so it tests many lines
 * where `word` tests a single endless one.
 */
const command = `git log --grep=${word} `.repeat(12);
/**
 * The question is tied to a call by `id`, which is the same as `requestId` unless a test gives
 * that of a call. The changes come last and override what stands before.
 */
const question = (requestId: string, changes: Partial<Extract<RunEvent, { kind: 'approval' }>> = {}) =>
  ({
    kind: 'approval',
    requestId,
    id: requestId,
    tool: 'PowerShell',
    summary: command,
    detail: JSON.stringify({ command }),
    grantable: true,
    grantLabel: command,
    persistRule: `PowerShell(${command.slice(0, 200)}:*)`,
    reason: null,
    ...changes,
  }) as const;

/** A row of a conversation of each kind, with as much in it as there may be. */
const everything: ViewItem[] = [
  { kind: 'user', text: `${command}\n${word}` },
  { kind: 'images', shown: false, images: Array(5).fill(storedPicture(1, 4_000, 300)) },
  { kind: 'unsent' },
  { kind: 'thinking', text: command },
  { kind: 'tool', id: 'r', name: 'Read', summary: word, isError: false, preview: command, lines: 120 },
  { kind: 'tool', id: 's', name: 'PowerShell', summary: command, isError: true, preview: command, lines: 9 },
  {
    kind: 'tool',
    id: 'e',
    name: 'Edit',
    summary: word,
    isError: false,
    preview: `edited ${word} at line 12000`,
    lines: 1,
    diff: {
      ...editDiff,
      path: word,
      more: 4_000,
      rows: [...editDiff.rows, { ...editDiff.rows[0]!, text: command }],
    },
  },
  { kind: 'shell', command, output: `${command}\n(exit code 2)` },
  { kind: 'task', line: { type: 'task_started', task: { task_id: word, description: command } } as TaskLine },
  { kind: 'attached', row: word },
  { kind: 'answer', text: longAnswer },
  {
    kind: 'answer',
    text: `${word}\n\n# ${word}\n\n- ${word}\n  - \`${word}\`\n\n> ${word}\n\n${wideTable}\n\n\`\`\`${word}\n${word}\n\`\`\``,
  },
  { kind: 'result', subtype: 'error', turns: 3, input: 9_999_999, output: 1, error: word },
];

test('a row of each kind is copied in the lines in which it stands', async () => {
  // High enough to have much of the conversation in sight at once. It is compared twice, folded
  // and unfolded, as Ctrl+O changes which lines are there.
  const oru = await harness.open({ width: 1600, height: 6_000 });
  onTestFinished(() => oru.close());
  await showSessions(oru, 'a');
  await oru.say(shown(sessionView('a', everything)));
  expect(await oru.page.evaluate(miscopiedLines)).toEqual([]);
  await oru.page.keyboard.press('Control+o');
  expect(await oru.page.evaluate(miscopiedLines)).toEqual([]);
});

test.each([
  [900, 13],
  [900, 26],
  [1600, 26],
])('nothing spills, however long, %i pixels wide and letters of %i', async (width, size) => {
  const oru = await harness.open({ width, height: 2_400 });
  onTestFinished(() => oru.close());
  const { page } = oru;
  // The sizes are written to the prefs and the page is loaded again, so it starts with them as it
  // would for a user.
  await page.evaluate(size => {
    const font = { family: '', size };
    const { prefs } = (window as unknown as { oru: { prefs: { set(changes: object): Promise<void> } } }).oru;
    return prefs.set({ chatFont: font, terminalFont: font });
  }, size);
  await page.reload();
  await showSessions(oru, 'a');
  await oru.say(shown(sessionView('a', everything)));
  // Walks through the whole conversation in steps of 2,000 pixels. The window is 2,400 high, so
  // neighbouring steps overlap and nothing falls between them.
  const whole = async (what: string) => {
    const view = page.locator('#messages');
    const height = await view.evaluate(({ scrollHeight }) => scrollHeight);
    for (let top = 0; top < height; top += 2_000) {
      // The view counts from its end: 0 is the bottom and older rows lie at negative positions.
      await view.evaluate((element, to) => element.scrollTo(0, -to), top);
      // Two frames, so that what is drawn or laid out because of the scrolling is there before it
      // is measured.
      await page.evaluate(
        () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))),
      );
      expect(await page.evaluate(spilledTexts), `${what}, ${top} from the end`).toEqual([]);
      if (process.env.SHOTS)
        await page.screenshot({ path: `${process.env.SHOTS}/${width}-${size}-${what}-${top}.png` });
    }
    // The view itself must not scroll sideways either, which a search for spilled texts alone
    // would not tell.
    expect(await view.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
  };
  await whole('folded');
  await page.keyboard.press('Control+o');
  await whole('unfolded');

  const run = await startRun(oru);
  const call = {
    kind: 'tool_start',
    name: 'PowerShell',
    summary: command,
    desc: command,
    cmd: command,
  } as const;
  // Brings up what exists only during a run: live output, a verdict with a long reason, one
  // question tied to call b and one with a diff.
  await oru.run(
    run,
    { ...call, id: 'a' },
    { kind: 'tool_running', id: 'a' },
    { kind: 'tool_output', id: 'a', lines: [command, word] },
    { ...call, id: 'b' },
    { kind: 'auto', id: 'b', verdict: { kind: 'ask', reason: word } },
    question('first', { id: 'b', reason: command }),
    question('second', { tool: 'Edit', summary: word, diff: { ...editDiff, path: word, more: 30 } }),
  );
  await whole('asked');
  // In a lower window the first card has to fit as a whole: its detail must give way so that all
  // buttons stay in reach, but without being squeezed to 24 pixels or less.
  await page.setViewportSize({ width, height: 900 });
  const asked = page.locator('.approval').first();
  await asked.evaluate(card => card.scrollIntoView());
  const parts = [asked.locator('.approval-detail'), ...(await asked.getByRole('button').all())];
  const view = (await page.locator('#messages').boundingBox())!;
  for (const part of parts) {
    const { y, height } = (await part.boundingBox())!;
    expect(height).toBeGreaterThan(24);
    expect(y).toBeGreaterThanOrEqual(view.y);
    expect(y + height).toBeLessThanOrEqual(view.y + view.height);
  }
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${width}-${size}-card.png` });
});

/** The rows of the conversation by their kind, with what their summary or text says. */
const outline = ({ page }: PageUnderTest) =>
  page.locator('.part > *').evaluateAll(rows =>
    rows.map(row => {
      // Takes the part that names the row, or the whole row where there is none. Only `details`
      // elements have `open`, so other rows never get that mark.
      const said = row.querySelector('.group-text, .live-text, .approval-subject, .name') ?? row;
      return `${row.classList[0]}${(row as HTMLDetailsElement).open ? ' open' : ''}: ${said.textContent}`;
    }),
  );

test('the end of a run names the tokens that were counted, however it ended', async () => {
  const oru = await openSession();
  const text = { kind: 'text', delta: '여러 쪽의 글' } as const;
  const call = { kind: 'tool_start', id: 'c', name: 'Edit', summary: 'a.ts' } as const;
  // Zero tokens mean that none were counted, and the line then leaves them out instead of naming
  // zeros. 1,200 is written as 1.2k.
  const runs: [event: typeof text | typeof call, reason: 'success' | 'interrupted', counted: object][] = [
    [text, 'interrupted', { input: 0, output: 0 }],
    [text, 'interrupted', { input: 1_200, output: 56 }],
    [call, 'interrupted', { input: 1_200, output: 56 }],
    [text, 'success', { input: 1_200, output: 56 }],
    [text, 'success', { input: 0, output: 0 }],
  ];
  const whole = '1턴 · 입력 1.2k / 출력 56 토큰';
  const said = ['중지됨 · 1턴', `중지됨 · ${whole}`, `중지됨 · ${whole}`, `완료 · ${whole}`, '완료 · 1턴'];
  // The runs follow each other in one conversation, so the five result rows stand in the order of
  // the table.
  for (const [event, reason, counted] of runs) {
    const run = await startRun(oru);
    const result = { kind: 'result', turns: 1, ...counted } as RunEvent;
    await oru.run(run, event, { kind: 'assistant_end' }, result, { kind: 'done', reason, error: null });
  }
  const results = oru.page.locator('.msg.result');
  expect(await results.allInnerTexts()).toEqual(said);
  // Builds the same five runs as they come from the store, where an interrupted one is called
  // 'cancelled'. The same words must come out, or the line would change when the session is opened
  // again.
  const stored = runs.flatMap(([event, reason, counted]): ViewItem[] => [
    event === text
      ? { kind: 'answer', text: text.delta }
      : ({ ...call, kind: 'tool', isError: false, preview: '', lines: 1 } as const),
    {
      kind: 'result',
      subtype: reason === 'success' ? reason : 'cancelled',
      turns: 1,
      error: null,
      ...counted,
    } as ViewItem,
  ]);
  await oru.say(shown(sessionView('a', stored)));
  expect(await results.allInnerTexts()).toEqual(said);
});

test('quiet calls fold into groups, around the questions and past what failed', async () => {
  const oru = await openSession();
  const run = await startRun(oru);
  const begin = (id: string, name: string) => ({ kind: 'tool_start', id, name, summary: id }) as const;
  const end = (id: string, isError = false) =>
    ({ kind: 'tool_end', id, isError, preview: '1', lines: 1 }) as const;
  const { page } = oru;
  // Call a starts, a question about b comes up, b starts and a ends, so two calls and a card are
  // mixed.
  await oru.run(
    run,
    begin('a', 'PowerShell'),
    question('q', { id: 'b', summary: 'b' }),
    begin('b', 'PowerShell'),
    end('a'),
  );
  // The first row is the user's own question, which `startRun` leaves behind; it is cut off here
  // and in the tests below.
  expect((await outline(oru)).slice(1)).toEqual([
    'tool-group: 셸 명령 1개 실행 · PowerShell b',
    'approval: b',
  ]);
  // The browser tells that the group was opened only after what comes right behind the click.
  await page.evaluate(
    output => {
      // The click and the event happen in one go inside the page. Two calls from the test would
      // leave time for the browser to report the opening in between.
      document.querySelector<HTMLElement>('.tool-group > summary')!.click();
      (window as unknown as { fake: { output(value: unknown): void } }).fake.output(output);
    },
    { type: 'run.event', runId: run, event: end('b') },
  );
  await oru.run(run, { kind: 'approval_closed', requestId: 'q' }, begin('c', 'Read'), end('c'));
  await oru.run(run, { kind: 'text', delta: '그다음' }, { kind: 'assistant_end' });
  await oru.run(run, begin('d', 'Grep'), end('d', true), begin('e', 'Glob'), end('e'));
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  // The group stayed open and took in c, although the card stands below it. The text ends that
  // group; the failed d stands by itself, and e begins a new one.
  expect((await outline(oru)).slice(1)).toEqual([
    'tool-group open: 셸 명령 2개 실행, 파일 1개 읽음',
    'approval: b',
    'msg-row: 그다음',
    'tool: Grep',
    'tool-group: 패턴 1개 검색',
  ]);
});

test('what a command prints stays in sight, whatever is said behind it', async () => {
  const oru = await openSession();
  const run = await startRun(oru);
  const begin = (id: string) => ({ kind: 'tool_start', id, name: 'PowerShell', summary: id }) as const;
  const prints = (line: string): RunEvent => ({ kind: 'tool_output', id: 'a', lines: [line] });
  // The call is still running when the notice and the refused shell command come in behind it. Its
  // last line has to go on changing in its old place.
  await oru.run(run, begin('a'), { kind: 'tool_running', id: 'a' }, prints('1 of 9'));
  await oru.run(run, { kind: 'notice', text: '저장했습니다' });
  // A line that begins with ! is a shell command; during a run it is answered with a message
  // instead of being carried out.
  await oru.page.fill('#prompt', '!ls');
  await oru.page.press('#prompt', 'Enter');
  await oru.run(run, prints('2 of 9'));
  expect(await oru.page.locator('.live-tail').innerText()).toBe('2 of 9');
  // Now that a has ended its output folds away. Call b cannot join its group, because messages
  // stand between them.
  await oru.run(run, { kind: 'tool_end', id: 'a', isError: false, preview: '9 of 9', lines: 1 }, begin('b'));
  expect((await outline(oru)).slice(1)).toEqual([
    'tool-group: 셸 명령 1개 실행',
    'msg: 저장했습니다',
    'msg: 셸 명령은 실행이 끝난 뒤에 쓸 수 있습니다',
    'tool-group: PowerShell b',
  ]);
});

test('what is marked in a call stays marked while others join its group', async () => {
  const oru = await openSession();
  const run = await startRun(oru);
  const { page } = oru;
  const read = (id: string) =>
    [
      { kind: 'tool_start', id, name: 'Read', summary: id },
      { kind: 'tool_end', id, isError: false, preview: '1', lines: 1 },
    ] as const;
  await oru.run(run, ...read('first'), ...read('second'));
  await page.locator('.tool-group > summary').click();
  // A double click marks the word. The marking lives in the text nodes, so it is lost if the group
  // is built anew when the third call or the end of the run arrives.
  await page.getByText('first').dblclick();
  await oru.run(run, ...read('third'), { kind: 'done', reason: 'success', error: null });
  expect(await page.evaluate(() => getSelection()!.toString())).toBe('first');
  expect(await page.locator('.tool-group .tool').count()).toBe(3);
});

test('of a long path the name of the file stays in sight', async () => {
  const oru = await openSession();
  await oru.page.setViewportSize({ width: 900, height: 700 });
  const run = await startRun(oru);
  const file = (name: string) => `D:\\${'내 작업\\storefront\\'.repeat(5)}${name}`;
  // The call ends with an error because a failed one is not folded into a group, so its path can
  // be seen and measured.
  await oru.run(
    run,
    { kind: 'tool_start', id: 'a', name: 'Read', summary: file('first.ts') },
    { kind: 'tool_end', id: 'a', isError: true, preview: 'no such file', lines: 1 },
    question('q', { tool: 'Read', summary: file('second.ts') }),
  );
  const seen = await oru.page.locator('#messages .path').evaluateAll(paths =>
    paths.map(path => {
      const { right } = path.getBoundingClientRect();
      const name = path.lastElementChild!;
      // The name must neither be cut within its own box nor reach out of the path. If it does,
      // false stands in the list instead of the name and the comparison fails.
      const whole = name.scrollWidth <= name.clientWidth && name.getBoundingClientRect().right <= right;
      return whole && name.textContent;
    }),
  );
  expect(seen).toEqual(['first.ts', 'second.ts']);
});

test('what is stored of a goal is told as it was told live', async () => {
  const oru = await openSession();
  // Of this text for the model the reader gets only the feedback of the verifier, behind a
  // sentence in Korean.
  const prompt = 'Continue working on the active Goal. Once more.\nVerifier feedback: two tests fail\nGo on.';
  const stored: ViewItem[] = [
    { kind: 'goalPrompt', text: prompt },
    { kind: 'goal', line: { action: 'clear' } },
    { kind: 'goal', line: { action: 'impossible' } },
    { kind: 'goal', line: { action: 'toString' } },
  ];
  await oru.say(shown(sessionView('a', stored)));
  const told = await oru.page
    .locator('.msg')
    .evaluateAll(rows => rows.map(row => `${row.className}: ${row.textContent}`));
  expect(told).toEqual([
    'msg notice goal: 목표를 아직 이루지 못해 자율로 계속합니다 — two tests fail',
    'msg notice goal: 목표를 지웠습니다',
    'msg notice goal-failed: 목표를 이룰 수 없어 끝냈습니다',
  ]);
});

test('the setting unfolds all details when it changes, and leaves the user his choice otherwise', async () => {
  const oru = await openSession();
  await oru.say(shown(sessionView('a', [{ kind: 'thinking', text: '음' }])));
  const unfolded = () => thinkingIsOpen(oru);
  await oru.say(settings());
  expect(await unfolded()).toBe(false);
  // The setting changes from what held before, so the thinking block that is already drawn opens.
  // The long prompt sent afterwards opens at once, too.
  await oru.say(thinkingSetting('expanded'));
  expect(await unfolded()).toBe(true);
  await oru.page.fill('#prompt', '줄\n'.repeat(30));
  await oru.page.press('#prompt', 'Enter');
  expect(await oru.page.locator('.prompt-rest[open]').count()).toBe(1);
  // The user folds everything. The same setting is then said again, which is no change, so his
  // choice must stand.
  await oru.page.keyboard.press('Control+o');
  await oru.say(thinkingSetting('expanded'));
  expect(await unfolded()).toBe(false);
  await oru.say(thinkingSetting('collapsed'));
  expect(await unfolded()).toBe(false);
});

test('the settings of the shown folder hold, whatever comes late of another', async () => {
  const oru = await openSession();
  // Returns the folders whose settings the page asked for on showing the session. `flatMap` with
  // an empty list drops the other requests.
  const show = async (id: string, cwd: string) => {
    await oru.say(shown(sessionView(id, [{ kind: 'thinking', text: '음' }], { cwd })));
    return (await oru.requests()).flatMap(request => (request.type === 'settings.get' ? request.cwd : []));
  };
  expect(await show('b', '/other')).toEqual(['/other']);
  // Settings of the first folder arrive while '/other' is shown. They must have no effect; the
  // same value for '/other' does.
  await oru.say(thinkingSetting('expanded'));
  expect(await thinkingIsOpen(oru)).toBe(false);
  await oru.say(thinkingSetting('expanded', '/other'));
  expect(await thinkingIsOpen(oru)).toBe(true);
  // Coming back asks again for the settings of this folder, and until they arrive nothing more is
  // expected of the page.
  expect(await show('a', folder)).toContain(folder);
  await oru.say(settings());
  expect(await thinkingIsOpen(oru)).toBe(false);
});

test.each(['Read', 'Edit'])('six thousand calls of %s in a row do not keep the end waiting', async name => {
  const oru = await openSession();
  const call = { kind: 'tool', name, summary: 'a.ts', isError: false, preview: '1', lines: 1 } as const;
  const items = Array.from({ length: 6_000 }, (_, at) => ({ ...call, id: `${at}` }));
  // Output and count run in one call inside the page, so the count is what was drawn before the
  // page gave back control. With fewer than 5,500 of 6,000, more than 500 are left for later; with
  // none, the user would look at an empty view.
  const atOnce = await oru.page.evaluate(
    output => {
      (window as unknown as { fake: { output(value: unknown): void } }).fake.output(output);
      return document.querySelectorAll('.tool').length;
    },
    shown(sessionView('a', items)),
  );
  expect(atOnce).toBeGreaterThan(0);
  expect(atOnce).toBeLessThan(5_500);
});

test('a table of thousands of columns costs the page little more than one of a hundred', async () => {
  const oru = await openSession();
  const measure = await oru.page.context().newCDPSession(oru.page);
  // Thread ticks count the time in which the page really worked, so other load on the machine
  // disturbs less than with a clock. The value only grows, so `draw` takes the difference.
  await measure.send('Performance.enable', { timeDomain: 'threadTicks' });
  const worked = async () => {
    const { metrics } = await measure.send('Performance.getMetrics');
    return metrics.find(metric => metric.name === 'TaskDuration')!.value;
  };
  const draw = async (columns: number) => {
    // A header and a line of dashes with the given number of columns, then as many rows of a
    // single bar. Filled up in full, 3,000 columns would mean nine million cells.
    const text = `${'|'.repeat(columns + 1)}\n${'-|'.repeat(columns)}\n${'|\n'.repeat(columns)}`;
    const before = await worked();
    await oru.say(shown(sessionView('a', [{ kind: 'answer', text }])));
    // A frame and a timeout behind it, so that layout and painting are in the measure as well.
    await oru.page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))));
    return (await worked()) - before;
  };
  // Empty cells are filled up in both to about as many.
  const small = await draw(100);
  // Compares two drawings on the same machine instead of setting a limit in seconds.
  expect((await draw(3_000)) / small).toBeLessThan(7);
});

// The Write call shows a shortened path and its question another one, so the two cannot be matched
// by their diff. The second tool has no diff at all.
test.each([
  [
    'Write',
    '…/long/name.ts',
    { diff: { ...editDiff, path: '…/name.ts' } },
    { ...editDiff, path: 'a/long/name.ts' },
  ],
  ['WorkflowSetup', 'WorkflowSetup init apply', {}, undefined],
])('the call of %s that a question is about waits for its answer', async (name, summary, more, diff) => {
  const oru = await openSession();
  const run = await startRun(oru);
  const state = oru.page.locator('details.tool .state');
  // Three calls that differ in nothing but their id. The question names b, so the one in the
  // middle waits and its neighbours do not.
  const calls = ['a', 'b', 'c'].map(id => ({ kind: 'tool_start', id, name, summary, ...more }) as const);
  await oru.run(run, ...calls, question('first', { id: 'b', tool: name, summary, diff }));
  const others = expect.not.stringContaining('승인');
  expect(await state.allTextContents()).toEqual([others, '승인 대기', others]);
});

test.each([
  [300, '+1 −300', '기존 파일(300줄)을 대신하는 내용'],
  [null, '+1', '기존 파일을 대신하는 내용'],
  [undefined, '+1', undefined],
])(
  'a Write over a file of %s lines says so when it is asked about, and when it has ended',
  async (lines, count, said) => {
    const oru = await openSession();
    const run = await startRun(oru);
    const input = { file_path: 'a.md', content: 'x' };
    // A number is the count of lines that are replaced, null says that a file is replaced but not
    // how long it was, and without the property there is no note. With 300 and one new line the
    // count reads '+1 −300'.
    const diff = { ...diffPreview('Write', input, '')!, ...(lines === undefined ? {} : { replaces: lines }) };
    const texts = async (place: string) => {
      const block = oru.page.locator(place);
      const notes = await block.locator('.diff-old:visible').allTextContents();
      // Without a visible note the first entry is undefined, which is what the third case expects.
      return [await block.locator('.diff-count').textContent(), notes[0]];
    };
    await oru.run(
      run,
      { kind: 'tool_start', id: 'a', name: 'Write', summary: 'a.md', diff },
      question('first', { tool: 'Write', summary: 'a.md', diff }),
    );
    expect(await texts('section.approval')).toEqual([count, said]);
    if (process.env.SHOTS)
      await oru.page.screenshot({ path: `${process.env.SHOTS}/write-asked-${lines}.png` });
    await oru.run(
      run,
      { kind: 'approval_closed', requestId: 'first' },
      { kind: 'tool_end', id: 'a', isError: false, preview: 'Updated a.md (1 bytes)', lines: 1 },
    );
    // The card is gone and the call stands in its place; it has to say the same from its own diff.
    expect(await texts('details.tool')).toEqual([count, said]);
    if (process.env.SHOTS)
      await oru.page.screenshot({ path: `${process.env.SHOTS}/write-ended-${lines}.png` });
  },
);

test('how members end is said to whoever comes back to their session, for as long as they work', async () => {
  const oru = await openSession();
  // Goes to another session and back, so what is read is what the page kept for session a, not
  // what happened to be on the screen.
  const texts = async () => {
    await oru.say(shown(sessionView('b')));
    await oru.say(shown(sessionView('a')));
    return oru.page.locator('#messages .notice').allInnerTexts();
  };
  const text = '담당 2명 · /workgroup end로 담당을 끝냅니다';
  await oru.say({ type: 'session.notice', sessionId: 'a', text, stands: text });
  expect(await texts()).toEqual([text]);
  const run = await startRun(oru);
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  expect(await texts()).toEqual([text]);
  // A notice with `stands` stays through changes of session and the end of a run; this one
  // replaces it, so the old text must not come back beside the new.
  await oru.say({ type: 'session.notice', sessionId: 'a', text: '끝냈습니다', stands: '' });
  expect(await texts()).toEqual(['끝냈습니다']);
});

test('whoever comes back hears what was said meanwhile, but not of a run that has ended', async () => {
  const oru = await openSession();
  const run = await startRun(oru);
  await oru.say(shown(sessionView('b')));
  const notice = { type: 'session.notice', sessionId: 'a' } as const;
  // Both are said while session b is shown. The first is marked as passing and concerns the run,
  // so it goes when the run ends; the second is kept for the return.
  await oru.say(
    { ...notice, text: '다음 단계에 넣습니다', passing: true },
    { ...notice, text: '못 묶었습니다' },
  );
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  await oru.say(shown(sessionView('a')));
  expect(await oru.page.locator('#messages .notice').allInnerTexts()).toEqual(['못 묶었습니다']);
});

test('what was read before a run out of sight does not stand below its answer', async () => {
  const oru = await openSession();
  const notice = { type: 'session.notice', sessionId: 'a' } as const;
  // This one is read at once, since session a is shown. The one said after the change to b has not
  // been read, and it alone may appear on return.
  await oru.say({ ...notice, text: '담당 2명을 시작하는 중…' });
  await oru.say(shown(sessionView('b')));
  await oru.say({ ...notice, text: '못 묶었습니다' });
  await oru.requests();
  const view = sessionView('a');
  // Starts a run in a session that is not shown. The requests were emptied before, so the run
  // found here is the one that this input caused.
  await oru.say({ type: 'remote.input', sessionId: 'a', text: '끝냈습니다', view });
  const [run] = (await oru.requests()).filter(request => request.type === 'run.start');
  await oru.run(run!.runId, { kind: 'done', reason: 'success', error: null });
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text: '둘 다 끝냈습니다' }])));
  expect(await oru.page.locator('#messages .notice').allInnerTexts()).toEqual(['못 묶었습니다']);
});

test('who closes a session reads what goes on there, whatever stands in its place', async () => {
  const oru = await openSession();
  const notice = { type: 'session.notice', sessionId: '', text: '작업은 계속됩니다', passing: true } as const;
  // The notice names no session, because the one it is about has just been closed. It goes to
  // whatever is shown now: an empty place in the first half, session b in the second, where a
  // session out of sight is closed.
  await oru.say({ type: 'session.closed', sessionId: 'a' }, notice);
  expect(await oru.page.locator('#messages').innerText()).toBe(notice.text);
  await oru.say(shown(sessionView('b')), { type: 'session.closed', sessionId: 'c' }, notice);
  expect(await oru.page.locator('#messages').innerText()).toBe(notice.text);
});

test("what a folder's settings ask for is agreed to from the chat", async () => {
  const oru = await openSession();
  const { page } = oru;
  await page.evaluate(() => {
    const { oru } = window as unknown as { oru: DesktopApi };
    // The user first declines and then agrees. The first answer must leave the button usable, or
    // the second click would have no effect; after the second it is disabled and says so. For a
    // folder other than '/work' the answer is false.
    const answers = [false, true];
    oru.trust.ask = async folder => folder === '/work' && answers.shift()!;
  });
  await oru.say({ type: 'session.notice', sessionId: 'a', text: 'x는 쓰지 않습니다', trust: '/work' });
  const notice = page.locator('.notice', { hasText: 'x는 쓰지 않습니다' });
  const button = notice.getByRole('button');
  await button.click();
  await button.click();
  await notice.getByRole('button', { name: '동의했습니다', disabled: true }).waitFor();
});

test('what is written for the model is read in Korean, or left out', async () => {
  const oru = await openSession();
  const tool = { kind: 'tool', id: 'a', summary: '', isError: false, lines: 1 } as const;
  // Was added to the command for the model; the reader should see only what was typed, without the
  // blank lines in between.
  const instruction =
    '(app: do this with the WorkflowShow tool, mode "list". Do not run glab in PowerShell for it.)';
  // The previews are fixed English sentences of the tools, and their Korean wording is shown in
  // their place.
  const stored: ViewItem[] = [
    { kind: 'user', text: `/workflow list\n\n${instruction}` },
    { ...tool, name: 'propose_goal', preview: 'Goal proposal recorded. The user must approve it' },
    { ...tool, name: 'PowerShell', preview: '(no output)' },
  ];
  await oru.say(shown(sessionView('a', stored)));
  expect(await oru.page.locator('.msg.user').innerText()).toBe('/workflow list');
  expect(await oru.page.locator('.tool .peek').allTextContents()).toEqual([
    '목표를 제안했습니다. 승인해야 시작합니다',
    '(출력이 없습니다)',
  ]);
});
