/*
 * Runs one long-lived `claude` process and turns its line-by-line JSON output into turns for the
 * engine. Tool calls reach the engine twice, as announcements in the output and as requests at the
 * bridge; the shared `ToolCalls` pairs them and holds the requests until `answer` brings results.
 * A turn that ends because tools are wanted leaves its state in `carried`, and the next `turn`
 * goes on from there. The instance owns the process, the bridge and a temporary folder, and `kill`
 * gives all three back.
 */
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { recordOf, textOf } from '../../../../shared/loose-json.ts';
import { CliInterrupted, WrapperError } from '../../errors.ts';
import type { ClaudeLaunch, ModelRequest, ToolSchema } from '../../types.ts';
import { cliEnvironment } from '../process/cli-environment.ts';
import { makeCliTempDir, removeCliTempDir, writePrivateFile } from '../process/cli-files.ts';
import { CliProcess } from '../process/cli-process.ts';
import { numberOf } from '../record-values.ts';
import {
  type CliSession,
  type CliTurn,
  interruptedAnswer,
  type ToolAnswer,
  type TurnOptions,
} from '../sessions/cli-session.ts';
import { claudeEnvironments, claudeSessionArgs } from './launch.ts';
import { claudeError } from './texts.ts';
import { McpToolBridge } from './tool-bridge.ts';
import { ToolCalls } from './tool-calls.ts';
import { type CarriedTurn, ClaudeTurnReader, readRecord } from './turn-reader.ts';

/** One conversation with the program. It takes the engine's tools from a bridge, and waits there for their results. */
export class ClaudeCliSession implements CliSession {
  private readonly calls: ToolCalls;
  private readonly bridge: McpToolBridge;
  private readonly proc: CliProcess;
  private readonly folder: string;
  /**
   * Null between finished turns. It is set while a turn is read and stays set while the program
   * waits for tools.
   */
  private carried: CarriedTurn | null = null;
  private interrupts = 0;
  /** The highest total cost the program has named. */
  private reported = 0;
  private killing: Promise<void> | null = null;

  private constructor(parts: { calls: ToolCalls; bridge: McpToolBridge; proc: CliProcess; folder: string }) {
    this.calls = parts.calls;
    this.bridge = parts.bridge;
    this.proc = parts.proc;
    this.folder = parts.folder;
  }

  static async start(
    launch: ClaudeLaunch,
    request: ModelRequest,
    effort: string | null,
  ): Promise<ClaudeCliSession> {
    const folder = await makeCliTempDir();
    const calls = new ToolCalls();
    let bridge: McpToolBridge;
    try {
      // The handler closes over `calls`, so a request at the bridge stays open until its result is
      // given or the calls are dropped.
      bridge = await McpToolBridge.start(request.tools ?? [], (name, input) => calls.wait(name, input));
    } catch (error) {
      await removeCliTempDir(folder);
      throw new WrapperError(`claude wrapper: MCP bridge: ${messageOf(error)}`);
    }
    try {
      const [systemFile, mcpFile] = [join(folder, 'system.md'), join(folder, 'mcp.json')];
      await writePrivateFile(systemFile, request.system);
      await writePrivateFile(mcpFile, bridge.config());
      const env = await cliEnvironment('claude', folder, launch.env, claudeEnvironments.session);
      const args = claudeSessionArgs(mcpFile, systemFile, launch.alias, effort);
      const proc = new CliProcess({
        path: launch.path,
        args,
        env,
        folder: launch.directory ?? process.cwd(),
      });
      // The session is handed out only after the process has started; a failure up to here closes
      // the bridge and removes the folder, as no instance exists yet that could do so.
      await proc.started();
      return new ClaudeCliSession({ calls, bridge, proc, folder });
    } catch (error) {
      bridge.close();
      await removeCliTempDir(folder);
      throw new WrapperError(`claude wrapper: start: ${messageOf(error)}`);
    }
  }

  get dead(): boolean {
    // True from the moment `kill` is called, even while the process is still running down.
    return this.killing !== null || !this.proc.running;
  }

