import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { onComputer } from '../../../testing/dispatch-computer.ts';
import {
  done,
  endless,
  idIn,
  leaderOf,
  pair,
  sends,
  service,
  unseen,
  writes,
} from '../../../testing/sessions-that-ask.ts';
import { waiting } from '../../../testing/waiting.ts';
import type { Unasked } from '../../shared/messages/fields.ts';
import { taskWords } from '../../shared/text/request-fence.ts';

/** Another version may say all of it in other words. */
const reworded = (prompt: string) =>
  prompt
    .replace(/(?<=^<dispatch-request .*>\n)[\s\S]*?(?=\ntitle: )/, `${taskWords}!`)
    .replace(/(?<=\n<\/dispatch-request>\n\n)[\s\S]*/, 'Answer it.');
vi.mock('./groups/prompts.ts', async original => {
  const prompts = await original<typeof import('./groups/prompts.ts')>();
  const groupRequest = (...request: Parameters<typeof prompts.groupRequest>) => {
    const taken = prompts.groupRequest(...request);
    return { ...taken, prompt: reworded(taken.prompt) };
  };
  return { ...prompts, groupRequest };
});

const disk = { written: (_file: string) => {} };
vi.mock('../../node/replace-file.ts', async original => {
  const real = await original<typeof import('../../node/replace-file.ts')>();
  const replaceFile = (...file: Parameters<typeof real.replaceFile>) => {
    real.replaceFile(...file);
    disk.written(file[0]);
  };
  return { ...real, replaceFile };
});

test('an answer that was not sent is none: whoever has asked hears of the end, whatever has come up in between', async () => {
  const { lead, member } = await pair();
  const { folder, dataDir } = member.engine;
  const command = `cd "${folder}"; test -e linted || { touch linted; exit 2; }`;
  const file = join(dataDir, 'settings.json');
  const settings = JSON.parse(readFileSync(file, 'utf8'));
  const server = join(import.meta.dirname, '../../../practice/language-server/server.cjs');
  const lsp = { go: { command: process.execPath, args: [server] } };
  const more = { hooks: { Stop: [{ command }] }, lsp, autoCompact: { tokens: 16_000 } };
  writeFileSync(file, JSON.stringify({ ...settings, ...more }));
  await lead.ask('시험');
  const request = await member.given();
  const wrong = sends({ reply_to: idIn(request), to: 'somebody else', title: '끝' });
  const input = { file_path: 'main.go', content: 'an error\n'.repeat(10_000) };
  const run = member.begin(request, [{ tool: 'Write', input }], wrong, [{ text: 'Done.' }], done);
  await run.done();
  expect(run.all('tool_end').map(({ isError }) => isError)).toEqual([false, true]);
  expect([run.all('lsp_sent').length, run.all('compact').length]).toEqual([1, 1]);
  expect(await lead.given()).toMatch(/답 없이 끝난 요청: 시험\n\n.*All is well\./);
}, 60_000);

test('nor is one that the service has refused, in a group or between folders', async () => {
  const { lead, member, group } = await pair();
  const to = { kind: 'workgroup_member', workgroup_id: group, alias: 'orchestrator' };
  for (const wrong of [{ kind: 'answer' }, { body: undefined }]) {
    await lead.ask('시험');
    const request = await member.given();
    const input = { kind: 'reply', reply_to: idIn(request), to, title: '끝', body: '…', ...wrong };
    await member.work(request, [{ tool: 'mcp__dispatch__dispatch_send', input }], done);
    expect(await lead.given()).toContain('title: 답 없이 끝난 요청: 시험');
  }
  const dispatch = await service();
  const [shop, app] = [await leaderOf(dispatch, 'shop'), await leaderOf(dispatch, 'app')];
  await shop.work('ask', writes('app', '가격'), done);
  const question = await app.given();
  await app.work(question, writes('nowhere', '가격 끝', question), done);
  expect(await shop.given()).toContain('title: 답 없이 끝난 요청: 가격');
}, 60_000);

test('a session that was cut off answers, in whatever words it was asked', async () => {
  const { lead, member } = await pair();
  await lead.ask('시험');
  const request = await member.given();
  expect(request).toMatch(/\nAnswer it\.$/);
  await member.begin(request, endless).until('text');
  await member.startAgain();
  expect(await member.work('go on', sends({ reply_to: idIn(request), title: '끝' }), done)).toEqual([false]);
  expect(await lead.given()).toContain('title: 끝');
}, 60_000);

