/*
 * Checks what the host sends and passes it on: host records go to the handler of their type, other
 * valid messages to the controller. The controller exists once a hello with the right protocol has
 * come; before that, account and install base are dropped silently, and other messages for it are
 * answered with an error. On the way out commands are cancelled first, then servers are closed,
 * and hooks are awaited last.
 */
import { hooksEnded } from '../node/programs/git-hooks.ts';
import type { EngineOutput } from '../shared/messages/engine-outputs.ts';
import { protocolVersion } from '../shared/messages/fields.ts';
import {
  type EngineHello,
  type EngineRequest,
  type HostRecord,
  type HostRecordType,
  isHostRecordType,
  isValidHostMessage,
} from '../shared/messages/host-records.ts';
import { warmTokenizer } from './context/tokens.ts';
import { EngineController } from './controller.ts';
import { ServiceRequests } from './link/service-requests.ts';
import { TerminalCommandProxy } from './link/terminal-proxy.ts';
import { WindowsFileLockBackend } from './sessions/windows-lock.ts';

const quitGrace = 2_000;
/**
 * Shorter than `quitGrace`: on shutdown the process leaves after 1,500 ms even if servers are
 * still closing. `host.endDispatch` with `quit` has no such limit.
 */
const exitDeadline = 1_500;
const warmUpDelay = 3_000;

/**
 * A record type that is added without a handler does not compile.
 */
type HostHandlers = { [K in HostRecordType]: (record: HostRecord<K>) => void };

/** The engine's one listener: the start handshake, the host's replies, and the ordered way out. */
export class Engine {
  private readonly postToHost: (output: EngineOutput) => void;
  private readonly exit: (code: number) => void;
  private readonly requests: ServiceRequests;
  private controller: EngineController | null = null;
  private interactive: TerminalCommandProxy | null = null;
  private piped: TerminalCommandProxy | null = null;

  constructor(postToHost: (output: EngineOutput) => void, exit: (code: number) => void) {
    this.postToHost = postToHost;
    this.exit = exit;
    this.requests = new ServiceRequests(postToHost);
  }

  receive(message: unknown) {
    if (!isValidHostMessage(message)) {
      this.reportError('unknown message');
    } else if (isFromHost(message)) {
      // The cast is needed because TypeScript does not link the handler found under a type with
      // the message of that type.
      (this.handlers[message.type] as (record: HostRecord) => void)(message);
    } else if (this.controller) {
      this.controller.handle(message);
    } else {
      this.reportError('engine not started');
    }
  }

  reportError(message: string) {
    this.postToHost({ type: 'engine.error', message });
  }

  private readonly handlers: HostHandlers = {
    'host.hello': hello => this.start(hello),
    'host.account': account => this.controller?.setAccount(account),
    'host.installBase': ({ base }) => this.controller?.setInstallBase(base),
    // The real clean-up belongs here: after the shutdown record the host ends this process at once.
    'host.endDispatch': async ({ id, quit }) => {
      if (quit) await this.closeAll();
      else await this.controller?.endDispatch();
      // Sent after the work above is done, with the host's own id, so that the host can tell which
      // call has ended.
      this.postToHost({ type: 'engine.dispatchEnded', id });
    },
    'host.shutdown': async () => {
      const deadline = setTimeout(() => this.exit(0), exitDeadline);
      await this.closeAll();
      clearTimeout(deadline);
      this.exit(0);
    },
    // Commands in pipes have no live output.
    'command.output': ({ id, tail }) => this.interactive?.output(id, tail),
    'command.result': ({ id, raw, outcome, sandboxWarning }) => {
      // The record does not say which of the two has sent the command, so both get it.
      this.interactive?.result(id, raw, outcome, sandboxWarning);
      this.piped?.result(id, raw, outcome, sandboxWarning);
    },
    'key.reply': reply => this.requests.answer(reply),
    'secret.reply': reply => this.requests.answer(reply),
    'image.reply': reply => this.requests.answer(reply),
    'trash.reply': reply => this.requests.answer(reply),
  };

  private start(hello: EngineHello) {
    if (hello.protocol !== protocolVersion) {
      this.reportError(`protocol ${hello.protocol} not supported`);
      return;
    }
    // A second hello keeps the controller and its sessions, and is answered with `engine.ready`
    // again.
    if (!this.controller) {
      this.controller = this.makeController(hello);
      // Not awaited: the host hears that the engine is ready without waiting for the bus.
      void this.controller.startLocalBus();
    }
    this.postToHost({ type: 'engine.ready', protocol: protocolVersion });
    // Unref'd, so that this timer alone does not keep the process alive.
    setTimeout(warmTokenizer, warmUpDelay).unref();
  }

  private makeController(hello: EngineHello): EngineController {
    // Must come before the options below are put together, as they look at both fields. Without
    // `agentTerminal` both stay null, and no runner is passed on.
    if (hello.agentTerminal) {
      this.interactive = new TerminalCommandProxy(this.postToHost);
      this.piped = new TerminalCommandProxy(this.postToHost, true);
    }
    return new EngineController({
      dataDir: hello.dataDir,
      home: hello.home,
      appVersion: hello.appVersion,
      devModels: hello.devModels,
      emit: this.postToHost,
      reconnect: {
        setTimer: (run, ms) => setTimeout(run, ms),
        clearTimer: timer => clearTimeout(timer as NodeJS.Timeout),
        random: Math.random,
      },
      ...(process.env.ORU_HOME ? { meetingHome: process.env.ORU_HOME } : {}),
      ...this.requests.services,
      ...(process.platform === 'win32' ? { lockBackend: new WindowsFileLockBackend() } : {}),
      ...(this.interactive ? { tools: { shell: { runner: this.interactive } } } : {}),
      ...(this.piped ? { subTools: { shell: { runner: this.piped } } } : {}),
    });
  }

  private async closeAll() {
    // Comes before the first await, so commands are cancelled even if the deadline cuts off the
    // rest.
    this.tearDown();
    await this.controller?.closeServers(quitGrace);
    // A coding program may have been stopped in the middle of a commit.
    await hooksEnded();
  }

  private tearDown() {
    this.interactive?.cancelAll();
    this.piped?.cancelAll();
    this.controller?.cancelAll();
  }
}

function isFromHost(message: EngineRequest): message is HostRecord {
  return isHostRecordType(message.type);
}
