import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { DispatchService } from '../practice/dispatch-service/server.ts';
import { E2eDeviceKeys } from '../src/engine/dispatch/e2e/device-keys.ts';
import type { DispatchState } from '../src/shared/dispatch/records.ts';
import type { DispatchCall } from '../src/shared/messages/page-requests.ts';
import { TestEngine } from './engine.ts';

type Computer = { dataDir: string; keys: () => E2eDeviceKeys };
const computers = new WeakMap<DispatchService, Set<Computer>>();

/** The user of this computer has said yes to that other one. */
function introduce({ dataDir }: Computer, { keys }: Computer): void {
  const file = join(dataDir, 'e2e-peers.json');
  const known = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  const { device, public: published } = keys();
  writeFileSync(file, JSON.stringify({ ...known, [device]: published }));
}

/**
 * An engine on a computer of its own: with a data folder, keys and a home, signed in to the service. It has worked with
 * the service's other computers before, unless it `isNew`. In the `home` of another one it is a program beside that.
 */
export async function onComputer(
  service: DispatchService,
  more: object = {},
  { isNew = false, intervalMs = 300, home = '' } = {},
) {
  const { url } = service;
  const [kem_private, sign_seed] = [0, 1].map(() => randomBytes(32).toString('base64url'));
  const record = JSON.stringify({ suite: 'oru-e2e-1', kem_private, sign_seed });
  const orchestrators = { name: 'dispatch-orch', url: `${url}/orch`, auth: 'org' };
  const engine = await TestEngine.start(
    {
      requestToken: async () => 'alice',
      requestE2eKey: async () => record,
      dispatchIntervalMs: intervalMs,
      trashSession: async () => {},
      ...(home ? { meetingHome: home } : {}),
    },
    {
      session_remote: true,
      mcp_servers: [{ name: 'dispatch', url, auth: 'org', dispatch: true }, orchestrators],
      ...more,
    },
  );
  onTestFinished(() => engine.close());
  /** Again after each start. */
  const signIn = () =>
    engine.controller.setAccount({
      type: 'host.account',
      models: [],
      defaultModel: null,
      signedIn: true,
      server: 'personal',
      serverName: null,
      apiUrl: null,
    });
  signIn();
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
  /** What was given to sessions here that nobody had typed, since the first start. */
  const inputs = () =>
    engine.outputs.flatMap(output => (output.type === 'remote.input' ? [output.text] : []));
  const online = async (persona?: string) => {
    const sessionId = await engine.newSession('bypassPermissions');
    if (persona) await engine.ask({ type: 'persona.set', sessionId, name: persona }, 'persona.view');
    await engine.until(() => state()?.link === 'online' && state().session !== null);
    if (!isNew) meetOthers();
    return sessionId;
  };
  /** The application ends, as at a quit. */
  const leave = async () => {
    engine.controller.cancelAll();
    await engine.controller.closeServers(1_000);
  };
  /** It starts again, and the user opens the session. */
  const comeBack = async (sessionId: string) => {
    engine.restart();
    signIn();
    await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  };
  const own: Computer = {
    dataDir: engine.dataDir,
    keys: () => E2eDeviceKeys.parse(readFileSync(join(engine.dataDir, 'device-id'), 'utf8').trim(), record),
  };
  const meetOthers = () => {
    const others = computers.get(service) ?? new Set();
    computers.set(service, others.add(own));
    for (const other of others) {
      if (other === own) continue;
      introduce(own, other);
      introduce(other, own);
    }
  };
  return { engine, call, state, inputs, online, signIn, leave, comeBack };
}

/** An orchestrator and a tester in one group, each on a computer of its own. */
export async function groupOfTwo(
  service: DispatchService,
  testerSettings: object = {},
  options?: Parameters<typeof onComputer>[2],
) {
  const lead = await onComputer(service, {}, options);
  const member = await onComputer(service, testerSettings, options);
  const [leader, worker] = [await lead.online('orchestrator'), await member.online('tester')];
  const members = [{ clientKind: 'oru-windows', sessionId: worker }];
  const { groups } = await lead.call({ call: 'wgCreate', members });
  const [{ id }] = groups as unknown as [{ id: string }];
  /** Of the whole group, or of whoever has that role in it. */
  const ask = (title: string, to?: string) =>
    lead.call({ call: 'wgSend', id, title, body: '부탁합니다.', ...(to ? { to } : {}) });
  return { lead, leader, member, worker, id, ask };
}
