/*
 * Sets up sessions that send each other requests through a practice dispatch service, with the
 * model's answers scripted beforehand. `pair` gives two sessions of one group and `leaderOf` a
 * lone one for a product; both wrap them with `unseen`, which starts runs and reads what reaches
 * the model. The remaining helpers build scripted answers or take the id out of a prompt.
 */
import { execFileSync } from 'node:child_process';
import { expect, onTestFinished } from 'vitest';
import { type DispatchService, startDispatchService } from '../practice/dispatch-service/server.ts';
import type { Answer } from '../practice/model-server/steps.ts';
import type { Unasked } from '../src/shared/messages/fields.ts';
import { groupOfTwo, onComputer } from './dispatch-computer.ts';

export const done: Answer = [{ text: 'All is well.' }];
/**
 * The second step waits for a promise that never settles, so the run goes on until something stops
 * it.
 */
export const endless: Answer = [{ text: 'so' }, { until: new Promise(() => {}) }];
/**
 * Throws when the prompt does not begin with a request, which fails the test at that place.
 */
export const idIn = (prompt: string) => /^<dispatch-request id="([^"]+)"/.exec(prompt)![1];
export const sends = (input: object): Answer => [{ tool: 'WorkgroupSend', input: { body: '…', ...input } }];

export async function service(): Promise<DispatchService> {
  const started = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => started.close());
  return started;
}

/** Nobody looks at the session, and it does what it is given. */
export function unseen(computer: Awaited<ReturnType<typeof onComputer>>, sessionId: string) {
  const { engine } = computer;
  // How many of the computer's inputs `given` has handed out; each call waits for the next one.
  let read = 0;
  const begin = (prompt: string, ...answers: Answer[]) => {
    // The answers must be in place before the run starts and asks for them.
    engine.models.script(answers);
    return engine.run(sessionId, prompt, { hidden: true });
  };
  /** A run that reads what it was asked meanwhile, and does not answer. */
  const joined = async (ask: () => Promise<unknown>, unasked?: Unasked) => {
    let goOn = () => {};
    const isAsked = new Promise<void>(resolve => (goOn = resolve));
    const looks = { tool: 'Glob', input: { pattern: '*' } };
    // The model waits, then calls a tool. That call makes the run go on to another step, for which
    // `done` is the answer.
    engine.models.script([[{ until: isAsked }, looks], done]);
    const run = engine.run(sessionId, 'look around', unasked ? { unasked } : {});
    await ask();
    // The model is let go only once the request is in the queue; otherwise the run could end
    // before it arrived.
    await run.until('queue');
    goOn();
    await run.done();
  };
  return {
    ...{ engine, begin, joined, sessionId, call: computer.call },
    /** Whether each of its calls has failed. */
    work: async (...given: Parameters<typeof begin>) => {
      const run = begin(...given);
      await run.done();
      return run.all('tool_end').map(({ isError }) => isError);
    },
    given: async () => {
      const text = await engine.until(() => computer.inputs()[read]);
      read += 1;
      return text;
    },
    startAgain: async () => {
      await computer.leave();
      await computer.comeBack(sessionId);
      // Being back does not mean that the session is known yet, so this waits until the state
      // shows one.
      await expect.poll(() => computer.state()?.session).toBeTruthy();
    },
  };
}

/** An orchestrator and a tester in one group, each on a computer of its own. */
export async function pair(intervalMs = 300) {
  const dispatch = await service();
  const { lead, leader, member, worker, id } = await groupOfTwo(dispatch, {}, { intervalMs });
  // `to` is the role of the other side, so each `ask` goes to its partner.
  const side = (computer: typeof lead, sessionId: string, to: string) => ({
    ...unseen(computer, sessionId),
    ask: (title: string) => computer.call({ call: 'wgSend', id, to, title, body: '부탁합니다.' }),
  });
  const sides = { lead: side(lead, leader, 'tester'), member: side(member, worker, 'orchestrator') };
  return { dispatch, group: id, ...sides };
}

/** The only session of a folder with a repository of that name. */
export async function leaderOf(dispatch: DispatchService, product: string) {
  const computer = await onComputer(dispatch);
  const { engine, online } = computer;
  execFileSync('git', ['init', '-q', engine.folder]);
  const origin = `https://git.example.com/team/${product}.git`;
  // The remote's last part carries the product's name, and the wait below looks for it under the
  // user: "shop" becomes "alice/shop".
  execFileSync('git', ['-C', engine.folder, 'remote', 'add', 'origin', origin]);
  const sessionId = await online();
  engine.controller.handle({ type: 'workgroup.command', sessionId, sub: 'create', args: '--solo' });
  await expect.poll(() => dispatch.orchestrators.products.has(`alice/${product}`)).toBe(true);
  return unseen(computer, sessionId);
}
export const writes = (product: string, title: string, asked?: string, hop?: number): Answer => {
  const reply = asked && { kind: 'reply', reply_to: /^<orchestrator-request id="([^"]+)"/.exec(asked)![1] };
  // The reply is spread last, so with `asked` its kind replaces 'request' and `reply_to` carries
  // the id from that prompt.
  const input = { to: { product }, kind: 'request', hop, title, body: '…', ...(reply || {}) };
  return [{ tool: 'mcp__dispatch-orch__orch_send', input }];
};
