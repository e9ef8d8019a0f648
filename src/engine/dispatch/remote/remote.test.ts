/*
 * Runs a real test engine against a practice phone host and checks both ends: what the phone
 * receives, and what the engine emits in return. Each test starts an engine, opens sessions, sets
 * the account and pairs a phone, in an order that is often the point of the test. Until the
 * account is set the engine does not dial at all. Since both sides work asynchronously, the tests
 * wait for a condition before they compare.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { PracticePhone } from '../../../../practice/phone/host.ts';
import { phoneLines } from '../../../../practice/phone/screen.ts';
import { TestEngine } from '../../../../testing/engine.ts';
import type { AccountModels } from '../../../shared/messages/host-records.ts';
import { remoteProof } from './proofs.ts';

const open: { close(): Promise<void> }[] = [];
// `splice(0)` empties the shared list, so that nothing is closed twice, and the reversal closes
// each phone before the engine it was paired with.
afterEach(async () => {
  for (const each of open.splice(0).reverse()) await each.close();
});

/**
 * It has no `remoteOrgOff`, so setting it lifts the veto; the policy test adds that field to a
 * copy.
 */
const account = { models: [], defaultModel: null, signedIn: false, server: null } as unknown as AccountModels;

async function start(settings: object = { remote: { enabled: true } }) {
  const engine = await TestEngine.start({}, settings);
  open.push(engine);
  // The type takes the first constructor parameter away, because `pair` fills it with the engine's
  // own folder; a test passes just the options after it.
  const pair = async (
    ...options: ConstructorParameters<typeof PracticePhone> extends [string, ...infer O] ? O : []
  ) => {
    const phone = await new PracticePhone(engine.base, ...options).start();
    open.push(phone);
    return phone;
  };
  // States pile up in the outputs, so the newest one is what holds now.
  const lastState = () => engine.outputs.findLast(output => output.type === 'remote.state');
  return { engine, pair, lastState };
}

test('a phone sees a session as it is, also what was there before it and what is being asked', async () => {
  const { engine, pair } = await start();
  const id = await engine.newSession();
  engine.models.script([{ text: 'Hello there.' }]);
  await engine.run(id, 'hi').done();
  engine.models.script([
    { tool: 'Write', input: { file_path: 'a.txt', content: 'x' } },
    { text: 'Written.' },
  ]);
  const run = engine.run(id, 'write it');
  const card = await run.until('approval');
  // The account comes only now, with a finished run and an open card behind it. All that the phone
  // knows of them must therefore come from the history and from the questions sent again after it.
  engine.controller.setAccount(account);
  const phone = await pair();
  const session = await phone.until(() => {
    const seen = phone.sessions.get(id);
    return seen && seen.questions.size > 0 ? seen : null;
  });
  expect(session.info).toMatchObject({ cwd: engine.folder, model: 'practice-1', running: true });
  expect(phoneLines(session)).toEqual(['user: hi', 'assistant: Hello there.', 'user: write it']);
  const [question] = session.questions.values();
  expect(question).toMatchObject({
    approval_id: card.requestId,
    tool: 'Write',
    input: { file_path: 'a.txt', content: 'x' },
    options: ['deny', 'once', 'session'],
  });
  expect(question!.session_scope).not.toEqual([]);

  // An answer that was not offered is none, and the second one comes too late.
  const answer = { approval_id: card.requestId, device: 'my phone' };
  // `always-user` is not among the offered options, so it leaves the card open, and the prompt
  // after it is turned away because of that card.
  phone.command('approval.answer', id, { ...answer, answer: 'always-user' });
  phone.command('prompt.submit', id, { text: 'and now?' });
  await phone.until(() => phoneLines(session).at(-1)?.includes('an approval is open'));
  phone.command('approval.answer', id, { ...answer, answer: 'once' });
  phone.command('approval.answer', id, { ...answer, answer: 'deny' });
  await run.done();
  await phone.until(
    () => phoneLines(session).at(-1) === 'assistant: Written.' && session.info.running === false,
  );
  // One entry shows that the late `deny` changed nothing, and `by` carries the name that the phone
  // gave with its answer.
  expect(session.resolved).toEqual([{ approval_id: card.requestId, answer: 'once', by: 'device:my phone' }]);
  expect(run.all('approval_closed')).toMatchObject([{ remote: 'once' }]);
  // The prompt and the accepted answer both count as taking part, yet the guard is emitted just
  // for the first of them.
  expect(engine.outputs.filter(({ type }) => type === 'remote.guard')).toHaveLength(1);
  expect(phone.faults).toEqual([]);
});

