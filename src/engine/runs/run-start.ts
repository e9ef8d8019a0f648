import { visionRefusalText } from '../../shared/images.ts';
import type { PageRequest, RunRequest } from '../../shared/messages/page-requests.ts';
import { openCapText, openSessionCap } from '../../shared/open-sessions.ts';
import { RunHints } from '../context/run-hints.ts';
import type { HookRunner } from '../hooks/runner.ts';
import { serviceOf } from '../models/catalog/models-view.ts';
import type { ContentBlock, ModelInfo } from '../models/types.ts';
import { pushInSteps } from '../sessions/push.ts';
import { folderGone, inUseText, type Sessions } from '../sessions/sessions.ts';
import type { SessionState } from '../sessions/state.ts';
import { newRecordId } from '../sessions/store.ts';
import { titleFrom } from '../sessions/title.ts';
import { makeWay, unread } from '../sessions/withdraw.ts';
import {
  awayModelText,
  type EngineSettings,
  pickModel,
  settingsRefusal,
} from '../settings/engine-settings.ts';
import { JoinedParts, type RunPart, toolsOf } from './parts.ts';
import type { RunState } from './run-state.ts';

export type RunStartDeps = {
  sessions: Sessions;
  settings: (folder: string | null) => { settings: EngineSettings; problems: string[] };
  systemPrompt: (session: SessionState) => string;
  parts: RunPart[];
  /** Hears what went wrong where a run has to go on all the same. */
  report: (problem: unknown) => void;
  hookRunner: (settings: EngineSettings, sessionId: string, folder: string) => HookRunner;
};

/** Why a run was turned down before it began. */
class RunRefused extends Error {}

/**
 * Everything that can refuse a run. There is no wait in here: between the question whether the session
 * runs and the mark that it does, nothing else may happen.
 */
export function prepareRun(deps: RunStartDeps, request: RunRequest): { run: RunState; lowered: boolean } {
  const { sessions } = deps;
  const known = request.sessionId === null ? null : sessions.inMemory(request.sessionId);
  const folder = known?.meta.cwd ?? request.cwd;
  const { settings } = deps.settings(folder);
  // The models may stand in a file that cannot be read, too. On a drive that is away none can.
  const refusal = settingsRefusal(settings);
  if (refusal) throw new RunRefused(folderGone(folder) ?? refusal);
  const picked = modelFor(settings, request.model ?? known?.meta.model);
  if (settings.lspError)
    throw new RunRefused(`lsp 설정이 잘못되어 실행하지 않았습니다: ${settings.lspError}`);

  if (request.sessionId === null) {
    // Refused later, it would leave an empty session in the list.
    if (sessions.openIds.size >= openSessionCap) throw new RunRefused(openCapText);
    refuseUnseen(request, picked);
  }
  const opened =
    request.sessionId === null
      ? sessions.createIn(request.cwd, picked.id, request.mode ?? settings.permissionMode)
      : sessions.load(request.sessionId);
  const { id } = opened.meta;
  const gone = folderGone(opened.meta.cwd);
  if (gone) throw new RunRefused(gone);
  if (opened.running) throw new RunRefused('this session is already running');
  if (opened.compacting) throw new RunRefused('대화를 압축하는 중입니다. 끝난 뒤 보내세요');
  if (sessions.shells.has(id)) throw new RunRefused('셸 명령이 끝난 뒤 보내세요');
  const focused = request.hidden ? sessions.openIds.has(id) : sessions.focus(id);
  if (focused !== true) throw new RunRefused(focused === 'cap' ? openCapText : inUseText);

  // Opening may have read the session again.
  const session = sessions.load(id);
  const { resendOf } = request;
  if (resendOf !== undefined && !unread(session).some(message => message.id === resendOf))
    throw new RunRefused('resend refused: nothing waits for this request');
  const model = request.model ? picked : modelFor(settings, session.meta.model);
  refuseUnseen(request, model);
  if (request.service && request.service !== serviceOf(model)) throw new RunRefused(movedText(model.id));
  const lowered = updateMeta(session, model, request, settings);
  const run = newRun(deps, request, { session, model, settings });
  run.parts.join(deps.parts, run);
  run.tools = run.parts.toolsOf(run);
  // Last, so that a session never stays marked for a run that could not be made.
  session.running = true;
  return { run, lowered };
}

/**
 * A run as the next prompt would start it, for who wants to prepare it. Nobody takes part in it, and the session does
 * not know of it. Null when there could be none now, or its model is no program.
 */
export async function programRunAhead(
  deps: RunStartDeps,
  { sessionId, model, mode }: AheadOf,
): Promise<RunState | null> {
  const session = deps.sessions.inMemory(sessionId);
  if (!session || session.running || session.compacting || folderGone(session.meta.cwd)) return null;
  const { settings } = deps.settings(session.meta.cwd);
  const picked = pickModel(settings, model ?? session.meta.model);
  if (!(picked?.cli || picked?.wrapper) || settingsRefusal(settings) || settings.lspError) return null;
  const barred = mode === 'bypassPermissions' && settings.bypassDisabled;
  const meta = { ...session.meta, permission_mode: barred ? 'default' : mode };
  const request = { type: 'run.start', runId: '', sessionId, cwd: meta.cwd, prompt: '' } as const;
  const run = newRun(deps, request, { session: { ...session, meta }, model: picked, settings });
  for (const part of deps.parts) await part.ahead?.(run);
  run.tools = toolsOf(deps.parts, meta.cwd, run);
  return run;
}

