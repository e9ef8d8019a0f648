/*
 * Writes in the prompt box as a user does and checks two things: what the box then shows and which
 * requests the page sends. The tests also play the engine, so the order is theirs: `asked` takes
 * the requests, their ids go into the answers given with `oru.say` or `oru.run`, and between the
 * two a test may switch sessions, type on or reload. Much of it turns on ownership: a draft, its
 * pictures and its folded pastes belong to the session they were written in, and an earlier prompt
 * only stands in front of a draft.
 */
import { beforeEach, expect, test } from 'vitest';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import { waiting } from '../../testing/waiting.ts';
import { pageForEachTest } from './each-test.ts';
import { model, models, session, sessionView, shown, showSessions, usage } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(async () => {
  await showSessions(oru, 'a', 'b');
  await oru.say({ type: 'history.entries', entries: ['첫 질문', '둘째\n질문'] });
  // Takes away what was asked while the page was set up, so that the tests find just their own
  // requests.
  await oru.requests();
});

/**
 * Empties the list of requests, also of the types that were not named. A test that cares about two
 * types has to name both in one call, since a second call would no longer find them.
 */
const asked = async <T extends PageRequest['type']>(...types: T[]) =>
  (await oru.requests()).filter(({ type }) => types.includes(type as T)) as Extract<
    PageRequest,
    { type: T }
  >[];
const written = () => oru.page.inputValue('#prompt');
const options = () => oru.page.locator('#prompt-menu .option').allTextContents();
const chosen = () => oru.page.locator('#prompt-menu [aria-selected=true]').innerText();

const paste = (text: string) =>
  oru.page.evaluate(value => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', value);
    // The browser inserts nothing for an event made by a script, so the text or the mark in the
    // box is the work of the page. Tests that need the real clipboard press Control+v instead.
    const event = new ClipboardEvent('paste', { clipboardData, cancelable: true });
    document.getElementById('prompt')!.dispatchEvent(event);
  }, text);
/**
 * Thirty lines with 29 line breaks between them, which is the number in the mark '+29 lines'.
 */
const long = Array.from({ length: 30 }, (_, at) => `줄 ${at}`).join('\n');

/** Answers the question for an image file. */
async function tellImage(found: boolean) {
  // Answers the first open question and takes the others with it, so a test with several pictures
  // at once has to keep their ids itself.
  const [attach] = await asked('image.attach');
  const { requestId, path } = attach!;
  const image = { mediaType: 'image/png', data: 'AAAA', width: 1, height: 1 } as const;
  const answer = found ? { image, error: null } : { image: null, error: 'notFound' as const };
  await oru.say({ type: 'image.attached', requestId, name: path, ...answer, denied: false });
}

/** Answers the question for the paths of the folder. */
async function tellPaths(paths: string[], partial = false) {
  const [list] = await asked('mentions.list');
  await oru.say({ type: 'mentions.paths', requestId: list!.requestId, cwd: list!.cwd, paths, partial });
}

test('a command is chosen with the keyboard, and its menu comes back only for what is typed', async () => {
  const { page } = oru;
  await page.locator('#prompt').focus();
  await page.keyboard.type('/co');
  const names = oru.page.locator('#prompt-menu .option > span');
  expect(await names.allTextContents()).toEqual(['/compact', '/context', '/config', '/cost']);
  // From the first entry the key goes round to the last one.
  await page.keyboard.press('ArrowUp');
  expect(await chosen()).toContain('/cost');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Escape');
  expect(await page.isVisible('#prompt-menu')).toBe(false);
  // Escape has closed the menu, and typing opens it again: '/con' still fits /context and /config,
  // and Tab takes the first.
  await page.keyboard.type('n');
  await page.keyboard.press('Tab');
  expect(await written()).toBe('/context ');
  await page.keyboard.press('Enter');
  expect((await asked('context.report')).length).toBe(1);
  // A whole command is carried out, not completed.
  await page.keyboard.press('Escape');
  await page.keyboard.type('/cost');
  await page.keyboard.press('Enter');
  // /cost asks for the same report as /context. The count is one again because the earlier request
  // was already taken.
  expect((await asked('context.report')).length).toBe(1);
});

