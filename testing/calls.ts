/*
 * Puts one answer's tool calls through `executeCalls` in a project folder of their own and keeps
 * what comes out. `tool` and `call` make the input, and `start` builds a run and a gate around
 * them and hands back readers. Events collect in one list through `emit`, which also plays the
 * user at approval cards, while permission records and grants are read back from the session
 * store. The readers show the moment they are called, so `execute` is awaited first.
 */
import { join } from 'node:path';
import { type HookResult, noHookResult } from '../src/engine/hooks/result.ts';
import { HookRunner } from '../src/engine/hooks/runner.ts';
import { modelAsker } from '../src/engine/models/ask.ts';
import type { ModelInfo, ToolUseBlock } from '../src/engine/models/types.ts';
import { PermissionChecker } from '../src/engine/permissions/checker.ts';
import { Approvals } from '../src/engine/runs/calls/approvals.ts';
import { executeCalls } from '../src/engine/runs/calls/execute.ts';
import { Gate } from '../src/engine/runs/calls/gate.ts';
import { JoinedParts } from '../src/engine/runs/parts.ts';
import type { RunState } from '../src/engine/runs/run-state.ts';
import { newSessionState } from '../src/engine/sessions/state.ts';
import { SessionStore } from '../src/engine/sessions/store.ts';
import type { PermissionRules } from '../src/engine/settings/engine-settings.ts';
import type { ToolDefinition, ToolInput } from '../src/engine/tools/types.ts';
import type { ApprovalAnswer, PermissionMode } from '../src/shared/messages/fields.ts';
import type { RunEvent } from '../src/shared/messages/run-events.ts';
import { testProject } from './project.ts';

export type Card = Extract<RunEvent, { kind: 'approval' }>;
/**
 * A function gets the run at the moment its event fires, so it can look at the run or change it,
 * for example abort it.
 */
export type Hook = Partial<HookResult> | ((run: RunState) => Partial<HookResult>);
export type Setup = {
  mode?: PermissionMode;
  rules?: Partial<PermissionRules>;
  confined?: boolean;
  hooks?: { PreToolUse?: Hook; PostToolUse?: Hook };
  /** What the user says to every card. */
  answer?: ApprovalAnswer;
  /** What happens while he reads. */
  meanwhile?: () => void;
  /** Public names lead into the inner network. */
  innerNames?: boolean | Promise<boolean>;
  /**
   * A string takes the place of a model; left out, it is 'no model'.
   */
  classifier?: ModelInfo | string;
  onAct?: () => void;
};

export const tool = (
  name: string,
  run: ToolDefinition['run'] = async () => 'done',
  parallelSafe = false,
) => ({
  name,
  description: '',
  parameters: { type: 'object', properties: { path: {} } },
  parallelSafe,
  // Without a `path` in the input this is the text 'undefined'.
  summary: (input: ToolInput) => String(input.path),
  run,
});
/**
 * The id is the tool's name unless given, so two calls of one tool in the same answer need ids to
 * be told apart.
 */
export const call = (name: string, input: ToolInput = {}, id = name): ToolUseBlock => ({
  type: 'tool_use',
  id,
  name,
  input,
});

export const shell = (command: string, more: ToolInput = {}) => call('PowerShell', { command, ...more });

/** For tests: one answer's calls in a folder of their own. Only user, hooks and tools are made up. */
export function start(tools: ToolDefinition[], setup: Setup = {}) {
  const { mode = 'default', rules = {}, confined = false, hooks = {}, answer, meanwhile } = setup;
  const { cwd, path } = testProject();
  const store = new SessionStore(join(cwd, 'data'));
  const session = newSessionState(store, store.create(cwd, 'model', mode));
  // A list given in `rules` replaces the empty one of that name; the others stay empty.
  const checker = new PermissionChecker(
    { allow: [], ask: [], deny: [], ...rules },
    mode,
    { cwd, home: cwd, confined },
    session.meta.session_allowed_tools,
  );
  const { classifier = 'no model' } = setup;
  const parts = new JoinedParts(() => {});
  const abort = new AbortController();
  const runner = new HookRunner({ config: {}, sessionId: session.meta.id, cwd, shell: null });
  // The cast hides that only these fields exist: code that comes to read another field of the run
  // finds undefined here.
  const run = { id: 'run', session, abort, tools, checker, classifier, parts, hooks: runner } as RunState;
  const events: RunEvent[] = [];
  // The card is listed first, then `meanwhile` runs, then the answer goes in, all before `emit`
  // returns. Without an `answer` the card stays open.
  const emit = (_run: string, event: RunEvent) => {
    events.push(event);
    if (event.kind !== 'approval' || !answer) return;
    meanwhile?.();
    approvals.answer(event.requestId, answer);
  };
  const approvals = new Approvals(emit);
  // What the hook gives is laid over the empty result, so a test names only the fields it cares
  // about.
  const fireHook = async (_run: unknown, event: string): Promise<HookResult> => {
    const hook = hooks[event as keyof typeof hooks];
    return { ...noHookResult(), ...(typeof hook === 'function' ? hook(run) : hook) };
  };
  const looked: unknown[] = [];
  const saved: string[] = [];
  const ask = modelAsker({ appVersion: '1' });
  const gate = new Gate({
    ask: (_run, ...call) => ask(...call),
    emit,
    fireHook,
    approvals,
    prepareCheck: async () => {},
    // A promise in `innerNames` holds the check open until the test settles it.
    resolvesPrivate: async ({ url }) => {
      looked.push(url);
      return setup.innerNames ?? false;
    },
    // Only noted down, as in `scope: rule`; no settings are written.
    saveAlways: async (rule, scope) => {
      saved.push(`${scope}: ${rule}`);
      return 'saved';
    },
  });
  const host = { onAct: setup.onAct ?? (() => {}), home: cwd, appVersion: '1', prepareImage: null };
  const deps = { gate, emit, fireHook, ...host, abortGraceMs: 100 };
  return {
    run,
    path,
    events,
    looked,
    saved,
    execute: (...calls: ToolUseBlock[]) => executeCalls(deps, run, calls),
    cards: () => events.filter((event): event is Card => event.kind === 'approval'),
    // Kind 'x' with id 'a' reads 'x a', and without an id just 'x'.
    steps: () => events.map(event => ('id' in event ? `${event.kind} ${event.id}` : event.kind)),
    records: () =>
      store.read(session.meta.id).flatMap(record => {
        if (record.type !== 'permission') return [];
        const { decision, source, response } = record.payload;
        // Empty parts drop out: 'allow' and 'user' without a response give 'allow/user'.
        return [[decision, source, response].filter(Boolean).join('/')];
      }),
    grants: () => store.meta(session.meta.id).session_allowed_tools,
  };
}
