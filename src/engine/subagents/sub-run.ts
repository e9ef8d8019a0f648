import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { DoneReason } from '../../shared/messages/run-events.ts';
import { firstCodePoints } from '../../shared/text/code-points.ts';
import { shellPrompt, systemPrompt } from '../context/prompts.ts';
import type { ContentBlock, ModelInfo } from '../models/types.ts';
import { PermissionChecker } from '../permissions/checker.ts';
import { lowerMode } from '../permissions/mode-order.ts';
import { JoinedParts, type RunPart } from '../runs/parts.ts';
import type { RunCosts, RunState } from '../runs/run-state.ts';
import type { Runs } from '../runs/runs.ts';
import { newSessionState, type SessionState } from '../sessions/state.ts';
import { SessionStore } from '../sessions/store.ts';
import { mayUse, type SubagentDefinition } from './definitions.ts';

const mostTurns = 30;
const titleLength = 60;
/** Code points: as much of an answer as other tools may give the main agent to read. */
const answerLimit = 50_000;

const lastTurnText =
  'This is your last turn: whatever you call now, you will not see its result. Call no more tools. Reply with what you ' +
  'have done and found so far, with files and line numbers, and with what is left to do. The main agent sees this ' +
  'reply and nothing else of your work.';

const cutText = "[cut off at the model's output limit: the end of this reply is missing]\n";

export type SubRunDeps = {
  runs: Pick<Runs, 'workUnseen' | 'leaveAuto'>;
  /** What takes part, in a subagent's run of that definition. */
  parts: (definition: SubagentDefinition) => RunPart[];
  report: (problem: unknown) => void;
  /** As the user has it now, also of a session that was closed since. */
  modeOf: (sessionId: string) => PermissionMode;
};

export type SubRunRequest = {
  run: RunState;
  definition: SubagentDefinition;
  prompt: string;
  /** Its row among the live subagents. */
  liveId: string;
  signal: AbortSignal;
  /** Follows what happens in the run. */
  watcher: RunPart;
  onTranscript?: (path: string) => void;
};

export type SubagentRunResult = {
  /** The subagent's transcript; empty when its session could not be made. */
  path: string;
  reason: DoneReason;
  error: string | null;
  /** What it said last, possibly nothing. */
  text: string;
  /** The newest of its messages that says anything. */
  partial: string;
  /** Where in the transcript that one stands, from 1; 0 when it has said nothing. */
  line: number;
  /** Why its session could not be made. */
  setupError: string | null;
  costs: RunCosts | null;
};

/** One subagent at work, in a conversation of its own inside the parent session's folder. It never fails. */
export async function runSub(deps: SubRunDeps, request: SubRunRequest): Promise<SubagentRunResult> {
  const { run: parent, definition, prompt, liveId, signal } = request;
  const { meta: parentMeta, auto, store: parentStore } = parent.session;
  const checker = parent.checker!;
  let path = '';
  let session: SessionState;
  let lines = 0;
  let line = 0;
  try {
    const store = new SessionStore(join(parentStore.folder(parentMeta.id), 'subagents'));
    store.onAppend.push((_id, record) => {
      lines += 1;
      if (record.type === 'assistant' && textOf(record.blocks).trim() !== '') line = lines;
    });
    const meta = store.create(parentMeta.cwd, parent.model.id, checker.mode);
    path = store.transcriptFile(meta.id);
    meta.session_allowed_tools = [...checker.session];
    meta.title = `${definition.name}: ${prompt.slice(0, titleLength)}`;
    store.writeMeta(meta);
    // Auto mode remembers what the user has said, whoever of the two asks it.
    session = { ...newSessionState(store, meta), running: true, auto };
  } catch (error) {
    const setupError = messageOf(error);
    return { path, reason: 'error', error: null, text: '', partial: '', line, setupError, costs: null };
  }
  request.onTranscript?.(path);

  const abort = new AbortController();
  const stop = () => abort.abort();
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) stop();
  const run: RunState = {
    id: `sub:${liveId}:${session.meta.id}`,
    started: performance.now(),
    session,
    abort,
    usage: { input: 0, output: 0 },
    cost: 0,
    reported: 0,
    lastCallTokens: 0,
    turn: 0,
    model: withoutRenewal(parent.model),
    settings: parent.settings,
    classifier: parent.classifier,
    hooks: parent.hooks,
    parts: new JoinedParts(deps.report),
    listener: event => {
      if (event.kind === 'mode') deps.runs.leaveAuto(parentMeta.id, event.text);
    },
    queue: [],
    typed: [],
    withdrawn: [],
    startContext: '',
    tools: [],
    system: systemOf(definition),
    maxTurns: mostTurns,
    wake: () => {},
    hints: null,
    checker: subChecker(checker, session),
    unsent: false,
  };
  // What it does belongs to what the parent works on.
  const asParent: RunPart = { join: () => ({ mustGoOn: () => parent.parts.mustGoOn() }) };
  run.parts.join(
    [
      ...deps.parts(definition),
      request.watcher,
      lowered(() => deps.modeOf(parentMeta.id)),
      asParent,
      summedUp,
    ],
    run,
  );
  try {
    const { reason, error, stopReason } = await deps.runs.workUnseen(run, prompt);
    const texts = session.messages
      .filter(({ role }) => role === 'assistant')
      .map(({ content }) => textOf(content));
    const { usage, cost, reported } = run;
    return {
      path,
      reason,
      error,
      text: (stopReason === 'max_tokens' ? cutText : '') + capped(texts.at(-1) ?? '', path, line),
      partial: capped(texts.findLast(text => text.trim() !== '') ?? '', path, line),
      line,
      setupError: null,
      costs: { usage, cost, reported },
    };
  } finally {
    signal.removeEventListener('abort', stop);
  }
}

function systemOf(definition: SubagentDefinition): string {
  const { system } = definition;
  if (!system) return systemPrompt;
  return mayUse(definition, 'PowerShell') ? `${system}\n\n${shellPrompt}` : system;
}

const textOf = (blocks: ContentBlock[]): string =>
  blocks.map(block => (block.type === 'text' ? block.text : '')).join('');

function capped(text: string, path: string, line: number): string {
  const kept = firstCodePoints(text, answerLimit);
  if (kept.length === text.length) return text;
  return `${kept}\n\n[truncated at ${answerLimit} characters — the transcript ${path} holds the whole answer in line ${line}]`;
}

function subChecker(parent: PermissionChecker, { meta }: SessionState): PermissionChecker {
  const context = { ...parent.ctx, cwd: meta.cwd, tempDir: tmpdir() };
  return new PermissionChecker(parent.ruleSet, parent.mode, context, meta.session_allowed_tools);
}

/** Whoever is cut off in the middle has told nobody what is done. */
const summedUp: RunPart = {
  join: run => {
    let told = false;
    return {
      beforeTurn: turn => {
        if (told || turn !== run.maxTurns) return null;
        told = true;
        return { text: lastTurnText, event: { kind: 'notice', text: lastTurnText } };
      },
    };
  },
};

/** When the user lowers the session's mode, that holds for the subagents that are at work, too. */
const lowered = (sessionMode: () => PermissionMode): RunPart => ({
  join: run => ({
    toolStarted: () => {
      const checker = run.checker!;
      checker.mode = lowerMode(checker.mode, sessionMode());
    },
  }),
});

/** Only the run that the user sees can tell him of a renewed connection. */
function withoutRenewal({ renewSession: _, ...model }: ModelInfo): ModelInfo {
  return model;
}