test('a file is named by a few of its letters, and goes with the message', async () => {
  const { page } = oru;
  await page.locator('#prompt').focus();
  await page.keyboard.type('이 파일 @ma');
  expect(await page.locator('#prompt-menu').innerText()).toContain('만드는 중');
  await tellPaths(['src/', 'src/main.ts', 'docs/my map.md'], true);
  // 'src/' does not contain the letters 'ma' and is left out; the other two do, the second in
  // 'map'.
  expect(await options()).toEqual(['· @src/main.ts', '· @docs/my map.md']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  // The space within the name is escaped, as the name would otherwise end at 'my'. The blank
  // behind it is added by the choice, so that typing can go on.
  expect(await written()).toBe('이 파일 @docs/my\\ map.md ');
  await page.keyboard.press('Enter');
  const [attach] = await asked('mentions.attach');
  expect(attach).toMatchObject({ text: '이 파일 @docs/my\\ map.md ', sessionId: 'a' });
  // Until it is read nothing else goes out, and no key changes it.
  for (const key of ['Enter', 'ArrowUp']) await page.keyboard.press(key);
  const blocks = ['<referenced-file path="docs/my map.md" lines="2">\nx\n</referenced-file>'];
  await oru.say({
    type: 'mentions.blocks',
    requestId: attach!.requestId,
    blocks,
    notes: ['하나는 뺐습니다'],
  });
  // One run in the list means that the Enter and the ArrowUp pressed during the reading did
  // nothing. The prompt has lost its blank at the end, which the request for the files still had.
  expect(await asked('run.start')).toMatchObject([
    { attachments: blocks, prompt: '이 파일 @docs/my\\ map.md' },
  ]);
  expect(await written()).toBe('');
  expect(await page.locator('#messages').innerText()).toMatch(
    /⎿ @docs\/my map\.md \(2 lines\)[\s\S]*뺐습니다/,
  );
  // A chosen folder stands as it is, until somebody types on.
  await page.keyboard.type('@sr');
  await page.keyboard.press('Enter');
  // A folder gets no blank behind it, so that its name can be continued.
  expect([await written(), await page.isVisible('#prompt-menu')]).toEqual(['@src/', false]);
  await page.keyboard.type('m');
  expect(await options()).toEqual(['· @src/main.ts']);
});

test('a message whose files are still being read stays with its session', async () => {
  const { page } = oru;
  await page.fill('#prompt', '@a.md 봐 줘');
  await page.press('#prompt', 'Enter');
  const [attach] = await asked('mentions.attach');
  await oru.say(shown(sessionView('b')));
  await oru.say({ type: 'mentions.blocks', requestId: attach!.requestId, blocks: [], notes: [] });
  // The answer arrives while 'b' is in view. The message is neither sent nor put into the box of
  // 'b'; it is back in 'a' as a draft.
  expect([await written(), await asked('run.start')]).toEqual(['', []]);
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe('@a.md 봐 줘');
});

test('earlier prompts come back, by walking and by searching', async () => {
  const { page } = oru;
  await page.fill('#prompt', '지금 쓰는 글');
  // Three presses for two entries: the first brings the newest, the second moves to its beginning,
  // the third goes on to the older one.
  for (const text of ['둘째\n질문', '둘째\n질문', '첫 질문']) {
    await page.keyboard.press('ArrowUp');
    // Within a text of several lines the key first goes to its beginning.
    if (text.startsWith('둘째')) expect(await written()).toBe('둘째\n질문');
  }
  expect(await written()).toBe('첫 질문');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  expect(await written()).toBe('지금 쓰는 글');
  await page.keyboard.press('Control+r');
  await page.keyboard.type('질문');
  expect(await page.locator('#history-match').innerText()).toBe('둘째 ⏎ 질문');
  // The search begins with the newest match, and the same key again goes on to the next older one.
  await page.keyboard.press('Control+r');
  await page.keyboard.press('Enter');
  expect(await written()).toBe('첫 질문');
  await page.keyboard.press('Control+r');
  await page.keyboard.type('없는 말');
  await page.keyboard.press('Escape');
  expect(await written()).toBe('첫 질문');
  // What comes back during the search is not lost to what it finds.
  await page.keyboard.press('Enter');
  const [run] = await asked('run.start');
  await page.keyboard.press('Control+r');
  await page.keyboard.type('둘째');
  await oru.run(run!.runId, usage, { kind: 'queue_taken', items: [waiting('기다리던 말')] });
  await page.keyboard.press('Enter');
  // Three texts meet in the box: the waiting message that the engine gave back, the draft that
  // returned when the earlier prompt was sent, and the prompt that the search found. Each keeps a
  // line of its own, with the found one last.
  expect(await written()).toBe('기다리던 말\n지금 쓰는 글\n둘째\n질문');
});

test('the conversation is read back from the prompt box', async () => {
  const { page } = oru;
  const items = Array.from({ length: 60 }, (_, at) => ({ kind: 'user' as const, text: `질문 ${at}` }));
  await oru.say(shown(sessionView('a', items)));
  // The list counts from its end: 0 is the bottom, and further up the value becomes negative.
  const fromEnd = () => page.locator('#messages').evaluate(view => Math.round(view.scrollTop));
  await page.press('#prompt', 'PageUp');
  expect(await fromEnd()).toBeLessThan(-200);
  await page.press('#prompt', 'PageDown');
  expect(await fromEnd()).toBe(0);
});

test('a long earlier prompt is passed with one more press', async () => {
  const { page } = oru;
  await oru.say({ type: 'history.entries', entries: ['첫 질문', '이 기록을 봐 줘\n1\n2\n3\n4'] });
  await page.focus('#prompt');
  // The first press brings the prompt of five lines, the second goes straight to its beginning
  // instead of line by line, and the third passes it.
  for (let press = 0; press < 3; press += 1) await page.keyboard.press('ArrowUp');
  expect(await written()).toBe('첫 질문');
});

test('a prompt too long for the box comes back with both its ends, and goes out whole', async () => {
  const { page } = oru;
  // About 750,000 characters in 30,000 lines, far more than a text field can lay out without
  // delay.
  const long = `이 기록을 봐 줘\n${'10:42:07 POST /login 500\n'.repeat(30_000)}왜 이래?`;
  await oru.say({ type: 'history.entries', entries: ['첫 질문', long] });
  await page.focus('#prompt');
  await page.keyboard.press('ArrowUp');
  // No '[' may stand before or behind the mark, so there is exactly one mark, with the first and
  // the last line in sight around it.
  expect(await written()).toMatch(/^이 기록을 봐 줘\n[^[]*\[Pasted text #\d+ \+\d+ lines\][^[]*왜 이래\?$/);
  await page.keyboard.press('Enter');
  const [run] = await asked('run.start');
  expect(run).toMatchObject({ prompt: long });
  await oru.run(run!.runId, { kind: 'done', reason: 'error', error: 'busy', refused: true });
  // The refused prompt comes back folded as well, not at its full length.
  expect((await written()).length).toBeLessThan(2_000);
});

test('a draft outlives a look at earlier prompts, whatever happens meanwhile', async () => {
  const { page } = oru;
  const draft = '지금 쓰는 글';
  await page.fill('#prompt', draft);
  await page.keyboard.press('Control+r');
  await page.keyboard.type('첫');
  await page.keyboard.press('Enter');
  expect(await written()).toBe('첫 질문');
  // The search has jumped to the older of two prompts, so the first press leads to the newer one
  // and the second to the draft.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  expect(await written()).toBe(draft);
  // This prompt stays unchanged, so nothing of it is kept when the session is left, and the draft
  // takes its place again.
  await page.keyboard.press('ArrowUp');
  await oru.say(shown(sessionView('b')));
  expect(await written()).toBe('');
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe(draft);
  // What was made of an earlier prompt is the user's own too.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.type('!');
  await oru.say(shown(sessionView('b')), shown(sessionView('a')));
  // The changed prompt may not be lost, nor may it replace the draft, so both are kept, the draft
  // first.
  expect(await written()).toBe(`${draft}\n둘째\n질문!`);
});

// Each row gives the earlier prompt, what is typed behind it and the request that has to go out.
// They differ in the way they leave the box: as a message, after a question for files, as a
// command, or to the shell.
test.each<[string, string, string, Partial<PageRequest>]>([
  ['message', '[Image #1] 첫 질문', '', { type: 'run.start', prompt: '첫 질문' }],
  ['message that was changed', '첫 질문', '!', { type: 'run.start', prompt: '첫 질문!' }],
  ['message with a file', '@a.md 봐 줘', '', { type: 'run.start', prompt: '@a.md 봐 줘' }],
  ['command', '/model practice-2', '', { type: 'session.update', model: 'practice-2' }],
  ['shell line', '!ls', '', { type: 'shell.run', command: 'ls' }],
])('a draft and its picture are in the box again when an earlier %s has gone out', async (...given) => {
  const [, entry, more, request] = given;
  const { page } = oru;
  await oru.say(models(model('practice-1'), model('practice-2')), {
    type: 'history.entries',
    entries: [entry],
  });
  await page.focus('#prompt');
  await paste('/pictures/z.png');
  await tellImage(true);
  await page.keyboard.type(' 지금 쓰는 글');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.type(more);
  // The key is held down a little too long.
  await page.keyboard.down('Enter');
  await page.keyboard.press('Enter');
  const requests = await oru.requests();
  // The prompt that names a file waits for this answer, so its run is found only in the requests
  // made afterwards. That is why both lists are searched.
  for (const { requestId } of requests.filter(each => each.type === 'mentions.attach'))
    await oru.say({ type: 'mentions.blocks', requestId, blocks: [], notes: [] });
  const sent = [...requests, ...(await oru.requests())].find(({ type }) => type === request.type)!;
  expect(sent).toMatchObject(request);
  // The picture belongs to the draft. The earlier prompt must not take it along, not even the one
  // whose text once had the mark of a picture.
  expect(sent).not.toHaveProperty('images');
  const draft = async () => [await written(), await page.locator('.image-chip').count()];
  expect(await draft()).toEqual(['[Image #1] 지금 쓰는 글', 1]);
  // The sent one is in the conversation, and the draft is another message.
  await page.reload();
  await showSessions(oru, 'b');
  // The id tells the page that the sent message has reached the record. The draft kept beside it
  // must not be cleared away on that account.
  const id = sent.type === 'run.start' ? { id: sent.id! } : {};
  await oru.say(shown(sessionView('a', [{ kind: 'user', text: 'x', ...id }])));
  await expect.poll(draft).toEqual(['[Image #1] 지금 쓰는 글', 1]);
});

test('only a draft that was sent itself is gone with an earlier prompt', async () => {
  const { page } = oru;
  await oru.say({ type: 'history.entries', entries: ['첫 질문'] });
  const send = async () => {
    await page.keyboard.press('Enter');
    const [run] = await asked('run.start');
    await oru.run(run!.runId, { kind: 'done', reason: 'success', error: null });
    return [run!.prompt, await written()];
  };
  await page.fill('#prompt', '첫 질문 ');
  await page.keyboard.press('ArrowUp');
  // The draft differs from the prompt just by the blank at its end, so it counts as sent, and the
  // box stays empty.
  expect(await send()).toEqual(['첫 질문', '']);
  await page.keyboard.type('쓰던 글 @a');
  for (const key of ['Escape', 'ArrowUp']) await page.keyboard.press(key);
  // Adding a picture and taking it away again leaves the prompt as it was, but the path through
  // the pictures must not forget the draft behind it.
  await paste('/pictures/z.png');
  await page.locator('.image-chip button').click();
  expect(await send()).toEqual(['첫 질문', '쓰던 글 @a']);
  expect(await page.isVisible('#prompt-menu')).toBe(false);
  // It waits for its picture when the user goes elsewhere: what he has not sent does not go out with it.
  for (const isBack of [false, true]) {
    await page.fill('#prompt', '쓰던 글');
    await page.keyboard.press('ArrowUp');
    await paste('/pictures/z.png');
    await page.keyboard.press('Enter');
    await oru.say(shown(sessionView('b')));
    if (isBack) await oru.say(shown(sessionView('a')));
    await tellImage(true);
    expect(await asked('run.start')).toEqual([]);
    if (!isBack) await oru.say(shown(sessionView('a')));
    expect(await written()).toMatch(/^쓰던 글\n첫 질문\[Image #\d\]$/);
    expect(await page.locator('#messages').innerText()).toContain('보내지 못했습니다');
  }
});

test('a draft stays in sight as a whole when panes open beside it or its font grows', async () => {
  const { page } = oru;
  await page.fill('#prompt', '두 줄쯤 되는 초안입니다. '.repeat(10));
  // The part of the text that would have to be scrolled to; 0 means that the box has grown with
  // its lines.
  const hidden = () =>
    page.locator('#prompt').evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight);
  for (const pane of ['terminal', 'browser']) {
    await page.click(`#${pane}-toggle`);
    expect(await hidden()).toBe(0);
  }
  await page.evaluate(() => document.documentElement.style.setProperty('--chat-size', '18px'));
  expect(await hidden()).toBe(0);
});

test('a long paste stands as a mark, goes out whole, and stays with its session', async () => {
  const { page } = oru;
  await page.fill('#prompt', '고쳐: ');
  await paste(long);
  expect(await written()).toBe('고쳐: [Pasted text #1 +29 lines]');
  await oru.say(shown(sessionView('b')));
  await page.fill('#prompt', '다른 일');
  await page.press('#prompt', 'Enter');
  await oru.say(shown(sessionView('a')));
  await page.press('#prompt', 'Enter');
  // The order is that of sending: 'b' went out while the paste of 'a' was still waiting in its
  // box. There the mark is replaced by all thirty lines.
  expect((await asked('run.start')).map(({ prompt }) => prompt)).toEqual(['다른 일', `고쳐: ${long}`]);

  await oru.say(shown(sessionView('b', [], {})));
  await page.fill('#prompt', 'x ');
  await paste(long);
  // One press removes the whole mark; a part of it would no longer stand for the pasted text.
  await page.keyboard.press('Backspace');
  expect(await written()).toBe('x ');
  // One character more than the message may have. The mark is #3 because the number of the removed
  // #2 is not given again, and it names no lines because there is no line break.
  await paste('x'.repeat(1_000_001));
  await page.press('#prompt', 'Control+Enter');
  expect(await page.locator('#messages').innerText()).toContain('1,000,000자');
  expect(await written()).toContain('[Pasted text #3]');
});

test('a draft copied into another message stays whole when the first one has gone out', async () => {
  const { page } = oru;
  await page.focus('#prompt');
  await paste(long);
  for (const key of ['a', 'c']) await page.keyboard.press(`Control+${key}`);
  await oru.say(shown(sessionView('b')));
  await page.focus('#prompt');
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Enter');
  await oru.say(shown(sessionView('a')));
  await page.press('#prompt', 'Enter');
  // Both messages have the thirty lines. The text behind the copied mark must therefore not be
  // dropped when 'b' sends its own.
  expect((await asked('run.start')).map(({ prompt }) => prompt)).toEqual([long, long]);
});

test('a folded paste is no command, whatever it begins with and however it comes back', async () => {
  const { page } = oru;
  // The paste ends before ' 이' and has four lines, hence three breaks. It begins with '!', which
  // typed by hand would make it a command for the shell.
  const prompt = '!mkdir out\nrm -r old\na\nb 이 셀을 설명해 주세요';
  const folded = /^\[Pasted text #\d \+3 lines\] 이 셀을 설명해 주세요$/;
  const send = async () => {
    expect(await written()).toMatch(folded);
    await page.keyboard.press('Enter');
    // Both types are asked for at once, so that a command given to the shell is noticed as well.
    const [run, ...others] = await asked('run.start', 'shell.run');
    expect([run, others]).toMatchObject([{ type: 'run.start', prompt }, []]);
    return (run as PageRequest<'run.start'>).runId;
  };
  await page.focus('#prompt');
  await paste(prompt.slice(0, prompt.indexOf(' 이')));
  await page.keyboard.type(' 이 셀을 설명해 주세요');
  const refused = await send();
  // The text now takes the two ways back on which the mark could lose its meaning: into the box
  // after a refusal and a reload, and later as an earlier prompt.
  await oru.run(refused, { kind: 'done', reason: 'error', error: 'busy', refused: true });
  await page.reload();
  await showSessions(oru, 'a');
  await expect.poll(written).toMatch(folded);
  await page.focus('#prompt');
  const run = await send();
  await oru.run(run, { kind: 'done', reason: 'success', error: null });
  await page.keyboard.press('ArrowUp');
  await send();
});

test('a script of the user runs, also one that he has cut out, or pasted behind his own "!"', async () => {
  const { page } = oru;
  const script = 'mkdir out\nrm -r old\na\nb';
  const isRun = async () => {
    await page.keyboard.press('Enter');
    // The '!' is not part of the command, and nothing goes out as a message beside it.
    expect(await asked('run.start', 'shell.run')).toMatchObject([{ type: 'shell.run', command: script }]);
    await oru.say({ type: 'shell.done', sessionId: 'a', command: script, output: '', failed: false });
  };
  await page.fill('#prompt', `!${script}`);
  // Select, cut and paste with the real clipboard: the page has to recognise its own script, which
  // it would otherwise treat like a paste from elsewhere.
  for (const key of ['a', 'x', 'v']) await page.keyboard.press(`Control+${key}`);
  await isRun();
  // The same was only pasted once.
  await paste(`!${script}`);
  await page.keyboard.press('Control+a');
  // Replaces the selected paste by a '!' that was typed, so the script pasted behind it is meant
  // as a command.
  await page.keyboard.type('!');
  await paste(script);
  await isRun();
  await page.keyboard.press('ArrowUp');
  await isRun();
});

test('dropped files are named, images attached, and what lies elsewhere is told of', async () => {
  const { page } = oru;
  const cwd = sessionView('a').cwd;
  // The names carry whole paths, from which the page tells what lies within the folder of the
  // session.
  await page.evaluate(folder => {
    const dataTransfer = new DataTransfer();
    for (const name of [`${folder}/a b.md`, '/elsewhere/c.md', `${folder}/shot.png`]) {
      dataTransfer.items.add(new File(['x'], name));
    }
    const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
    document.getElementById('prompt')!.dispatchEvent(event);
  }, cwd);
  await page.locator('#messages', { hasText: '작업 폴더 밖 파일은 붙일 수 없습니다: c.md' }).waitFor();
  // The mark of the picture comes first, although it was dropped last, and of the third file
  // nothing is in the box.
  expect(await written()).toBe('[Image #1] @a\\ b.md ');
  const [attach] = await asked('image.attach');
  expect(attach).toMatchObject({ path: `${cwd}/shot.png`, sessionId: 'a' });
  // Its answer finds another session: the image waits with its own.
  await oru.say(shown(sessionView('b')));
  const image = { mediaType: 'image/png', data: 'AAAA', width: 1, height: 1 } as const;
  await oru.say({
    type: 'image.attached',
    requestId: attach!.requestId,
    name: 'shot.png',
    image,
    error: null,
    denied: false,
  });
  expect(await page.locator('.image-chip').count()).toBe(0);
  await oru.say(shown(sessionView('a')));
  await page.locator('.image-chip', { hasText: 'shot.png · 1x1' }).waitFor();
});

test('a message waits for its pictures, and goes out once, with them, where it was written', async () => {
  const { page } = oru;
  const image = { mediaType: 'image/png', data: 'AAAA', width: 1, height: 1 } as const;
  const photos = ['/photos/1.jpg', '/photos/2.jpg'];
  const send = async () => {
    await page.fill('#prompt', '');
    for (const path of photos) await paste(path);
    await page.keyboard.type(' 봐 줘');
    expect(await page.locator('.image-chip').allInnerTexts()).toEqual([
      expect.stringContaining('1.jpg · 준비 중'),
      expect.stringContaining('2.jpg · 준비 중'),
    ]);
    // After the first Enter the message is on its way: the 'x' must not get into its text, and the
    // second Enter must not send it twice.
    for (const key of ['Enter', 'x', 'Enter']) await page.keyboard.press(key);
    const requests = await asked('image.attach', 'run.start');
    // Two requests for pictures and none for a run, as the message is still waiting. Their ids are
    // in the order of the pictures.
    expect(requests).toMatchObject(photos.map(path => ({ type: 'image.attach', path })));
    return requests.map(request => (request as PageRequest<'image.attach'>).requestId);
  };
  const tell = (requestId: string | undefined, data: string | null) =>
    oru.say({
      type: 'image.attached',
      ...{ requestId: requestId!, name: 'x.jpg', denied: false },
      ...(data
        ? { image: { ...image, data, source: '"x.jpg"' }, error: null }
        : { image: null, error: 'broken' }),
    });
  const sent = { sessionId: 'a', images: [{ data: 'AAAA' }, { data: 'BBBB' }] };

  // The second is ready first.
  const [first, second] = await send();
  // The answers come in the reverse order. The pictures must still be sent in the order of their
  // marks, or [Image #1] would mean the wrong one.
  await tell(second, 'BBBB');
  expect(await asked('run.start')).toEqual([]);
  await tell(first, 'AAAA');
  const [run, ...others] = await asked('run.start');
  expect([run, others]).toMatchObject([{ ...sent, prompt: '[Image #1][Image #2] 봐 줘' }, []]);
  const sources = run!.images!.map(({ source }) => source);
  // Both files are called x.jpg here, so it is the number that ties each source to its mark.
  expect(sources).toEqual(['[Image #1] is "x.jpg"', '[Image #2] is "x.jpg"']);
  expect(await page.locator('.msg.user').innerText()).toBe(run!.prompt);
  expect([await written(), await page.locator('.image-chip').count()]).toEqual(['', 0]);
  await oru.run(run!.runId, { kind: 'done', reason: 'success', error: null });

  // One that fails leaves the rest to the user.
  const [broken, sound] = await send();
  await tell(broken, null);
  await tell(sound, 'BBBB');
  // The mark of the broken picture is gone, the other keeps its number, and the message is not
  // sent without being asked for again.
  expect([await written(), await asked('run.start')]).toEqual(['[Image #2] 봐 줘', []]);
  expect(await page.locator('.msg.error').last().innerText()).toContain('이미지를 붙이지 못했습니다');
  await page.locator('.image-chip button').click();

  // He has gone to another session, where he writes on.
  const [third, fourth] = await send();
  await oru.say(shown(sessionView('b')));
  await page.keyboard.type('다른 일');
  await tell(third, 'AAAA');
  await tell(fourth, 'BBBB');
  // Unlike an earlier prompt with a draft behind it, this message goes out from a session that is
  // no longer in view. The run is started as `hidden`, and the text in 'b' stays untouched.
  expect(await asked('run.start')).toMatchObject([{ ...sent, hidden: true }]);
  expect(await written()).toBe('다른 일');
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe('');
});

test('images that are too much for one message stay in the box', async () => {
  const { page } = oru;
  // Base64 makes four characters of three bytes, so each picture has 4,500,000 bytes. Five of them
  // are 22,500,000 and too many, four are 18,000,000 and just fit.
  const image = { mediaType: 'image/png', data: 'A'.repeat(6_000_000), width: 1, height: 1 } as const;
  for (const name of ['1.png', '2.png', '3.png', '4.png', '5.png']) {
    await paste(`/photos/${name}`);
    const [{ requestId }] = (await asked('image.attach')) as [PageRequest<'image.attach'>];
    await oru.say({ type: 'image.attached', requestId, name, image, error: null, denied: false });
  }
  await page.press('#prompt', 'Enter');
  await page.locator('.msg.error', { hasText: '모두 합쳐 18MB까지' }).waitFor();
  await page.locator('.image-chip button').first().click();
  expect(await asked('run.start')).toEqual([]);
  await page.press('#prompt', 'Enter');
  expect(await asked('run.start')).toMatchObject([{ images: { length: 4 } }]);
});

test('what an earlier version has kept is in its box, whatever the conversation holds', async () => {
  const { page } = oru;
  const request = { id: 'r', from: { clientKind: 'x', sessionId: 'y' }, title: '시험', body: '' };
  const kept = JSON.stringify({ a: ['첫 글', { text: '둘째 글', received: request }] });
  // Runs before the scripts of the page at the next load, so that the page finds these texts as if
  // it had kept them.
  await page.addInitScript(text => {
    localStorage.setItem('oru.kept-texts', text);
    localStorage.setItem('oru.kept-texts.count', '1000');
  }, kept);
  await page.reload();
  await showSessions(oru, 'b');
  // The record has a message with the same text as the first one. The kept text has no id that
  // would show it to be that message, so it must not be taken for sent.
  await oru.say(shown(sessionView('a', [{ kind: 'user', text: '첫 글', id: 'A' }])));
  await expect.poll(written).toBe('첫 글\n둘째 글');
  expect(await page.locator('#work-rows').innerText()).toContain('받은 요청 첨부');
});

test('what was written outlives the window', async () => {
  const { page } = oru;
  await page.fill('#prompt', '아직 다 못 쓴 글');
  await oru.say(shown(sessionView('b')));
  await page.fill('#prompt', '질문');
  await page.press('#prompt', 'Enter');
  const [run] = await asked('run.start');
  // The model is at work, so that the question stands in the record.
  await oru.run(run!.runId, usage, { kind: 'queue', items: [waiting('기다리는 말')] });
  await page.reload();
  await oru.engineState({ kind: 'ready', protocol: 67 });
  await oru.say(models(model('practice-1')), {
    type: 'sessions.rows',
    sessions: [session('a', ''), session('b', '')],
  });
  // The id shows that the question has arrived, so it does not return to the box; what was waiting
  // behind it does.
  await oru.say(shown(sessionView('b', [{ kind: 'user', id: run!.id!, text: '질문' }])));
  await expect.poll(written).toBe('기다리는 말');
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe('아직 다 못 쓴 글');
});

test('a picture that was not ready when the window closed is said to be missing, whenever its session is shown', async () => {
  const { page } = oru;
  await paste('/pictures/z.png');
  await page.keyboard.type(' 봐 줘');
  // The page is loaded twice, first with the other session in view. That visit must not use up the
  // notice, which belongs to 'a'.
  for (const id of ['b', 'a']) {
    await page.reload();
    await showSessions(oru, id);
    const said = page.locator('#messages', { hasText: '이미지 1개는 남지 않았습니다' });
    if (id === 'a') await said.waitFor();
  }
  // The mark is removed, since there is no picture behind it any more, and the words around it
  // stay as they were.
  expect(await written()).toBe(' 봐 줘');
});

test('a folded paste and a draft behind an earlier prompt are kept as they were written', async () => {
  const { page } = oru;
  await page.fill('#prompt', '고쳐: ');
  await paste(long);
  await oru.say(shown(sessionView('b')));
  await page.fill('#prompt', '초안');
  await page.keyboard.press('ArrowUp');
  expect(await written()).toBe('둘째\n질문');
  for (const id of ['a', 'b']) await oru.say(shown(sessionView(id)));
  expect(await written()).toBe('초안');
  await page.keyboard.press('ArrowUp');
  await page.reload();
  await showSessions(oru, 'a', 'b');
  // After the reload the paste stands in full instead of its mark: nothing of the thirty lines may
  // depend on what the page had in memory.
  await expect.poll(written).toBe(`고쳐: ${long}`);
  await oru.say(shown(sessionView('b')));
  // The reload came while an earlier prompt stood in front of the draft. The draft is what was
  // kept, not the prompt.
  expect(await written()).toBe('초안');
});

test('images that are still read when their session is left leave those of the next one alone', async () => {
  const { page } = oru;
  await page.fill('#prompt', '@x.png @y.png 비교');
  await page.press('#prompt', 'Enter');
  await tellImage(true);
  // `tellImage` has taken the requests up to its answer, so this one was made after it: the page
  // asks for y.png once x.png is there.
  const late = await asked('image.attach');
  await oru.say(shown(sessionView('b')));
  await paste('/pictures/z.png');
  await tellImage(true);
  const { requestId, path } = late[0]!;
  const missing = { name: path, image: null, error: 'notFound', denied: false } as const;
  // This answer belongs to a message of 'a' but comes while 'b' is in view. It must neither remove
  // the picture of 'b' nor complain there; the complaint waits until 'a' is shown.
  await oru.say({ type: 'image.attached', requestId, ...missing });
  expect(await page.locator('.image-chip').allInnerTexts()).toEqual([expect.stringContaining('z.png')]);
  expect(await page.locator('#messages').innerText()).not.toContain('y.png');
  await oru.say(shown(sessionView('a')));
  expect(await page.locator('#messages').innerText()).toContain('이미지를 붙이지 못했습니다(y.png)');
  expect(await written()).toBe('@x.png @y.png 비교');
});

test('a command with a picture is not carried out, and goes as a message with Alt+Enter', async () => {
  const { page } = oru;
  await page.fill('#prompt', '/workflow issue draft 이렇게 ');
  await paste('/pictures/z.png');
  await tellImage(true);
  await page.keyboard.press('Enter');
  const text = '/workflow issue draft 이렇게 [Image #1]';
  // The command is held back with its text and picture in place, so that the user can take the
  // picture out or send everything as a message.
  expect([await written(), await page.locator('.image-chip').count()]).toEqual([text, 1]);
  expect(await page.locator('#messages').innerText()).toContain('이미지를 빼');
  expect(await asked('run.start')).toEqual([]);
  await page.keyboard.press('Alt+Enter');
  expect(await asked('run.start')).toMatchObject([{ prompt: text, images: [{ data: 'AAAA' }] }]);
});

test('only pictures whose marks stand in the box are shown beside it', async () => {
  const { page } = oru;
  const chips = () => page.locator('.image-chip').count();
  await paste('/pictures/z.png');
  await tellImage(true);
  await page.keyboard.press('Control+a');
  // Writes over the selected mark. The picture leaves the row beside the box but must not be
  // thrown away, since undoing brings the mark back and the picture with it.
  await page.keyboard.type('x');
  expect([await written(), await chips()]).toEqual(['x', 0]);
  await page.keyboard.press('Control+z');
  expect([await written(), await chips()]).toEqual(['[Image #1]', 1]);
  // An earlier prompt in its place, and back to what was being written.
  await page.keyboard.press('ArrowUp');
  expect(await chips()).toBe(0);
  for (let n = 0; n < 2; n += 1) await page.keyboard.press('ArrowDown');
  expect([await written(), await chips()]).toEqual(['[Image #1]', 1]);
});

test('a long paste is copied with the message around it, also for the time after it was sent', async () => {
  const { page } = oru;
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.focus('#prompt');
  await page.keyboard.type('봐 줘: ');
  await paste(long);
  const draft = await written();
  await press('Control+a', 'Control+x');
  expect(await written()).toBe('');
  await press('Control+v');
  // The paste gets a new number, because #1 was given to the text that was cut out.
  expect(await written()).toBe(draft.replace('#1', '#2'));
  await press('Control+a', 'Control+c', 'Enter');
  await oru.say(shown(sessionView('b')));
  // By now the first message is sent and its box is empty, but the copied mark still has to stand
  // for the thirty lines, in another session too.
  await press('Control+v', 'Enter');
  const prompt = `봐 줘: ${long}`;
  expect(await asked('run.start')).toMatchObject([
    { sessionId: 'a', prompt },
    { sessionId: 'b', prompt },
  ]);
});

test('an earlier prompt comes without the marks of its pictures, which the next picture would share', async () => {
  const { page } = oru;
  await oru.say({ type: 'history.entries', entries: ['지난 일[Image #1]'] });
  // The first message is just a picture, the second has words as well. Without its mark the first
  // has no text left, so walking back goes from '고쳐 줘' straight to '지난 일'.
  for (const text of ['', ' 고쳐 줘']) {
    await page.focus('#prompt');
    await paste('/pictures/z.png');
    await tellImage(true);
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
    const [run] = await asked('run.start');
    expect(run!.images).toHaveLength(1);
    await oru.run(run!.runId, { kind: 'done', reason: 'success', error: null });
  }
  await page.keyboard.press('ArrowUp');
  expect(await written()).toBe('고쳐 줘');
  await page.keyboard.press('ArrowUp');
  expect(await written()).toBe('지난 일');
  await paste('/pictures/z.png');
  // The new picture is #1 again. Had the old mark come along, two marks would point to this one
  // picture.
  expect(await written()).toBe('지난 일[Image #1]');
});

test('a pasted name without a file is a text, also when a dialog or another session is in sight by then', async () => {
  const { page } = oru;
  await page.fill('#prompt', '이름은 ');
  await paste('logo.png');
  await page.keyboard.type('!');
  await tellImage(false);
  await page.keyboard.type('!');
  // The name goes where its mark stood, before the '!' that was typed in the meantime, and typing
  // continues at the end.
  expect(await written()).toBe('이름은 logo.png!!');
  await page.fill('#prompt', '이름은 ');
  await paste('logo.png');
  await page.keyboard.press('Control+,');
  const field = page.locator('dialog[open] input[type=search], dialog[open] input[type=text]').first();
  await field.focus();
  // The answer comes while a field of the dialog has the focus. The name has to go into the prompt
  // box all the same, not to where the cursor is.
  await tellImage(false);
  expect([await written(), await field.inputValue()]).toEqual(['이름은 logo.png', '']);
  await page.keyboard.press('Escape');
  await page.fill('#prompt', '이름은 ');
  await paste('logo.png');
  await page.keyboard.press('Enter');
  await oru.say(shown(sessionView('b')));
  await tellImage(false);
  // The message was already waiting when its session was left. Once it is clear that there is no
  // picture, it goes out as text, from 'a'.
  expect(await asked('run.start')).toMatchObject([{ sessionId: 'a', prompt: '이름은 logo.png' }]);
});

test('a command line that is too long is not given to the shell; a dead engine ends the one at work', async () => {
  const { page } = oru;
  const send = async (text: string) => {
    await page.fill('#prompt', text);
    await page.press('#prompt', 'Enter');
  };
  const messages = () => page.locator('#messages').innerText();
  await send(`!${'x'.repeat(30_001)}`);
  // The box holds the 30,001 characters of the command and the '!' before them, so nothing was cut
  // off.
  expect([(await written()).length, await asked('shell.run')]).toEqual([30_002, []]);
  expect(await messages()).toContain('30,000자');
  await send('!make');
  expect(await asked('shell.run')).toHaveLength(1);
  // The first begins with a slash but is a message, the second is a command for the shell; both
  // are turned away while '!make' is at work.
  for (const next of ['/usr/bin 은 뭐야?', '!ls']) await send(next);
  const howToStop = expect.stringMatching(/^셸 명령이 끝난 뒤 보내세요.*Ctrl\+C/);
  expect(await page.locator('.notice').allInnerTexts()).toEqual([howToStop, howToStop]);
  expect(await asked('run.start', 'shell.run')).toEqual([]);
  await oru.engineState({ kind: 'stopped', code: 1 });
  // No result can come any more from an engine that has stopped, so the command at work is shown
  // as failed instead of running on.
  expect(await page.locator('.tool.error').count()).toBe(1);
});
