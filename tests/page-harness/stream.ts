// Measures how fast a long session opens, and how smoothly the rest of it and a long answer come in while somebody types:
//   npx esbuild tests/page-harness/stream.ts --bundle --platform=node --packages=external --format=esm --outfile=.cache/stream.mjs && node .cache/stream.mjs
import type { ViewItem } from '../../src/shared/messages/views.ts';
import { longAnswer, model, models, session, sessionView, shown } from './fixtures.ts';
import { startHarness } from './harness.ts';

/**
 * Counts rows and not questions: a round gives four, so these are 1,500 rounds, numbered from 0 to
 * 1,499.
 */
const rows = 6_000;
const answerLength = 100_000;

const harness = await startHarness();
const oru = await harness.open();
await oru.engineState({ kind: 'ready', protocol: 67 });
await oru.say(models(model('practice-1')), {
  type: 'sessions.rows',
  sessions: [session('a', '긴 대화', { open: true })],
});

const call = { kind: 'tool', summary: 'src/auth/login.ts', isError: false } as const;
const round = (at: number): ViewItem[] => [
  { kind: 'user', text: `질문 ${at}` },
  { ...call, id: `r${at}`, name: 'Read', preview: 'const a = 1;\n'.repeat(150), lines: 150 },
  { ...call, id: `e${at}`, name: 'Edit', preview: 'edited src/auth/login.ts at line 3', lines: 1 },
  { kind: 'answer', text: longAnswer.slice(0, 700) },
];
const items = Array.from({ length: rows / 4 }, (_, at) => round(at)).flat();

type Fake = { fake: { output(value: unknown): void } };

const opened = await oru.page.evaluate(
  async ([output, last]) => {
    const frames: number[] = [];
    const start = performance.now();
    (window as unknown as Fake).fake.output(output);
    // A timeout set within a frame callback runs after that frame is handled, so the time taken
    // next includes laying out and drawing it.
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    const painted = performance.now() - start;
    // The end of the session is shown first and the older rows come in above it. All is there when
    // the first question in the document is the oldest, and each turn of the loop measures one
    // frame until then.
    for (let before = performance.now(); document.querySelector('.msg.user')!.textContent !== last; ) {
      await new Promise(done => requestAnimationFrame(done));
      frames.push(performance.now() - before);
      before = performance.now();
    }
    // Sorted as numbers, since a plain sort would compare them as text. Half the length then gives
    // the median: of five frames the one at index 2. If all rows came at once there are no frames,
    // and median and worst are undefined.
    frames.sort((a, b) => a - b);
    const all = Math.round(performance.now() - start);
    return { painted, all, median: frames[frames.length >> 1], worst: frames.at(-1) };
  },
  [shown(sessionView('a', items)), '질문 0'] as const,
);
console.log(
  `a session of ${rows} rows, in ms until its end is seen, until all is there, and frames between`,
  opened,
);

await oru.page.fill('#prompt', '길게 써 줘');
await oru.page.press('#prompt', 'Enter');
const start = (await oru.requests()).find(request => request.type === 'run.start')!;
const text = Array(Math.ceil(answerLength / longAnswer.length))
  .fill(longAnswer)
  .join('\n\n');
/**
 * Not awaited here, because the typing below has to happen while the answer streams in.
 */
const streaming = oru.page.evaluate(
  async ([runId, answer]) => {
    const { fake } = window as unknown as Fake;
    const frames: number[] = [];
    const keys: number[] = [];
    document.getElementById('prompt')!.addEventListener('keydown', event => {
      // The time stamp of the event and performance.now count from the same start, so the
      // difference runs from the key to the end of the frame that follows it.
      requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - event.timeStamp)));
    });
    let last = performance.now();
    for (let at = 0; at < answer.length; ) {
      // Some tokens a frame, as a quick model sends them.
      for (let token = 0; token < 8 && at < answer.length; token += 1, at += 6) {
        fake.output({ type: 'run.event', runId, event: { kind: 'text', delta: answer.slice(at, at + 6) } });
      }
      await new Promise(done => requestAnimationFrame(done));
      frames.push(performance.now() - last);
      last = performance.now();
    }
    const summary = (times: number[]) => {
      times.sort((a, b) => a - b);
      // Picks from the sorted times and rounds to a tenth: of 200 times, 0.99 takes index 198, the
      // second slowest.
      const share = (part: number) => Math.round(times[Math.floor(times.length * part)]! * 10) / 10;
      return { count: times.length, median: share(0.5), p99: share(0.99), worst: times.at(-1) };
    };
    return { frames: summary(frames), keys: summary(keys) };
  },
  [start.runId, text] as const,
);
let ended = false;
/**
 * The flag is set on failure too. Otherwise the typing would never stop, and the error would not
 * be seen when the result is awaited.
 */
const measured = streaming.finally(() => {
  ended = true;
});
// Each pass types four characters, 60 ms apart, and looks at the flag again only after them.
while (!ended) await oru.page.keyboard.type('가나다 ', { delay: 60 });
console.log(
  `while an answer of ${text.length} characters streams in, ms of a frame and from key to picture`,
  await measured,
);
await harness.close();
