/*
 * Kills the application at random moments and checks that no message is lost, doubled or brought
 * back after its deletion. Each message is one word, w1, w2 and so on. A round sends words, does
 * some random acts, kills all processes and opens the application again. Then the words in the box
 * and those in the stored conversation together must be exactly the words given and not deleted.
 * Settings, data folder and session stay the same for all rounds.
 */
import { readdirSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '../practice/model-server/server.ts';
import { SessionStore } from '../src/engine/sessions/store.ts';
import { leftWaiting, rebuildMessages } from '../src/engine/sessions/transcript/transcript.ts';
import { newSession, openApplication, send, stillRunning } from '../testing/application.ts';
import { killAll } from '../testing/kill-all.ts';

// ORU_KILLS=200 makes a long trial of it.
const kills = Number(process.env.ORU_KILLS ?? 3);
const longestWait = 250;

const wordsIn = (text: string) => text.match(/w\d+/g) ?? [];

test(`a message that waits is in its box or in the conversation, whenever the application is killed (${kills} times)`, {
  timeout: 60_000 + kills * 60_000,
}, async () => {
  // Below the ports that the system gives to whoever asks for any: nobody takes it meanwhile.
  const port = 20_000 + Math.floor(Math.random() * 10_000);
  const row = { id: 'kimi-k2.5', provider: 'litellm', base_url: `http://127.0.0.1:${port}/v1` };
  const settings = { models: [row], model: row.id, ui: { promptSuggestion: false } };
  let app = await openApplication(settings, true, () => ({ LITELLM_API_KEY: 'k' }));
  onTestFinished(() => app.dispose());
  await newSession(app, 'shop');
  const store = new SessionStore(app.dataDir);
  // Only one session has been made, so the first entry of the folder is its id.
  const [sessionId] = readdirSync(store.dir);

  /** What the next prompt would bring before the model. */
  const conversation = () => {
    const records = store.read(sessionId!);
    return wordsIn(JSON.stringify(rebuildMessages(records, leftWaiting(records))));
  };
  const given: string[] = [];
  /** What the user has deleted when it was back in the box. */
  const deleted = new Set<string>();
  const next = () => {
    given.push(`w${given.length + 1}`);
    return given.at(-1)!;
  };

  for (let round = 1; round <= kills; round += 1) {
    const { page } = app;
    const box = wordsIn(await page.inputValue('#prompt'));
    // Deletes all the words in the box or none. With "w1 w2" in it, the message becomes "w1 w2
    // w3", or "w3" alone.
    if (Math.random() < 0.3) for (const word of box) deleted.add(word);
    const kept = box.filter(word => !deleted.has(word));
    await send(page, [...kept, next()].join(' '));
    const acts: string[] = [];
    const act = async (name: string, share: number, work: () => Promise<unknown>) => {
      // A share of 0.9 lets the act happen in about nine of ten rounds. The names of those that
      // did are kept for the message of a failure.
      if (Math.random() > share) return;
      acts.push(name);
      await work();
    };
    const waits = page.locator('#messages', { hasText: '대기 중 (' });
    await act('waits', 0.9, () => waits.waitFor());
    await act('another', 0.3, () => send(page, next()));
    await act('taken back', 0.3, async () => {
      // Else it would bring an earlier prompt.
      await page.locator('#prompt[placeholder*="대기 중 ("]').waitFor();
      await page.press('#prompt', 'ArrowUp');
    });
    let heard: unknown[] = [];
    await act('sent again', 0.6, async () => {
      // No server listens on this port before, so the message has to wait. The act brings one up
      // for a while.
      const server = await startModelServer({ instant: true, port });
      onTestFinished(() => server.close());
      heard = server.requests;
      server.script([[{ text: 'half' }, { wait: 100 }, { text: ' an answer' }]], 'turn');
      // Tells the page that the network is back, so that it tries again without waiting.
      await page.evaluate(() => window.dispatchEvent(new Event('online')));
      const isBack = acts.includes('taken back');
      // With the message taken back, perhaps nothing is left to send, and waiting for a request
      // could fail.
      await act('heard', isBack ? 0 : 0.5, () =>
        expect.poll(() => server.requests.length).toBeGreaterThan(0),
      );
      await act('stopped', 0.2, () => page.click('#send'));
      await sleep(Math.random() * longestWait);
      // Frees the port: the next round needs it silent at first and then opens it again.
      await server.close();
    });
    await act('without an engine', 0.2, async () => {
      killAll(app.pids('oru-engine'));
      await sleep(Math.random() * longestWait);
    });
    await sleep(Math.random() * longestWait);
    // Collected before the kill, host included, so that the poll below can tell when the last of
    // them is gone.
    const pids = [app.host.pid!, ...app.pids()];
    killAll(pids);
    await expect.poll(() => stillRunning(pids)).toEqual([]);

    app = await app.reopen();
    await app.page.locator('#session-list [role=option]', { hasText: 'shop' }).dblclick();
    // Before the session is open, nothing has come back to its box.
    await expect.poll(() => app.page.locator('#prompt').isEditable()).toBe(true);
    const found = async () => {
      const back = wordsIn(await app.page.inputValue('#prompt')).filter(word => !deleted.has(word));
      // Words of the conversation are not filtered: a deleted one that got there makes the lists
      // differ. So does a word that stands in both places.
      return [...back, ...conversation()].sort();
    };
    const expected = given.filter(word => !deleted.has(word)).sort();
    await expect.poll(found, { message: `round ${round}: ${acts.join(', ')}` }).toEqual(expected);
    // The requests of this round must not hold a deleted word either, even if the answer was never
    // stored.
    expect(wordsIn(JSON.stringify(heard)).filter(word => deleted.has(word))).toEqual([]);
  }
});
