/*
 * Keeps one Codex CLI process and one thread in it alive across many model calls, speaking
 * JSON-RPC with it, one message per line. After `start`, a caller writes with `sendText` or
 * `answer` and then reads with `turn`, which ends at a finished turn or at a tool call. A
 * background loop sorts the output: answers settle the requests that wait for them, while
 * notifications and tool calls enter a queue that `turn` and `interrupt` drain. Both sides share
 * the pending tool calls, the ids of turn starts and the current turn id.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, type PlainRecord } from '../../../../shared/checks.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { parseRecord, recordOf, textOf } from '../../../../shared/loose-json.ts';
import { CliInterrupted, WrapperError } from '../../errors.ts';
import type { ModelRequest, ToolSchema, WrapperLaunch } from '../../types.ts';
import { cliEnvironment } from '../process/cli-environment.ts';
import { makeCliTempDir, removeCliTempDir, writePrivateFile } from '../process/cli-files.ts';
import { CliProcess } from '../process/cli-process.ts';
import {
  type CliSession,
  type CliTurn,
  interruptedAnswer,
  type ToolAnswer,
  type TurnOptions,
} from '../sessions/cli-session.ts';
import { RpcRequests } from '../sessions/rpc-requests.ts';
import { RpcSession } from '../sessions/rpc-session.ts';
import {
  type CodexTools,
  catalogueSetting,
  codexArgs,
  codexDynamicTools,
  codexEffortArgs,
  codexModelCatalog,
  keyVariable,
} from './launch.ts';
import { CodexTurnReader } from './turn-reader.ts';

/**
 * `start` recognises a stopped program by this prefix, so the errors made in `stopped` must go on
 * beginning with it.
 */
const stoppedText = 'codex wrapper: Codex CLI stopped';

/** One conversation with the program, which asks the engine for each tool and waits for its result. */
export class CodexAppServerSession extends RpcSession implements CliSession {
  protected readonly proc: CliProcess;
  protected readonly requests = new RpcRequests('codex wrapper');
  private readonly tools: CodexTools;
  /** The program's requests for results, by the ids of the calls. */
  private readonly calls = new Map<string, unknown>();
  /**
   * Ids of `turn/start` requests, whose answers nobody awaits; `takeAnswer` uses them to tell
   * these from the answers to `call`.
   */
  private readonly turnStarts = new Set<unknown>();
  private nextId = 0;
  private thread = '';
  /**
   * Empty from `sendText` until the answer to `turn/start` is read.
   */
  private turnId = '';

  /**
   * Reading begins here, before the first request is made, because only `route` can settle the
   * answers that `openThread` waits for.
   */
  private constructor(proc: CliProcess, folder: string, tools: readonly ToolSchema[]) {
    super(folder, tools);
    this.proc = proc;
    this.tools = codexDynamicTools(tools);
    void this.route();
  }

  /**
   * Tries with the effort first, and once more without it if the program stopped with an error
   * text that names the model catalogue setting. The second attempt gets its own folder and
   * process.
   */
  static async start(
    launch: WrapperLaunch,
    request: ModelRequest,
    effort: string | null = null,
    signal?: AbortSignal,
  ): Promise<CodexAppServerSession> {
    try {
      return await CodexAppServerSession.open(launch, request, effort, signal);
    } catch (error) {
      const message = messageOf(error);
      const isCatalogue = message.startsWith(stoppedText) && message.includes(catalogueSetting);
      // Without an effort the second attempt would equal the first, and an aborted start must not
      // launch another program. Errors from `startProgram` begin with "codex wrapper: start:", so
      // they are thrown on as well.
      if (!effort || !isCatalogue || signal?.aborted) throw error;
      return CodexAppServerSession.open(launch, request, null, signal);
    }
  }

