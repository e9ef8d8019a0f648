/*
 * Keeps one Copilot CLI process and one session in it alive across model calls, with JSON-RPC
 * messages in length-headed frames. `start` launches the process, agrees on the protocol and
 * creates the session; then a caller writes with `sendText` or `answer` and reads with `turn`. A
 * background reader settles answers, replies to the program's requests, and queues the session's
 * events for `turn` and `interrupt`. Tool results and the program's requests for them may come in
 * either order, so two maps hold whichever came first.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { frameOf, framesOf } from '../../../../node/programs/output.ts';
import type { PlainRecord } from '../../../../shared/checks.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { parseRecord, recordOf, textOf } from '../../../../shared/loose-json.ts';
import { CliInterrupted, WrapperError } from '../../errors.ts';
import type { ModelRequest, ToolSchema, WrapperLaunch } from '../../types.ts';
import { cliEnvironment } from '../process/cli-environment.ts';
import { makeCliTempDir, removeCliTempDir } from '../process/cli-files.ts';
import { CliProcess } from '../process/cli-process.ts';
import {
  type CliSession,
  type CliTurn,
  interruptedAnswer,
  type ToolAnswer,
  type TurnOptions,
} from '../sessions/cli-session.ts';
import { RpcRefusal, RpcRequests } from '../sessions/rpc-requests.ts';
import { RpcSession } from '../sessions/rpc-session.ts';
import {
  type CopilotSessionPlan,
  copilotArgs,
  copilotSessionConfig,
  copilotSessionOptions,
  copilotVariables,
} from './launch.ts';
import { copilotServerAnswer } from './server-answers.ts';
import { CopilotTurnReader } from './turn-reader.ts';

const abortMs = 2_000;
/**
 * `open` accepts this version alone.
 */
const sdkProtocol = 3;

/** One conversation with the program, which asks the engine for the results of its tools. */
export class CopilotSdkSession extends RpcSession implements CliSession {
  protected readonly proc: CliProcess;
  protected readonly requests = new RpcRequests('copilot wrapper');
  /**
   * Made here and sent at creation; events that name another session are dropped.
   */
  private readonly sessionId = randomUUID();
  /**
   * Ids of the `session.send` requests, whose answers are not awaited but may still report a
   * failure.
   */
  private readonly sends = new Set<unknown>();
  /** The program's requests for results, and results it has not asked for yet, by the ids of the calls. */
  private readonly asked = new Map<string, string>();
  /**
   * The requests for results are not queued as events, so a caller may have its result ready
   * before the program asks for it.
   */
  private readonly early = new Map<string, ToolAnswer>();

  /**
   * The process gets `route` as the reader of its output, so answers can be read before the first
   * request is made.
   */
  private constructor(
    launch: { path: string; env: { [name: string]: string }; cwd: string },
    folder: string,
    tools: readonly ToolSchema[],
  ) {
    super(folder, tools);
    this.proc = new CliProcess(
      { path: launch.path, args: copilotArgs, env: launch.env, folder: launch.cwd },
      output => this.route(output),
    );
    void this.proc.exited.then(() => this.programEnded());
  }

  static async start(
    launch: WrapperLaunch,
    request: ModelRequest,
    effort: string | null = null,
    signal?: AbortSignal,
  ): Promise<CopilotSdkSession> {
    // A failed lookup and an empty key both count as no key.
    const key = await launch.key().then(
      found => found || null,
      () => null,
    );
    const folder = await makeCliTempDir();
    const tools = request.tools ?? [];
    let session: CopilotSdkSession;
    try {
      const home = join(folder, 'home');
      await mkdir(home, { mode: 0o700 });
      const variables = copilotVariables(launch, { key, effort, home });
      const env = await cliEnvironment('copilot', folder, launch.env, variables);
      session = new CopilotSdkSession(
        { path: launch.path, env, cwd: launch.directory ?? home },
        folder,
        tools,
      );
      // Awaited within the `try`, so that a program that cannot be started also has its folder
      // removed.
      await session.proc.started();
    } catch (error) {
      await removeCliTempDir(folder);
      throw new WrapperError(`copilot wrapper: start: ${messageOf(error)}`);
    }
    const { sessionId } = session;
    const plan = { launch, sessionId, tools, system: request.system, key, effort };
    await session.opening(() => session.open(plan), signal);
    return session;
  }

