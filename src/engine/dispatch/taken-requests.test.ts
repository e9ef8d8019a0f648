/*
 * Tests how requests that a session has taken over move between their states, and when they are
 * handed to that session. The first tests play it through a HandOver on a temporary folder, where
 * one more call of `open` stands for the next program on the same stored list. The later ones feed
 * events to `next`, directly or through TakenRequests, and compare the state, the parts and what
 * the asker is told. A played run keeps an order: it is joined, its prompts are recorded, a model
 * may be called, then come its result and its end.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { LoopOutcome } from '../runs/loop.ts';
import type { ModelCallFacts } from '../runs/parts.ts';
import type { RunState } from '../runs/run-state.ts';
import { orchRequest, parseOrchRequest } from '../workgroups/channel/requests.ts';
import { parseDispatchMessage } from './groups/messages.ts';
import { directRequest } from './groups/prompts.ts';
import { HandOver } from './hand-over.ts';
import {
  type AnswerCall,
  next,
  type RequestEvent,
  type TakenRequest,
  TakenRequests,
} from './taken-requests.ts';

const from = { client_kind: 'oru-windows', session_id: 'x' };
/**
 * The prompt is the id, so that what a session was given can be compared with ids. `recorded`
 * looks for a prompt anywhere in a text: ids in a test that records must not contain one another.
 */
const request = (id: string, kind = 'request'): TakenRequest => ({
  ...directRequest(parseDispatchMessage({ id, kind, title: id, from })!),
  prompt: id,
});

/** What a session is given, by each program that has it open one after the other. */
function sessionWithFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'oru-received-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Shared by all programs that a test opens. `off`, `reachable` and `read` are looked up at the
  // moment they are needed, but `againMs` is copied in `open`: a change of it counts for programs
  // opened later.
  const state = {
    given: [] as string[],
    off: false,
    reachable: false,
    againMs: 30_000,
    read: Promise.resolve(),
  };
  // Besides `state`, the folder is all that one program leaves to the next, so what a second call
  // hands over must have come from the stored list.
  const open = () => {
    const taken = new TakenRequests(
      () => folder,
      async () => {},
    );
    const received = new HandOver({
      taken,
      deliver: async (_id, prompt) => {
        // Holds a delivery open until the session is read, so that a test can ask for the same
        // request again in between.
        await state.read;
        state.given.push(prompt);
      },
      running: () => false,
      off: () => state.off,
      reachable: async () => state.reachable,
      report: () => {},
      againMs: state.againMs,
    });
    received.startAnew('s');
    received.again('s');
    const handOver = (id: string) => {
      // `deliver` is told the id alone, so the request has to be in the list first.
      taken.add('s', request(id));
      received.deliver('s', id);
    };
    /** A run that begins with these prompts, or is the same once more. */
    const run = async (end: 'unsent' | 'read' | 'refused' | 'stopped', ...prompts: string[]) => {
      const run = {
        session: { meta: { id: 's' } },
        unsent: end === 'unsent',
        turn: end === 'refused' ? 0 : 1,
      };
      // The cast hides that a run has three fields here; a part that reads another one gets
      // undefined.
      const moments = received.part.join!(run as RunState);
      // Takes a request from waiting or unsent to begun. The event `unsent` leads on from begun
      // alone, so this must come before the run ends.
      for (const prompt of prompts) taken.recorded('s', prompt);
      if (end === 'read') moments.modelCalled!({ answer: {} } as ModelCallFacts);
      // A run that was read ends in an error, too: what sets it apart from an unsent one is the
      // model call before.
      const outcome = { reason: end === 'stopped' ? 'interrupted' : 'error' } as LoopOutcome;
      await moments.afterResult!(outcome);
      await moments.afterDone!(outcome);
    };
    return { taken, received, handOver, run };
  };
  const given = async () => {
    // Lets the promise callbacks that are due run first, so a delivery that hangs on promises
    // alone has arrived by then.
    await new Promise(setImmediate);
    // Empties the list as well: the next call gives only what has come since.
    return state.given.splice(0);
  };
  return { state, open, given };
}

test('a request that no model could read is kept, and goes again with its run or with the next program', async () => {
  const { open, given } = sessionWithFolder();
  const first = open();
  first.handOver('one');
  expect(await given()).toEqual(['one']);
  await first.run('unsent', 'one');
  // The page sends the run again. What comes meanwhile waits behind it, also when a hook refuses another prompt.
  first.handOver('two');
  // No prompt is recorded in this run, so 'one' stays unsent and 'two' stays waiting.
  await first.run('refused');
  first.received.again('s');
  expect(await given()).toEqual([]);

  // Hides the imported `next` in this test. The new program finds 'one' unsent and 'two' waiting,
  // and gives both in the order in which they were taken over.
  const next = open();
  expect(await given()).toEqual(['one', 'two']);
  await next.run('unsent', 'one');
  // The same run once more, so no prompt is recorded again. The model call in it settles 'one',
  // and only 'two' is still to be given.
  await next.run('read');
  expect(await given()).toEqual(['two']);
  await next.run('read', 'two');
  open();
  expect(await given()).toEqual([]);
});

