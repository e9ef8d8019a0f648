// Measures what the page works for one frame of an answer, near the end of 100,000 characters of each kind:
//   npx esbuild tests/page-harness/long-answers.ts --bundle --platform=node --packages=external --format=esm --outfile=.cache/long.mjs && node .cache/long.mjs
import { longAnswer, showSessions } from './fixtures.ts';
import { startHarness } from './harness.ts';

const length = 100_000;
const frames = 80;
const frameChars = 48;

/**
 * Lines are added until the length is reached and the rest is cut off, so the last line may end
 * halfway. The heads of the code and the table come on top of the 100,000 characters.
 */
const repeated = (line: (at: number) => string, gap = '\n') => {
  let text = '';
  for (let at = 0; text.length < length; at += 1) text += line(at) + gap;
  return text.slice(0, length);
};
const prose = '인증이 실패하면 서버는 401로 답하고, 화면에는 무엇을 해야 하는지 **짧게** 씁니다. ';

const kinds: { [kind: string]: string } = {
  mixed: repeated(() => longAnswer, '\n\n'),
  paragraphs: repeated(() => prose.repeat(4), '\n\n'),
  'one paragraph': repeated(() => prose, ''),
  'one paragraph of lines': repeated(() => prose),
  code: `\`\`\`ts\n${repeated(at => `export const value${at} = compute(${at}, 'text'); // 값 ${at}`)}`,
  list: repeated(at => `${at % 3 === 2 ? '   ' : ''}- \`src/file${at}.ts\`: ${prose}`),
  table: `| 파일 | 상태 | 설명 |\n|---|:-:|---|\n${repeated(at => `| src/file${at}.ts | ${at} | ${prose} |`)}`,
  quote: repeated(() => `> ${prose}`),
  noise: repeated(at => `$x_{${at}}^2 * y_${at} = \\frac{a_${at}}{b*c} [${at}](`, ' '),
  'no blanks': repeated(at => `${at}`, ''),
};

const wanted = process.argv.slice(2);
const harness = await startHarness();
for (const [kind, text] of Object.entries(kinds)) {
  // Names given on the command line choose the kinds; without any, all are measured.
  if (wanted.length > 0 && !wanted.includes(kind)) continue;
  const oru = await harness.open();
  await showSessions(oru, 'a');
  await oru.page.fill('#prompt', '길게 써 줘');
  await oru.page.press('#prompt', 'Enter');
  const { runId } = (await oru.requests()).find(request => request.type === 'run.start')!;
  const measure = await oru.page.context().newCDPSession(oru.page);
  // Thread ticks count the time the thread has run, not the time that passes while it waits.
  await measure.send('Performance.enable', { timeDomain: 'threadTicks' });
  const worked = async () => {
    const { metrics } = await measure.send('Performance.getMetrics');
    // The durations come in seconds; the result is in milliseconds.
    const of = (name: string) => metrics.find(metric => metric.name === name)!.value * 1000;
    return { task: of('TaskDuration'), script: of('ScriptDuration'), layout: of('LayoutDuration') };
  };
  const say = async (delta: string) => {
    await oru.run(runId, { kind: 'text', delta });
    // The timer is set within the frame's callback, so the script waits past that callback and
    // gives the frame's layout room to happen before the counters are read.
    await oru.page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))));
  };

  // The last 80 × 48 = 3,840 characters are kept for measuring. Of 100,000 that leaves 96,160,
  // written in steps of 5,000 with a last one of 1,160; `Math.min` keeps that step from reaching
  // into the measured part.
  const measured = text.length - frames * frameChars;
  for (let at = 0; at < measured; at += 5_000) await say(text.slice(at, Math.min(at + 5_000, measured)));
  const times: Awaited<ReturnType<typeof worked>>[] = [];
  // The counters only grow, so a frame's share is the difference to the reading before it.
  let before = await worked();
  for (let at = measured; at < text.length; at += frameChars) {
    await say(text.slice(at, at + frameChars));
    const now = await worked();
    times.push({
      task: now.task - before.task,
      script: now.script - before.script,
      layout: now.layout - before.layout,
    });
    before = now;
  }
  const summary = (['task', 'script', 'layout'] as const).map(name => {
    const sorted = times.map(time => time[name]).sort((a, b) => a - b);
    // Of 80 sorted values, index 40 is the upper of the two in the middle.
    return `${name} ${sorted[sorted.length >> 1]!.toFixed(1)} / ${sorted.at(-1)!.toFixed(1)}`;
  });
  console.log(`${kind.padEnd(24)} ms of a frame, median / worst: ${summary.join(' · ')}`);
  await oru.close();
}
await harness.close();
