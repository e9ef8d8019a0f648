/*
 * Puts two engines on separate computers behind a practice dispatch service and checks that
 * requests between them survive absences and broken streams. Scripted models reply to whatever
 * request is still unanswered in their conversation, and the stored session records show what
 * arrived. Since the final comparisons are of whole sorted lists, a message that came twice fails
 * them just as a lost one does.
 */
import { expect, onTestFinished, test } from 'vitest';
import { keyOf } from '../../../practice/dispatch-service/exchange.ts';
import { type DispatchService, startDispatchService } from '../../../practice/dispatch-service/server.ts';
import type { Question } from '../../../practice/model-server/question.ts';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { groupOfTwo, type onComputer } from '../../../testing/dispatch-computer.ts';
import { servePrompts } from '../../../testing/prompt-page.ts';
import { requestsIn } from '../../../testing/requests-in.ts';
import { SessionStore } from '../sessions/store.ts';
import { markOf } from './groups/prompts.ts';

// ORU_REQUESTS=100 makes a long trial of it.
const count = Number(process.env.ORU_REQUESTS ?? 8);

async function service(): Promise<DispatchService> {
  const started = await startDispatchService({ userOf: token => (token === 'alice' ? 'alice' : null) });
  onTestFinished(() => started.close());
  return started;
}

/** Answers each request that stands in the conversation, once and as it is told to. */
function answering({ messages }: Question): Answer {
  const blocks = messages.flatMap(({ content }) => content);
  const calls = blocks.flatMap(block =>
    block.type === 'tool_use' ? [block.input as { reply_to?: string }] : [],
  );
  const requests = blocks.flatMap(block =>
    block.type === 'text' &&
    block.text.startsWith('<dispatch-request ') &&
    block.text.includes(' kind="request" ')
      ? requestsIn(block.text).map(request => ({ ...request, title: /\ntitle: (.*)/.exec(block.text)![1] }))
      : [],
  );
  // A request counts as answered once a tool call in the same conversation names its id in
  // `reply_to`, so a model asked again after its reply says only 'done'.
  const open = requests.filter(({ requestId }) => !calls.some(({ reply_to }) => reply_to === requestId));
  if (open.length === 0) return [{ text: 'done' }];
  return open.map(({ requestId, to, hop, title }) => ({
    tool: 'mcp__dispatch__dispatch_send',
    input: {
      ...{ kind: 'reply', reply_to: requestId, to, title: `답 ${title}`, body: '했습니다' },
      ...(hop === undefined ? {} : { extensions: markOf(String(to.workgroup_id), hop) }),
    },
  }));
}

type Computer = Awaited<ReturnType<typeof onComputer>>;

/** A group of two, each on a computer of its own. `given` are the titles of what stands in a conversation. */
async function pair(dispatch: DispatchService, intervalMs?: number) {
  const { lead, leader, member, worker, id } = await groupOfTwo(dispatch, {}, { intervalMs });
  const side = (computer: Computer, sessionId: string, to: string) => {
    let until: Promise<unknown> = Promise.resolve();
    // `until` is read when a question arrives, so `thinkUntil` also holds for answers scripted
    // long before; the reply is worked out from the question but comes after the wait.
    const answers = (question: Question): Answer => [{ until }, ...answering(question)];
    computer.engine.models.script(Array(20 * count).fill(answers));
    const store = new SessionStore(computer.engine.dataDir);
    return {
      ...computer,
      ...servePrompts(computer.engine, sessionId),
      sessionId,
      thinkUntil: (moment: Promise<unknown>) => {
        until = moment;
      },
      ask: (title: string) => computer.call({ call: 'wgSend', id, to, title, body: '부탁합니다.' }),
      // Titles are read from the first block of the stored user records. Repeats are kept, so a
      // request handed over twice shows up twice.
      given: () =>
        store.read(sessionId).flatMap(record => {
          const [block] = record.type === 'user' ? record.blocks : [];
          const text = block?.type === 'text' ? block.text : '';
          return /^<dispatch-request [\s\S]*?\ntitle: (.*)/.exec(text)?.[1] ?? [];
        }),
    };
  };
  return { lead: side(lead, leader, 'tester'), member: side(member, worker, 'orchestrator') };
}

