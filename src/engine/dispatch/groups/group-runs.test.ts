import { expect, test } from 'vitest';
import type { PlainRecord } from '../../../shared/checks.ts';
import type { DispatchTools } from '../service/tools.ts';
import { GroupBooks } from './books.ts';
import { GroupRuns } from './group-runs.ts';
import { GroupSends } from './group-sends.ts';
import { parseDispatchMessage, parseWorkgroup } from './messages.ts';
import { markOf } from './prompts.ts';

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

/** A session of the group, and what lies in its inbox. */
function member(inbox: PlainRecord[]) {
  const books = new GroupBooks();
  const [given, notices, reads]: [string[], string[], string[]] = [[], [], []];
  /** The service has taken the call, and its answer is lost. */
  const lost = { answers: 0 };
  const unread = () => inbox.filter(({ id }) => !reads.includes(String(id)));
  const tools = {
    workgroups: async () => [group],
    sessions: async () => [],
    inboxForGroups: async () => unread().map(each => parseDispatchMessage(each)!),
    readForGroups: async (id: string) => {
      reads.push(id);
      lost.answers -= 1;
      if (lost.answers >= 0) throw new Error('lost');
      return parseDispatchMessage(inbox.find(each => each.id === id))!;
    },
  } as unknown as DispatchTools;
  const runs = new GroupRuns({
    books,
    unread: () => unread().length,
    readOne: () => {},
    running: () => false,
    persona: () => 'tester',
    memory: { give: () => true, wait: () => {}, settle: () => {}, due: () => [] },
    as: async (_id, work) => {
      await work(tools);
      return true;
    },
    deliver: (_id, prompt) => given.push(/title: (.*)/.exec(prompt)![1]!),
    tell: (_id, _key, text) => notices.push(text),
    changed: () => {},
    retryMs: 1,
  });
  const push = (each: PlainRecord) =>
    runs.pushed('s', JSON.stringify({ ...each, e2e: { suite: 'oru-e2e-1' } }));
  return { book: books.of('s'), runs, given, notices, reads, lost, push };
}

test('a request from a device with new keys stays where the user can look at it', async () => {
  const [request] = [message('1', { oru_new_device: { id: 'd', code: '1', hasOtherKeys: true } })];
  const { push, notices, reads } = member([request]);
  push(request);
  await expect.poll(() => notices).toEqual([expect.stringContaining('키가 바뀌어')]);
  expect(reads).toEqual([]);
});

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

test('what the user has read while the session did nothing by itself is not done afterwards', async () => {
  const { book, push, runs, reads, given } = member([message('1'), message('2')]);
  book.off = true;
  push(message('1'));
  reads.push('1');
  book.off = false;
  runs.check('s', { forced: true, pushed: true });
  await expect.poll(() => given).toEqual(['제목 2']);
});

test('an answer to the earlier of two requests goes out unasked, as far along the chain as its run', async () => {
  const books = new GroupBooks();
  const tools = () => ({ workgroups: async () => [group] }) as unknown as DispatchTools;
  const sends = new GroupSends({ books, sendTool: () => 'send', tools });
  const book = books.of('s');
  for (const [requestId, hop] of [
    ['early', 0],
    ['late', 4],
  ] as const) {
    book.owe({ requestId, groupId: 'g', alias: 'planner', hop });
    book.raiseHop(hop + 1);
  }
  const reply: PlainRecord = {
    kind: 'reply',
    reply_to: 'early',
    to: { kind: 'workgroup_member', workgroup_id: 'g', alias: 'planner' },
    title: '끝',
    body: '',
    extensions: markOf('g', 1),
  };
  expect(await sends.guardSend('s', 'send', reply)).toBeNull();
  expect(reply.extensions).toEqual(markOf('g', 5));
  expect(sends.allowReply('s', 'send', reply)).toBe(true);
  expect(sends.allowReply('s', 'send', reply)).toBe(false);
});
