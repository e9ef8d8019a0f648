/*
 * Checks what a session is told of earlier sessions in its folder, and for which model service.
 * Each test starts an engine with auto memory on, speaks through say, and reads the first text of
 * the last request, where the digest of other sessions stands. The tests follow that text through
 * deletion, a change of service and compaction, and check that it stays the same where nothing
 * forces a new one. The steps build on each other, since each finished run may change what the
 * next session is told.
 */
import { readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import { autoMemoryDir } from '../../node/memory-folder.ts';
import { orchestratorTurnTitle } from '../../shared/text/request-fence.ts';
import type { EngineDeps } from '../deps.ts';
import { readHandoverEntries, writeHandover } from '../workgroups/folders/handover.ts';
import { autoMemoryBlock } from './memory/auto-memory.ts';

async function start(deps: Partial<EngineDeps> = {}) {
  const engine = await TestEngine.start(deps, { auto_memory: { enabled: true } });
  onTestFinished(() => engine.close());
  /** Gives what stands in front of the session's first prompt. */
  const say = async (sessionId: string, prompt: string, model = 'practice-1'): Promise<string> => {
    expect(await engine.run(sessionId, prompt, { model }).done()).toMatchObject({ error: null });
    const { messages } = engine.models.requests.at(-1)!.body as {
      messages: { content: { text: string }[] }[];
    };
    // The whole conversation is sent with each request, so the first message can be read again
    // after any later prompt.
    return messages[0]!.content[0]!.text;
  };
  const { url } = engine.models;
  const signIn = (server: 'personal' | 'organization') => {
    const hosted = { id: 'practice-mini', baseUrl: url, endpoint: url, protocol: 'anthropic' } as const;
    engine.controller.setAccount({
      ...{ type: 'host.account', signedIn: true, server, serverName: null, apiUrl: null },
      models: [{ ...hosted, contextWindow: null, vision: null }],
      defaultModel: null,
    });
    return 'practice-mini';
  };
  /** Each makes its service the one to choose, and gives its model. */
  const services = {
    // It signs in as well, but gives the model practice-1 instead of the hosted one. The sign-in
    // changes the engine's account, so a service must be chosen just before its model is used.
    own: () => {
      signIn('personal');
      return 'practice-1';
    },
    personal: () => signIn('personal'),
    organization: () => signIn('organization'),
  };
  return { engine, say, services };
}

/** Every file in there that has the word. */
const filesWith = (word: string, folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(name => {
    const path = join(folder, name);
    return statSync(path).isFile() && readFileSync(path, 'utf8').includes(word);
  });

test('what was said in a deleted session is told and kept nowhere else', async () => {
  // The function reads engine only when a session is deleted. By then the destructuring below has
  // given it its value.
  const trashSession = async (id: string) =>
    renameSync(join(engine.dataDir, 'sessions', id), join(engine.base, 'bin'));
  const { engine, say } = await start({ trashSession });
  const [deleted, kept, before, after] = [
    await engine.newSession(),
    await engine.newSession(),
    await engine.newSession(),
    await engine.newSession(),
  ];
  // Nothing was said in this folder before, so there is no digest yet. This text without names is
  // what the check with the first rules relies on later.
  expect(await say(before, 'hello')).not.toContain('auto memory');
  for (const [id, prompt] of [
    [deleted, '퇴사 통보'],
    [kept, '보고서'],
  ] as const) {
    await say(id, prompt);
    await say(id, 'go on');
    writeHandover(engine.base, engine.folder, id, prompt);
  }
  const told = await say(after, 'hello');
  // The session that spoke last stands first: kept ran after deleted, so its line comes before the
  // other.
  expect(told).toMatch(/\nDigest files: .*— 보고서\n.*— 퇴사 통보\n/s);

  engine.controller.handle({ type: 'session.delete', sessionId: deleted });
  // The deletion is answered by events, so the test waits until the latest list of sessions no
  // longer has the id before it looks at the files.
  await engine.until(() => {
    const rows = engine.outputs.findLast(output => output.type === 'sessions.rows');
    return rows?.sessions.every(({ id }) => id !== deleted);
  });
  const inBin = (name: string) => name.startsWith('bin');
  expect(filesWith('퇴사', engine.base).filter(name => !inBin(name))).toEqual([]);
  // What belongs to the kept session must survive the cleaning: one file of the memory and one of
  // the handover still have its word.
  expect(filesWith('보고서', engine.base).filter(name => /MEMORY|handover/.test(name))).toHaveLength(2);

  // Only a text that names it is made anew, and once: the service reads the others from its cache.
  const rules = join(engine.folder, 'AGENTS.md');
  writeFileSync(rules, 'first rules');
  // The first message of this session names no deleted session, so the cached text is sent again
  // and the changed rules do not show.
  expect(await say(before, 'go on')).not.toContain('first rules');
  // This one named the deleted session. It is made anew, which also brings in the rules of now,
  // and its digest ends with the one session that is left.
  const anew = await say(after, 'go on');
  expect(anew).toMatch(/first rules.*— 보고서\n$/s);
  writeFileSync(rules, 'second rules');
  expect(await say(after, 'go on')).toBe(anew);

  // It may only have yet to be copied to this computer, while others go on here.
  const [stored, elsewhere] = [join(engine.dataDir, 'sessions', kept), join(engine.base, 'elsewhere')];
  renameSync(stored, elsewhere);
  const meanwhile = await engine.newSession();
  const without = await say(meanwhile, 'hello');
  // The digest is still there, but without the session whose folder is away. The last check shows
  // that its entry was only left out, not lost: with the folder back, a new session is told of it
  // again.
  expect([/\nDigest files: /.test(without), without.includes('보고서')]).toEqual([true, false]);
  await say(meanwhile, 'go on');
  renameSync(elsewhere, stored);
  expect(await say(await engine.newSession(), 'hello')).toMatch(/\nDigest files: .*— 보고서\n/s);
});

test('what a server of the user, or the account of his organization, has heard is told to the last service that heard it', async () => {
  const { engine, say, services } = await start({ requestKey: async () => 'practice' });
  type Service = keyof typeof services;
  let id = '';
  // Each list is one conversation and names the services that hear it in turn. For own and
  // personal, the first prompt is "to own", the compaction sums up as "to own,personal", and the
  // continued session says just that to personal.
  for (const said of [['own'], ['personal'], ['organization'], ['own', 'personal']] as Service[][]) {
    id = await engine.newSession();
    for (const [at, service] of said.entries()) {
      const model = services[service]();
      await say(id, `to ${said.slice(0, at + 1)}`, model);
      await say(id, 'go on', model);
      if (service === said.at(-1)) continue;
      // The next one goes on with what was summed up.
      engine.models.script([[{ text: `to ${said}` }]], 'compaction');
      const compact = { type: 'session.compact', sessionId: id, directive: 'all' } as const;
      id = (await engine.ask(compact, 'session.continued')).to!;
    }
  }
  // Who does not answer has heard nothing.
  engine.models.script([{ status: 404 }]);
  // The id is still that of the session personal heard last. If this failed call counted as heard,
  // "to own,personal" would move from personal to own in the expected lists.
  const silent = engine.run(id, 'go on', { model: services.own() });
  expect(await silent.done()).toMatchObject({ reason: 'error' });
  const told: { [service: string]: string[] } = {};
  for (const [service, choose] of Object.entries(services)) {
    const text = await say(await engine.newSession(), 'hello', choose());
    // Whoever is told where they lie reads the others there.
    expect(text).not.toContain('Digest files');
    // Two conversations begin with "to own", hence the set. Sorting makes the result independent
    // of the order of the digest.
    told[service] = [...new Set([...text.matchAll(/— to ([\w,]+)/g)].map(([, said]) => said!))].sort();
  }
  // What only personal has heard is told to all three. What own or organization has heard stays
  // with the service that heard it last.
  expect(told).toEqual({
    own: ['own', 'personal'],
    personal: ['own,personal', 'personal'],
    organization: ['organization', 'personal'],
  });

  // Whoever changes the model and back goes on with the same text.
  id = await engine.newSession();
  // The first message is kept for each service apart. The new rules show up in the text that is
  // made for personal, and own still gets its earlier one.
  const first = await say(id, 'hello', services.own());
  writeFileSync(join(engine.folder, 'AGENTS.md'), 'new rules');
  expect(await say(id, 'hello', services.personal())).toContain('new rules');
  expect(await say(id, 'hello', services.own())).toBe(first);
});

test('who goes on with a summary that was made in place is told nothing of what came before it', async () => {
  const { engine, say, services } = await start({ requestKey: async () => 'practice' });
  // Gives the first entry that the memory has for personal and for organization, in this order, or
  // undefined where a service is told nothing.
  const told = async () => {
    const memory = autoMemoryDir(engine.dataDir, engine.folder);
    const blocks = ['personal', 'organization'].map(service =>
      autoMemoryBlock(memory, null, engine.folder, service),
    );
    return (await Promise.all(blocks)).map(block => /(?<=— ).*/.exec(block ?? '')?.[0]);
  };
  const id = await engine.newSession();
  await say(id, 'merger', services.organization());
  // The refused length makes the engine sum up the conversation within the same session, so the id
  // stays and the summary stands in place of the old messages.
  engine.models.script([[{ status: 400, message: 'prompt is too long' }]]);
  await say(id, 'go on', 'practice-mini');
  const { view } = await engine.ask({ type: 'session.fork', sessionId: id }, 'session.view');
  for (const [session, service] of [
    [id, 'personal'],
    [id, 'organization'],
    [view!.id, 'personal'],
  ] as const) {
    await say(session, orchestratorTurnTitle, services[service]());
    // The summary comes from what organization heard, so personal must not be told of it in a
    // digest, whether the session itself or its fork goes on there.
    expect(await told()).toEqual([undefined, 'merger']);
    // The last words of an orchestrator are for whoever has said them.
    expect(readHandoverEntries(engine.base, engine.folder).at(-1)!.onlyFor).toEqual([service]);
    engine.restart();
  }

  // The session that goes on with a summary has a memory of its own.
  services.personal();
  engine.models.script([[{ text: 'summary' }]], 'compaction');
  const compact = { type: 'session.compact', sessionId: id, directive: 'all' } as const;
  const { to } = await engine.ask(compact, 'session.continued');
  // Here the compaction gave a new session, and personal is the one that hears it. Its summary is
  // told to personal, while organization keeps its old entry.
  await say(to!, 'go on', 'practice-mini');
  expect(await told()).toEqual(['summary', 'merger']);
});
