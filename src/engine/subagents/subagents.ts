/*
 * Starts subagents for the Agent tool and brings what they found back to the conversation that
 * asked. A foreground call waits for runSub and turns its result into the tool's answer. A
 * background call returns a task id at once; its end goes into the task registry, and a turn of a
 * run in that session later drains it as a notification, costs included. Background tasks have the
 * same id in the registry and in the live list, so one watcher can feed both. The run part ties
 * all this to a run's prompt, turns and end.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { cutUtf8 } from '../../node/cut-utf8.ts';
import { ToolError } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { TaskLine } from '../../shared/messages/views.ts';
import type { Answers } from '../answers.ts';
import { emitUsage } from '../runs/model-call.ts';
import type { RunPart } from '../runs/parts.ts';
import { addCosts, type RunState } from '../runs/run-state.ts';
import type { Runs } from '../runs/runs.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import {
  generalPurpose,
  loadSubagentDefinitions,
  projectAgentFolder,
  type SubagentDefinition,
  userAgentFolder,
} from './definitions.ts';
import { LiveSubagents } from './live.ts';
import { runSub, type SubagentRunResult, type SubRunDeps } from './sub-run.ts';
import { BackgroundTaskRegistry } from './tasks.ts';
import { type AgentCall, agentTool, taskControlTool } from './tools.ts';

/**
 * The whole object is handed on to runSub, so it has to satisfy that function's needs as well as
 * those of this class.
 */
export type SubagentsDeps = SubRunDeps & {
  runs: Pick<Runs, 'workUnseen' | 'wake'>;
  dataDir: string;
  emit: (output: EngineOutput) => void;
  emitRun: (runId: string, event: RunEvent) => void;
  /** A session's last background task has written its last line. */
  onFree: (sessionId: string) => void;
};

/**
 * Counted in UTF-8 bytes: 1,334 Hangul syllables of three bytes make 4,002 and are cut, while the
 * same number of ASCII letters passes.
 */
const noticeBytes = 4_000;

/** Runs that a run has started: those it waits for, and those that go on by themselves. */
export class Subagents {
  private readonly deps: SubagentsDeps;
  private readonly tasks = new BackgroundTaskRegistry();
  private readonly live: LiveSubagents;
  /** What each run may choose from; loaded when its prompt is recorded. */
  private readonly definitions = new WeakMap<RunState, SubagentDefinition[]>();
  /**
   * One promise for each background task, held until its last line is written, so that a shutdown
   * can wait for them.
   */
  private readonly unfinished = new Set<Promise<void>>();

  constructor(deps: SubagentsDeps) {
    this.deps = deps;
    this.live = new LiveSubagents(deps.emit, id => this.tasks.runningCount(id));
  }

  /** Something of the session is still at work, whether or not a run is. */
  busy(sessionId: string): boolean {
    // The live list also has the subagents that a run waits for, which the registry does not
    // count.
    return this.tasks.runningCount(sessionId) > 0 || this.live.has(sessionId);
  }

  cancelAll(): void {
    // Foreground subagents are not reached from here; they end with the signal of the run that
    // waits for them.
    this.tasks.cancelAll();
  }

  readonly sessions: SessionListener = {
    onRead: ({ meta }, records) => this.tasks.recall(meta.id, records),
    onForgotten: id => this.tasks.forget(id),
  };

  /** The conversation goes on in another session. */
  moved(from: string, to: string): void {
    this.tasks.move(from, to);
  }

  /** Resolves when every background task has written its last line, or the time is over. */
  async ended(waitMs: number): Promise<void> {
    // Covers the tasks at work when it is called, not those begun later. The timer is not
    // referenced, so it does not keep the process alive by itself.
    await Promise.race([Promise.allSettled(this.unfinished), sleep(waitMs, undefined, { ref: false })]);
  }

  /** Gives what is wrong with them. */
  private async load(run: RunState): Promise<string | null> {
    const folder = userAgentFolder(this.deps.dataDir);
    const { definitions, error } = await loadSubagentDefinitions(folder, run.session.meta.cwd);
    // Stored even when there is an error, so the run works with whatever definitions came back.
    this.definitions.set(run, definitions);
    return error;
  }

  readonly part: RunPart = {
    // An error is dropped here; afterPrompt loads again and shows it to the user.
    ahead: async run => void (await this.load(run)),
    tools: (_folder, run) => {
      // Without a run, or before its definitions are loaded, the tool offers the built-in kind
      // alone.
      const definitions = (run && this.definitions.get(run)) ?? [generalPurpose];
      return [
        agentTool(definitions, call => this.call(run!, definitions, call)),
        taskControlTool(this.tasks, run?.session.meta.id ?? ''),
      ];
    },
    join: run => {
      const { id } = run.session.meta;
      return {
        afterPrompt: async () => {
          const error = await this.load(run);
          if (error) this.deps.emitRun(run.id, { kind: 'notice', text: definitionsErrorText(error) });
        },
        beforeTurn: () => {
          // Draining takes the news out of the registry, so a later turn does not repeat it. The
          // costs go to the run that hears of the task, since the one that started it may be long
          // over.
          const notice = this.tasks.drainNotifications(id);
          if (!notice) return null;
          for (const costs of notice.costs) addCosts(run, costs);
          return { text: notice.text, event: { kind: 'task_notification', ids: notice.ids } };
        },
        // The run is held open for its tasks only if its parts ask for that; otherwise it ends,
        // and a later run gets the news.
        hasMore: async () => run.parts.awaitsTasks() && (await this.comesMore(run)),
        // Whoever saw one end while the last answer was written takes it for heard.
        afterDone: () => {
          if (this.tasks.hasNews(id)) {
            this.deps.emit({ type: 'session.notice', sessionId: id, text: heardLaterText });
          }
        },
      };
    },
  };

