/*
 * Exercises how a session takes up requests of its workgroup and what it may send, by running
 * GroupRuns and GroupSends against a service held in memory. `member` ties GroupRuns to one inbox
 * array; what is unread follows from that array and the ids in `reads`, so a test can change
 * either and the next look sees it. Tests push messages or call `check`, then poll the recorded
 * titles and notices, because a look goes on after the call has returned. The last two tests ask
 * GroupSends directly, with `takenBy` supplying the requests that the session has accepted.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PlainRecord } from '../../../shared/checks.ts';
import { KnownDevices } from '../e2e/known-devices.ts';
import { E2eReplayStore } from '../e2e/stores.ts';
import { KeptLists } from '../kept-lists.ts';
import { RequestMemory } from '../request-memory.ts';
import { answerOf, type DispatchTools } from '../service/tools.ts';
import { openedMessage, type TakenRequest, TakenRequests } from '../taken-requests.ts';
import { GroupBooks } from './books.ts';
import { GroupRuns, type GroupRunsDeps } from './group-runs.ts';
import { GroupSends } from './group-sends.ts';
import { isDispatchMessage, parseDispatchMessage, parseWorkgroup } from './messages.ts';
import { directRequest, groupRequest, markOf } from './prompts.ts';

const session = (id: string) => ({ client_kind: 'oru-windows', session_id: id });
const group = parseWorkgroup({
  workgroup_id: 'g',
  my_alias: 'me',
  members: [
    { ...session('s'), alias: 'me', persona: 'tester', self: true },
    { ...session('p'), alias: 'planner', persona: 'planner' },
  ],
})!;
const message = (id: string, more: PlainRecord = {}): PlainRecord => ({
  schema_version: '1',
  id,
  kind: 'request',
  title: `제목 ${id}`,
  from: session('p'),
  to: { kind: 'workgroup', workgroup_id: 'g' },
  extensions: markOf('g', 0),
  oru_e2e: 'verified',
  ...more,
});

function takenBy(...requests: TakenRequest[]): TakenRequests {
  const taken = new TakenRequests(undefined, async () => {});
  taken.add('s', ...requests);
  return taken;
}

/** A session of the group, and what lies in its inbox. */
function member(inbox: PlainRecord[], more: Partial<GroupRunsDeps> = {}) {
  const books = new GroupBooks();
  const [given, notices, reads]: [string[], string[], string[]] = [[], [], []];
  /** The service has taken the call, and its answer is lost. */
  const lost = { answers: 0 };
  /** Refusals to come, by message: it stays in the inbox. */
  const refusals: { [id: string]: number } = {};
  /** Whether each of the next looks fails at its start. */
  const troubles: boolean[] = [];
  // Goes through answerOf so that the thrown error is one isRefusal recognises: GroupRuns counts
  // those against the message, unlike the plain Error of a lost answer.
  const refuse = () => void answerOf('dispatch_read', { text: '{"error":"internal"}', isError: true });
  /** The user has said yes to their device since they came. */
  const due: string[] = [];
  // Listing and count both come from here, so an id added to `reads` leaves both at once, as when
  // another member reads the message.
  const unread = () => inbox.filter(({ id }) => !reads.includes(String(id)));
  const tools = {
    workgroups: async () => {
      if (troubles.shift()) refuse();
      return [group];
    },
    sessions: async () => [],
    inboxForGroups: async () => unread().map(each => parseDispatchMessage(each)!),
    // A counter of N makes the next N reads fail. A refusal comes before the id is recorded, so
    // the message stays unread; a lost answer comes after it, so the message has left the inbox.
    // Ids already read can still be fetched, since the lookup uses the whole inbox.
    readForGroups: async (id: string) => {
      refusals[id] = (refusals[id] ?? 0) - 1;
      if (refusals[id] >= 0) refuse();
      reads.push(id);
      lost.answers -= 1;
      if (lost.answers >= 0) throw new Error('lost');
      const found = inbox.find(each => each.id === id);
      if (!found) refuse();
      return parseDispatchMessage(found)!;
    },
  } as unknown as DispatchTools;
  const runs = new GroupRuns({
    books,
    known: new KeptLists('known', isDispatchMessage),
    unread: () => unread().length,
    readOne: () => {},
    running: () => false,
    persona: () => 'tester',
    surroundings: () => ({ beside: [], isFar: false }),
    memory: {
      isOpen: () => true,
      give: () => {},
      wait: () => {},
      // Edits the array in place, because the test holds the same one.
      settle: (_id, ids) => void due.splice(0, due.length, ...due.filter(id => !ids.includes(id))),
      due: () => [...due],
    },
    // Errors of the work must pass through: the catch in `look` counts them and plans the next
    // try.
    as: async (_id, work) => {
      await work(tools);
      return true;
    },
    take: (_id, { title }) => given.push(title),
    tell: (_id, _key, text) => notices.push(text),
    changed: () => {},
    retryMs: 1,
    ...more,
  });
  const push = (each: PlainRecord) =>
    runs.pushed('s', JSON.stringify({ ...each, e2e: { suite: 'oru-e2e-1' } }));
  return { book: books.of('s'), runs, given, notices, reads, lost, refusals, troubles, due, push };
}