test('a phone writes a prompt, and a command only as far as it may', async () => {
  const { engine, pair, lastState } = await start();
  const other = await engine.newSession();
  const id = await engine.newSession();
  engine.controller.setAccount(account);
  const phone = await pair();
  // The number in the line counts sessions that the link has registered with the host, so waiting
  // for 2 means that both are announced before any command is sent.
  await engine.until(() => lastState()?.line === '연결됨 · 올린 세션 2개');
  const inputs = () => engine.outputs.filter(output => output.type === 'remote.input');
  const say = (sid: string, text: string) => phone.command('prompt.submit', sid, { text });
  // Remembers how many events there are before it speaks, since the answer may come at once; then
  // it gives the last line after the count has grown.
  const told = async (sid: string, text: string) => {
    const session = phone.sessions.get(sid)!;
    const before = session.events.length;
    say(sid, text);
    await phone.until(() => session.events.length > before);
    return phoneLines(session).at(-1);
  };

  // Holds a direction mark, a control character and outer spaces, all of which have to be gone
  // from the text that reaches the page.
  say(id, ' What is\u202e this?\u0007 ');
  const [typed] = await engine.until(() => inputs().length > 0 && inputs());
  expect(typed).toMatchObject({ sessionId: id, text: 'What is this?', view: { id } });
  // Each of these gets a notice back and never becomes an input. The long ones differ by kind:
  // 4,001 characters follow `/compact`, and 30,001 follow the `!`.
  for (const [text, answer] of [
    ['/quit', 'remote: not sent — /quit is not available from a device; use it on the PC'],
    ['/loop 5m x', 'remote: not sent — /loop starts runs of its own; use it on the PC'],
    ['/workgroup create --back a=/', /trusts folders on the PC/],
    ['/status', /opens a window on the PC/],
    ['/persona', /opens a window on the PC/],
    [`/compact ${'x'.repeat(4_001)}`, 'remote: not sent — it is too long'],
    [`!${'x'.repeat(30_001)}`, 'remote: not sent — it is too long'],
    ['/model', /쓸 수 있는 모델: practice-1/],
  ] as const) {
    expect(await told(id, text)).toMatch(answer);
  }
  // `id` was opened last and is the session on show, so the same text is refused for `other` and
  // typed for `id`.
  for (const text of ['/compact', '!ls']) {
    expect(await told(other, text)).toMatch('works on the session shown on the PC');
    say(id, text);
    expect(await engine.until(() => inputs().find(input => input.text === text))).toMatchObject({
      view: null,
    });
  }
  // The first prompt, `/compact` and `!ls` make three; a fourth would mean that one of the refused
  // texts got through.
  expect(inputs()).toHaveLength(3);

  // The long wait keeps the run going, so that prompts and commands meet a busy session until the
  // interrupt ends it.
  engine.models.script([{ wait: 60_000 }, { text: 'late' }]);
  const run = engine.run(id, 'wait');
  await run.until('session');
  expect(await told(id, 'more')).toBeDefined();
  // Looks through every line instead of the last one, because other events may come before or
  // after the notice.
  await phone.until(() => phoneLines(phone.sessions.get(id)!).some(line => line.includes('next turn')));
  expect(await told(id, '/compact')).toMatch('실행이 끝난 뒤에');
  phone.command('session.interrupt', id);
  expect((await run.done()).reason).toBe('interrupted');
  // The page hears of it, also where only something for the model's service waits.
  const stops = () => engine.outputs.filter(({ type }) => type === 'remote.stop');
  expect(stops()).toHaveLength(1);
  // No run is left to cancel here, but the page must still be told to stop.
  phone.command('session.interrupt', id);
  await engine.until(() => stops().length > 1);
  expect(phone.faults).toEqual([]);
});

