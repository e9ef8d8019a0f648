/*
 * Checks that what lies outside the application reaches the model: web pages, tool servers over
 * HTTP and over standard input, a language server, pictures and a web search. Local servers play
 * the outside world, and a script makes the model call the tools. The proof is taken from the last
 * request to the model, because it carries the results of the calls before it. The first test uses
 * the whole application, the second the engine alone, with the test in the part of its host.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { crc32, deflateSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { startMcpServer } from '../practice/mcp/http-server.ts';
import { startModelServer } from '../practice/model-server/server.ts';
import { startSearchServer } from '../practice/search/server.ts';
import { startWebSite } from '../practice/web-site/site.ts';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import { sniffImageSize } from '../src/shared/images.ts';
import { answer } from '../testing/answer.ts';
import { newSession, openApplication, send } from '../testing/application.ts';
import { EngineProcess } from '../testing/engine-process.ts';

/**
 * Resolved from the place of this module, so the folder in which the tests are started does not
 * matter.
 */
const practice = (path: string) => fileURLToPath(new URL(`../practice/${path}`, import.meta.url));

/** A black picture. */
function png(width: number, height: number): Buffer {
  // Builds one PNG chunk. The length counts the data alone, whereas the checksum covers the type
  // and the data; a reader would reject the picture if these were mixed up.
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const length = Buffer.alloc(4);
    const check = Buffer.alloc(4);
    length.writeUInt32BE(data.length);
    check.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, check]);
  };
  // Width and height are written over the first eight bytes. The 8 is the bit depth, and the zero
  // after it means greyscale, so a pixel takes one byte.
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 0, 0, 0, 0]);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Every row has one filter byte before its pixels: 4,000 by 1,000 needs 4,001,000 bytes. Zero
  // means black as well as no filter, so an empty buffer will do.
  const pixels = deflateSync(Buffer.alloc((width + 1) * height));
  // As latin1 the first character stays one byte; UTF-8 would make two of it and break the
  // signature.
  const signature = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', pixels),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

test('pages, tool servers, a language server and pictures reach the model', async () => {
  const site = await startWebSite();
  const tools = await startMcpServer();
  const app = await openApplication({
    mcp_servers: [
      { name: 'web', url: tools.url },
      { name: 'local', command: process.execPath, args: [practice('mcp/stdio-server.cjs')] },
    ],
    lsp: { go: { command: process.execPath, args: [practice('language-server/server.cjs')] } },
  });
  // The application goes first, since it may still be connected to the servers.
  onTestFinished(async () => {
    await app.dispose();
    await site.close();
    await tools.close();
  });
  const folder = await newSession(app, 'web-shop');
  writeFileSync(join(folder, 'large.png'), png(4_000, 1_000));
  const sum = { a: 40, b: 2 };
  // Each inner list is one turn of the model. A turn with a tool call brings about the next, so
  // six turns take place and the last sees five results.
  app.models.script([
    [{ tool: 'WebFetch', input: { url: `${site.url}/guide` } }],
    [{ tool: 'mcp__web__add', input: sum }],
    [{ tool: 'mcp__local__add', input: sum }],
    [{ tool: 'Write', input: { file_path: 'main.go', content: 'package main\nthis is an error\n' } }],
    [{ tool: 'Read', input: { file_path: 'large.png' } }],
    [{ text: 'All seen.' }],
  ]);
  await send(app.page, 'look around');
  await answer(app.page);
  await app.page.locator('#messages', { hasText: 'All seen.' }).waitFor();

  // Requests of other kinds may follow, so the last one that is a turn is looked for.
  const { messages } = app.models.requests.findLast(({ kind }) => kind === 'turn')!.body;
  const seen = JSON.stringify(messages);
  expect(seen).toContain('# 설치 안내');
  // 40 and 2 make 42, once from either tool server.
  expect(seen.match(/"content":"42/g)).toHaveLength(2);
  // The faulty text is on the second line of the written file, hence the 2.
  expect(seen).toContain('[lsp diagnostics] main.go:2: this is an error');
  const [, image = ''] = /"data:image\/\w+;base64,([^"]+)/.exec(seen)!;
  const size = sniffImageSize(Buffer.from(image, 'base64'));
  // The picture went out as 4,000 by 1,000 and arrives with both sides halved, so its proportions
  // are kept.
  expect(size).toMatchObject({ width: 2_000, height: 500 });
});

test('a search with the keys of the account', async () => {
  const models = await startModelServer({ instant: true });
  const search = await startSearchServer();
  const dataDir = mkdtempSync(join(tmpdir(), 'oru-search-'));
  const file = join(dataDir, 'settings.json');
  // Nobody is there to allow a tool, so permission must not be asked for.
  writeFileSync(file, JSON.stringify({ permissionMode: 'bypassPermissions' }));
  upsertModelRow(file, { id: 'practice-1', provider: 'anthropic', baseUrl: models.url, key: 'practice' });
  const engine = new EngineProcess();
  onTestFinished(async () => {
    await engine.kill();
    await models.close();
    await search.close();
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 });
  });
  engine.hello(dataDir);
  await engine.next(({ type }) => type === 'engine.ready');
  const hosted = {
    id: 'hosted',
    baseUrl: search.url,
    protocol: 'openai',
    endpoint: 'e',
    contextWindow: null,
  };
  const account = { signedIn: true, server: 'personal', serverName: null, apiUrl: null };
  // Tells the engine of a signed-in account with one hosted model, whose address is that of the
  // search server.
  engine.post({ type: 'host.account', models: [hosted], defaultModel: null, ...account });
  // The engine has to ask its host for a key. This listener must be in place before the run
  // starts, or the request would go unanswered.
  engine.child.on('message', (output: { type: string; id: string }) => {
    if (output.type === 'key.request')
      engine.post({ type: 'key.reply', id: output.id, key: 'k1', error: null });
  });
  models.script([[{ tool: 'WebSearch', input: { query: 'tides' } }], [{ text: 'Found.' }]]);
  const run = { runId: 'r1', sessionId: null, cwd: dataDir, prompt: 'search', model: 'practice-1' };
  engine.post({ type: 'run.start', ...run });
  await engine.next(output => output.type === 'run.event' && output.event.kind === 'done');
  // The whole list is compared: exactly one search was made, and with the key that was handed
  // over.
  expect(search.requests).toEqual([{ path: expect.any(String), key: 'k1' }]);
  // The second turn carries the result of the search back to the model.
  expect(JSON.stringify(models.requests.at(-1)!.body)).toContain('What is known of tides.');
});