/** No word of what was said to the user stands behind it. */
const isUnanswered = '실행은 끝났지만 답을 보내지 않았습니다\n</dispatch-request>';
const salary: Answer = [{ text: '김 과장의 급여는 412만 원입니다.' }];

test('killed at the end of a run, a session answers nothing twice, and whoever has no answer hears so', async () => {
  const { dispatch, lead, member } = await pair();
  const folder = join(member.engine.dataDir, 'sessions', member.sessionId);
  const file = join(folder, 'requests.json');
  for (const [answers, isKept] of [
    [true, false],
    [false, false],
    [false, true],
  ]) {
    await lead.ask('시험');
    const request = await member.given();
    const run = member.begin(request, endless);
    await run.until('text');
    const begun = readFileSync(file);
    await member.startAgain();
    dispatch.away = !answers;
    const answer = sends({ reply_to: idIn(request), title: '끝' });
    await member.work('go on', ...(answers ? [answer] : []), done);
    // Nothing of the end was written down, or only what is to be said of it.
    writeFileSync(file, begun);
    if (!isKept) rmSync(join(folder, 'answers.json'), { force: true });
    await member.startAgain();
    dispatch.away = false;
    const ended = isKept
      ? 'title: 하지 못한 요청: 시험'
      : `title: 답 없이 끝난 요청: 시험\n\n${isUnanswered}`;
    expect(await lead.given()).toContain(answers ? 'title: 끝' : ended);
  }
  await member.ask('다음');
  expect(await lead.given()).toContain('title: 다음');
}, 60_000);

test('whoever has asked for what was cut off hears so, and not how the next request has ended', async () => {
  const { lead, member } = await pair();
  await lead.ask('DB 옮기기');
  await member.begin(await member.given(), endless).until('text');
  await member.startAgain();
  await expect.poll(() => lead.ask('오타 고치기').catch(() => null)).not.toBeNull();
  await member.work(await member.given(), [{ text: '오타를 고쳤습니다' }]);
  const told = `${await lead.given()}${await lead.given()}`;
  expect(told).toMatch(/하지 못한 요청: DB 옮기기\n\n.*도중에 끊겼고/);
  expect(told).toMatch(/답 없이 끝난 요청: 오타 고치기\n\n.*오타를 고쳤습니다/);
}, 60_000);

test.each(['hands a part on', 'has a turn of its loop', 'is only opened again'])(
  'whoever has asked for what was cut off hears just that when the session %s next',
  async next => {
    const { lead, member } = await pair();
    await member.ask('DB 옮기기');
    await lead.begin(await lead.given(), endless).until('text');
    await lead.startAgain();
    const typo: Answer = [{ text: '오타를 고쳤습니다' }];
    if (next === 'hands a part on') {
      await expect.poll(() => member.ask('오타 고치기').catch(() => null)).not.toBeNull();
      const request = await lead.given();
      await lead.work(request, sends({ to: 'tester', title: '부분' }), done);
      const part = await member.given();
      await member.work(part, sends({ reply_to: idIn(part), title: '부분 끝' }), done);
      await lead.work(await lead.given(), sends({ reply_to: idIn(request), title: '오타 끝' }), typo);
      expect(await member.given()).toContain('title: 오타 끝');
    } else if (next === 'is only opened again') await lead.startAgain();
    else {
      lead.engine.models.script([typo]);
      await lead.engine.run(lead.sessionId, 'look around', { unasked: 'loop' }).done();
    }
    expect(await member.given()).toMatch(/하지 못한 요청: DB 옮기기\n\n.*도중에 끊겼고/);
  },
  60_000,
);

const isUsers = '그 세션은 이제 사용자가 직접 보고 있습니다';
test.each<[Unasked | undefined, string]>([
  ['loop', isUnanswered],
  // As the run for a goal begins.
  ['other', isUnanswered],
  ['phone', isUsers],
  [undefined, isUsers],
])(
  'what joins a run and is not answered is told, and whether the user has typed there (%s)',
  async (unasked, told) => {
    const { lead, member } = await pair();
    await member.joined(() => lead.ask('시험'), unasked);
    const heard = await lead.given();
    expect(heard).toContain('title: 답 없이 끝난 요청: 시험');
    expect(heard).toContain(told);
  },
  60_000,
);

