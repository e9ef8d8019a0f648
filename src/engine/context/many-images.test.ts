/*
 * Runs whole sessions with images against a scripted model server. The tests look from two sides:
 * at the requests, for which images were still sent, and at the notices and the session's view,
 * for what the user gets to see. Each test starts its own engine in the shared variable, which is
 * closed after it.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { ReceivedRequest } from '../../../practice/model-server/server.ts';
import { TestEngine } from '../../../testing/engine.ts';
import { upsertModelRow } from '../models/table/model-table.ts';

// ORU_STEPS=300 makes a long trial of it.
const steps = Number(process.env.ORU_STEPS ?? 40);

let engine: TestEngine;
afterEach(() => engine.close());

const image = { mediaType: 'image/gif', data: 'AAAA', width: 2, height: 3 } as const;
/**
 * The names have brackets, quotes, spaces and Korean letters in them, so that text which describes
 * an image is hard to tell apart by its punctuation.
 */
const photos = [...Array(10)].map((_, at) => ({
  ...image,
  source: `[Image #${at + 1}] is "사진/여름 [${at}] (1).jpg"`,
}));

// The last column tells whether some request must have carried the words that stand in for a
// left-out image: in the larger window yes, in the small one no.
test.each([
  ['practice-mini', 32_000, false],
  ['practice-1', 200_000, true],
])(
  '%s: a session goes on, however many images it has seen, in a window of %i tokens',
  async (id, contextWindow, isFilled) => {
    engine = await TestEngine.start({ prepareImage: async () => image });
    const { models, dataDir, folder } = engine;
    const row = { id, provider: 'anthropic', baseUrl: models.url, key: 'k', contextWindow } as const;
    upsertModelRow(join(dataDir, 'settings.json'), row);
    // In latin1 each character becomes one byte, as the binary header needs.
    writeFileSync(join(folder, '화면.gif'), Buffer.from('GIF89a\x02\0\x03\0', 'latin1'));
    writeFileSync(join(folder, 'a.md'), '글 한 줄\n'.repeat(100));
    const read = (file_path: string) => ({ tool: 'Read', input: { file_path } });
    // Each step reads the same image three times. With the 40 steps of a normal run that makes 120
    // images, besides the 10 that came with the prompt.
    const step = [read('화면.gif'), read('a.md'), read('화면.gif'), read('화면.gif')];
    // The server forgets the oldest requests of a long trial.
    let first: ReceivedRequest | undefined;
    let isLeftOut = false;
    // Looks at the newest request before it gives the next step, so nothing has to be kept of a
    // long trial but the first request and one flag.
    const answer = () => {
      const request = models.requests.at(-1)!;
      first ??= request;
      // The body is searched as JSON, where the quotes around the name are escaped; hence the
      // backslashes.
      isLeftOut ||= JSON.stringify(request.body).includes('[image \\"화면.gif\\" left out');
      return step;
    };
    models.script([...Array(steps).fill(answer), [{ text: 'seen' }]]);

    const prompt = '[Image #1] 이 사진들 이름을 날짜로 바꿔 줘';
    const sessionId = await engine.newSession('default', id);
    const run = engine.run(sessionId, prompt, { images: photos });
    expect(await run.done()).toMatchObject({ reason: 'success', error: null });
    // The closing "seen" is a turn as well: 40 steps make 41.
    expect(run.all('result')).toMatchObject([{ turns: steps + 1 }]);
    expect(run.all('notice')).toEqual([]);

    // From here on the session must go on after a restart, and then, once compacted, under the new
    // id in `to`.
    engine.restart();
    expect(await engine.run(sessionId, 'go on').done()).toMatchObject({ reason: 'success' });
    const compact = { type: 'session.compact', sessionId, directive: null } as const;
    const { to, error } = await engine.ask(compact, 'session.continued');
    expect(error).toBeNull();
    expect(await engine.run(to, 'and now?').done()).toMatchObject({ reason: 'success' });

    // None was refused.
    const asked = models.requests.filter(({ path }) => path === '/v1/messages');
    expect(asked.filter(({ kind }) => kind === null)).toEqual([]);
    expect(isLeftOut).toBe(isFilled);
    // The model reads which files they are, and nobody else.
    expect(first!.body.messages[0].content.slice(1, 4)).toMatchObject([
      { text: prompt },
      { text: photos[0]!.source },
      { type: 'image' },
    ]);
    const { sessions } = await engine.ask({ type: 'sessions.list' }, 'sessions.rows');
    // The title and the user's items below hold only what was typed, without the lines that name
    // the images. "and now?" is missing there because it went to the continued session.
    expect(sessions.find(({ id }) => id === sessionId)!.title).toBe(prompt);
    const { view } = await engine.ask({ type: 'session.open', sessionId }, 'session.view');
    const said = view!.items.filter(({ kind }) => kind === 'user');
    expect(said).toMatchObject([{ text: prompt }, { text: 'go on' }]);
  },
  20_000 + steps * 500,
);