  sendText(text: string): void {
    const id = this.send('session.send', { sessionId: this.sessionId, prompt: text });
    // Adding the id after the write is in time: output is read asynchronously, so no answer can be
    // handled before this method returns.
    this.sends.add(id);
  }

  /**
   * If the program has asked for call "c1" under request "r1", the result goes out at once under
   * "r1". Otherwise it waits in `early` until `takeEvent` sees the request.
   */
  answer(answers: readonly ToolAnswer[]): void {
    for (const answer of answers) {
      const requestId = this.asked.get(answer.id);
      if (requestId === undefined) this.early.set(answer.id, answer);
      else this.hand(requestId, answer);
      this.asked.delete(answer.id);
    }
  }

  async turn(options: TurnOptions, signal: AbortSignal): Promise<CliTurn> {
    const reader = new CopilotTurnReader(options);
    for (;;) {
      const event = await this.nextEvent(signal);
      if (!event) {
        // An abort hands over the partial content, whereas a missing event without an abort means
        // that the program has ended.
        if (signal.aborted) throw new CliInterrupted(reader.partial());
        throw this.stopped();
      }
      if (reader.take(textOf(event.type), recordOf(event.data))) break;
    }
    return { blocks: reader.blocks, usage: reader.usage };
  }

  /**
   * Aborts first, then refuses the calls that wait, and reads on until the session is idle, so
   * that no event of the old turn reaches the next one.
   */
  async interrupt(): Promise<void> {
    await this.call('session.abort', { sessionId: this.sessionId }, abortMs);
    this.refuseAll();
    let event: PlainRecord | null;
    do {
      event = await this.nextEvent();
      if (!event) throw this.stopped();
    } while (event.type !== 'session.idle');
    // `route` goes on noting requests during the wait, so those that came meanwhile are refused
    // too.
    this.refuseAll();
  }

  /**
   * The version is checked before anything is created: a program that answers 2 is turned away
   * with "speaks 2, oru 3". The options can only follow creation, as they name the session.
   */
  private async open(plan: CopilotSessionPlan): Promise<void> {
    const { protocolVersion } = recordOf(await this.connect());
    if (protocolVersion !== sdkProtocol) {
      const spoken = typeof protocolVersion === 'number' ? protocolVersion : 'none';
      throw new WrapperError(
        `copilot wrapper: SDK protocol version mismatch: Copilot CLI speaks ${spoken}, oru ${sdkProtocol}`,
      );
    }
    const created = recordOf(await this.call('session.create', copilotSessionConfig(plan))).sessionId;
    // An answer without a session id is accepted; a different id is not, since events are matched
    // against our own.
    if (typeof created === 'string' && created !== this.sessionId) {
      throw new WrapperError(`copilot wrapper: session: the CLI made session ${created}`);
    }
    await this.call('session.options.update', copilotSessionOptions(this.sessionId));
  }

  private async connect(): Promise<unknown> {
    try {
      return await this.call('connect', { supportedTaskKinds: ['agent', 'client', 'shell'] });
    } catch (error) {
      // -32601 is JSON-RPC's code for an unknown method. A program that does not know `connect` is
      // asked for its version by `ping`; any other failure is thrown on.
      const isUnknown =
        error instanceof RpcRefusal &&
        (error.code === -32_601 || error.rpcMessage === 'Unhandled method connect');
      if (isUnknown) return this.call('ping', {});
      throw error;
    }
  }

  protected stopped(): WrapperError {
    const { stderrText } = this.proc;
    return new WrapperError(`copilot wrapper: Copilot CLI stopped${stderrText ? `: ${stderrText}` : ''}`);
  }

  /**
   * Ids must be strings, because `take` passes over answers whose id is not one.
   */
  protected newId(): string {
    return randomUUID();
  }

  /** A request whose answer is not waited for. */
  private send(method: string, params: object): string {
    const id = this.newId();
    this.write({ id, method, params });
    return id;
  }

  protected write(message: object): void {
    this.proc.write(frameOf({ jsonrpc: '2.0', ...message }));
  }