test.each(['in that run', 'before it, and nothing in it', 'by a task that he had begun before'])(
  'whoever has asked does not hear what the user was told %s',
  async when => {
    const { lead, member } = await pair();
    const isBefore = when.startsWith('before');
    const search = { subagent_name: 'general-purpose', prompt: '김 과장 급여는?', run_in_background: true };
    if (isBefore) await member.work('김 과장 급여는?', salary);
    if (when.startsWith('by')) await member.work('x', [{ tool: 'Agent', input: search }], salary, salary);
    await lead.ask('시험');
    const run = member.begin(await member.given(), isBefore ? [] : salary);
    if (when === 'in that run') run.add('김 과장 급여는?');
    await run.done();
    expect(await lead.given()).toContain(`title: 답 없이 끝난 요청: 시험\n\n${isUnanswered}`);
  },
  60_000,
);

test('whoever has asked for what the user stops hears so at once, unless the next run is to go on with it', async () => {
  const { lead, member } = await pair();
  const { engine } = member;
  for (const [op, title] of [
    ['stop', '답 없이 끝난 요청: 시험'],
    ['now', '끝'],
    ['now', '답 없이 끝난 요청: 시험'],
  ]) {
    await lead.ask('시험');
    const request = await member.given();
    const run = member.begin(request, endless);
    await run.until('text');
    const { id: runId } = run;
    const next = { type: 'run.queue', runId, op: 'now', ...waiting('이것부터') } as const;
    engine.controller.handle(op === 'now' ? next : { type: 'run.cancel', runId });
    await run.done();
    const answer = sends({ reply_to: idIn(request), title: '끝' });
    if (op === 'now') await member.work('이것부터', ...(title === '끝' ? [answer] : []), done);
    const heard = await lead.given();
    expect(heard).toContain(`title: ${title}`);
    expect(heard.includes(isUsers)).toBe(title !== '끝');
  }
}, 60_000);

test.each(['goes on there', 'is cut off there, too'])(
  'whoever has asked for what was cut off is to ask his user first, once that one %s',
  async how => {
    const { lead, member } = await pair();
    await lead.ask('시험');
    await member.begin(await member.given(), endless).until('text');
    await member.startAgain();
    const isCut = how !== 'goes on there';
    member.engine.models.script([isCut ? endless : done]);
    await member.engine.run(member.sessionId, 'go on').until(isCut ? 'text' : 'done');
    if (isCut) await member.startAgain();
    expect(await lead.given()).toMatch(
      /하지 못한 요청: 시험\n\n.*도중에 끊겼고, .* 사용자가 쓰고 있습니다\. 다시 부탁하기 전에 사용자에게 물어보세요/,
    );
  },
  60_000,
);

test.each(['open', 'closed'])(
  'whoever has asked for what was cut off hears so when that session is deleted while it is %s',
  async state => {
    const { dispatch, lead, member } = await pair();
    const { engine, sessionId } = member;
    await lead.ask('시험');
    await member.begin(await member.given(), endless).until('text');
    await member.startAgain();
    await expect.poll(() => member.call({ call: 'workgroups' }).catch(() => null)).not.toBeNull();
    if (state === 'closed') engine.controller.handle({ type: 'session.close', sessionId });
    await expect.poll(() => dispatch.exchange.sessions.size).toBe(state === 'closed' ? 1 : 2);
    engine.controller.handle({ type: 'session.delete', sessionId });
    expect(await lead.given()).toMatch(/하지 못한 요청: 시험\n\n.*도중에 끊겼고/);
    await expect.poll(() => dispatch.exchange.sessions.size).toBe(1);
  },
  60_000,
);

test('an orchestrator that is deleted takes leave of its group last, also when other folders know it', async () => {
  const dispatch = await service();
  const { engine, sessionId, given } = await leaderOf(dispatch, 'app');
  const computer = await onComputer(dispatch);
  const member = unseen(computer, await computer.online('tester'));
  const members = [{ clientKind: 'oru-windows', sessionId }];
  const { groups } = (await member.call({ call: 'wgCreate', members })) as { groups: { id: string }[] };
  await member.call({ call: 'wgSend', id: groups[0]!.id, to: 'orchestrator', title: '질문', body: '…' });
  await given();
  engine.controller.handle({ type: 'session.delete', sessionId });
  expect(await member.given()).toContain('title: 하지 못한 요청: 질문');
}, 60_000);