  readonly answers: Answers<'agents.get' | 'subagents.list' | 'task.cancel'> = {
    'agents.get': async ({ cwd }) => {
      const userDir = userAgentFolder(this.deps.dataDir);
      const { definitions, error } = await loadSubagentDefinitions(userDir, cwd);
      const defs = definitions.map(({ name, description, tools, file }) => ({
        name,
        description,
        tools,
        file,
      }));
      const projectDir = cwd === null ? null : projectAgentFolder(cwd);
      this.deps.emit({ type: 'agents.view', view: { folder: cwd, userDir, projectDir, defs, error } });
    },
    'subagents.list': ({ sessionId }) => {
      if (sessionId !== null) this.live.send(sessionId);
    },
    'task.cancel': ({ sessionId, taskId }) => {
      // Cancelling throws for an id that is not this session's, and the request is then ignored.
      try {
        this.tasks.cancel(taskId, sessionId);
      } catch {
        // It belongs to another session, or to none.
      }
    },
  };

  /** Waits for news of the session's background tasks, or of the user. False when there will be none. */
  private async comesMore(run: RunState): Promise<boolean> {
    const { id } = run.session.meta;
    const { signal } = run.abort;
    // Looks up run.wake when the abort comes, because each round of the loop puts a new function
    // there.
    const stop = () => run.wake();
    signal.addEventListener('abort', stop);
    try {
      for (let told = false; !signal.aborted; told = true) {
        // News is checked before the count of running tasks: the last one may have ended with its
        // result still undelivered, and the other order would answer false and leave it lying.
        if (this.tasks.hasNews(id)) return true;
        if (this.tasks.runningCount(id) === 0) return false;
        if (run.queue.length > 0) return true;
        // Sent in the first round only; being woken without news does not repeat it.
        if (!told) this.deps.emitRun(run.id, { kind: 'notice', text: waitingText, awaits: 'tasks' });
        // The function is in place before anything else can run, since there is no await between
        // the checks above and this point. A wake can therefore not fall in between and be lost.
        await new Promise<void>(resolve => {
          run.wake = resolve;
        });
      }
      return false;
    } finally {
      signal.removeEventListener('abort', stop);
    }
  }

  private async call(run: RunState, definitions: SubagentDefinition[], call: AgentCall): Promise<string> {
    const definition = definitions.find(({ name }) => name === call.name);
    if (!definition) {
      // The names go into the error so that the model can correct its call.
      const names = definitions.map(({ name }) => name).join(', ');
      throw new ToolError(`unknown subagent "${call.name}" (available: ${names})`);
    }
    return call.background ? this.begin(run, definition, call) : this.waitFor(run, definition, call);
  }

  private async waitFor(run: RunState, definition: SubagentDefinition, call: AgentCall): Promise<string> {
    const { name } = definition;
    const { signal } = run.abort;
    const liveId = this.live.start(null, run.session.meta.id, name, call.description);
    let result: SubagentRunResult;
    try {
      const watcher = this.watcher(liveId);
      // The run's own signal is passed on, so stopping the run stops the subagent too.
      result = await runSub(this.deps, { run, definition, prompt: call.prompt, liveId, signal, watcher });
    } finally {
      this.live.end(liveId);
    }
    const { path, reason, error, text, partial, setupError, costs } = result;
    // Costs are null when the subagent's session could not be made. They are added before the
    // outcome is looked at, so failed and stopped work is counted as well.
    if (costs) {
      addCosts(run, costs);
      // After a stop there is no next turn that would tell.
      emitUsage({ emit: this.deps.emitRun }, run, run.model);
    }
    if (setupError !== null) {
      throw new ToolError(`subagent ${name}: ${setupError}${path ? ` (transcript ${path})` : ''}`);
    }
    // The signal is checked too, because a stop may come when the subagent has already finished;
    // the call then still counts as interrupted.
    if (reason === 'interrupted' || signal.aborted) {
      const rest = partial ? `; partial result: ${partial}` : '';
      return `subagent ${name} interrupted (transcript ${path})${rest}`;
    }
    // A failure during the work comes back as text and is not thrown, so the partial result
    // reaches the agent.
    if (reason !== 'success') return `subagent ${name} ${failureText(reason, error, partial)}`;
    return text || `(subagent ${name} returned no text)`;
  }

