/*
 * Sends random work from a lead to two workers while engines are killed and users step in, then
 * checks what the askers have heard. The loop holds back while too many titles are without news,
 * and the kills run beside it in a chain of their own. Afterwards the order matters: first each
 * title must have news, then what was given must stand once in the transcripts, and last the
 * wording is judged from what the sessions have collected.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startDispatchService } from '../practice/dispatch-service/server.ts';
import { WorkingSession } from '../testing/working-session.ts';

// ORU_KILLS=50 makes a long trial of it.
const kills = Number(process.env.ORU_KILLS ?? 3);
/**
 * A kill follows every sixth piece that was sent: 3 kills need 18 pieces, and come after the 6th,
 * 12th and 18th.
 */
const pieces = kills * 6;
const mostWaiting = 12;

const oneOf = <T>(...choices: T[]): T => choices[Math.floor(Math.random() * choices.length)]!;

test(`whoever asks hears, and hears what is so (${pieces} pieces of work, ${kills} kills)`, {
  timeout: 60_000 + kills * 30_000,
}, async () => {
  const home = mkdtempSync(join(tmpdir(), 'oru-askers-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 }));
  const dispatch = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => dispatch.close());
  const start = (role: string) => WorkingSession.start(home, role, dispatch.url);
  const lead = await start('orchestrator');
  const workers = [await start('developer-front-react'), await start('tester')] as const;
  const [developer] = workers;
  const everyone = [lead, ...workers];
  const announced = () => [...dispatch.exchange.sessions.values()].filter(({ row }) => row.persona);
  await expect.poll(announced).toHaveLength(3);
  const members = workers.map(({ id }) => ({ clientKind: 'oru-windows', sessionId: id }));
  const { groups } = (await lead.call({ call: 'wgCreate', members })) as { groups: { id: string }[] };

  /** What whoever has asked has heard of a request. */
  const toldOf = (title: string) => {
    // An answer, a notice that the request ended without one, and a notice that it could not be
    // done all count as news.
    const titles = [`${title} 끝`, `답 없이 끝난 요청: ${title}`, `하지 못한 요청: ${title}`];
    // The developer asks for parts itself: news of `일 4의 부분` goes to it, and news of `일 4` to the
    // lead.
    const asker = title.endsWith('부분') ? developer : lead;
    return asker.given.filter(each => titles.includes(each.title));
  };
  const sent: string[] = [];
  const requests = () =>
    workers.flatMap(worker =>
      worker.given.flatMap(({ kind, ...request }) => (kind === 'request' ? { worker, ...request } : [])),
    );
  // Parts are missing from `sent`, and a sent piece may not have reached its worker yet, so both
  // lists are needed. The set counts a title in both once.
  const unheard = () =>
    [...new Set([...sent, ...requests().map(({ title }) => title)])].filter(
      title => toldOf(title).length === 0,
    );

  // Each kill waits for the one before, restart included, so two never overlap, while the loop
  // goes on sending.
  let killing = Promise.resolve();
  for (let at = 1; sent.length < pieces; at += 1) {
    await expect.poll(() => unheard().length, { timeout: 60_000 }).toBeLessThan(mostWaiting);
    const [to, body] = oneOf(
      ['tester', '해 줘'],
      ['tester', '답하지 마'],
      [developer.role, '해 줘'],
      [developer.role, '나눠서'],
    ) as [string, string];
    // `at` grows even when a send fails, so no two pieces share a title, by which news is looked
    // up.
    const title = `일 ${at}`;
    // One of them may be away just then.
    const isSent = await lead.call({ call: 'wgSend', id: groups[0]!.id, to, title, body }).then(
      () => true,
      () => false,
    );
    if (isSent) sent.push(title);
    if (isSent && sent.length % 6 === 0) killing = killing.then(() => oneOf(...everyone).kill());
    if (Math.random() < 0.4) oneOf(...everyone).stepIn(oneOf('types', 'stops', 'sends now'));
    await sleep(Math.random() * 200);
  }
  await killing;
  // What was cut off last is told once somebody is there again.
  for (const worker of workers) worker.stepIn('types');
  await expect.poll(unheard, { timeout: 60_000 }).toEqual([]);
  // Given is not read: what came stands in the conversation, and once.
  const notReadOnce = async (session: WorkingSession) => {
    const begun = await session.begun();
    return session.given.flatMap(({ id, title }) => {
      // 0 means that it was given but never reached the conversation, 2 that it was put there
      // twice.
      const times = begun.filter(each => each === id).length;
      return times === 1 ? [] : `${session.role}: ${title}, ${times} times`;
    });
  };
  const readWrongly = async () => (await Promise.all(everyone.map(notReadOnce))).flat();
  await expect.poll(readWrongly, { timeout: 60_000 }).toEqual([]);
  const wrong = requests().flatMap(({ worker, id, title, body }) => {
    // Answers are reduced to `끝` and notices keep their text, so `words` lists in order what the
    // asker was told.
    const words = toldOf(title).map(each => (each.title === `${title} 끝` ? '끝' : each.body));
    const says = (text: string) => words.some(each => each.includes(text));
    const isCut = worker.cut.has(id);
    const isLeftAlone = !isCut && !worker.touched.has(id);
    const isTrue =
      // The user has written that.
      !says('봐 줘') &&
      (!says('사용자가') || worker.touched.has(id)) &&
      (!says('도중에 끊겼고') || isCut) &&
      // The model has answered.
      !(says('실행은 끝났지만') && isLeftAlone && body === '해 줘');
    // An answer may come after it was said that there is none, and never the other way round.
    const isInOrder = words.length === 1 || (words.length === 2 && words.indexOf('끝') === 1);
    // `끝` alone passes, and so does a notice followed by `끝`. A notice after `끝`, two answers or
    // three pieces of news are reported.
    return isTrue && isInOrder ? [] : `${title}: ${words.join(' / ')}`;
  });
  expect(wrong).toEqual([]);
});