test('two computers, one of them away half the time: each request is done once, and each answer arrives', async () => {
  const dispatch = await service();
  const { lead, member } = await pair(dispatch);
  const key = keyOf({ client_kind: 'oru-windows', session_id: member.sessionId });
  const asked: { lead: string[]; member: string[] } = { lead: [], member: [] };
  const ask = async (from: 'lead' | 'member') => {
    const title = `${from} ${asked[from].length + 1}`;
    await { lead, member }[from].ask(title);
    asked[from].push(title);
  };
  const hasDone = async (side: typeof lead, titles: string[]) => {
    const isDone = () => !side.busy() && titles.every(title => side.given().includes(title));
    await expect.poll(isDone, { timeout: 20_000 }).toBe(true);
  };
  // Each round sends four requests, three from the lead and one from the member. With the usual 8
  // there are two rounds, one odd and one even; a count below 4 runs none.
  for (let round = 1; 4 * round <= count; round += 1) {
    await ask('lead');
    // Work that is stopped in the middle is for its user to go on with.
    await hasDone(member, asked.lead);
    let isAway = () => {};
    // The executor runs at once, so `isAway` is the resolver from here on. The lead's reply waits
    // for it and is thus sent only after the member has left.
    lead.thinkUntil(new Promise<void>(resolve => (isAway = resolve)));
    await ask('member');
    // Taken before the member leaves, so that even rounds can put the same entry back.
    const active = dispatch.exchange.sessions.get(key)!;
    await member.leave();
    // After a crash the service takes it for active for a while.
    if (round % 2 === 0) dispatch.exchange.sessions.set(key, active);
    isAway();
    await hasDone(lead, asked.member);
    if (round % 2 === 0) {
      await ask('lead');
      await member.comeBack(member.sessionId);
    } else {
      // Odd rounds leave the member unlisted, so sending is refused. This title bypasses `asked`,
      // and the final lists would differ if it arrived after all.
      await expect(lead.ask('nobody')).rejects.toThrow();
      await member.comeBack(member.sessionId);
      await expect.poll(() => dispatch.exchange.sessions.has(key)).toBe(true);
      await ask('lead');
    }
    dispatch.dropStreams();
    await ask('lead');
  }
  // With 8 requests the member must end up with 'lead 1' to 'lead 6' and the replies to 'member 1'
  // and 'member 2'.
  const all = (own: string[], others: string[]) => [...own.map(title => `답 ${title}`), ...others].sort();
  const timeout = 60_000;
  await expect.poll(() => member.given().sort(), { timeout }).toEqual(all(asked.member, asked.lead));
  await expect.poll(() => lead.given().sort(), { timeout }).toEqual(all(asked.lead, asked.member));
}, 600_000);

test('a request is done at once, whether several came together, the stream was broken or the program away', async () => {
  const dispatch = await service();
  // Nobody is announced a second time before this is over.
  const { lead, member } = await pair(dispatch, 600_000);
  const titles: string[] = [];
  const ask = async (...news: string[]) => {
    titles.push(...news);
    await Promise.all(news.map(lead.ask));
  };
  const allDone = () => expect.poll(() => member.given().sort(), { timeout: 15_000 }).toEqual(titles.sort());
  await ask('1', '2', '3', '4');
  await allDone();
  dispatch.dropStreams();
  await ask('5', '6', '7');
  await allDone();
  // Copied into an array because the map itself may lose entries when the member leaves. Putting
  // them back lets '8' and '9' be sent while nobody is there to take them.
  const active = [...dispatch.exchange.sessions];
  await member.leave();
  for (const [key, session] of active) dispatch.exchange.sessions.set(key, session);
  await ask('8', '9');
  await member.comeBack(member.sessionId);
  await allDone();
}, 60_000);
