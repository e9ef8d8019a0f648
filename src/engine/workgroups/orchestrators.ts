import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { gitRootAndBranch, originOf } from '../../node/programs/git.ts';
import type { PlainRecord } from '../../shared/checks.ts';
import { messageOf } from '../../shared/errors.ts';
import type { DispatchClient } from '../dispatch/client.ts';
import { dispatchErrorText } from '../dispatch/service/tools.ts';
import type { McpServices } from '../mcp/services.ts';
import { personaMessages } from '../personas/catalogue.ts';
import type { Personas } from '../personas/personas.ts';
import type { Runs } from '../runs/runs.ts';
import type { Sessions } from '../sessions/sessions.ts';
import { OrchestratorChannel, orchNotConnectedText } from './channel/channel.ts';
import { fillReplyHop, resolveOrchProduct } from './channel/requests.ts';
import { workgroupHome } from './folders/lock-files.ts';

const callMs = 15_000;

export type OrchestratorsDeps = {
  home: string;
  sessions: Sessions;
  runs: Pick<Runs, 'goingIn'>;
  mcp: McpServices;
  personas: Personas;
  client: DispatchClient;
  say(sessionId: string, text: string): void;
  handOver(sessionId: string, text: string): void;
  hasMembers(sessionId: string): boolean;
};

/** The sessions that lead a folder, with or without members, and their way to those of other folders. */
export class Orchestrators {
  private readonly parts: OrchestratorsDeps;
  private readonly channels = new Map<string, OrchestratorChannel>();
  private readonly replies = new Map<string, number>();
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
    return tool === 'orch_send' ? fillReplyHop(this.replies, input) : input;
  }

  /** Nobody leads any more. */
  async close(): Promise<void> {
    this.quitting = true;
    await Promise.all([...this.channels.keys()].map(id => this.stop(id)));
  }

  async startSolo(sessionId: string, rest: string): Promise<void> {
    const { sessions, personas } = this.parts;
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
    if (!sessions.inMemory(sessionId)?.meta.cwd) return refuse('폴더가 없는 세션입니다');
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
    const { mcp, sessions, personas, client, runs } = this.parts;
    const isWanted = () =>
      !this.channels.has(sessionId) &&
      !this.quitting &&
      mcp.hasOrchestratorServer &&
      sessions.openIds.has(sessionId) &&
      personas.of(sessionId) === 'orchestrator';
    const folder = sessions.inMemory(sessionId)?.meta.cwd;
    if (!folder || !isWanted()) return;
    const { product, bad } = resolveOrchProduct(await productNameOf(folder));
    if (!isWanted()) return;
    const channel = new OrchestratorChannel(
      {
        product,
        bad,
        solo,
        call: (tool, input, signal) =>
          client.asSession(sessionId, async () => {
            const connection = mcp.orchestratorConnection;
            if (!connection) throw new Error(orchNotConnectedText);
            const limit = AbortSignal.timeout(callMs);
            const both = AbortSignal.any([signal, limit]);
            const answer = await connection.callTool(tool, { ...input }, both).catch((error: unknown) => {
              if (signal.aborted) throw new Error('stopped');
              throw limit.aborted ? new Error(`${tool}: no answer within ${callMs / 1_000}s`) : error;
            });
            if (answer.isError) throw new Error(dispatchErrorText(answer.text));
            return answer.text;
          }),
        groups: async () => client.asSession(sessionId, () => client.toolsFor().workgroups()),
        stream: handlers => client.orchestratorStream(sessionId, handlers),
        canRun: () => {
          if (client.books.of(sessionId).off) return 'automatic runs are off (/workgroup stop)';
          return personas.of(sessionId) === 'orchestrator' ? '' : 'no longer orchestrator';
        },
        running: () => runs.goingIn(sessionId),
        deliver: text => this.parts.handOver(sessionId, text),
        notice: text => this.parts.say(sessionId, text),
      },
      this.replies,
    );
    this.channels.set(sessionId, channel);
    mcp.send();
    void channel.start();
  }

  async stop(sessionId: string): Promise<void> {
    const channel = this.channels.get(sessionId);
    if (!channel) return;
    this.channels.delete(sessionId);
    this.parts.mcp.send();
    await channel.stop();
  }
}

/** As its repository is called where it was cloned from, or where it lies. */
async function productNameOf(folder: string): Promise<string> {
  const origin = (await originOf(folder)).replace(/\/+$/, '');
  const name = origin.split(/[/:]/).at(-1) ?? '';
  return name || basename((await gitRootAndBranch(folder)).root ?? folder);
}