test('what was cut off, and handed on by the user, is told as it ends', async () => {
  const { lead, member } = await pair();
  await member.ask('전체');
  await lead.begin(await lead.given(), endless).until('text');
  await lead.startAgain();
  lead.engine.models.script([sends({ to: 'tester', title: '부분' }), done]);
  await lead.engine.run(lead.sessionId, 'go on').done();
  const part = await member.given();
  await member.work(part, sends({ reply_to: idIn(part), title: '부분 끝' }), done);
  await lead.work(await lead.given(), done);
  expect(await member.given()).toContain(`title: 답 없이 끝난 요청: 전체\n\n${isUnanswered}`);
}, 60_000);

test('what the user has a member asked for stays his, also when others wait for the same run', async () => {
  const { lead, member } = await pair();
  const looks: Answer = [{ tool: 'Glob', input: { pattern: '*' } }];
  await member.ask('전체');
  const run = lead.begin(await lead.given(), looks, sends({ to: 'tester', title: '급여' }), done);
  run.add('김 과장 급여는?');
  await run.done();
  const part = await member.given();
  await member.work(part, sends({ reply_to: idIn(part), title: '급여 끝' }), done);
  await lead.work(await lead.given(), salary);
  expect(await member.given()).toContain(`title: 답 없이 끝난 요청: 전체\n\n${isUnanswered}`);

  // Also when the program ends before that run does.
  await member.ask('나머지');
  const cut = lead.begin(await lead.given(), looks, sends({ to: 'tester', title: '급여' }), endless);
  cut.add('김 과장 급여는?');
  const other = await member.given();
  await cut.until('text');
  await lead.startAgain();
  await member.work(other, sends({ reply_to: idIn(other), title: '급여 끝' }), done);
  await lead.work(await lead.given(), salary);
  expect(await member.given()).toContain(`title: 답 없이 끝난 요청: 나머지\n\n${isUnanswered}`);

  await lead.work('김 과장 급여는?', sends({ to: 'tester', title: '급여' }), done);
  const next = await member.given();
  await member.work(next, sends({ reply_to: idIn(next), title: '급여 끝' }), done);
  const answer = await lead.given();
  await member.ask('시험');
  await lead.work(`${answer}\n\n${await lead.given()}`, salary);
  expect(await member.given()).toContain(`title: 답 없이 끝난 요청: 시험\n\n${isUnanswered}`);
}, 60_000);

test('what a member has answered the user stays his, also when he stops the run that it begins', async () => {
  const { lead, member } = await pair();
  await lead.work('김 과장 급여는?', sends({ to: 'tester', title: '급여' }), done);
  const part = await member.given();
  await member.work(part, sends({ reply_to: idIn(part), title: '급여 끝' }), done);
  const { requests } = lead.engine.models;
  const count = requests.length;
  const run = lead.begin(await lead.given(), [{ until: new Promise(() => {}) }]);
  await expect.poll(() => requests.length).toBe(count + 1);
  lead.engine.controller.handle({ type: 'run.cancel', runId: run.id });
  await run.done();
  await member.ask('시험');
  await lead.work(await lead.given(), salary);
  expect(await member.given()).toContain(`title: 답 없이 끝난 요청: 시험\n\n${isUnanswered}`);
}, 60_000);

test('what was not told because the service was away is told at the next start, before anything new', async () => {
  // Nothing is tried again by itself before this is over.
  const { dispatch, lead, member } = await pair(600_000);
  await lead.ask('시험');
  const request = await member.given();
  dispatch.away = true;
  await member.work(request, done);
  dispatch.away = false;
  await member.startAgain();
  expect(await lead.given()).toContain('title: 답 없이 끝난 요청: 시험');
}, 60_000);

test('an answer takes the place of the word that there is none, as long as nobody has heard that', async () => {
  const { dispatch, lead, member } = await pair(600_000);
  await lead.ask('시험');
  const request = await member.given();
  dispatch.away = true;
  await member.work(request, done);
  await member.work('go on', sends({ reply_to: idIn(request), title: '끝' }), done);
  dispatch.away = false;
  await member.startAgain();
  expect(await lead.given()).toContain('title: 끝');
  await expect.poll(() => lead.ask('다음').catch(() => null)).not.toBeNull();
  await member.work(await member.given(), done);
  expect(await lead.given()).toContain('title: 답 없이 끝난 요청: 다음');
}, 60_000);