  private static async open(
    launch: WrapperLaunch,
    request: ModelRequest,
    effort: string | null,
    signal?: AbortSignal,
  ): Promise<CodexAppServerSession> {
    // A key that cannot be had counts as no key; the program is then started without one.
    const key = await launch.key().catch(() => null);
    const folder = await makeCliTempDir();
    let session: CodexAppServerSession;
    try {
      const proc = await startProgram(launch, folder, key, effort);
      session = new CodexAppServerSession(proc, folder, request.tools ?? []);
    } catch (error) {
      // No session holds the folder yet, so it has to be removed here.
      await removeCliTempDir(folder);
      throw new WrapperError(`codex wrapper: start: ${messageOf(error)}`);
    }
    await session.opening(async () => {
      try {
        await session.openThread(launch.directory ?? process.cwd(), request.system);
      } catch (error) {
        throw await session.openFailure(error, signal);
      }
    }, signal);
    return session;
  }

  /**
   * Returns without waiting for the answer. The old turn id is dropped first, so that an interrupt
   * before the new id is known throws instead of naming the earlier turn.
   */
  sendText(text: string): void {
    const id = this.newId();
    this.turnStarts.add(id);
    this.turnId = '';
    const params = { threadId: this.thread, input: [{ type: 'text', text }] };
    this.write({ id, method: 'turn/start', params });
  }

  answer(answers: readonly ToolAnswer[]): void {
    for (const { id, content, isError } of answers) {
      const request = this.calls.get(id);
      // Passes over ids that are not pending, so a call is answered at most once. If call "c1"
      // came as request 7, its result is written with id 7 and the entry is gone.
      if (!this.calls.delete(id)) continue;
      const contentItems = [{ type: 'inputText', text: content || '(no output)' }];
      this.write({ id: request, result: { contentItems, success: !isError } });
    }
  }

  /**
   * Each model call has a reader of its own, so blocks and usage start empty. After a tool call,
   * events that follow it stay queued for the next `turn`.
   */
  async turn(options: TurnOptions, signal: AbortSignal): Promise<CliTurn> {
    const reader = new CodexTurnReader(options, this.tools.names);
    for (;;) {
      const event = await this.nextEvent(signal);
      if (!event) {
        // No event means an abort or the program's end; an abort hands over what has been read so
        // far.
        if (signal.aborted) throw new CliInterrupted(reader.result());
        throw this.stopped();
      }
      const { id, method, params } = event;
      if (method === 'item/tool/call') {
        if (id === undefined || id === null) continue;
        // Noted before the reader sees the call, since that ends the loop and the caller may then
        // answer it.
        this.calls.set(textOf(recordOf(params).callId), id);
      }
      if (reader.take(textOf(method), recordOf(params))) break;
    }
    return { blocks: reader.result(), usage: reader.usage };
  }

  /**
   * Asks for the end of the turn, refuses the calls still waiting, and then reads on until that
   * turn has completed, so that the next `turn` does not meet its leftover events.
   */
  async interrupt(): Promise<void> {
    const { turnId } = this;
    if (!turnId) throw new WrapperError('codex wrapper: no turn to interrupt');
    this.write({
      ...{ id: this.newId(), method: 'turn/interrupt' },
      params: { threadId: this.thread, turnId },
    });
    this.refuse([...this.calls.keys()]);
    for (;;) {
      const event = await this.nextEvent();
      if (!event) throw this.stopped();
      const { id, method } = event;
      const params = recordOf(event.params);
      // Calls may still be in the queue or arrive during the wait; each is refused at once, as no
      // one else will answer it.
      if (method === 'item/tool/call' && id !== undefined && id !== null) {
        this.calls.set(textOf(params.callId), id);
        this.refuse([textOf(params.callId)]);
      }
      const ended = method === 'turn/completed' ? textOf(recordOf(params.turn).id) : null;
      // With turn "t2" interrupted, the completion of "t1" is passed over; that of "t2", or one
      // without an id, ends the wait.
      if (ended === '' || ended === turnId) return;
    }
  }

  private async openThread(cwd: string, system: string): Promise<void> {
    const clientInfo = { name: 'oru', version: '1' };
    // The order is the protocol's: `initialize` is answered, `initialized` is notified, and only
    // then is the thread started.
    await this.call('initialize', { clientInfo, capabilities: { experimentalApi: true } });
    this.write({ method: 'initialized', params: {} });
    const answer = await this.call('thread/start', {
      cwd,
      baseInstructions: system,
      approvalPolicy: 'never',
      sandbox: 'read-only',
      ephemeral: true,
      environments: [],
      dynamicTools: this.tools.declared,
    });
    this.thread = textOf(recordOf(recordOf(answer).thread).id);
    if (!this.thread) throw new WrapperError('codex wrapper: no thread');
  }