export type AheadOf = Pick<PageRequest<'model.warm'>, 'sessionId' | 'model' | 'mode'>;

function modelFor(settings: EngineSettings, id: string | undefined): ModelInfo {
  const model = pickModel(settings, id);
  if (model) return model;
  throw new RunRefused(awayModelText(settings, id) ?? 'no model available: sign in to get models');
}

function refuseUnseen({ images = [] }: RunRequest, { vision }: ModelInfo): void {
  if (images.length > 0 && vision === false) throw new RunRefused(visionRefusalText);
}

const movedText = (id: string) =>
  `${id} 모델이 이제 다른 곳의 것이어서 메시지를 보내지 않았습니다. 그래도 보내려면 다시 보내세요`;

/** True when the mode that was asked for is barred and became the default mode. */
function updateMeta(
  { meta, auto }: SessionState,
  model: ModelInfo,
  { mode }: RunRequest,
  settings: EngineSettings,
): boolean {
  meta.model = model.id;
  meta.model_service = serviceOf(model);
  if (mode === 'auto' && meta.permission_mode !== 'auto') auto.reset();
  if (mode) meta.permission_mode = mode;
  const barred = meta.permission_mode === 'bypassPermissions' && settings.bypassDisabled;
  if (barred) meta.permission_mode = 'default';
  return barred;
}

function newRun(
  deps: RunStartDeps,
  request: RunRequest,
  { session, model, settings }: Pick<RunState, 'session' | 'model' | 'settings'>,
): RunState {
  const { id, cwd } = session.meta;
  return {
    id: request.runId,
    started: performance.now(),
    session,
    abort: new AbortController(),
    usage: { input: 0, output: 0 },
    cost: 0,
    reported: 0,
    lastCallTokens: 0,
    turn: 0,
    model,
    settings,
    classifier: classifierOf(settings, model),
    queue: [...(request.queued ?? [])],
    typed: [],
    withdrawn: [],
    hooks: deps.hookRunner(settings, id, cwd),
    startContext: '',
    tools: [],
    parts: new JoinedParts(deps.report),
    listener: null,
    system: deps.systemPrompt(session),
    maxTurns: settings.maxTurns ?? null,
    wake: () => {},
    hints: new RunHints(),
    checker: null,
    unsent: false,
  };
}

/** The model that judges; a text says why there is none. */
export function classifierOf(
  { classifierModel, models }: EngineSettings,
  model: ModelInfo,
): ModelInfo | string {
  if (!classifierModel || classifierModel === model.id) return model;
  return (
    models.find(({ id }) => id === classifierModel) ??
    `분류 모델이 모델 목록에 없습니다: ${classifierModel} (auto_permission.model)`
  );
}

/** What the agent has said last; nothing while it was still at work. */
function lastAnswer({ messages }: SessionState): string {
  const blocks = messages.findLast(({ role }) => role === 'assistant')?.content ?? [];
  if (blocks.some(({ type }) => type === 'tool_use')) return '';
  return blocks.map(block => (block.type === 'text' ? block.text : '')).join('');
}

/** Puts the prompt into the conversation and its transcript, and makes a title of the first one. */
export async function recordPrompt(run: RunState, request: RunRequest): Promise<void> {
  const { session } = run;
  const { meta, store, auto, leftWaiting: prompts } = session;
  if (prompts.length > 0) store.append(meta.id, { type: 'withdrawn', prompts });
  session.leftWaiting = [];
  makeWay(session, request.prompt, request.unasked);
  store.append(meta.id, {
    type: 'system/init',
    session_id: meta.id,
    model: meta.model,
    cwd: meta.cwd,
    permission_mode: meta.permission_mode,
  });
  const images = (request.images ?? []).map(
    ({ mediaType, data, source }): ContentBlock => ({
      type: 'image',
      media_type: mediaType,
      data,
      ...(source ? { source } : {}),
    }),
  );
  const attachments = (request.attachments ?? []).map((text): ContentBlock => ({ type: 'text', text }));
  const content: ContentBlock[] = [{ type: 'text', text: request.prompt }, ...images, ...attachments];
  const { id = newRecordId(), unasked } = request;
  const answered = session.waited.includes(id) ? '' : lastAnswer(session);
  await pushInSteps(session, { role: 'user', content, id });
  // What a model writes to a subagent is not what the user has said.
  if (!run.listener) auto.notePrompt(id, request.prompt, unasked, answered);
  // A phone does not get it back.
  if (!run.listener && !unasked) run.typed.push(id);
  meta.title ??= titleFrom(request.prompt);
}