test('what a compaction says of images that it has left out is no word of the user', async () => {
  engine = await TestEngine.start({ prepareImage: async () => image });
  const { models, dataDir } = engine;
  const row = { id: 'practice-mini', provider: 'anthropic', baseUrl: models.url, key: 'k' } as const;
  upsertModelRow(join(dataDir, 'settings.json'), { ...row, contextWindow: 32_000 });
  const sessionId = await engine.newSession('default', row.id);
  // Twenty images, each of the ten twice, so that some have to be left out of this window.
  const run = engine.run(sessionId, 'look', { images: [...photos, ...photos] });
  await run.done();
  expect(run.all('notice')).toMatchObject([{ text: expect.stringMatching(/이미지 중 \d+개를 빼고/) }]);
  const compact = { type: 'session.compact', sessionId, directive: null } as const;
  const { to } = await engine.ask(compact, 'session.continued');
  const { view } = await engine.ask({ type: 'session.open', sessionId: to! }, 'session.view');
  // One item of the user, for "look". Words about left-out images would show up as a second one if
  // they were taken for a prompt.
  expect(view!.items.map(({ kind }) => kind)).toEqual(['user', 'images', 'answer']);
});

test('an image that the service refuses ends no session: it is left out from then on, and the user is told', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  // Five replies for five requests: the refused one, its repetition, and one for each of the three
  // later looks.
  engine.models.script([
    { status: 400, message: 'Could not process image' },
    ...['one', 'two', 'three', 'four'].map(text => ({ text })),
  ]);
  const told: string[][] = [];
  const look = async (sessionId: string, images: typeof photos = []) => {
    const run = engine.run(sessionId, 'look', { images });
    expect(await run.done()).toMatchObject({ reason: 'success' });
    told.push(run.all('notice').map(({ text }) => text));
  };
  await look(id, photos.slice(0, 2));
  await look(id);
  engine.restart();
  const copy = await engine.ask({ type: 'session.fork', sessionId: id }, 'session.view');
  await look(copy.view!.id);
  // He may try it once more.
  await look(copy.view!.id, photos.slice(1, 2));
  const isTold = [expect.stringContaining('받지 않는 이미지를 빼고')];
  // Only the looks that bring images along have a notice. The second look and the first one in the
  // copy say nothing of what was left out before.
  expect(told).toEqual([isTold, [], [], isTold]);
  // Splitting at the marker gives one piece more than there are images.
  const sent = engine.models.requests.map(
    ({ body }) => JSON.stringify(body).split('"type":"image"').length - 1,
  );
  // The first request has both images and is refused; the next goes out with one. The last look
  // adds a photo, and still only one image is sent.
  expect(sent).toEqual([2, 1, 1, 1, 1]);
});

test('of each message that holds too many images the user hears once', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession();
  const refused = { status: 400, message: 'Too much media: 0 document pages + 2 images > 1' };
  // Only the first request is refused. The second message calls a tool and so takes more than one
  // request, but its notice must not be repeated with each.
  engine.models.script([refused, { text: 'one' }, { tool: 'Glob', input: { pattern: '*' } }]);
  const told: number[] = [];
  for (const images of [photos.slice(0, 2), photos.slice(2, 4), []]) {
    const run = engine.run(id, 'look', { images });
    await run.done();
    told.push(run.all('notice').filter(({ text }) => text.includes('이미지 중 1개를 빼고')).length);
  }
  expect(told).toEqual([1, 1, 0]);
});