  /** A program that has ended says best itself why it could not be opened. */
  private async openFailure(error: unknown, signal?: AbortSignal): Promise<unknown> {
    // In these cases the error already tells the reason, and the program's own text would hide it.
    if (signal?.aborted || this.requests.timedOut || this.isKilled) return error;
    await this.proc.settled();
    return this.proc.running ? error : this.stopped();
  }

  protected stopped(): WrapperError {
    const { stderrText } = this.proc;
    return new WrapperError(stderrText ? `${stoppedText}: ${stderrText}` : stoppedText);
  }

  protected newId(): number {
    this.nextId += 1;
    return this.nextId;
  }

  /**
   * `JSON.stringify` escapes line breaks inside strings, so a message of many lines still takes up
   * one line.
   */
  protected write(message: object): void {
    this.proc.writeLine(JSON.stringify({ jsonrpc: '2.0', ...message }));
  }

  /**
   * Goes through `answer`, which also removes the calls from the pending ones. Callers pass an
   * array of ids, not the live keys.
   */
  private refuse(ids: string[]): void {
    try {
      this.answer(ids.map(id => ({ id, ...interruptedAnswer })));
    } catch {
      // The reader learns that the program has gone.
    }
  }

  private async nextEvent(signal?: AbortSignal): Promise<PlainRecord | null> {
    const line = await this.events.next(signal);
    // An unreadable line becomes an empty event, because null is kept for the end or an abort.
    return line === null ? null : (parseRecord(line) ?? {});
  }

  /** Reads the program's output all the time, also between the model's calls. */
  private async route(): Promise<void> {
    for (;;) {
      const line = await this.proc.stdout.next();
      if (line === null) break;
      const message = parseRecord(line);
      if (message) this.take(message, line);
      // Waits on the queue before the next line is read, so answers to requests behind it wait
      // too.
      await this.events.room();
    }
    await this.proc.settled();
    this.programEnded();
  }

  /**
   * A message without a method is an answer. Requests other than tool calls are refused at once
   * with -32601, so the program does not wait for them; tool calls and notifications are queued.
   */
  private take(message: PlainRecord, line: string): void {
    const { id, method } = message;
    const hasId = id !== undefined && id !== null;
    if (typeof method !== 'string') {
      if (hasId) this.takeAnswer(message);
    } else if (hasId && method !== 'item/tool/call') {
      try {
        this.write({ id, error: { code: -32_601, message: 'oru: not allowed' } });
      } catch {
        // It has ended meanwhile.
      }
    } else {
      this.events.push(line);
    }
  }

  private takeAnswer(message: PlainRecord): void {
    const { id, error, result } = message;
    if (!this.turnStarts.delete(id)) {
      this.requests.settle(message);
    } else if (isRecord(error)) {
      const text = `turn/start: ${textOf(error.message) || 'failed'}`;
      // Nobody awaits this answer, so its failure is queued as an `error` event, on which the
      // reader throws within `turn`.
      this.events.push(JSON.stringify({ method: 'error', params: { error: { message: text } } }));
    } else {
      this.turnId = textOf(recordOf(recordOf(result).turn).id);
    }
  }
}

async function startProgram(
  launch: WrapperLaunch,
  folder: string,
  key: string | null,
  effort: string | null,
): Promise<CliProcess> {
  // Both home variables point into the temporary folder, so what the program keeps there stays
  // apart from the user's own home.
  const home = join(folder, 'home');
  await mkdir(home, { mode: 0o700 });
  // The key itself goes into the environment; `codexArgs` learns only whether there is one.
  const env = await cliEnvironment('codex', folder, launch.env, {
    CODEX_HOME: home,
    HOME: home,
    ...(key ? { [keyVariable]: key } : {}),
  });
  const args = codexArgs(launch, !!key);
  if (effort) {
    const catalogue = join(folder, 'models.json');
    // Written before the launch, since the arguments name this file.
    await writePrivateFile(catalogue, codexModelCatalog(launch.model, effort));
    args.push(...codexEffortArgs(catalogue, effort));
  }
  return new CliProcess({ path: launch.path, args, env, folder: home });
}