test('a request from a device with new keys stays where the user can look at it', async () => {
  const [request] = [message('1', { oru_new_device: { id: 'd', code: '1', hasOtherKeys: true } })];
  const { push, notices, reads } = member([request]);
  push(request);
  await expect.poll(() => notices).toEqual([expect.stringContaining('키가 바뀌어')]);
  expect(reads).toEqual([]);
});

// With 2 lost answers the third read succeeds, although the inbox no longer lists the message: the
// list of known messages still has it. With 9, the first try and three retries fail, and the
// fourth failure brings the notice.
test('a request whose text was lost on its way is asked for again, and in the end the user hears of it', async () => {
  const once = member([message('1')]);
  once.lost.answers = 2;
  once.push(message('1'));
  await expect.poll(() => once.given).toEqual(['제목 1']);
  const never = member([message('1')]);
  never.lost.answers = 9;
  never.push(message('1'));
  await expect.poll(() => never.notices).toEqual([expect.stringContaining('planner: 제목 1')]);
  expect([never.given, never.reads.length]).toEqual([[], 4]);
});

test('a request that the service does not give holds up no other', async () => {
  const { refusals, push, given, notices } = member([message('1'), message('2')]);
  refusals['1'] = 1_000;
  push(message('1'));
  await expect.poll(() => given).toEqual(['제목 2']);
  // Four refused reads, 1000 - 4 = 996, exceed the three that are tolerated. Giving up marks the
  // message as seen and asks for another look, which then reaches the second one.
  expect([notices, refusals['1']]).toEqual([[expect.stringContaining('planner: 제목 1')], 996]);
});

test('a request whose text was lost is not given up because of other troubles of the service', async () => {
  const { lost, troubles, runs, push, given, notices } = member([message('1')]);
  lost.answers = 1;
  // The first look gets as far as the read and loses its answer; the next three fail at the list
  // of groups. That makes four failed looks but no refusal of this message, so it is kept as
  // waiting instead of dropped.
  troubles.push(false, true, true, true);
  push(message('1'));
  await expect.poll(() => notices).toEqual([expect.stringContaining('아직 읽지 못했습니다')]);
  // Needs no `forced`: having given up is itself a reason to look again while something is left.
  runs.check('s');
  await expect.poll(() => given).toEqual(['제목 1']);
});

test('what the user has read while the session did nothing by itself is not done afterwards', async () => {
  const { book, push, runs, reads, given } = member([message('1'), message('2')]);
  book.off = true;
  push(message('1'));
  reads.push('1');
  // The push has put the message among the known ones, where it would outlast its reading. This
  // call removes it; without it the forced check below would run it first.
  runs.opened('s', '1');
  book.off = false;
  runs.check('s', { forced: true, pushed: true });
  await expect.poll(() => given).toEqual(['제목 2']);
});

test('what is just being looked up when the user switches that off stays unread', async () => {
  const { book, push, reads, notices } = member([message('1')]);
  push(message('1'));
  // Has to follow the push without an await. The look has been admitted by then, so only the
  // second test of `off`, right before the read, can stop it; set earlier, the look would not
  // start at all.
  book.off = true;
  await expect.poll(() => notices).toEqual([expect.stringContaining('자동 처리가 꺼져')]);
  expect(reads).toEqual([]);
});

test('what another member has read first is done here, too, and nothing of it waits for more to come', async () => {
  const all = ['1', '2', '3'].map(id => message(id));
  const { push, runs, reads, given } = member(all);
  reads.push('1', '2', '3');
  for (const each of all) push(each);
  // Checks as at the end of a run, without `pushed`, so a call during a look is ignored and not
  // queued. It returns undefined, which lets the poll fall through to `given`.
  const runEnds = () => runs.check('s', { forced: true });
  await expect.poll(() => runEnds() ?? given).toEqual(['제목 1', '제목 2', '제목 3']);
});