test('an answer wakes whoever has asked, also without the mark for it, and is no part that others do', async () => {
  const { lead, member, group } = await pair();
  const to = { kind: 'workgroup_member', workgroup_id: group, alias: 'orchestrator' };
  for (const names of [true, false]) {
    await lead.ask('시험');
    const request = await member.given();
    const input = { kind: 'reply', reply_to: names ? idIn(request) : undefined, to, title: '끝', body: '…' };
    await member.work(request, [{ tool: 'mcp__dispatch__dispatch_send', input }], done);
    expect(await lead.given()).toContain('title: 끝');
  }
  // Nobody can tell what the second one has answered.
  expect(await lead.given()).toContain('title: 답 없이 끝난 요청: 시험');
}, 60_000);

test('what was cut off and is handed on in the next run is answered once', async () => {
  const { dispatch, lead, member } = await pair();
  await member.ask('전체');
  const whole = await lead.given();
  await lead.begin(whole, endless).until('text');
  await lead.startAgain();
  await expect.poll(() => member.ask('다음').catch(() => null)).not.toBeNull();
  await lead.work(await lead.given(), sends({ to: 'tester', title: '부분' }), done);
  const part = await member.given();
  await member.work(part, sends({ reply_to: idIn(part), title: '부분 끝' }), done);
  await lead.work(await lead.given(), sends({ reply_to: idIn(whole), title: '전체 끝' }), done);
  const answers = dispatch.exchange.delivered.filter(({ message }) => message.reply_to === idIn(whole));
  expect(answers).toHaveLength(1);
}, 60_000);

test.each<[string, Answer]>([
  ['ended well', done],
  ['failed', [{ status: 401 }]],
])(
  'a request that waits for others waits on when its run has %s, and however another one ends',
  async (_, end) => {
    const { lead, member } = await pair();
    await member.ask('전체');
    await lead.work(await lead.given(), sends({ to: 'tester', title: '부분' }), end);
    const part = await member.given();
    await member.ask('다른 일');
    await lead.work(await lead.given(), [{ status: 401 }]);
    expect(await member.given()).toContain('하지 못한 요청: 다른 일');
    const run = lead.begin('hello', endless);
    await run.until('text');
    lead.engine.controller.handle({ type: 'run.cancel', runId: run.id });
    await run.done();
    await member.work(part, sends({ reply_to: idIn(part), title: '부분 끝' }), done);
    await lead.work(await lead.given(), done);
    expect(await member.given()).toContain('답 없이 끝난 요청: 전체');
  },
  60_000,
);

test('whenever the program is killed, the request is begun once', async () => {
  const { lead, member } = await pair();
  const { engine } = member;
  const kills: string[] = [];
  disk.written = file => {
    if (!file.startsWith(engine.dataDir) || !/(requests|seen|answers)\.json$/.test(file)) return;
    kills.push(`${engine.dataDir}-${kills.length}`);
    cpSync(engine.dataDir, kills.at(-1)!, { recursive: true });
  };
  await lead.ask('시험');
  const request = await member.given();
  const isGiven = kills.length;
  await member.work(request, sends({ reply_to: idIn(request), title: '끝' }), done);
  disk.written = () => {};
  expect(kills.length).toBeGreaterThan(isGiven);
  for (const [at, killed] of kills.entries()) {
    engine.controller.cancelAll();
    await engine.controller.closeServers(1_000);
    rmSync(engine.dataDir, { recursive: true });
    cpSync(killed, engine.dataDir, { recursive: true });
    await member.startAgain();
    // Whatever is still to be done comes before this.
    await expect.poll(() => lead.ask(`다음 ${at}`).catch(() => null)).not.toBeNull();
    const given = [await member.given()];
    while (!given.at(-1)!.includes(`다음 ${at}`)) given.push(await member.given());
    expect(given.filter(text => text === request)).toHaveLength(at < isGiven ? 1 : 0);
  }
}, 120_000);

