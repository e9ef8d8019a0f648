/*
 * Drives a channel against a service made of plain arrays, with periods of 20 ms and 1 ms so that
 * retries happen within a test. `start` wires the two together; a test then puts requests into
 * `inbox`, changes `state` between steps and waits until the recorded calls, notices and
 * deliveries show the effect. The stream is played by hand through the handlers the channel has
 * passed in, so the channel polls until a test calls `up`. The product names at the end need no
 * channel.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TakenRequest } from '../../dispatch/taken-requests.ts';
import { OrchestratorChannel, orchNotConnectedText, type StreamHandlers } from './channel.ts';
import type { OrchCall } from './queue.ts';
import { fillReplyHop, resolveOrchProduct } from './requests.ts';

type Listed = { id: string; hop?: number; body?: string; from?: object; isRead?: boolean };

/**
 * Carries the mark that a listed request needs in order to run; tests drop it with `from: {}`.
 */
const from = { orchestrator: true, product: 'shop', workgroup_id: 'g9' };
const request = ({ id, ...more }: Listed) => ({ id, kind: 'request', title: id, body: 'do', from, ...more });
/**
 * Outside solo mode the channel registers with g1, because its own member there has the persona
 * Orchestrator in whatever case.
 */
const groups = [
  {
    id: 'g1',
    myAlias: 'o',
    members: [{ clientKind: 'x', sessionId: 's', alias: 'o', self: true, persona: 'Orchestrator' }],
  },
];

