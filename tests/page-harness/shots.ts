// Takes pictures of the page in its typical states: npm run pictures FOLDER [STATE,STATE]
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { diffPreview } from '../../src/shared/diff-preview.ts';
import type { DesktopApi } from '../../src/shared/messages/desktop-api.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import { answer } from '../../testing/answer.ts';
import { waiting } from '../../testing/waiting.ts';
import { weakTexts } from './contrast.ts';
import { dialogScenes } from './dialog-scenes.ts';
import { dispatchScenes } from './dispatch-scenes.ts';
import {
  account,
  editDiff,
  longAnswer,
  model,
  models,
  session,
  sessionView,
  shown,
  storedPicture,
  usage,
} from './fixtures.ts';
import { type PageUnderTest, startHarness } from './harness.ts';
import { settingsScenes } from './settings-scenes.ts';
import { spilledTexts } from './spilled.ts';
import { tabScenes } from './tab-scenes.ts';
import { workflowScenes } from './workflow-scenes.ts';

type Approval = Extract<RunEvent, { kind: 'approval' }>;

const folder = process.argv[2] ?? '.cache/pictures';
/**
 * Stays undefined without a second argument, which later means that no state is left out.
 */
const only = process.argv[3]?.split(',');
/**
 * Each state is photographed at these sizes. The second is also the window in which the settings
 * tests look for texts that spill.
 */
const sizes = [
  { width: 1280, height: 800 },
  { width: 900, height: 560 },
  { width: 1600, height: 1000 },
];

/**
 * A list with a bit of everything: open sessions in their order, a fork, one in use elsewhere, a
 * title too long for its row, and enough old ones to make the list scroll. The old ones lie 24 *
 * (9 + at) hours back, from 216 hours (9 days) to 528 hours (22 days).
 */
const sessions = [
  session('login', '로그인 오류 메시지 고치기', { open: true, openOrder: 0 }),
  session('pay', '결제 모듈 테스트 추가', {
    open: true,
    openOrder: 1,
    hoursAgo: 0.05,
    cwd: '/home/kim/work/payments',
  }),
  session('readme', 'README 다듬기', { open: true, openOrder: 2, hoursAgo: 1, cwd: '/home/kim/docs' }),
  session('build', '빌드가 느린 이유 찾기', { hoursAgo: 3, forkedFrom: '3f2a91c0ffee' }),
  session('sort', '주문 목록을 날짜와 금액으로 정렬하고 검색까지 되게 만들기', { hoursAgo: 5, inUse: true }),
  ...Array.from({ length: 14 }, (_, at) =>
    session(`old${at}`, `지난 일 ${at + 1}`, { hoursAgo: 24 * (9 + at) }),
  ),
];

/**
 * Brings a freshly loaded page to the point where it can be used: the engine is ready, and models
 * and sessions are known. No session is shown yet, so most scenes say shown(...) next. An empty
 * list gives the page of a first start.
 */
async function ready(oru: PageUnderTest, list = sessions) {
  await oru.engineState({ kind: 'ready', protocol: 67 });
  await oru.say(models(model('practice-1'), model('my-model', { group: 'own' })), {
    type: 'sessions.rows',
    sessions: list,
  });
}

/**
 * A raw error with a JSON body, to see how the page copes with an answer that was not written for
 * users.
 */
const overloaded =
  'HTTP 529: {"type":"error","error":{"type":"overloaded_error","message":"Overloaded"},"request_id":"req_011CSHoEeqs5C35K2UUqR7Fy"}';
/**
 * Far wider than the window, and with Korean text inside, to test how a command wraps in a
 * question.
 */
const longCommand =
  'Get-ChildItem -Path .\\packages -Recurse -Include *.ts,*.tsx | Select-String -Pattern "비밀번호가 맞지 않습니다" | Group-Object Path | Sort-Object Count -Descending | Format-Table -AutoSize';

/** A question of a run, and the call it is about. */
function asks(id: string, tool: string, summary: string, changes: Partial<Approval> = {}): RunEvent[] {
  // The diff belongs to the call as well as to the question, so it is taken out here for the first
  // event and reaches the second through changes.
  const { diff } = changes;
  // Only a shell call carries a description and the command itself; for other tools nothing is
  // added.
  const shell = tool === 'PowerShell' ? { desc: '문구가 쓰인 곳을 찾습니다', cmd: summary } : {};
  // The call comes before the question and shares its id, which is how the two belong together.
  // changes is spread last, so a scene can override any of the defaults above it.
  return [
    { kind: 'tool_start', id, name: tool, summary, ...shell, ...(diff ? { diff } : {}) },
    {
      kind: 'approval',
      requestId: id,
      id: id,
      tool,
      summary,
      detail: JSON.stringify({ command: summary }, null, 2),
      grantable: true,
      grantLabel: null,
      persistRule: null,
      reason: null,
      ...changes,
    },
  ];
}

