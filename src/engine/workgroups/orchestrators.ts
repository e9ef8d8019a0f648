import { mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { gitRootAndBranch, originOf } from '../../node/programs/git.ts';
import type { PlainRecord } from '../../shared/checks.ts';
import { messageOf } from '../../shared/errors.ts';
import { textIn } from '../../shared/loose-json.ts';
import type { DispatchClient } from '../dispatch/client.ts';
import { orchPushUrl } from '../dispatch/service/addresses.ts';
import { dispatchErrorText, Refusal } from '../dispatch/service/tools.ts';
import type { McpServices } from '../mcp/services.ts';
import { personaMessages } from '../personas/catalogue.ts';
import type { Personas } from '../personas/personas.ts';
import type { Runs } from '../runs/runs.ts';
import type { Sessions } from '../sessions/sessions.ts';
import { OrchestratorChannel, orchNotConnectedText } from './channel/channel.ts';
import type { OrchCall } from './channel/queue.ts';
import { fillReplyHop, orchPushId, resolveOrchProduct } from './channel/requests.ts';
import { workgroupHome } from './folders/lock-files.ts';

const callMs = 15_000;

export type OrchestratorsDeps = {
  home: string;
  sessions: Sessions;
  runs: Pick<Runs, 'goingIn'>;
  mcp: McpServices;
  personas: Personas;
  client: DispatchClient;
  /** The folder of an open session. */
  folderOf(sessionId: string): string | null;
  say(sessionId: string, text: string): void;
  hasMembers(sessionId: string): boolean;
};

/** A channel, and the session that it gives its requests to. */
type Led = { sessionId: string; solo: boolean; channel: OrchestratorChannel };

/** The sessions that lead a folder, with or without members, and their way to those of other folders. */
export class Orchestrators {
  private readonly parts: OrchestratorsDeps;
  private readonly channels = new Map<string, Led>();
  private quitting = false;

  constructor(parts: OrchestratorsDeps) {
    this.parts = parts;
  }

  get any(): boolean {
    return this.channels.size > 0;
  }

  has(sessionId: string): boolean {
    return this.channels.has(sessionId);
  }

  /** Completes the calls through which they write to each other. */
  completed(tool: string, input: PlainRecord): PlainRecord {
    const { client } = this.parts;
    const sessionId = client.callerSession()?.session_id;
    // What the program sends by itself has its place.
    if (tool !== 'orch_send' || !sessionId || client.answers.again.has(input)) return input;
    const replyTo = textIn(input, 'reply_to');
    const filled = fillReplyHop(client.taken.find(sessionId, replyTo), input);
    // As in a group, only the answer that is owed has a place of its own: anything else goes on with the chain.
    const least = client.sends.owed(sessionId, replyTo)?.hop ?? client.books.of(sessionId).chainHop;
    return Number(filled.hop ?? 0) >= least ? filled : { ...filled, hop: least };
  }

  /** Nobody leads any more. */
  async close(): Promise<void> {
    this.quitting = true;
    await Promise.all([...this.channels.keys()].map(id => this.stop(id)));
  }

  async startSolo(sessionId: string, rest: string): Promise<void> {
    const { personas } = this.parts;
    const refuse = (text: string) => this.parts.say(sessionId, `워크그룹: ${text}`);
    if (rest) {
      return refuse(
        `--solo는 담당을 받지 않습니다 (${rest}) — 이 폴더의 오케스트레이터 하나입니다. 담당을 두려면 --solo를 빼세요`,
      );
    }
    if (this.channels.has(sessionId)) return refuse('이 세션은 이미 오케스트레이터 채널에 있습니다');
    if (this.parts.hasMembers(sessionId)) {
      return refuse('담당이 있는 그룹의 오케스트레이터는 --solo가 될 수 없습니다 (/workgroup end 뒤에)');
    }
    if (!this.parts.folderOf(sessionId)) return refuse('폴더가 없는 세션입니다');
    if (personas.of(sessionId) !== 'orchestrator') {
      try {
        personas.write(sessionId, 'orchestrator');
      } catch (error) {
        return this.parts.say(sessionId, personaMessages.failed(messageOf(error)));
      }
    }
    this.markSolo(sessionId);
    await this.start(sessionId, true);
  }

  private soloFile(sessionId: string): string {
    return join(workgroupHome(this.parts.home), `solo-${sessionId}.json`);
  }

  isSolo(sessionId: string): boolean {
    try {
      return statSync(this.soloFile(sessionId)).isFile();
    } catch {
      return false;
    }
  }

  markSolo(sessionId: string): void {
    try {
      mkdirSync(workgroupHome(this.parts.home), { recursive: true, mode: 0o700 });
      writeFileSync(this.soloFile(sessionId), '{"solo":true}\n', { mode: 0o600 });
    } catch (error) {
      const text = `워크그룹: 다시 뜰 때 이어 가도록 단일 오케스트레이터를 남기지 못했습니다: ${messageOf(error)}`;
      this.parts.say(sessionId, text);
    }
  }

  async start(sessionId: string, solo: boolean): Promise<void> {
    const { mcp, sessions, personas } = this.parts;
    const isWanted = () =>
      !this.channels.has(sessionId) &&
      !this.quitting &&
      mcp.hasOrchestratorServer &&
      sessions.openIds.has(sessionId) &&
      personas.of(sessionId) === 'orchestrator';
    const folder = this.parts.folderOf(sessionId);
    if (!folder || !isWanted()) return;
    const { product, bad } = resolveOrchProduct(await productNameOf(folder));
    if (!isWanted()) return;
    const led: Led = { sessionId, solo, channel: this.channelFor(product, bad, solo, () => led.sessionId) };
    this.channels.set(sessionId, led);
    mcp.send();
    void led.channel.start();
  }

  /** The conversation goes on in another session, which takes the place of the old one. */
  async move(from: string, to: string): Promise<void> {
    if (this.isSolo(from)) {
      this.markSolo(to);
      rmSync(this.soloFile(from), { force: true });
    }
    const led = this.channels.get(from);
    if (!led) return;
    // At once: what it is reading now goes to the new session, too.
    led.sessionId = to;
    this.channels.delete(from);
    this.channels.set(to, led);
    await led.channel.stop();
    if (this.channels.get(to) !== led) return;
    this.channels.delete(to);
    await this.start(to, led.solo);
  }

  async stop(sessionId: string): Promise<void> {
    const led = this.channels.get(sessionId);
    if (!led) return;
    this.channels.delete(sessionId);
    this.parts.mcp.send();
    await this.parts.client.beforeLeaving(sessionId, () => led.channel.stop());
  }

  private channelFor(product: string, bad: string, solo: boolean, id: () => string): OrchestratorChannel {
    const { mcp, personas, client, runs, say } = this.parts;
    const call: OrchCall = (tool, input, signal) =>
      client.asSession(id(), async () => {
        const connection = mcp.orchestratorConnection;
        if (!connection) throw new Error(orchNotConnectedText);
        const limit = AbortSignal.timeout(callMs);
        const both = AbortSignal.any([signal, limit]);
        const answer = await connection.callTool(tool, { ...input }, both).catch((error: unknown) => {
          if (signal.aborted) throw new Error('stopped');
          throw limit.aborted ? new Error(`${tool}: no answer within ${callMs / 1_000}s`) : error;
        });
        if (answer.isError) throw new Refusal(dispatchErrorText(answer.text));
        return answer.text;
      });
    return new OrchestratorChannel({
      product,
      bad,
      solo,
      call,
      groups: async () => client.asSession(id(), () => client.toolsFor().workgroups()),
      stream: ({ message, up, down, forbidden }) =>
        client.listen(id(), orchPushUrl, {
          event: 'orch.message.created',
          keyOf: orchPushId,
          onMessage: (_key, data) => message(data),
          onUp: up,
          onDown: down,
          onForbidden: forbidden,
        }),
      canRun: () => {
        if (client.books.of(id()).off) return 'automatic runs are off (/workgroup stop)';
        return personas.of(id()) === 'orchestrator' ? '' : 'no longer orchestrator';
      },
      running: () => runs.goingIn(id()),
      underway: {
        get ids() {
          return client.underway.of(id());
        },
        set ids(ids) {
          client.underway.set(id(), ids);
        },
      },
      take: request => client.taken.add(id(), request),
      waiting: request => client.taken.unread(id()).find(each => each.id === request)?.prompt,
      deliver: text => client.handOver(id(), text),
      notice: text => say(id(), text),
    });
  }
}

/** As its repository is called where it was cloned from, or where it lies. */
async function productNameOf(folder: string): Promise<string> {
  const origin = (await originOf(folder)).replace(/\/+$/, '');
  const name = origin.split(/[/:]/).at(-1) ?? '';
  return name || basename((await gitRootAndBranch(folder)).root ?? folder);
}