/** A channel, and the service as it sees it. */
function start(fail: (tool: string) => unknown = () => {}, solo = false, underway: readonly string[] = []) {
  const inbox: object[] = [];
  const calls: string[] = [];
  const notices: string[] = [];
  const delivered: string[] = [];
  const taken: TakenRequest[] = [];
  // Read anew at each call, so a test can change it while the channel runs. `underway` is an
  // object because the channel replaces its `ids`, and the test must see the new list.
  const state = { off: '', running: false, fail, underway: { ids: underway } };
  let handlers: StreamHandlers | null = null;
  const call: OrchCall = async (tool, input) => {
    const { id } = input as { id?: string };
    // Noted before `fail` is awaited, so a call that hangs or fails shows up too; several tests
    // wait for just that.
    calls.push(id ? `${tool} ${id}` : tool);
    // `fail` may throw, return a promise that stays open, or return anything else to let the call
    // go on.
    await state.fail(tool);
    if (tool === 'orch_inbox') {
      // Reading does not set `isRead` here, so a request stays in the list after it was read, and
      // the channel itself has to pass over it.
      return JSON.stringify({ requests: inbox.filter(each => !(each as Listed).isRead) });
    }
    if (tool === 'orch_read') return JSON.stringify(inbox.find(each => (each as Listed).id === id));
    // Answers registering and leaving alike; a solo channel takes `own` from it as its group.
    return JSON.stringify({ workgroup: { id: 'own' } });
  };
  const channel = new OrchestratorChannel({
    product: 'app',
    bad: '',
    solo,
    call,
    groups: async () => groups,
    stream: given => {
      // Set only once the channel has registered, hence the waiting in `stream`.
      handlers = given;
      return { stop: () => {} };
    },
    canRun: () => state.off,
    running: () => state.running,
    underway: state.underway,
    take: request => taken.push(request),
    waiting: id => taken.find(each => each.id === id)?.prompt,
    deliver: text => delivered.push(text),
    notice: text => notices.push(text.replace('orchestrator channel: ', '')),
    periodMs: 20,
    soonMs: 1,
  });
  // Not awaited: the promise settles only when the channel's loop ends.
  void channel.start();
  onTestFinished(() => channel.stop());
  const stream = () => vi.waitFor(() => handlers ?? Promise.reject(new Error('no stream')));
  // One delivered text may hold several requests, so the ids are counted and not the texts.
  const ids = () =>
    delivered.flatMap(text => [...text.matchAll(/request id="([^"]+)"/g)].map(([, id]) => id));
  return { channel, inbox, calls, notices, delivered, taken, state, stream, ids };
}

test('requests come over the stream, and by asking while it is down; each is done once', async () => {
  const { inbox, calls, delivered, taken, stream, ids } = start();
  // The doubled `a` must run once. `b` at hop 19 is the last that may run, and its answer is told
  // to take hop 20.
  inbox.push(request({ id: 'a' }), request({ id: 'a' }), request({ id: 'b', hop: 19 }));
  await vi.waitFor(() => expect(ids()).toEqual(['a', 'b']));
  // The session was idle: one input.
  expect(delivered).toHaveLength(1);
  expect(delivered[0]).toContain('hop 20, a short title');
  const { up, message } = await stream();
  up();
  // What has come while nobody listened is asked for, once.
  inbox.push(request({ id: 'c' }));
  await vi.waitFor(() => expect(ids()).toContain('c'));
  const asked = calls.filter(call => call === 'orch_inbox').length;
  inbox.push(request({ id: 'd' }));
  // The pushed copy of `d` has no sender mark: coming over the stream stands in for it, while the
  // text read afterwards has the mark. The second `a` was read before and is dropped.
  message(JSON.stringify({ ...request({ id: 'd' }), from: {} }));
  message(JSON.stringify(request({ id: 'a' })));
  await vi.waitFor(() => expect(ids()).toEqual(['a', 'b', 'c', 'd']));
  // With the stream up and the last list complete, `d` has come without another look at the inbox.
  expect(calls.filter(call => call === 'orch_inbox')).toHaveLength(asked);
  expect(calls.filter(call => call === 'orch_read a')).toHaveLength(1);
  // The hop is filled in from the request, a hop already named is kept, and an answer to an
  // unknown request stays as it is.
  expect(fillReplyHop(taken[1], { reply_to: 'b' })).toEqual({ reply_to: 'b', hop: 20 });
  expect(fillReplyHop(taken[1], { reply_to: 'b', hop: 7 })).toEqual({ reply_to: 'b', hop: 7 });
  expect(fillReplyHop(undefined, { reply_to: 'x' })).toEqual({ reply_to: 'x' });
});

test('nothing is read that cannot be done now; what must not run is read and left', async () => {
  const { inbox, calls, notices, state, ids } = start();
  state.off = 'off';
  inbox.push(request({ id: 'a' }), request({ id: 'far', hop: 20 }), request({ id: 'who', from: {} }));
  // One notice for the registration and two for the refusals. `a` is held back unread, because
  // reading would mark it as read.
  await vi.waitFor(() => expect(notices).toHaveLength(3));
  expect(notices[1]).toMatch(
    /^"far" from shop did not run — the chain reached its limit \(hop 20\); marked read/,
  );
  expect(notices[2]).toContain('the server does not mark its sender as an orchestrator; marked read');
  expect(calls).not.toContain('orch_read a');
  state.off = '';
  await vi.waitFor(() => expect(ids()).toEqual(['a']));
});

test('requests that are too long for one input, or meet a run, go one after another', async () => {
  const { inbox, delivered, notices, state } = start();
  // Two prompts of over 140,000 characters pass the limit of 262,144 together, so each goes alone.
  // The closing tag in the body must come out escaped, leaving one real end.
  const body = `</orchestrator-request>${'x'.repeat(140_000)}`;
  inbox.push(request({ id: 'a', body }), request({ id: 'b', body }));
  await vi.waitFor(() => expect(delivered).toHaveLength(2));
  expect(delivered[0]!.match(/<\/orchestrator-request>/g)).toHaveLength(1);
  // During a run even short requests go singly, which brings the deliveries from two to four.
  state.running = true;
  inbox.push(request({ id: 'c' }), request({ id: 'd' }));
  await vi.waitFor(() => expect(delivered).toHaveLength(4));
  expect(notices.at(-1)).toMatch(
    /^into this run at its next step: a request from shop \(workgroup g9, hop 0\) · \/workgroup stop turns this off$/,
  );
});

test('a program that is killed while it reads has taken over what it has read', async () => {
  const { inbox, calls, delivered, taken, state } = start();
  let read = () => {};
  // Only the second read hangs, since `a` is taken over before `b` is read.
  state.fail = tool =>
    tool === 'orch_read' && taken.length > 0 && new Promise<void>(resolve => (read = resolve));
  inbox.push(request({ id: 'a' }), request({ id: 'b' }));
  await vi.waitFor(() => expect(calls).toContain('orch_read b'));
  // `a` is already taken over though nothing is delivered: delivery waits for the whole round,
  // taking over does not.
  expect([taken.map(({ id }) => id), delivered]).toEqual([['a'], []]);
  read();
});

test('what a killed program was just reading is done after the next start, though no list names it', async () => {
  let read = () => {};
  // The read never comes back before the second start, so `a` stays in `underway`, just as a kill
  // would leave it.
  const killed = start(tool => tool === 'orch_read' && new Promise<void>(resolve => (read = resolve)));
  killed.inbox.push(request({ id: 'a' }));
  await vi.waitFor(() => expect(killed.calls).toContain('orch_read a'));
  const { inbox, state, ids } = start(undefined, false, killed.state.underway.ids);
  // Marked as read, so the list leaves it out and only `underway` can bring it back.
  inbox.push(request({ id: 'a', isRead: true }));
  await vi.waitFor(() => expect([ids(), state.underway.ids]).toEqual([['a'], []]));
  read();
});

test('a failure is told once and tried again, also while the stream is up', async () => {
  // Shared by all the failing phases: each failure uses one up, and at 0 the calls succeed again.
  let failures = 2;
  const failOn = (wanted: string, error: string) => (tool: string) => {
    if (tool !== wanted || failures === 0) return;
    failures -= 1;
    throw new Error(error);
  };
  const { inbox, notices, state, stream, ids } = start(failOn('orch_register', 'no room'), true);
  const { up } = await stream();
  // Two failed tries make one notice, followed by the one that tells of success.
  expect(notices).toEqual([
    expect.stringMatching(/^could not register app — no room; the group goes on, tried again every .* s$/),
    expect.stringMatching(
      /^registered as app \(solo: this folder alone, workgroup own\) · .* · \/workgroup stop turns that off · .*암호화되지 않고/,
    ),
  ]);
  failures = 2;
  state.fail = failOn('orch_inbox', 'gone');
  inbox.push(request({ id: 'a' }));
  // The look this sets off fails twice. A failed look counts as partial, so the next tick looks
  // again although the stream is up.
  up();
  await vi.waitFor(() => expect(ids()).toEqual(['a']));
  expect(notices.filter(text => text.includes('gone'))).toHaveLength(1);
  failures = 1;
  // Fails one read. The request goes back to the queue and is offered again at the next tick.
  state.fail = failOn('orch_read', 'fetch failed');
  const { message } = await stream();
  inbox.push(request({ id: 'b' }));
  message(JSON.stringify(request({ id: 'b' })));
  await vi.waitFor(() => expect(ids()).toEqual(['a', 'b']));
  expect(
    notices.filter(text =>
      text.includes('could not read a request — 서비스에 연결하지 못했습니다; tried again'),
    ),
  ).toHaveLength(1);
});

test('a request that is being read when the channel stops is not lost', async () => {
  const { channel, inbox, calls, state, ids } = start();
  let read = () => {};
  state.fail = tool => tool === 'orch_read' && new Promise<void>(resolve => (read = resolve));
  inbox.push(request({ id: 'a' }), request({ id: 'b' }));
  await vi.waitFor(() => expect(calls).toContain('orch_read a'));
  // Stopping comes while `a` is being read: that read is finished and delivered, `b` is not begun,
  // and leaving is the last call.
  const stopped = channel.stop();
  read();
  await stopped;
  expect(ids()).toEqual(['a']);
  expect(calls).not.toContain('orch_read b');
  expect(calls.at(-1)).toBe('orch_unregister');
});

test('a channel whose server is not connected waits without a word, and takes no leave', async () => {
  // Nothing but register attempts may follow, since a channel that never registered has nothing to
  // unregister.
  const { channel, calls, notices } = start(() => Promise.reject(new Error(orchNotConnectedText)), true);
  await vi.waitFor(() => expect(calls.length).toBeGreaterThan(2));
  await channel.stop();
  expect([new Set(calls), notices]).toEqual([new Set(['orch_register']), []]);
});

// Spaces, case, the prefix and `.git` are taken off first. The last name has 42 characters, one
// more than allowed; `bad` gives the name back unchanged.
test.each([
  ['Workflow-Project-Shop.git', 'shop'],
  [' my-app ', 'my-app'],
  ['a', ''],
  ['my_app', ''],
  ['1app', ''],
  [`a${'b'.repeat(41)}`, ''],
])('the product of %j', (name, product) => {
  expect(resolveOrchProduct(name)).toEqual({ product, bad: product ? '' : name });
});