/**
 * Sends a prompt as the user would and returns the id that the page gave the run; the events
 * passed to oru.run need it. The requests are emptied first, because a scene may start a second
 * run and would otherwise find the run.start of the first.
 */
async function startRun(oru: PageUnderTest, prompt: string): Promise<string> {
  await oru.requests();
  await oru.page.fill('#prompt', prompt);
  await oru.page.press('#prompt', 'Enter');
  const start = (await oru.requests()).find(request => request.type === 'run.start');
  return start!.runId;
}

const question = '비밀번호가 틀리면 "오류 500"이 떠. 사람이 알아볼 수 있는 말로 바꾸고 테스트도 돌려 줘.';

/**
 * Terminal output with escape codes: the basic colours, grey, and one from the 256-colour palette.
 * Black and dark blue are the ones hardest to read on a dark ground. The lines end in \r\n because
 * a terminal needs the carriage return to go back to the first column.
 */
const colouredOutput = [
  '\x1b[90mPS C:\\Work\\web-shop>\x1b[0m npm run dev',
  '\x1b[31mred \x1b[32mgreen \x1b[33myellow \x1b[34mblue \x1b[35mmagenta \x1b[36mcyan \x1b[90mgrey\x1b[0m',
  '\x1b[30mblack \x1b[38;5;19mdark blue\x1b[0m 10:42:07 POST /login',
].join('\r\n');

/**
 * The name of a scene is what the command line accepts and what the picture is called. A scene
 * starts on a newly opened page and stops in the state to be photographed. Some build on others
 * through scenes.x!, where the mark is needed because an index signature does not promise that the
 * name exists.
 */