test('a request is given once, however long its session takes to be read', async () => {
  const { state, open, given } = sessionWithFolder();
  // The executor of the promise runs at once, so this is its resolver before anything calls it.
  let isRead = () => {};
  state.read = new Promise(resolve => (isRead = resolve));
  const { received, handOver } = open();
  handOver('one');
  // Comes while the first delivery still waits for `read`, and must not start a second one.
  received.again('s');
  isRead();
  expect(await given()).toEqual(['one']);
  // No page has started it.
  received.again('s');
  expect(await given()).toEqual(['one']);
});

test('when the user has taken back what waited, the request goes with whatever service there is', async () => {
  const { state, open, given } = sessionWithFolder();
  const { received, handOver, run } = open();
  handOver('one');
  await run('unsent', 'one');
  await given();
  // The try without a service has to come first: it shows that the request is kept, and the second
  // round that it then goes.
  for (const reachable of [false, true]) {
    state.reachable = reachable;
    received.sendsNoMore('s');
    received.again('s');
    expect(await given()).toEqual(reachable ? ['one'] : []);
  }
});

test('when the page has given up, the request goes again as soon as the server of the model is back', async () => {
  const { state, open, given } = sessionWithFolder();
  const { received, handOver, run } = open();
  handOver('one');
  await run('unsent', 'one');
  await given();
  const { now } = Date;
  onTestFinished(() => {
    Date.now = now;
  });
  // Puts the clock 700 seconds ahead without waiting. Unlike in the test before, nobody says that
  // the page sends no more: the time that has passed must be enough.
  Date.now = () => now() + 700_000;
  received.again('s');
  expect(await given()).toEqual([]);
  state.reachable = true;
  received.again('s');
  expect(await given()).toEqual(['one']);
});

test('what was taken over as the user switches that off waits until he switches it on', async () => {
  const { state, open, given } = sessionWithFolder();
  const { received, handOver } = open();
  state.off = true;
  // Nothing is given now, but the request is in the list, where `again` finds it later.
  handOver('one');
  expect(await given()).toEqual([]);
  state.off = false;
  received.again('s');
  expect(await given()).toEqual(['one']);
});

test('what has waited in a run that the user stops is done next, unless the session does nothing by itself', async () => {
  const { state, open, given } = sessionWithFolder();
  const { handOver, run } = open();
  handOver('one');
  await given();
  state.off = true;
  await run('stopped');
  expect(await given()).toEqual([]);
  state.off = false;
  await run('stopped');
  expect(await given()).toEqual(['one']);
  // Also when that has lasted over the end of the program.
  Object.assign(state, { off: true, againMs: 1 });
  const { taken } = open();
  state.off = false;
  // Nobody calls `again` after the switch, so the program has to look by itself. `given` empties
  // the list at each poll, and the request may have come more than once, hence `toContain`.
  await expect.poll(given).toContain('one');
  // Makes the request begun, so that it no longer counts as unread for a program that looks again
  // after a millisecond.
  taken.recorded('s', 'one');
});

const step = (request: TakenRequest, event: RequestEvent) => {
  const told: AnswerCall[] = [];
  // Without a folder. `told` is filled before `step` returns, as the async function pushes before
  // it first gives way.
  const taken = new TakenRequests(undefined, async (_id, answer) => void told.push(answer));
  taken.add('s', request);
  taken.step('s', event);
  return { told, state: taken.of('s')[0]!.state, parts: taken.of('s')[0]!.parts };
};

const failed = { type: 'failed', why: 'no key' } as const;
/**
 * With a `why` the asker hears of the end; the row with a bare `ended` tells nobody.
 */
const silent = { type: 'ended', why: 'so' } as const;
// The columns are state, parts and event, then the state and parts after it, and the title that
// the asker hears. An exact match goes first and takes one part: 'x' leaves ['x'] of ['x', 'x'].
// Otherwise a part that the id starts with is taken: the empty one in ['', 'x'] fits 'y', so 'x'
// stays.
test.each<[TakenRequest['state'], string[], RequestEvent, TakenRequest['state'], string[], string?]>([
  ['waiting', [], failed, 'left', [], '하지 못한 요청: a'],
  ['begun', ['x'], failed, 'left', ['x'], '하지 못한 요청: a'],
  ['left', [], failed, 'left', []],
  ['begun', [], silent, 'left', [], '답 없이 끝난 요청: a'],
  ['begun', [], { type: 'ended' }, 'left', []],
  ['begun', [], { type: 'asked', parts: ['x', 'x'] }, 'begun', ['x', 'x']],
  ['begun', ['x', 'x'], { type: 'heard', replyTo: 'x' }, 'begun', ['x']],
  ['begun', ['', 'x'], { type: 'heard', replyTo: 'y' }, 'begun', ['x']],
  ['begun', ['x'], silent, 'begun', ['x']],
  ['begun', ['lib 1'], { type: 'heard', replyTo: 'lib 2' }, 'begun', ['lib 1']],
  // The service does not say what is answered; an older version has not noted what was asked.
  ['begun', ['lib 1'], { type: 'heard', replyTo: 'lib ' }, 'begun', []],
  ['begun', ['lib'], { type: 'heard', replyTo: 'lib 2' }, 'begun', []],
  ['waiting', [], silent, 'waiting', []],
  ['left', [], { type: 'answered' }, 'answered', []],
  ['answered', [], failed, 'answered', []],
])(
  'a request that is %s, with the parts %j asked of others: %j makes it %s',
  (state, parts, event, ...rest) => {
    const [to, left, title] = rest;
    // Without a title the list must be empty, since `toMatchObject` compares the length of arrays,
    // too.
    const told = title ? [{ input: { reply_to: 'a', title } }] : [];
    expect(step({ ...request('a'), state, parts }, event)).toMatchObject({ state: to, parts: left, told });
  },
);

