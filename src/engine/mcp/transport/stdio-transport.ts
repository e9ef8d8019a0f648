import type { LaunchSpec } from '../../../node/programs/launch-spec.ts';
import { linesOf, UnreadableOutput } from '../../../node/programs/output.ts';
import { PipedProgram } from '../../../node/programs/piped-program.ts';
import type { PlainRecord } from '../../../shared/checks.ts';
import { plainTerminalText } from '../../../shared/text/terminal-text.ts';
import { McpError, withoutServerSecrets } from '../errors.ts';
import { isJsonRpcAnswer, type JsonRpcMessage, jsonRpcIdKey, parseMessage, replyTo } from './json-rpc.ts';
import { waitAtMost } from './time-limits.ts';
import type { McpTransport } from './transport.ts';

const shownErrorOutput = 2_048;
const shownErrorLines = 3;
/** "Error: …", which says all that there is to say. */
const namesError = /^(?!\s).*?(?:Error|Exception)\b.*?: \S/;
/** Where the last error comes from, up to the end of the output. */
const lastStack = /(?:\nRequire stack:(?:\n- .*)*)?\n[ \t]+at .*(?:\n(?:[ \t].*|\}|Node\.js v.*))*$/;
/** How long the last words of a program may take through its pipes. */
const drainMs = 200;
/** Reading a long message holds up the engine, so a server may send one only when it was asked. */
const unaskedLimit = 1_048_576;

type Waiting = { resolve: (answer: PlainRecord) => void; reject: (error: Error) => void };

/** A server that is a program: one message a line. Its process begins with the first message. */
export class McpStdioTransport implements McpTransport {
  private readonly launch: LaunchSpec;
  private program: PipedProgram | null = null;
  /** Settles when there is nothing more to read. */
  private reading: Promise<void> = Promise.resolve();
  private ended: string | null = null;
  private readonly pending = new Map<string, Waiting>();

  constructor(launch: LaunchSpec) {
    this.launch = launch;
  }

  get lost(): boolean {
    return this.ended !== null;
  }

  get pid(): number | null {
    return this.ended === null ? (this.program?.pid ?? null) : null;
  }

  setProtocolVersion(): void {}

  /** A request that was stopped stays known: its answer may still come, and is then no surprise. */
  async request(message: JsonRpcMessage & { id: number }): Promise<PlainRecord> {
    const program = this.start();
    return new Promise((resolve, reject) => {
      this.pending.set(jsonRpcIdKey(message.id), { resolve, reject });
      this.write(program, message);
    });
  }

  async notify(message: JsonRpcMessage): Promise<void> {
    this.write(this.start(), message);
  }

  async close(): Promise<void> {
    this.ended ??= 'the connection was closed';
    await this.program?.close();
    this.failPending('the connection was closed');
  }

  private start(): PipedProgram {
    if (this.ended !== null) throw new McpError('closed', this.ended);
    if (this.program) return this.program;
    const program = new PipedProgram(this.launch);
    this.program = program;
    this.reading = this.read(program);
    // Each of them alone is the end of the conversation, also when the program or a child of it lives on.
    void Promise.race([program.ended, this.reading]).then(() => this.lose(program));
    return program;
  }

  /** Whoever waits for an answer learns of a failure by the end of the conversation. */
  private write(program: PipedProgram, message: object) {
    program.write(`${JSON.stringify(message)}\n`).catch(() => this.lose(program));
  }

  private async read(program: PipedProgram): Promise<void> {
    try {
      for await (const line of linesOf(program.output)) {
        if (!this.handle(program, parseMessage(line)) && line.length > unaskedLimit) {
          throw new UnreadableOutput('a long message that nobody had asked for');
        }
      }
    } catch (error) {
      // Any other failure is that of a pipe whose program has ended.
      if (!(error instanceof UnreadableOutput)) return;
      this.end(`the server sent ${error.message}`);
      program.kill();
    }
  }

  /** True for an answer that was waited for. */
  private handle(program: PipedProgram, message: unknown): boolean {
    if (isJsonRpcAnswer(message)) {
      const key = jsonRpcIdKey(message.id);
      this.pending.get(key)?.resolve(message);
      return this.pending.delete(key);
    }
    const reply = replyTo(message);
    // A server that asks without reading the answers gets no more of them.
    if (reply && !program.backedUp) this.write(program, reply);
    return false;
  }

  private async lose(program: PipedProgram) {
    await waitAtMost(Promise.all([program.ended, this.reading]), drainMs);
    const { startError, exitCode, exitSignal } = program;
    if (startError) this.end(`cannot start ${this.launch.file}: ${startError.message}`);
    else if (exitSignal) this.end(`the server exited (signal ${exitSignal})`);
    else if (exitCode !== null) this.end(`the server exited (status ${exitCode})`);
    else this.end('the server closed the connection');
  }

  private end(reason: string) {
    const output = withoutServerSecrets(plainTerminalText(this.program?.errorOutput ?? '')).split('\n');
    const written = output.filter(line => line.trim() !== '').join('\n');
    const lines = written.replace(lastStack, '').split('\n');
    const shown = lines.slice(namesError.test(lines.at(-1)!) ? -1 : -shownErrorLines);
    const details = shown.map(line => line.trim()).join(' / ');
    this.ended ??= reason + (details && `: ${details.slice(-shownErrorOutput)}`);
    this.failPending(this.ended);
  }

  private failPending(reason: string) {
    for (const { reject } of this.pending.values()) reject(new McpError('closed', reason));
    this.pending.clear();
  }
}
