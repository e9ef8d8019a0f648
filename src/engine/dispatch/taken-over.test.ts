import { expect, onTestFinished, test } from 'vitest';
import { startDispatchService } from '../../../practice/dispatch-service/server.ts';
import { onComputer } from '../../../testing/dispatch-computer.ts';

/** An orchestrator and a tester in one group; nobody looks at the tester. */
async function pair() {
  const dispatch = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => dispatch.close());
  const [lead, member] = [await onComputer(dispatch), await onComputer(dispatch)];
  await lead.online('orchestrator');
  const worker = await member.online('tester');
  const members = [{ clientKind: 'oru-windows', sessionId: worker }];
  const { groups } = await lead.call({ call: 'wgCreate', members });
  const [{ id }] = groups as unknown as [{ id: string }];
  const given = async ({ engine }: typeof lead) =>
    (await engine.until(() => engine.outputs.findLast(output => output.type === 'remote.input'))).text;
  return { dispatch, lead, member, worker, id, given };
}

test('an answer that was not sent is none: whoever has asked hears of the end', async () => {
  const { lead, member, worker, id, given } = await pair();
  await lead.call({ call: 'wgSend', id, to: 'tester', title: '시험', body: '돌려 주세요.' });
  const request = await given(member);
  const reply_to = /id="([^"]+)"/.exec(request)![1];
  const reply = { reply_to, to: 'somebody else', title: '끝', body: '통과' };
  member.engine.models.script([[{ tool: 'WorkgroupSend', input: reply }], [{ text: 'All is well.' }]]);
  const run = member.engine.run(worker, request, { hidden: true });
  await run.done();
  expect(run.all('tool_end')).toMatchObject([{ isError: true }]);
  expect(await given(lead)).toMatch(/답 없이 끝난 요청: 시험\n\n.*All is well\./);
});