test('an orchestrator that has handed a part on answers, also after a restart, or its asker hears so', async () => {
  const { lead, member } = await pair();
  for (const answers of [true, false]) {
    await member.ask('전체');
    const request = await lead.given();
    expect(await lead.work(request, sends({ to: 'tester', title: '부분' }), done)).toEqual([false]);
    const part = await member.given();
    await lead.startAgain();
    await member.work(part, sends({ reply_to: idIn(part), title: '부분 끝' }), done);
    const back = await lead.given();
    expect(back).toContain('title: 부분 끝');
    const answer = sends({ reply_to: idIn(request), title: '전체 끝' });
    expect(await lead.work(back, ...(answers ? [answer] : []), done)).toEqual(answers ? [false] : []);
    expect(await member.given()).toContain(answers ? 'title: 전체 끝' : 'title: 답 없이 끝난 요청: 전체');
  }
}, 60_000);

test('a compacted session keeps its role in its group, and hears what it waits for', async () => {
  const { lead, member } = await pair();
  await lead.work('go', sends({ to: 'tester', title: '시험' }), done);
  const request = await member.given();
  const compact = { type: 'session.compact', sessionId: lead.sessionId, directive: null } as const;
  const { to } = await lead.engine.ask(compact, 'session.continued');
  await member.work(request, sends({ reply_to: idIn(request), title: '끝' }), done);
  expect(await lead.given()).toContain('title: 끝');
  expect(lead.engine.outputs.findLast(({ type }) => type === 'remote.input')).toMatchObject({
    sessionId: to,
  });
}, 60_000);

test('the answer to one part ends the wait for no other', async () => {
  const { dispatch, lead, member } = await pair();
  const work = [];
  for (const title of ['하나', '둘']) {
    await member.ask(title);
    const request = await lead.given();
    await lead.work(request, sends({ to: 'tester', title: `부분 ${title}` }), done);
    work.push({ title, request, part: await member.given() });
  }
  for (const { title, request, part } of work) {
    await member.work(part, sends({ reply_to: idIn(part), title: '부분 끝' }), done);
    await lead.work(await lead.given(), sends({ reply_to: idIn(request), title: `${title} 끝` }), done);
    expect(await member.given()).toContain(`title: ${title} 끝`);
  }
  // Two requests with a part each, and their answers.
  expect(dispatch.exchange.delivered).toHaveLength(8);
}, 60_000);

test('a request waits for its own parts alone', async () => {
  const { lead, member } = await pair();
  const parts: string[] = [];
  for (const title of ['하나', '둘']) {
    await member.ask(title);
    await lead.work(await lead.given(), sends({ to: 'tester', title: '부분' }), done);
    parts.push(await member.given());
  }
  for (const title of ['하나', '둘']) {
    const part = parts.shift()!;
    await member.work(part, sends({ reply_to: idIn(part), title: '부분 끝' }), done);
    await lead.work(await lead.given(), done);
    expect(await member.given()).toContain(`답 없이 끝난 요청: ${title}`);
  }
}, 60_000);

test('the answer of one folder ends the wait for no other', async () => {
  const dispatch = await service();
  const [shop, app] = [await leaderOf(dispatch, 'shop'), await leaderOf(dispatch, 'app')];
  const lib = await leaderOf(dispatch, 'lib');
  await app.work('ask', writes('shop', '물음'), done);
  const question = await shop.given();
  await shop.work('ask', writes('app', '가격'), done);
  const request = await app.given();
  await app.work(request, writes('lib', '부분'), done);
  const part = await lib.given();
  await shop.work(question, writes('app', '물음 끝', question), done);
  await app.work(await app.given(), done);
  await lib.work(part, writes('app', '부분 끝', part), done);
  await app.work(await app.given(), writes('shop', '가격 끝', request), done);
  expect(await shop.given()).toContain('title: 가격 끝');
}, 60_000);

test('the orchestrator of another folder hears of the end, too, once the service is back', async () => {
  const dispatch = await service();
  const [shop, app] = [await leaderOf(dispatch, 'shop'), await leaderOf(dispatch, 'app')];
  await shop.work('ask', writes('app', '가격'), done);
  const request = await app.given();
  dispatch.away = true;
  await app.work(request, done);
  dispatch.away = false;
  expect(await shop.given()).toMatch(/title: 답 없이 끝난 요청: 가격\n\n.*All is well\./);
}, 60_000);

