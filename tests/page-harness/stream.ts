// Measures how smoothly a long answer streams in and how fast a long session opens:
//   npx esbuild tests/page-harness/stream.ts --bundle --platform=node --packages=external --format=esm --outfile=.cache/stream.mjs && node .cache/stream.mjs
import type { ViewItem } from '../../src/shared/messages/views.ts';
import { longAnswer, model, models, session, sessionView, shown } from './fixtures.ts';
import { startHarness } from './harness.ts';

const harness = await startHarness();
const oru = await harness.open();
await oru.engineState({ kind: 'ready', protocol: 67 });
await oru.say(models(model('practice-1')), {
  type: 'sessions.rows',
  sessions: [session('a', '긴 대화', { open: true })],
});

const items = Array.from({ length: 300 }, (_, at): ViewItem[] => {
  if (at % 3 === 0) return [{ kind: 'user', text: `질문 ${at}` }];
  if (at % 3 === 1)
    return [
      {
        kind: 'tool',
        id: `t${at}`,
        name: 'Read',
        summary: 'a.ts',
        isError: false,
        preview: 'x\n'.repeat(200),
        lines: 200,
      },
    ];
  return [{ kind: 'answer', text: longAnswer }];
}).flat();
const opened = await oru.page.evaluate(
  async output => {
    const start = performance.now();
    (window as unknown as { fake: { output(value: unknown): void } }).fake.output(output);
    const script = performance.now() - start;
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    return { script, painted: performance.now() - start };
  },
  shown(sessionView('a', items)),
);
console.log('a session of 300 rows opens in ms', opened);

await oru.page.fill('#prompt', '길게 써 줘');
await oru.page.press('#prompt', 'Enter');
const start = (await oru.requests()).find(request => request.type === 'run.start')!;
const frames = await oru.page.evaluate(
  async ([runId, text]) => {
    const fake = (window as unknown as { fake: { output(value: unknown): void } }).fake;
    const times: number[] = [];
    const costs: number[] = [];
    let last = performance.now();
    for (let at = 0; at < text.length; ) {
      const began = performance.now();
      // Some tokens a frame, as a quick model sends them.
      for (let token = 0; token < 8 && at < text.length; token += 1, at += 6) {
        fake.output({ type: 'run.event', runId, event: { kind: 'text', delta: text.slice(at, at + 6) } });
      }
      await new Promise(done => requestAnimationFrame(done));
      costs.push(performance.now() - began);
      times.push(performance.now() - last);
      last = performance.now();
    }
    times.sort((a, b) => a - b);
    const share = (part: number) => Math.round(times[Math.floor(times.length * part)]! * 10) / 10;
    return {
      count: times.length,
      median: share(0.5),
      p95: share(0.95),
      p99: share(0.99),
      worst: times.at(-1),
    };
  },
  [start.runId, Array(40).fill(longAnswer).join('\n\n')] as const,
);
console.log('frames in ms while 45,000 characters stream in below them', frames);
await harness.close();
