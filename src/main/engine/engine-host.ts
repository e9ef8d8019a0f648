import { join } from 'node:path';
import { pause } from '../../node/replace-file.ts';
import { messageOf } from '../../shared/errors.ts';
import type { EngineState } from '../../shared/messages/desktop-api.ts';
import {
  type EngineToHost,
  type EngineToHostType,
  isForHost,
  isValidEngineMessage,
  type PageOutput,
} from '../../shared/messages/engine-outputs.ts';
import {
  type AttachedImage,
  type CommandOutcome,
  type ImageErrorCode,
  protocolVersion,
} from '../../shared/messages/fields.ts';
import type { EngineRequest } from '../../shared/messages/host-records.ts';
import { isValidRequest } from '../../shared/messages/page-requests.ts';
import type { ShellChild } from '../desktop/shell.ts';
import type { Log } from '../log.ts';
import { AccountRecord } from './account-record.ts';

/** What the engine asks of the host. A promise that fails is answered with its message. */
export type EngineServices = {
  /** `stale` is the key that was just refused. */
  onKeyRequest(endpoint: string, stale: string | null): Promise<string>;
  onSessionRenew(): Promise<void>;
  onTokenRequest(client: string | null, renew: boolean): Promise<string>;
  onE2eKeyRequest(): Promise<string>;
  onSecretRequest(op: 'get' | 'set', name: string, value: string | null): Promise<string | null>;
  onImagePrep(data: string, forBugReport: boolean): Promise<AttachedImage | ImageErrorCode>;
  /** Null on success, else the text for the user. */
  onTrashRequest(sessionId: string): Promise<string | null>;
};

export type EngineHostOptions = EngineServices & {
  dataDir: string;
  home: string;
  appVersion: string;
  devModels: boolean;
  log: Log;
  onState(state: EngineState): void;
  onOutput(output: PageOutput): void;
  onConnection?(source: string, phase: EngineToHost<'connection.phase'>['phase']): void;
  onAgentActs?(): void;
  /** Absent while the host runs no commands; the engine then runs them itself. */
  onCommand?(order: EngineToHost<'command.start'>): void;
  onCommandStop?(id: string): void;
};

type Handlers = { [K in EngineToHostType]: (output: EngineToHost<K>) => void };

const dispatchWait = 6_000;
const maxErrorText = 2_047;

/** The only path between the page and the engine: it starts the engine, checks every record and answers it. */
export class EngineHost {
  /** Told to the engine as soon as it is ready, and again whenever it changes. */
  readonly account = new AccountRecord(record => {
    if (this.ready) this.post(record);
  });
  private readonly options: EngineHostOptions;
  private readonly startProcess: (program: string, serviceName: string) => ShellChild;
  private child: ShellChild | null = null;
  private state: EngineState = { kind: 'starting' };
  /** Whose state the engine has told. */
  private readonly connections = new Set<string>();
  private readonly ending = new Map<string, () => void>();
  private endCounter = 0;

  constructor(
    options: EngineHostOptions,
    startProcess: (program: string, serviceName: string) => ShellChild,
  ) {
    this.options = options;
    this.startProcess = startProcess;
  }

  current(): EngineState {
    return this.state;
  }

  /** Once per run of the host: an engine that has ended stays ended. */
  start(folder: string): void {
    const child = this.startProcess(join(folder, 'engine.js'), 'oru-engine');
    this.child = child;
    this.setState({ kind: 'starting' });
    child.onSpawn(() => {
      const { dataDir, home, appVersion, devModels, onCommand } = this.options;
      const agentTerminal = onCommand !== undefined;
      const protocol = protocolVersion;
      this.post({ type: 'host.hello', protocol, dataDir, home, appVersion, devModels, agentTerminal });
    });
    child.onMessage(message => this.receive(message));
    child.onExit(code => {
      this.options.log('engine exit', code);
      if (this.child === child) this.child = null;
      for (const release of [...this.ending.values()]) release();
      for (const source of this.connections) this.options.onConnection?.(source, null);
      this.setState({ kind: 'stopped', code });
    });
  }

  /** False, and nothing sent, when the request is not a sound one or the engine is not ready. */
  request(request: unknown): boolean {
    if (!this.ready || !isValidRequest(request)) return false;
    this.post(request);
    return true;
  }

  commandOutput(id: string, tail: string): void {
    this.post({ type: 'command.output', id, tail });
  }

  commandResult(
    id: string,
    raw: string,
    outcome: CommandOutcome,
    sandboxWarning: string | null = null,
  ): void {
    this.post({ type: 'command.result', id, raw, outcome, sandboxWarning });
  }

