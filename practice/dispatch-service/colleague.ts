import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DispatchClient } from '../../src/engine/dispatch/client.ts';
import { DispatchHeaders } from '../../src/engine/dispatch/headers.ts';
import { McpConnection } from '../../src/engine/mcp/connection.ts';
import { McpHttpTransport } from '../../src/engine/mcp/transport/http-transport.ts';
import type { InboxMessage } from '../../src/shared/dispatch/records.ts';

export type ColleagueOptions = {
  /** The address of the service's tools. */
  url: string;
  token: string;
  fetchImpl: typeof fetch;
  /** Keeps its device id and its keys. */
  folder: string;
  lookEveryMs?: number;
};

const id = '00000000-0000-4000-8000-000000000001';
const answerTo = (title: string) =>
  `연습 세션이 "${title}" 요청을 받았습니다. 실제로 하는 일은 없고, 요청과 답장이 오가는 모습만 보여 줍니다.`;

/** New ones at every start would have to be confirmed every time. */
function keptKeys(folder: string): string {
  const file = join(folder, 'device-keys.json');
  if (!existsSync(file)) {
    const [kem_private, sign_seed] = [0, 1].map(() => randomBytes(32).toString('base64url'));
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, JSON.stringify({ suite: 'oru-e2e-1', kem_private, sign_seed }), { mode: 0o600 });
  }
  return readFileSync(file, 'utf8');
}

/** Another session of whoever tries the application, on a computer of its own: it answers every request. */
export async function startColleague(options: ColleagueOptions): Promise<{ close(): Promise<void> }> {
  const { url, token, fetchImpl, folder, lookEveryMs = 2_000 } = options;
  const headers = new DispatchHeaders();
  const keys = keptKeys(folder);
  const client = new DispatchClient({
    dataDir: folder,
    appVersion: 'practice',
    headers,
    token: async () => token,
    fetchImpl,
    e2eKey: async () => keys,
    emit: () => {},
    saveName: () => {},
    savedName: () => 'practice',
    notice: () => {},
    persona: () => 'tester',
    // A request inside a workgroup: the answer that is owed finds its own way.
    handOver: (_session, prompt) => {
      const replyTo = /^<dispatch-request id="([^"]+)"/.exec(prompt)?.[1] ?? '';
      const title = /\ntitle: (.*)/.exec(prompt)?.[1] ?? '';
      const reply = { title: '답장', body: answerTo(title), replyTo };
      client.asSession(id, () => client.sends.workgroupSend(id, reply)).catch(() => {});
    },
  });
  const connection = new McpConnection({
    open: () =>
      new McpHttpTransport({
        url,
        headers: {},
        token: async () => token,
        fetchImpl,
        extraHeaders: () => headers.current(),
      }),
    client: { name: 'practice', version: '1' },
    limitMs: 10_000,
    filter: client.filter,
  });
  await connection.connect();
  client.configure({
    server: url,
    sendTool: 'dispatch_send',
    signedIn: true,
    sessionRemote: true,
    settings: { dispatch_workspace: 'practice' },
    connection: () => connection,
    connecting: () => false,
  });
  client.open({ id, cwd: folder });
  client.view(id);

  const answer = async ({ from, title, id: replyTo }: InboxMessage) => {
    const { clientKind, sessionId } = from;
    await client.toolsFor().sendMessage({
      kind: 'reply',
      to: { kind: 'session', client_kind: clientKind, session_id: sessionId },
      replyTo,
      title,
      body: answerTo(title),
      mark: null,
    });
  };
  const look = () =>
    client.asSession(id, async () => {
      const tools = client.toolsFor();
      const { messages } = await tools.inbox();
      // It trusts whoever writes to it; the requests of his groups are done at once, all others with the next look.
      const strangers = messages.flatMap(({ newDevice }) => newDevice ?? []);
      for (const { id: device, code } of strangers) client.trustDevice(device, code);
      if (strangers.length > 0) return;
      for (const { id: message, kind } of messages) {
        if (kind === 'request') await answer((await tools.read(message)).message);
      }
    });
  // Who has gone meanwhile gets no answer, and the next look finds the next request.
  const timer = setInterval(() => void look().catch(() => {}), lookEveryMs);
  return {
    async close() {
      clearInterval(timer);
      await client.end();
      await connection.close();
    },
  };
}