  private begin(run: RunState, definition: SubagentDefinition, call: AgentCall): string {
    const { meta } = run.session;
    // The registry gives the task a signal of its own, which is why it outlives a stop of the run.
    const { id, signal } = this.tasks.start(meta.id, definition.name, call.description);
    this.live.start(id, meta.id, definition.name, call.description);
    const task = { task_id: id, subagent: definition.name, description: call.description };
    // Written before the work begins, so the start stands ahead of the end in the transcript;
    // pastTasks ignores an end without a start.
    this.writeLine(run, { type: 'task_started', task });
    const work = runSub(this.deps, {
      run,
      definition,
      prompt: call.prompt,
      liveId: id,
      signal,
      watcher: this.watcher(id),
      onTranscript: path => this.tasks.setTranscript(id, path),
    }).then(result => {
      const { status, text: whole } = taskEnd(result, signal.aborted);
      const text = noticeText(whole, result);
      // The order matters. The task leaves the registry's count and the live list first, or busy
      // would still be true below; the last line is written before onFree gives the session up;
      // and the wake comes last, when comesMore can find the news.
      this.tasks.finish(id, status, text, result.costs);
      this.live.end(id);
      this.writeLine(run, { type: 'task_updated', task: { ...task, status, reason: text } });
      if (!this.busy(meta.id)) this.deps.onFree(meta.id);
      this.deps.runs.wake(meta.id);
    });
    this.unfinished.add(work);
    void work.finally(() => this.unfinished.delete(work));
    return (
      `task started: task_id=${id} (subagent=${definition.name}). It runs in the background; the result is delivered ` +
      'as a notification at the next turn boundary. Query or cancel it with the TaskControl tool. Do not assume its ' +
      'result until the notification arrives.'
    );
  }

  private watcher(liveId: string): RunPart {
    return {
      join: () => ({
        beforeTurn: () => {
          this.tasks.turn(liveId);
          return null;
        },
        modelCalled: ({ answer }) => {
          // A failed model call is shown as waiting for the service; a good one clears the tool
          // until the next call starts.
          this.live.tool(liveId, 'error' in answer ? '모델 서비스를 기다리는 중' : null);
          if (answer.usage) this.live.addTokens(liveId, answer.usage.input + answer.usage.output);
        },
        calling: ([first, ...more]) => {
          // Three calls that begin with Read show as "Read +2".
          const others = more.length > 0 ? ` +${more.length}` : '';
          this.live.tool(liveId, first ? first.name + others : null);
        },
      }),
    };
  }

  private writeLine({ session }: RunState, line: TaskLine): void {
    const { id } = session.meta;
    try {
      session.store.append(id, line);
    } catch {
      // The page hears of it all the same.
    }
    this.deps.emit({ type: 'task.line', sessionId: id, line });
  }
}

const waitingText = '백그라운드 작업이 끝나기를 기다립니다. 끝나면 이어 갑니다.';

const heardLaterText =
  '그사이 끝난 백그라운드 작업이 있습니다. 에이전트는 다음 메시지를 받을 때 그 결과도 받습니다.';

const definitionsErrorText = (error: string) =>
  `하위 에이전트 정의 파일을 쓰지 않았습니다(내장 general-purpose만 씁니다): ${error}`;

/**
 * The reasons other than success, in the words that the agent is given.
 */
const subtypes = { interrupted: 'cancelled', max_turns: 'error_max_turns', error: 'error' };

/**
 * With reason max_turns, error "x" and partial "half", this gives "finished with error_max_turns
 * (x); partial result: half". Empty parts leave no trace.
 */
const failureText = (reason: keyof typeof subtypes, error: string | null, partial: string) =>
  `finished with ${subtypes[reason]}${error ? ` (${error})` : ''}${partial && `; partial result: ${partial}`}`;

/** The agent reads the rest where it stands, if it needs it. */
function noticeText(text: string, { path, line }: SubagentRunResult): string {
  const bytes = Buffer.from(text);
  if (bytes.length <= noticeBytes) return text;
  const rest = line > 0 ? `: Read ${path} with offset ${line} and limit 1 for all of it` : '';
  return `${cutUtf8(bytes, noticeBytes)}… (truncated${rest})`;
}

/**
 * The order decides: a failed setup comes before a cancel, and a cancel before success, so a task
 * cancelled just as it finished is still reported as cancelled.
 */
function taskEnd({ reason, error, text, partial, setupError }: SubagentRunResult, cancelled: boolean) {
  if (setupError !== null) return { status: 'failed', text: setupError } as const;
  if (reason === 'interrupted' || cancelled) {
    const told = partial ? `cancelled; partial result: ${partial}` : 'cancelled';
    return { status: 'cancelled', text: told } as const;
  }
  if (reason !== 'success') {
    return { status: 'failed', text: failureText(reason, error, partial) } as const;
  }
  return { status: 'completed', text: text || '(returned no text)' } as const;
}