const scenes: { [name: string]: (oru: PageUnderTest) => Promise<void> } = {
  ...dialogScenes,
  ...dispatchScenes,
  ...settingsScenes,
  // Nothing is said to the page, so it still waits for the engine.
  starting: async () => {},
  first: async oru => {
    await ready(oru, []);
  },
  // The engine is ready but offers no model, which ready() cannot show because it sends two.
  noModel: async oru => {
    await oru.engineState({ kind: 'ready', protocol: 67 });
    await oru.say(models(), { type: 'sessions.rows', sessions: [] });
  },
  fresh: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
  },
  // Typed key by key instead of filled in, so that the page sees the same key events as from a
  // user.
  commands: async oru => {
    await scenes.fresh!(oru);
    await oru.page.locator('#prompt').focus();
    await oru.page.keyboard.type('/');
    await oru.page.keyboard.press('ArrowDown');
  },
  files: async oru => {
    await scenes.fresh!(oru);
    await oru.page.locator('#prompt').focus();
    await oru.page.keyboard.type('이 파일 좀 봐 줘 @lo');
    const list = (await oru.requests()).find(request => request.type === 'mentions.list')!;
    const paths = [
      'src/auth/login.ts',
      'src/logging/',
      'packages/warehouse-management/services/inventory-forecast/src/adapters/http/login-form-controller.test.ts',
    ];
    // Marked as partial, as if the search had found more than it returns.
    await oru.say({ type: 'mentions.paths', requestId: list.requestId, cwd: list.cwd, paths, partial: true });
  },
  search: async oru => {
    await scenes.fresh!(oru);
    // The history has to be there before Ctrl+R searches it. The entry has two lines, which shows
    // how a longer prompt fits into a row.
    await oru.say({ type: 'history.entries', entries: ['로그인 오류 메시지를 고쳐 줘\n테스트도 돌려 줘'] });
    await oru.page.locator('#prompt').focus();
    await oru.page.keyboard.press('Control+r');
    await oru.page.keyboard.type('오류');
  },
  // Shows the build session, which the list does not hold as open, with preview set.
  preview: async oru => {
    await ready(oru);
    await oru.say(
      shown(
        sessionView(
          'build',
          [
            { kind: 'user', text: '빌드가 왜 느려?' },
            { kind: 'answer', text: longAnswer },
            { kind: 'result', subtype: 'success', turns: 3, input: 12_000, output: 900, error: null },
          ],
          { preview: true },
        ),
      ),
    );
  },
  // A run in the middle of its work: calls that have ended, part of an answer, an edit with its
  // diff, and at the end a shell call that waits for permission. The question has its own
  // requestId, a1, and points to the call t4 through id.
  run: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    const id = await startRun(oru, question);
    await oru.run(
      id,
      { kind: 'thinking', delta: '로그인 코드를 먼저 봐야 한다.' },
      { kind: 'tool_start', id: 't1', name: 'Read', summary: 'src/auth/login.ts' },
      { kind: 'tool_end', id: 't1', isError: false, preview: 'x', lines: 120 },
      { kind: 'tool_start', id: 't2', name: 'Grep', summary: 'Error 500' },
      { kind: 'tool_end', id: 't2', isError: false, preview: 'x', lines: 3 },
      { kind: 'text', delta: longAnswer.split('\n\n')[0]! },
      { kind: 'assistant_end' },
      { kind: 'tool_start', id: 't3', name: 'Edit', summary: 'src/auth/login.ts', diff: editDiff },
      {
        kind: 'tool_end',
        id: 't3',
        isError: false,
        preview: 'edited src/auth/login.ts at line 41',
        lines: 1,
        ms: 140,
      },
      usage,
      {
        kind: 'tool_start',
        id: 't4',
        name: 'PowerShell',
        summary: 'npm test -- auth',
        desc: '인증 테스트를 돌립니다',
        cmd: 'npm test -- auth',
      },
      {
        kind: 'approval',
        requestId: 'a1',
        id: 't4',
        tool: 'PowerShell',
        summary: 'npm test -- auth',
        detail: 'npm test -- auth',
        grantable: true,
        grantLabel: 'npm test',
        persistRule: 'PowerShell(npm test:*)',
        reason: null,
      },
    );
  },
  // Two questions in a row. The first is answered and its call ended before the second arrives, so
  // the picture shows both an answered call and an open question. The second repeats the long
  // command on four lines and gives a reason, which makes the question tall.
  asked: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    const id = await startRun(oru, question);
    await oru.run(
      id,
      { kind: 'thinking', delta: '어디에 쓰였는지 찾자.' },
      { kind: 'assistant_end' },
      ...asks('a1', 'PowerShell', 'npm test -- auth'),
    );
    await answer(oru.page);
    await oru.run(
      id,
      { kind: 'tool_end', id: 'a1', isError: false, preview: 'ok', lines: 1 },
      ...asks('a2', 'PowerShell', `${longCommand}\n`.repeat(4), {
        grantLabel: 'Get-ChildItem',
        persistRule: 'PowerShell(Get-ChildItem -Path .\\packages -Recurse:*)',
        reason: 'runs in C:\\Work\\packages, outside the working directory',
      }),
    );
  },
  // The same question with the terminal pane open, which leaves less width for the chat.
  askedNarrow: async oru => {
    await scenes.asked!(oru);
    await oru.page.click('#terminal-toggle');
  },
  askedWrite: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    const id = await startRun(oru, question);
    // Sixty numbered lines, more than the diff shows at once; the numbers tell how far the picture
    // reaches.
    const lines = Array.from(
      { length: 60 },
      (_, at) => `${at + 1}. 비밀번호가 맞지 않을 때 보일 문구를 여기에 적습니다`,
    );
    // Used twice, for the diff and for the detail, so that both describe the same call.
    const input = { file_path: 'docs/messages.md', content: lines.join('\n') };
    await oru.run(
      id,
      ...asks('a1', 'Write', 'docs/messages.md', {
        diff: diffPreview('Write', input, '')!,
        detail: JSON.stringify(input, null, 2),
      }),
    );
    // Unfolds the rest of the diff. The click fails if nothing was folded, so the file must stay
    // long enough.
    await oru.page.locator('.diff-rest > summary').click();
  },
  attached: async oru => {
    await ready(oru);
    // One wide and one narrow picture. The message refers to both by number, and slice(1) below
    // shows the second one again.
    const images = [storedPicture(1, 1280, 800), storedPicture(2, 120, 200)];
    await oru.say(
      shown(
        sessionView('login', [
          { kind: 'user', text: '이 화면 [Image #1]과 [Image #2]를 비교해 줘' },
          { kind: 'images', images, shown: false },
          { kind: 'answer', text: '그림을 하나 더 보겠습니다.' },
          { kind: 'images', images: images.slice(1), shown: true },
          { kind: 'user', text: '둘 다 지워 줘' },
          { kind: 'unsent' },
          { kind: 'result', subtype: 'cancelled', turns: 1, input: 0, output: 0, error: null },
        ]),
      ),
    );
  },
  // The run ends at once with refused set, unlike the errors scene, where a run fails without it.
  refused: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login', [{ kind: 'answer', text: longAnswer }])));
    const id = await startRun(oru, question);
    await oru.run(id, {
      kind: 'done',
      reason: 'error',
      error: '대화를 압축하는 중입니다. 끝난 뒤 보내세요',
      refused: true,
    });
  },
  // A command still running with output so far, and five prompts waiting behind it, one of them
  // with two lines.
  queue: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    const id = await startRun(oru, question);
    await oru.run(
      id,
      {
        kind: 'tool_start',
        id: 't4',
        name: 'PowerShell',
        summary: 'npm test',
        desc: '인증 테스트를 돌립니다',
        cmd: 'npm test -- auth\n| tee log.txt',
      },
      { kind: 'tool_running', id: 't4' },
      { kind: 'tool_output', id: 't4', lines: ['✓ login.test.ts (12)', '✓ session.test.ts (4)'] },
      {
        kind: 'queue',
        items: ['끝나면 커밋도 해 줘', '그리고 README에도\n한 줄 적어 줘', '셋째', '넷째', '다섯째'].map(
          text => waiting(text),
        ),
      },
      usage,
    );
  },
  answer: async oru => {
    await ready(oru);
    await oru.say(
      shown(
        sessionView('login', [
          { kind: 'user', text: question },
          { kind: 'thinking', text: '...' },
          { kind: 'answer', text: longAnswer },
          {
            kind: 'tool',
            id: 'x',
            name: 'PowerShell',
            summary: 'npm test',
            isError: true,
            exitCode: 1,
            lines: 40,
            preview:
              'FAIL src/auth/login.test.ts\nAssertionError: expected 500 to be 401\n  at login.test.ts:12\n  more',
          },
          { kind: 'result', subtype: 'success', turns: 3, input: 12_000, output: 900, error: null },
        ]),
      ),
    );
    // Goes to the top of the conversation. The browser limits the number to the furthest possible
    // position, so it works whether the list scrolls down from 0 or, laid out in reverse, up into
    // negative values.
    await oru.page.evaluate(() => {
      document.querySelector('#messages')!.scrollTop = -1e6;
    });
  },
  // Two runs one after the other: the first ends with the raw overload error, the second is
  // interrupted in the middle of its text.
  errors: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    const id = await startRun(oru, '안녕');
    await oru.run(id, { kind: 'done', reason: 'error', error: overloaded });
    const again = await startRun(oru, '다시');
    await oru.run(
      again,
      { kind: 'text', delta: '네, 다시 ' },
      { kind: 'done', reason: 'interrupted', error: null },
    );
  },
  stopped: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    await oru.engineState({ kind: 'stopped', code: 1 });
  },
  terminal: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login', [{ kind: 'user', text: question }])));
    await oru.page.click('#terminal-toggle');
    await oru.page.click('#shell-add');
    // Opening the pane gives shell 1 and the button adds shell 2, so the output goes to the newer
    // one.
    await oru.shell(2, colouredOutput);
  },
  manyShells: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    await oru.page.click('#terminal-toggle');
    // Nine more beside the one that opening the pane gives: ten tabs, to crowd their bar.
    for (let more = 0; more < 9; more += 1) await oru.page.click('#shell-add');
  },
  maximised: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    await oru.page.click('#terminal-max');
    await oru.shell(1, colouredOutput);
  },
  // The browser pane is empty yet, but it has its place.
  bothPanes: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login', [{ kind: 'user', text: question }])));
    // The button's parent is hidden at first, and Playwright waits for an element to be visible
    // before it clicks.
    await oru.page.evaluate(() => {
      document.getElementById('browser-toggle')!.parentElement!.hidden = false;
    });
    await oru.page.click('#terminal-toggle');
    await oru.page.click('#browser-toggle');
    await oru.shell(1, colouredOutput);
  },
  // The agent's tab before any command has run there.
  noCommand: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    await oru.page.click('#terminal-toggle');
    await oru.page.click('#tab-agent');
  },
  waiting: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    // The run's id is not kept, because the agent's events below are addressed by session.
    await startRun(oru, question);
    await oru.page.fill('#prompt', '그리고 README도');
    // The order matters: a command starts, prints its prompt, and only then waits for input. The
    // half-written message above shows that the chat box and the command compete for the user's
    // typing.
    await oru.agent(
      'login',
      {
        kind: 'start',
        command: 'npm publish --access public',
        cwd: '/home/kim/work/web-shop',
        sandbox: 'job',
        columns: 100,
        rows: 30,
      },
      { kind: 'data', data: 'npm notice publishing web-shop@2.4.0\r\nEnter one-time password: ' },
      { kind: 'waiting', waiting: true },
    );
  },
  modes: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    await oru.page.click('#chat-mode');
  },
  models: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    await oru.page.click('#chat-model');
  },
  menu: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    // The row is found by its session id, so the title can change without breaking the scene.
    await oru.page.click('[data-key=build]', { button: 'right' });
  },
  delete: async oru => {
    await ready(oru);
    await oru.say(shown(sessionView('login')));
    await oru.page.click('[data-key=build]', { button: 'right' });
    // Ends right after the menu item; nothing further is pressed, so the picture shows what the
    // page does with the request to delete.
    await oru.page.getByRole('menuitem', { name: '세션 지우기…' }).click();
  },
};