  keyResult(id: string, key: string | null, error: string | null): void {
    this.post({ type: 'key.reply', id, key, error });
  }

  secretResult(id: string, value: string | null, error: string | null): void {
    this.post({ type: 'secret.reply', id, value, error });
  }

  trashResult(id: string, error: string | null): void {
    this.post({ type: 'trash.reply', id, error });
  }

  imageResult(id: string, image: AttachedImage | null, error: ImageErrorCode | null): void {
    this.post({ type: 'image.reply', id, image, error });
  }

  /** Settles when the engine has ended its dispatch work, is gone, or the wait is over. */
  endDispatch(quit = false, waitMs = dispatchWait): Promise<void> {
    if (!this.ready) return Promise.resolve();
    this.endCounter += 1;
    const id = `end${this.endCounter}`;
    return new Promise(resolve => {
      const release = () => {
        clearTimeout(timer);
        this.ending.delete(id);
        resolve();
      };
      const timer = setTimeout(release, waitMs);
      this.ending.set(id, release);
      this.post({ type: 'host.endDispatch', id, ...(quit ? { quit } : {}) });
    });
  }

  /**
   * Ends the engine, also one that hangs: at quit nobody is left to try a second time. It has `waitMs` to end by
   * itself, and nothing else happens here meanwhile.
   */
  stop(waitMs = 0): void {
    const child = this.child;
    if (!child) return;
    this.post({ type: 'host.shutdown' });
    this.child = null;
    const { pid } = child;
    if (pid !== undefined) waitForEnd(pid, waitMs);
    child.kill();
    if (pid !== undefined) killHard(pid);
  }

  private get ready(): boolean {
    return this.child !== null && this.state.kind === 'ready';
  }

  private setState(state: EngineState): void {
    this.state = state;
    this.options.log('engine state', state);
    this.options.onState(state);
  }

  private post(record: EngineRequest): void {
    this.child?.post(record);
  }

  private receive(message: unknown): void {
    if (!isValidEngineMessage(message)) {
      this.options.log('engine: unknown message');
    } else if (isForHost(message)) {
      (this.handlers[message.type] as (output: EngineToHost) => void)(message);
    } else {
      this.options.onOutput(message);
    }
  }

  private readonly handlers: Handlers = {
    'engine.ready': ({ protocol }) => {
      this.setState({ kind: 'ready', protocol });
      this.account.tellAll();
    },
    'engine.error': ({ message }) => this.options.log('engine error', message),
    'engine.dispatchEnded': ({ id }) => this.ending.get(id)?.(),
    'agent.acts': () => this.options.onAgentActs?.(),
    'command.start': order => this.options.onCommand?.(order),
    'command.stop': ({ id }) => this.options.onCommandStop?.(id),
    'connection.phase': ({ source, phase }) => {
      this.connections.add(source);
      this.options.onConnection?.(source, phase);
    },
    'key.request': ({ id, endpoint, stale, renew }) =>
      this.answerKey(id, async () => {
        if (!renew) return this.options.onKeyRequest(endpoint, stale);
        await this.options.onSessionRenew();
        return 'renewed';
      }),
    'token.request': ({ id, client, renew }) =>
      this.answerKey(id, () => this.options.onTokenRequest(client ?? null, renew === true)),
    'e2eKey.request': ({ id }) => this.answerKey(id, () => this.options.onE2eKeyRequest()),
    'secret.request': async ({ id, op, name, value }) => {
      try {
        this.secretResult(id, await this.options.onSecretRequest(op, name, value), null);
      } catch (error) {
        this.secretResult(id, null, failureText(error));
      }
    },
    'image.request': async ({ id, data, bug }) => {
      const prepared = await this.options.onImagePrep(data, bug === true);
      if (typeof prepared === 'string') this.imageResult(id, null, prepared);
      else this.imageResult(id, prepared, null);
    },
    'trash.request': async ({ id, sessionId }) =>
      this.trashResult(id, await this.options.onTrashRequest(sessionId)),
  };

  private async answerKey(id: string, ask: () => Promise<string>): Promise<void> {
    try {
      this.keyResult(id, await ask(), null);
    } catch (error) {
      this.keyResult(id, null, failureText(error));
    }
  }
}

/** Never empty: an empty text would count as success. */
function failureText(error: unknown): string {
  const text = messageOf(error);
  return text.slice(0, maxErrorText) || 'failed';
}

/** Without events, which need a program that goes on. */
function waitForEnd(pid: number, waitMs: number): void {
  const until = performance.now() + waitMs;
  while (performance.now() < until && isRunning(pid)) pause(10);
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

function killHard(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended already.
  }
}
