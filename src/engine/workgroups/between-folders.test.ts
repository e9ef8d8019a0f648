/*
 * Runs leaders of separate folders against one shared service and checks what an asker hears when
 * its request is answered, ends unanswered, reaches the end of a chain or meets a kill. Each step
 * goes through `work`, which lets a session act on a prompt, and `given`, which hands over the
 * prompt that another session's writing has caused. The awaits therefore follow the path of the
 * work from shop to app to lib and back, and their order is part of each test.
 */
import { cpSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { done, idIn, leaderOf, pair, sends, service, writes } from '../../../testing/sessions-that-ask.ts';

async function folders() {
  const dispatch = await service();
  const [shop, app] = [await leaderOf(dispatch, 'shop'), await leaderOf(dispatch, 'app')];
  return { dispatch, shop, app, lib: await leaderOf(dispatch, 'lib') };
}

test.each([
  ['하나', '둘'],
  ['둘', '하나'],
])(
  'when two requests wait for the same folder, each is over with its own answer (%s, %s)',
  async (...order) => {
    const { shop, app, lib } = await folders();
    // Keeps the prompt lib got for each title, so that lib can answer the two parts in either
    // order later.
    const parts = new Map<string, string>();
    for (const title of ['하나', '둘']) {
      await shop.work('ask', writes('app', title), done);
      await app.work(await app.given(), writes('lib', '부분'), done);
      parts.set(title, await lib.given());
    }
    // In the second row lib answers the later part first, so shop must hear of 둘 before 하나.
    for (const title of order) {
      await lib.work('answer', writes('app', '부분 끝', parts.get(title)), done);
      // app takes the finished part in and writes nothing to shop, so the request ends without an
      // answer, and the notice has to name the right title.
      await app.work(await app.given(), done);
      expect(await shop.given()).toContain(`답 없이 끝난 요청: ${title}`);
    }
  },
  60_000,
);

test('an answer stands behind its request in the chain, whatever place it names', async () => {
  const { shop, app } = await folders();
  await shop.work('ask', writes('app', '물음'), done);
  // Each answer names place 0, yet the next prompt shows 1, then 2, then 3: the place comes from
  // the request that is answered.
  for (const [session, other, place] of [
    [app, 'shop', 1],
    [shop, 'app', 2],
    [app, 'shop', 3],
  ] as const) {
    const asked = await session.given();
    expect(asked).toContain(` hop ${place},`);
    await session.work(asked, writes(other, '답', asked, 0), done);
  }
}, 60_000);

test('near the end of a chain, whoever has asked for what is handed on hears of the end', async () => {
  const { shop, app, lib } = await folders();
  // Starts the chain at 18. lib is still given its part but never works on it, so the notice to
  // shop cannot depend on an answer from lib.
  await shop.work('ask', writes('app', '열째', undefined, 18), done);
  await app.work(await app.given(), writes('lib', '부분'), done);
  expect(await lib.given()).toContain('title: 부분');
  expect(await shop.given()).toContain('답 없이 끝난 요청: 열째');
}, 60_000);

test('whoever has asked hears of the end also where two others always write something new', async () => {
  const { shop, app, lib } = await folders();
  await lib.work('ask', writes('shop', '처음'), done);
  // Has no end of its own: it stops only when `given` or `work` fails, which is why the rejection
  // is swallowed where the loops are started.
  const goOn = async (session: typeof shop, other: string) => {
    for (;;) await session.work(await session.given(), writes(other, '새 일'), done);
  };
  for (const work of [goOn(shop, 'app'), goOn(app, 'shop')]) work.catch(() => {});
  // A wait that fails counts as an empty text, so polling goes on. Its 50 s stay below the 60 s of
  // the test, which lets the assertion report the failure.
  const heard = () => lib.given().catch(() => '');
  await expect.poll(heard, { timeout: 50_000 }).toContain('답 없이 끝난 요청: 처음');
}, 60_000);

test.each(['its group', 'another folder'])(
  'a session that is killed while its answer goes out to %s does not say that there was none',
  async where => {
    const inGroup = async () => {
      const { dispatch, lead, member } = await pair();
      const answer = (asked: string) => sends({ reply_to: idIn(asked), title: '시험 끝' });
      const { exchange } = dispatch;
      // The handler is kept once, so a second `onArrival` replaces the first hook instead of
      // wrapping it.
      const { onMessage } = exchange;
      const onArrival = (hear: () => void) => {
        exchange.onMessage = (...message) => {
          hear();
          onMessage(...message);
        };
      };
      return { asker: lead, session: member, ask: lead.ask, answer, onArrival };
    };
    const betweenFolders = async () => {
      const { dispatch, shop, app } = await folders();
      const ask = async (title: string) =>
        expect(await shop.work('ask', writes('app', title), done)).toEqual([false]);
      const answer = (asked: string) => writes('shop', '시험 끝', asked);
      const { orchestrators } = dispatch;
      const { onRequest } = orchestrators;
      const onArrival = (hear: () => void) => {
        orchestrators.onRequest = (...request) => {
          hear();
          onRequest(...request);
        };
      };
      return { asker: shop, session: app, ask, answer, onArrival };
    };
    const { asker, session, ask, answer, onArrival } = await (where === 'its group'
      ? inGroup()
      : betweenFolders());
    const { engine } = session;
    const killed = `${engine.dataDir}-killed`;
    await ask('시험');
    const asked = await session.given();
    // The copy is synchronous and comes before the real handler, so it holds the state in which
    // the answer is on its way but not yet taken in.
    onArrival(() => cpSync(engine.dataDir, killed, { recursive: true }));
    await session.work(asked, answer(asked), done);
    // Without this a later message would write over the copy.
    onArrival(() => {});
    engine.controller.cancelAll();
    await engine.controller.closeServers(1_000);
    // Puts the copy in place of what the orderly shutdown has left, so the restart finds the data
    // as a kill would have left it.
    rmSync(engine.dataDir, { recursive: true });
    cpSync(killed, engine.dataDir, { recursive: true });
    await session.startAgain();
    expect(await asker.given()).toContain('title: 시험 끝');
    // An ask that fails counts as null and is tried again, since the session may not be reachable
    // right after its restart.
    await expect.poll(() => ask('다음').catch(() => null)).not.toBeNull();
    // This request is left unanswered on purpose: the notice must still come for it, though none
    // came for the one before.
    await session.work(await session.given(), done);
    expect(await asker.given()).toContain('답 없이 끝난 요청: 다음');
  },
  60_000,
);