// These scenes differ only in the state of the account, so one loop builds them. Each function
// keeps the state of its own turn, as const is bound anew in each.
for (const [name, state] of Object.entries({
  login: account('signedOut'),
  loginStarting: account('starting'),
  loginCode: account('code', {
    code: { userCode: 'KHQD-7TMX', uri: 'https://account.oru.example/device', uriComplete: null },
  }),
  loginPending: account('signedOut', { accountPending: true, serverId: 'personal' }),
  loginFailed: account('signedOut', { error: 'sign-in was denied' }),
  loginNowhere: account('signedOut', { servers: [] }),
})) {
  scenes[name] = async oru => {
    await ready(oru);
    await oru.account(state);
  };
}
scenes.account = async oru => {
  await ready(oru);
  await oru.say(shown(sessionView('login')));
  await oru.account(
    account('signedIn', {
      displayName: '김하늘',
      familyName: '김',
      username: 'haneul',
      email: 'haneul.kim@example.com',
      keyExpiresAt: '2026-03-14T18:20:00',
      defaultModel: 'practice-1',
      modelCount: 12,
    }),
  );
  // The lost connection is reported after signing in and before the settings open, so the picture
  // shows account details and the reconnecting state together.
  await oru.connection('reconnecting');
  await oru.page.click('#settings-open');
};