  /**
   * Takes the program's request id, not the call's id. A failure carries its text twice, as the
   * result for the model and as the error.
   */
  private hand(requestId: string, { content, isError }: Omit<ToolAnswer, 'id'>): void {
    const text = content || '(no output)';
    const result = {
      resultType: isError ? 'failure' : 'success',
      textResultForLlm: text,
      ...(isError ? { error: text } : {}),
    };
    const { sessionId } = this;
    this.send('session.tools.handlePendingToolCall', { requestId, result, sessionId });
  }

  private refuseAll(): void {
    // Copied before the maps are cleared. Clearing comes first, so no entry stays behind if a
    // write throws, and unclaimed early results are dropped as well.
    const open = [...this.asked.values()];
    this.asked.clear();
    this.early.clear();
    for (const requestId of open) this.hand(requestId, interruptedAnswer);
  }

  /** The next event that is not about an agent of the program's own. */
  private async nextEvent(signal?: AbortSignal): Promise<PlainRecord | null> {
    for (;;) {
      const line = await this.events.next(signal);
      if (line === null) return null;
      const event = parseRecord(line);
      // Unreadable lines and events with an agent id are skipped, so null keeps meaning the end or
      // an abort.
      if (event && !event.agentId) return event;
    }
  }

  /** Reads the program's output all the time, also between the model's calls. */
  private async route(output: AsyncIterable<Buffer>): Promise<void> {
    for await (const body of framesOf(output, bodyLength)) {
      const message = parseRecord(body.toString('utf8'));
      // Caught for each message, so one failed write does not end the reading.
      try {
        if (message) this.take(message);
      } catch {
        // An answer that could not be written: the program is ending.
      }
      await this.events.room();
    }
  }

  /**
   * No method means an answer, a method with an id is a request and gets its reply at once, and a
   * method without an id is a notification, of which only this session's events matter.
   */
  private take(message: PlainRecord): void {
    const { id, method } = message;
    const params = recordOf(message.params);
    if (typeof method !== 'string') {
      if (typeof id === 'string') this.takeAnswer(message);
    } else if (id !== undefined && id !== null) {
      this.write({ id, ...copilotServerAnswer(method, params) });
    } else if (method === 'session.event' && params.sessionId === this.sessionId) {
      this.takeEvent(recordOf(params.event));
    }
  }

  /**
   * A successful send needs nothing more, as its outcome comes as events. A failed one is queued
   * as a `session.error` event for the reader in `turn`.
   */
  private takeAnswer(message: PlainRecord): void {
    if (!this.sends.delete(message.id)) {
      this.requests.settle(message);
    } else if (message.error) {
      const text = `session.send: ${textOf(recordOf(message.error).message) || 'failed'}`;
      this.events.push(JSON.stringify({ type: 'session.error', data: { message: text } }));
    }
  }

  /**
   * Requests for tool results and permissions are dealt with here and never queued; other events
   * are left for `nextEvent`.
   */
  private takeEvent(event: PlainRecord): void {
    const { requestId, toolCallId, resolvedByHook } = recordOf(event.data);
    const request = textOf(requestId);
    if (event.type === 'external_tool.requested') {
      const call = textOf(toolCallId);
      if (!request || !call) return;
      const result = this.early.get(call);
      // A result that is already there is handed over at once; otherwise the request is kept for
      // `answer`.
      if (result) this.hand(request, result);
      else this.asked.set(call, request);
      this.early.delete(call);
    } else if (event.type === 'permission.requested') {
      // A request that a hook has settled needs no reply. Others are rejected; the engine's own
      // tools are declared to skip permission.
      if (!request || resolvedByHook === true) return;
      const { sessionId } = this;
      const refusal = { requestId: request, result: { kind: 'reject' }, sessionId };
      this.send('session.permissions.handlePendingPermissionRequest', refusal);
    } else {
      this.events.push(JSON.stringify(event));
    }
  }
}

/** 0 for a header that names no length: it is passed over. A program may have written something else before it. */
function bodyLength(header: string): number {
  // The last length in the header counts: if stray output with "Content-Length: 5" stands before
  // the real "Content-Length: 12", the result is 12.
  const lengths = [...header.matchAll(/content-length\s*:\s*(\d+)/gi)];
  return Number(lengths.at(-1)?.[1] ?? 0);
}