test('nothing leaves for a host that cannot prove itself, nor where it is not wanted', async () => {
  // In turn: no proof, the provider's own proof handed back under the wrong role, a proof for a
  // changed nonce, and one made with another token. Each of them differs from what `remoteProof`
  // gives for the host.
  const pretenders = [
    () => null,
    (token: string, nonce: string) => remoteProof(token, 'provider', nonce),
    (token: string, nonce: string) => remoteProof(token, 'host', `${nonce}0`),
    (_token: string, nonce: string) => remoteProof('guessed', 'host', nonce),
  ];
  for (const proof of pretenders) {
    const { engine, pair, lastState } = await start();
    await engine.newSession();
    const phone = await pair({ proof });
    // Before the account is known, nobody knows whether it forbids this.
    await engine.ask({ type: 'settings.get', cwd: null }, 'remote.state');
    // The state that came back shows that the settings were handled, so a dial that ignored the
    // missing account would have had its chance by now.
    expect(phone.knocks).toEqual([]);
    engine.controller.setAccount(account);
    // A second knock proves that the engine tries again after a failed proof, and still nothing
    // may have leaked on either try.
    await phone.until(() => phone.knocks.length > 1);
    expect(phone.leaked).toBe(0);
    expect(lastState()).toMatchObject({ connected: false, line: expect.stringContaining('호스트 없음') });
  }

  const { engine, pair, lastState } = await start();
  await engine.newSession();
  const phone = await pair();
  // The state is read right after this call without waiting, so the veto has to take effect at
  // once.
  engine.controller.setAccount({ ...account, remoteOrgOff: true });
  expect(lastState()).toMatchObject({ policyOff: true, line: expect.stringContaining('조직 정책으로 꺼짐') });
  engine.controller.setAccount(account);
  await phone.until(() => phone.sessions.size === 1);
  const write = (enabled: boolean) =>
    engine.controller.handle({ type: 'settings.set', cwd: null, key: ['remote', 'enabled'], value: enabled });
  write(false);
  await phone.until(() => phone.heard.at(-1) === 'close');
  // The order matters: the session is taken back while the connection still stands, and only then
  // is it closed.
  expect(phone.heard.at(-2)).toMatch('unregister');
  expect(lastState()?.line).toBe('꺼짐');
  // A single knock in this whole part: none was made while the policy forbade it, and none after
  // the setting was turned off.
  expect(phone.knocks).toEqual([true]);
  expect(phone.faults).toEqual([]);
});

test('what a running tool writes reaches the phone as text', async () => {
  const { engine, pair } = await start();
  const id = await engine.newSession('bypassPermissions');
  engine.controller.setAccount(account);
  const phone = await pair();
  const session = await phone.until(() => phone.sessions.get(id));
  // The doubled backslashes leave the escapes for the shell's `printf` to expand, so the tool
  // writes real colour codes and a CRLF.
  writeFileSync(join(engine.folder, 'colour.sh'), `printf '\\033[31mone\\033[0m\\r\\ntwo\\n'; sleep 1\n`);
  engine.models.script([{ tool: 'PowerShell', input: { command: 'sh colour.sh' } }, { text: 'Done.' }]);
  await engine.run(id, 'go').done();
  await phone.until(() => phoneLines(session).at(-1) === 'assistant: Done.');
  // The colour codes are gone and the CRLF has become a plain newline.
  expect(session.output).toBe('one\ntwo\n');
  expect(session.live).toBe('');
});
