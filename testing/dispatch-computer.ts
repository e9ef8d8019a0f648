import { randomBytes } from 'node:crypto';
import { onTestFinished } from 'vitest';
import type { DispatchService } from '../practice/dispatch-service/server.ts';
import type { DispatchState } from '../src/shared/dispatch/records.ts';
import type { DispatchCall } from '../src/shared/messages/page-requests.ts';
import { TestEngine } from './engine.ts';

/** An engine on a computer of its own: with a data folder, keys and a home, signed in to the service. */
export async function onComputer({ url }: DispatchService, more: object = {}) {
  const [kem_private, sign_seed] = [0, 1].map(() => randomBytes(32).toString('base64url'));
  const orchestrators = { name: 'dispatch-orch', url: `${url}/orch`, auth: 'org' };
  const engine = await TestEngine.start(
    {
      requestToken: async () => 'alice',
      requestE2eKey: async () => JSON.stringify({ suite: 'oru-e2e-1', kem_private, sign_seed }),
      dispatchIntervalMs: 300,
    },
    {
      session_remote: true,
      mcp_servers: [{ name: 'dispatch', url, auth: 'org', dispatch: true }, orchestrators],
      ...more,
    },
  );
  onTestFinished(() => engine.close());
  engine.controller.setAccount({
    type: 'host.account',
    models: [],
    defaultModel: null,
    signedIn: true,
    server: 'personal',
    serverName: null,
    apiUrl: null,
  });
  await engine.until(() =>
    engine.outputs.some(
      output => output.type === 'mcp.view' && output.state.servers[0]?.state === 'connected',
    ),
  );
  let count = 0;
  const call = async (given: DispatchCall) => {
    count += 1;
    const requestId = `d${count}`;
    engine.controller.handle({ type: 'dispatch.call', requestId, ...given });
    const { value, error } = (await engine.until(() =>
      engine.outputs.find(output => output.type === 'dispatch.result' && output.requestId === requestId),
    )) as unknown as { value: unknown; error: string | null };
    if (error !== null) throw new Error(error);
    return value as { [key: string]: unknown };
  };
  const state = () =>
    engine.outputs.findLast(output => output.type === 'dispatch.state')?.state as unknown as DispatchState;
  const online = async (persona?: string) => {
    const sessionId = await engine.newSession('bypassPermissions');
    if (persona) await engine.ask({ type: 'persona.set', sessionId, name: persona }, 'persona.view');
    await engine.until(() => state()?.link === 'online' && state().session !== null);
    return sessionId;
  };
  return { engine, call, state, online };
}