test('the service is not asked without end for what it has no more, or for what waits for a role', async () => {
  const gone = member([]);
  gone.due.push('1');
  await expect.poll(() => gone.runs.check('s') ?? gone.due).toEqual([]);
  // A refused read of a due message does not fail the look, so no timer retries it; each poll
  // does. The fourth refusal drops it from `due`, and with nothing left no further look starts.
  expect(gone.reads).toHaveLength(4);
  const idle = member([message('1')], { persona: () => '' });
  idle.due.push('1');
  idle.runs.check('s');
  await expect.poll(() => idle.book.needsRole && !idle.book.checking).toBe(true);
  idle.runs.check('s');
  // `checking` is set before the first await of a look, so false right after the call proves that
  // none began. The message stays due for when the session has a role.
  expect([idle.book.checking, idle.due]).toEqual([false, ['1']]);
});

test('a program that ends while it gives a session a request does so at its next start', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-group-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const seen = new E2eReplayStore(join(folder, 'seen.json'));
  seen.check('d', 'envelope', '1', new Date().toISOString(), Date.now());
  const memory = new RequestMemory({ seen, peers: new KnownDevices(join(folder, 'peers.json')) });
  const kept = { memory, known: new KeptLists('known', isDispatchMessage) };
  const from = { ...session('p'), device_id: 'd' };
  const request = message('1', { from, oru_e2e_envelope: 'envelope' });
  // Breaks off after the request was read but before memory and the known list are told that it
  // was given.
  const take = vi.fn(() => {
    throw new Error('killed');
  });
  member([request], { ...kept, take }).push(request);
  await expect.poll(() => take.mock.calls).toHaveLength(1);
  // Shares memory and known list with the first member but has new books: the `seen` set there,
  // which keeps the first from trying twice, is empty here.
  const next = member([request], kept);
  next.runs.check('s', { forced: true });
  await expect.poll(() => next.given).toEqual(['제목 1']);
});

test('a member answers whoever has asked it, also outside its group, and writes to nobody else there', async () => {
  const tools = () => ({ workgroups: async () => [group] }) as unknown as DispatchTools;
  const answer = (to: string, kind = 'reply'): PlainRecord => ({
    kind,
    to: { kind: 'session', ...session(to) },
  });
  const ask = { id: 'm', kind: 'request', title: '제목', from: session('x') };
  const received = directRequest(parseDispatchMessage(ask)!);
  const taken = takenBy(received, openedMessage({ kind: 'session', ...session('y') }));
  const sends = new GroupSends({
    ...{ books: new GroupBooks(), taken, sendTool: () => 'send' },
    ...{ tools, keep: () => {} },
  });
  // Null means the call may go out. Both askers may be answered; 'z' has asked nothing, and a new
  // request to 'x' is no answer.
  const refused = [answer('x'), answer('y'), answer('z'), answer('x', 'request')].map(
    async input => (await sends.guardSend('s', 'send', input)) !== null,
  );
  expect(await Promise.all(refused)).toEqual([false, false, true, true]);
});

test('an answer to the earlier of two requests goes out unasked, as far along the chain as its run', async () => {
  const tools = () => ({ workgroups: async () => [group] }) as unknown as DispatchTools;
  const asked = (id: string, hop: number) =>
    groupRequest(parseDispatchMessage(message(id))!, group, group.members[1]!, hop, 'tester');
  const books = new GroupBooks();
  const taken = takenBy(asked('early', 0), asked('late', 4));
  const sends = new GroupSends({ books, taken, sendTool: () => 'send', tools, keep: () => {} });
  books.of('s').raiseHop(5);
  const reply: PlainRecord = {
    kind: 'reply',
    reply_to: 'early',
    to: { kind: 'workgroup_member', workgroup_id: 'g', alias: 'planner' },
    title: '끝',
    body: '',
    extensions: markOf('g', 1),
  };
  expect(await sends.guardSend('s', 'send', reply)).toBeNull();
  // The guard rewrites the input itself: the reply claimed hop 1, the chain stands at 5, and the
  // higher one wins.
  expect(reply.extensions).toEqual(markOf('g', 5));
  // Also the second try, when the first has not gone out.
  for (let tries = 0; tries < 2; tries += 1) expect(sends.allowReply('s', 'send', reply)).toBe(true);
  // Only the earlier request is stepped to answered; from then on it is no longer owed, and the
  // same reply needs the user's consent.
  for (const type of ['begins', 'answered'] as const) taken.step('s', { type }, ({ id }) => id === 'early');
  expect(sends.allowReply('s', 'send', reply)).toBe(false);
});
