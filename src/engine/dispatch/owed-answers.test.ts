/*
 * Checks that whoever hands a request to a group member hears back from it, even when the dispatch
 * service or the model fails on the way. A lead sends requests through a practice service, the
 * tester's model plays scripted answers, and the tests compare what reaches the lead. One pair of
 * engines lives through a whole test, so the list of answers keeps growing and each check names
 * all of them in order.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startDispatchService } from '../../../practice/dispatch-service/server.ts';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { groupOfTwo } from '../../../testing/dispatch-computer.ts';
import { requestsIn } from '../../../testing/requests-in.ts';
import { SessionStore } from '../sessions/store.ts';

const busy: Answer = [{ status: 503 }];
const noKey: Answer = [{ status: 401 }];
const done: Answer = [{ text: 'done' }];
/**
 * Title, blank line and body, in the form that answers() cuts out of the lead's prompts.
 */
const report = '끝\n\n통과';
const reportOn = (request: string): Answer => {
  // Each request has its own id, so the scripted reply can only be built once the prompt is there.
  const { requestId } = requestsIn(request)[0]!;
  return [{ tool: 'WorkgroupSend', input: { reply_to: requestId, title: '끝', body: '통과' } }];
};

/** An orchestrator and a tester in one group; nobody looks at the tester. */
async function pair() {
  const dispatch = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => dispatch.close());
  const { lead, member, worker, id } = await groupOfTwo(dispatch);
  const { engine } = member;
  return {
    ...{ dispatch, member, worker },
    /** The next request that the tester is given. */
    ask: async () => {
      // Counted before sending, so that the wait below is for the new prompt and not for one that
      // was there already.
      const before = member.inputs().length;
      await lead.call({ call: 'wgSend', id, to: 'tester', title: '시험', body: '돌려 주세요.' });
      return engine.until(() => member.inputs()[before]);
    },
    work: (prompt: string, ...answers: Answer[]) => {
      // The script has to be in place before the run makes its first model call.
      engine.models.script(answers);
      return engine.run(worker, prompt, { hidden: true });
    },
    /** All answers that the orchestrator has, once there are that many. */
    answers: async (count: number) => {
      await lead.engine.until(() => lead.inputs().length >= count);
      // Takes a one-line title and a one-line body; any other shape finds no match and throws.
      return lead.inputs().map(text => /\ntitle: (.*\n\n.*)\n<\/dispatch-request>/.exec(text)![1]);
    },
  };
}

test('a report that finds the service away is kept, and goes out once when that is back', async () => {
  const { dispatch, ask, work, answers } = await pair();
  const request = await ask();
  dispatch.away = true;
  const run = work(request, reportOn(request), done);
  await run.done();
  // The tool call counts as done although the service is away, so the model has no error to react
  // to.
  expect(run.all('tool_end')).toMatchObject([{ isError: false }]);
  dispatch.away = false;
  expect(await answers(1)).toEqual([report]);
  const next = await ask();
  await work(next, reportOn(next), done).done();
  // A second copy of the first report, sent meanwhile, would show up here as an extra entry.
  expect(await answers(2)).toEqual([report, report]);
});

test('work for others outlasts a busy service, and whoever has asked hears when it is given up', async () => {
  const { dispatch, member, worker, ask, work, answers } = await pair();
  const first = await ask();
  // Four refusals with 503 are outlasted and the fifth call sends the report. The 401 after that
  // ends the run badly, but the lead has its answer and gets no notice of failure on top.
  await work(first, busy, busy, busy, busy, reportOn(first), noKey).done();
  expect(await answers(1)).toEqual([report]);

  const second = await ask();
  dispatch.away = true;
  // The run fails while the service is away too, so the notice itself has to wait until that is
  // back.
  await work(second, noKey).done();
  dispatch.away = false;
  const failed = expect.stringMatching(/^하지 못한 요청: 시험\n\n못 했습니다: API 키가 맞지 않습니다/);
  expect(await answers(2)).toEqual([report, failed]);

  await work(await ask(), [{ text: 'All is well.' }]).done();
  const silent = expect.stringMatching(/^답 없이 끝난 요청: 시험\n\n.*All is well\.$/);
  expect(await answers(3)).toEqual([report, failed, silent]);

  // The application ends in the middle of it, and the next start goes on.
  const { engine } = member;
  // The second step never resolves, which holds the run open after its first text.
  const run = work(await ask(), [{ text: 'so' }, { until: new Promise(() => {}) }]);
  await run.until('text');
  await member.leave();
  const store = new SessionStore(engine.dataDir);
  // Written straight into the store while the member is gone, so that its next start finds a
  // session that was cut off.
  store.writeMeta({ ...store.meta(worker), cut_off: true, confined: true });
  await member.comeBack(worker);
  await work('go on', noKey).done();
  expect(await answers(4)).toEqual([report, failed, silent, failed]);
});