test('two orchestrators that always write something new come to an end, and go on when their user does', async () => {
  const dispatch = await service();
  const [shop, app] = [await leaderOf(dispatch, 'shop'), await leaderOf(dispatch, 'app')];
  const refused = ({ engine }: typeof shop) =>
    engine.outputs.flatMap(output =>
      output.type === 'session.notice'
        ? (/"(.*)" from .* did not run — .*hop 20/.exec(output.text)?.[1] ?? [])
        : [],
    );
  await shop.work('ask', writes('app', '일 0'), done);
  for (let place = 1; place <= 20; place += 1) {
    const [session, other] = place % 2 === 1 ? [app, 'shop'] : [shop, 'app'];
    await session.work(await session.given(), writes(other, `일 ${place}`), done);
  }
  // Nobody does that, so whoever has asked for the last part hears of its end.
  await expect.poll(() => refused(app)).toEqual(['일 20', '답 없이 끝난 요청: 일 19']);
  await shop.work('go on', writes('app', '다음'), done);
  // Whoever still waits there may hear of his end first.
  await expect.poll(() => app.given()).toMatch(/title: 다음[\s\S]* hop 1,/);
}, 60_000);

test('near the end of a chain, whoever has asked for what is handed on hears of the end', async () => {
  const { lead, member, group } = await pair();
  const to = { kind: 'workgroup_member', workgroup_id: group, alias: 'orchestrator' };
  const extensions = { execution: { auto: true, workgroup_id: group, hop: 18 } };
  const input = { kind: 'request', to, title: '열째', body: '…', extensions };
  await member.work('ask', [{ tool: 'mcp__dispatch__dispatch_send', input }], done);
  await lead.work(await lead.given(), sends({ to: 'tester', title: '부분' }), done);
  const told = [await member.given(), await member.given()].join();
  expect(told).toContain('답 없이 끝난 요청: 열째');
}, 60_000);

test('what the user asks of a running orchestrator starts its own chain, like a prompt of its own', async () => {
  const { dispatch, lead, member } = await pair();
  let goOn = () => {};
  const isAsked = new Promise<void>(resolve => (goOn = resolve));
  const [one, two, three] = ['하나', '둘', '셋'].map(title => sends({ to: 'tester', title }));
  const run = lead.begin('go', one!, [{ until: isAsked }, ...two!], three!, done);
  const request = await member.given();
  await member.work(request, sends({ reply_to: idIn(request), title: '하나 끝' }), done);
  await run.until('queue');
  run.add('next');
  goOn();
  await run.done();
  const sent = dispatch.exchange.delivered.map(({ message }) => message.extensions);
  expect(sent).toMatchObject([0, 1, 0, 0].map(hop => ({ execution: { hop } })));
}, 60_000);

test.each(['its group', 'another orchestrator'])(
  'what %s asks of a running session leaves the run when the user switches that off, and is done once it is on',
  async who => {
    const inGroup = async () => {
      const { lead, member } = await pair();
      return { session: member, ask: () => lead.ask('시험') };
    };
    const betweenFolders = async () => {
      const dispatch = await service();
      const [shop, session] = [await leaderOf(dispatch, 'shop'), await leaderOf(dispatch, 'app')];
      return { session, ask: () => shop.work('ask', writes('app', '시험'), done) };
    };
    const { session, ask } = await (who === 'its group' ? inGroup() : betweenFolders());
    const { engine, begin, call, startAgain, given } = session;
    let end = () => {};
    const ended = new Promise<void>(resolve => (end = resolve));
    const run = begin('work', [{ until: ended }, { text: 'so' }], done);
    await expect.poll(() => engine.models.requests).toHaveLength(1);
    await ask();
    await run.until('queue');
    run.add('mine');
    for (const on of [false, true, false]) {
      await call({ call: 'wgAuto', on });
      const { items } = run.all('queue').at(-1)!;
      const titles = items.map(({ text }) => /title: (.*)/.exec(text)?.[1] ?? text);
      expect(titles).toEqual(['mine', ...(on ? ['시험'] : [])]);
    }
    end();
    await run.done();
    await startAgain();
    expect(engine.outputs.some(({ type }) => type === 'remote.input')).toBe(false);
    await call({ call: 'wgAuto', on: true });
    expect(await given()).toContain('title: 시험');
  },
  60_000,
);