test.each([{ kind: 'reply' }, { kind: 'request' }, { kind: undefined }, { to: undefined }])(
  'an answer that did not get out takes the place of the word that there is none, also with %o',
  change => {
    const begun: TakenRequest = { ...request('a'), state: 'begun' };
    const answer = { ...begun.answer.input, title: '끝', body: '…', ...change };
    // The first event keeps the answer as `last`, with the asker's own `to`. The second ends the
    // run with no parts open, and `last` is sent in place of the words about a missing answer.
    const told = next(next(begun, { type: 'goes', answer })[0], silent)[1]?.input;
    expect(told).toEqual({ ...answer, to: begun.answer.input.to });
  },
);

test('what is asked after the run of a request has ended is for something else, until it has heard an answer', () => {
  const rests: RequestEvent = { type: 'rests' };
  const asked: RequestEvent = { type: 'asked', parts: ['y'] };
  const heard: RequestEvent = { type: 'heard', replyTo: 'x' };
  const parts = (...events: RequestEvent[]) => {
    const begun: TakenRequest = { ...request('a'), state: 'begun', parts: ['x'] };
    return events.reduce((each, event) => next(each, event)[0], begun).parts;
  };
  // While it rests, a change counts only if it leaves fewer parts: 'y' would make two of one, so
  // it is ignored.
  expect(parts(rests, asked)).toEqual(['x']);
  // Hearing 'x' leaves none of one part, which ends the rest; 'y' is then noted.
  expect(parts(rests, heard, asked)).toEqual(['y']);
});

test('a request that waits for others outlasts all that is asked and answered meanwhile', () => {
  const taken = new TakenRequests(undefined, async () => {});
  taken.add('s', { ...request('long'), state: 'begun', parts: ['x'] });
  for (let count = 0; count < 60; count += 1) {
    taken.add('s', { ...request(`${count}`), state: 'answered' });
  }
  // What is over and what waits for others are counted apart, fifty of each. Of the sixty answered
  // ones 0 to 9 are gone, and 'long' is the only one of its kind.
  expect(taken.of('s').map(({ id }) => id)).toEqual([
    'long',
    ...Array.from({ length: 50 }, (_, at) => `${at + 10}`),
  ]);
});

test('killed while it takes in the answer to a part, a session never waits for an answer that it has', () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-parts-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'requests.json');
  const left: string[] = [];
  // Notes what a program killed at this moment would leave on the disk. If the part and the answer
  // were written one after the other, a state in between would show up in `left`.
  const folderOf = () => {
    // It is asked for before each write.
    const [whole, answer] = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [];
    if (whole) left.push(`waits for ${JSON.stringify(whole.parts)}, the answer is ${answer.state}`);
    return folder;
  };
  const taken = new TakenRequests(folderOf, async () => {});
  const answer = { ...request('answer', 'reply'), replyTo: 'x' };
  taken.add('s', { ...request('whole'), state: 'begun', parts: ['x'] }, answer);
  taken.recorded('s', 'answer');
  // Stands for no write: it notes what the last one has left.
  folderOf();
  expect(left).toEqual(['waits for ["x"], the answer is waiting', 'waits for [], the answer is begun']);
});

test('whoever has asked hears of it the way he has asked; an answer is not answered', () => {
  const asked = { id: 'r.1', hop: 2, title: 'a', from: { product: 'shop', workgroup_id: 'g9' } };
  const { told } = step(orchRequest(parseOrchRequest(asked), 'app', false), failed);
  // The answer goes to the sender of the message, names its id, and is one hop further: 3 after 2.
  const input = { to: { product: 'shop', workgroup_id: 'g9' }, kind: 'reply', reply_to: 'r.1', hop: 3 };
  const words = { title: '하지 못한 요청: a', body: 'no key' };
  expect(told).toEqual([{ tool: 'orch_send', input: { ...input, ...words } }]);
  expect(step(request('a', 'reply'), failed)).toMatchObject({ state: 'left', told: [] });
});