  get writing(): boolean {
    return this.proc.writing;
  }

  sameTools(tools: readonly ToolSchema[]): boolean {
    return this.bridge.sameTools(tools);
  }

  sendText(text: string): void {
    this.send({ type: 'user', message: { role: 'user', content: text }, parent_tool_use_id: null });
  }

  answer(answers: readonly ToolAnswer[]): void {
    for (const answer of answers) this.calls.answer(answer);
  }

  async turn(options: TurnOptions, signal: AbortSignal): Promise<CliTurn> {
    const reader = new ClaudeTurnReader(this.carried, options, use => this.calls.announce(use));
    // The reader changes this very object as it reads, so storing it before the loop keeps it
    // current however the turn is left.
    this.carried = reader.carried;
    for (;;) {
      const line = await this.proc.stdout.next(signal);
      if (line === null) {
        // A null line has two meanings: the caller's abort, which hands over what was read so far,
        // or the end of the program.
        if (signal.aborted) throw new CliInterrupted(reader.partial());
        throw await this.stopped();
      }
      const record = readRecord(line);
      if (!record) continue;
      if (record.type === 'result') {
        this.carried = null;
        // The program names a running total, so only the growth belongs to this turn: totals of
        // 0.10 and then 0.25 add 0.10 and then 0.15.
        const added = this.newCost(record.total_cost_usd);
        if (added > 0) reader.usage.cost = (reader.usage.cost ?? 0) + added;
        if (record.is_error === true)
          throw claudeError(textOf(record.result).trim() || textOf(record.subtype));
        break;
      }
      // The program is now blocked on its tools and `carried` is kept; the loop must stop here,
      // because no further output is due until they are answered.
      if (reader.take(record)) break;
    }
    return { blocks: reader.blocks, usage: reader.usage };
  }

  async interrupt(): Promise<void> {
    this.interrupts += 1;
    // The counter makes each id unique within the session, so a response to another request is not
    // taken for this one.
    const requestId = `oru-interrupt-${this.interrupts}`;
    this.send({ type: 'control_request', request_id: requestId, request: { subtype: 'interrupt' } });
    // Releases the calls that wait at the bridge.
    this.calls.drop(interruptedAnswer);
    this.carried = null;
    let confirmed = false;
    let ended = false;
    // Both the confirmation and the `result` must be read, in either order. A `result` left in the
    // output would end the next turn at once.
    while (!confirmed || !ended) {
      const line = await this.proc.stdout.next();
      if (line === null) throw await this.stopped();
      const record = readRecord(line);
      // What it has cost stands in the next result, too, and is counted there.
      if (record?.type === 'result') ended = true;
      const response = recordOf(record?.response);
      if (record?.type !== 'control_response' || response.request_id !== requestId) continue;
      if (response.subtype !== 'success') {
        throw new WrapperError(`claude wrapper: interrupt refused: ${textOf(response.error)}`);
      }
      confirmed = true;
    }
    // Clears calls and announcements that came in while the loop above was reading.
    this.calls.drop(interruptedAnswer);
  }

  kill(): Promise<void> {
    // Later callers get the same promise, so the shutdown runs once.
    this.killing ??= this.end();
    return this.killing;
  }

  /**
   * The folder goes last, because the process was started with paths to files in it. Closing
   * `calls` answers waiting requests with null.
   */
  private async end(): Promise<void> {
    this.bridge.close();
    this.calls.close();
    await this.proc.stop();
    await removeCliTempDir(this.folder);
  }

  /** What the program has added to its cost since it last named it. */
  private newCost(total: unknown): number {
    // A total below the highest one seen adds nothing and leaves the mark where it was.
    const added = Math.max(0, numberOf(total) - this.reported);
    this.reported += added;
    return added;
  }

  private send(record: object): void {
    this.proc.writeLine(JSON.stringify(record));
  }

  private async stopped(): Promise<WrapperError> {
    await this.proc.settled();
    return new WrapperError(`claude wrapper: claude CLI stopped: ${this.proc.stderrText || 'exited'}`);
  }
}