// Replaces the page's managedState with one that reports a broken file. An init script takes
// effect only at the next load, hence the reload. The function runs in the browser and cannot
// reach variables of this module, so file and problem are defined inside it. ready() is not
// called, so the engine is still starting.
scenes.managed = async oru => {
  await oru.page.addInitScript(() => {
    const file = 'C:\\Program Files\\oru\\managed-settings.json';
    const problem = `config: invalid JSON in managed settings ${file}`;
    (window as unknown as { oru: DesktopApi }).oru.managedState = async () => ({ problem, file });
  });
  await oru.page.reload();
};

// Added last, so a scene in these two would replace one of the same name from above.
Object.assign(scenes, tabScenes, workflowScenes);

/**
 * Checked before the harness starts, so a mistyped name ends quickly and lists the valid ones.
 * hasOwn keeps inherited names such as toString from passing as states.
 */
const unknown = only?.filter(name => !Object.hasOwn(scenes, name)) ?? [];
if (unknown.length > 0) {
  console.error(`no such state: ${unknown.join(', ')}\nthere are: ${Object.keys(scenes).join(', ')}`);
  process.exit(1);
}

const harness = await startHarness();
mkdirSync(folder, { recursive: true });
for (const [name, play] of Object.entries(scenes)) {
  if (only && !only.includes(name)) continue;
  // A new page for each size, so that nothing a scene did is left over for the next picture.
  for (const size of sizes) {
    const oru = await harness.open(size);
    await play(oru);
    // Waits for two animation frames: the first callback runs before the page paints, the second
    // only after that frame. Without this the picture could miss the last change.
    await oru.page.evaluate(
      () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))),
    );
    const at = `${name} at ${size.width}`;
    // Findings are printed and do not stop the run, so the remaining pictures are still taken. The
    // settings tests make the same two checks, but fail on them.
    for (const text of await oru.page.evaluate(weakTexts)) console.log(`${at}: weak contrast ${text}`);
    for (const text of await oru.page.evaluate(spilledTexts)) console.log(`${at}: spilled ${text}`);
    // The width is part of the name, so fresh gives fresh-1280.png, fresh-900.png and
    // fresh-1600.png. Pictures of an earlier run are overwritten.
    await oru.page.screenshot({ path: join(folder, `${name}-${size.width}.png`) });
    await oru.close();
  }
}
await harness.close();
