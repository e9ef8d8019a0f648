import {
  anything,
  boolean,
  type Check,
  type Checked,
  either,
  isRecord,
  listOf,
  matching,
  number,
  oneOf,
  orAbsent,
  orNull,
  type PlainRecord,
  record,
  rows,
  shape,
  text,
  where,
} from '../checks.ts';
import type { DispatchState } from '../dispatch/records.ts';
import {
  checkByType,
  folder,
  id,
  isAttachedImage,
  isImageErrorCode,
  maxPrepImageBase64,
  maxRemoteText,
  maxShellCommandChars,
  permissionMode,
  unaskedPrompt,
} from './fields.ts';
import type { RunEvent } from './run-events.ts';
import type {
  AgentsView,
  ContextReport,
  GoalView,
  HooksView,
  LiveSubagent,
  McpView,
  ModelsTabView,
  OfferedModel,
  PermissionStatRow,
  PermissionsView,
  ProbedModel,
  SessionSummary,
  SessionView,
  SettingsView,
  StatusReport,
  TaskLine,
  TelemetryView,
  WebSearchView,
} from './views.ts';

const string = text();
const stringOrNull = orNull(string);
const renewing = orAbsent(oneOf(true));

const secretName = either(
  matching(/^provider-[A-Za-z0-9._-]{1,400}$/),
  oneOf('websearch-brave', 'websearch-tavily', 'websearch-relay', 'langfuse-public', 'langfuse-secret'),
);

/** What the engine says to the host alone: answers to it, and services it wants from it. */
export const engineToHost = {
  'engine.ready': record({ protocol: number }),
  'engine.error': record({ message: string }),
  'engine.dispatchEnded': record({ id }),
  /** A tool begins that may do more than read. */
  'agent.acts': record({}),
  'command.start': record({
    id,
    sessionId: text(0, 127),
    command: text(1, maxShellCommandChars),
    cwd: folder,
    timeoutMs: (value: unknown): value is number => number(value) && value > 0 && value <= 600_000,
    sandbox: boolean,
    pipe: orAbsent(boolean),
    userShell: orAbsent(boolean),
  }),
  'command.stop': record({ id }),
  'key.request': record({
    id,
    endpoint: text(0, 2_047),
    stale: orNull(text(0, 8_191)),
    renew: renewing,
  }),
  'token.request': record({ id, client: orAbsent(text(0, 64)), renew: renewing }),
  'e2eKey.request': record({ id }),
  'secret.request': where(
    record({ id, op: oneOf('get', 'set'), name: secretName, value: orNull(text(1, 8_191)) }),
    request => request.op === 'set' || request.value === null,
  ),
  'image.request': record({ id, data: text(1, maxPrepImageBase64), bug: orAbsent(boolean) }),
  'trash.request': record({ id, sessionId: id }),
  'connection.phase': record({
    source: matching(/^[a-z0-9._-]{1,64}$/),
    phase: oneOf(null, 'connecting', 'reconnecting', 'connected'),
  }),
};

/**
 * The PowerShell line that signs the user in to that program; the page types it into a shell. PowerShell takes
 * the curly single quotes for quotes too, and a terminal acts on control characters.
 */
const claudeLoginCommand = matching(
  /^& '(?:[^'\u2018-\u201b\0-\x1f\x7f]|['\u2018-\u201b]{2})*\\claude\.exe' auth login$/i,
  4_095,
);

const checkStatus = oneOf('passed', 'failed', 'blocked', 'not_run');

export const validateWorkflowReport = record({
  status: checkStatus,
  project: string,
  folder: string,
  next: string,
  created: boolean,
  firstIssue: number,
  preview: listOf(string, 1_000),
  results: listOf(
    record({
      validator: string,
      status: checkStatus,
      findings: listOf(record({ code: string, message: string })),
    }),
  ),
});
export type WorkflowReport = Checked<typeof validateWorkflowReport>;

/** What the new-project form offers to choose from. */
const isNewProjectOptions = record({
  hosts: listOf(string, 1_000),
  /** Empty while the user has to choose one. */
  host: string,
  user: string,
  canPersonal: boolean,
  canGroup: boolean,
  /** Full paths of the groups in which the user may make projects, and of those in which he may make groups. */
  creatable: listOf(string, 5_000),
  parents: listOf(string, 5_000),
  /** Stops the form; empty when all is well. */
  problem: string,
});
export type NewProjectOptions = Checked<typeof isNewProjectOptions>;

const isRunEvent = (value: unknown): value is RunEvent => isRecord(value) && string(value.kind);

const withList = <T extends object>(key: keyof T & string): Check<T> => {
  return (value): value is T => isRecord(value) && Array.isArray(value[key]);
};

const viewOf = <T extends object>() => record({ view: shape<T>(), error: stringOrNull });
const sideText = orNull(text(0, 1_024));
/** Of the whole session. */
const tokens = { input: number, output: number, cacheRead: orAbsent(number) };

/** What the page gets. The host passes these on unchanged. */
export const engineToPage = {
  'run.event': record({ runId: string, event: isRunEvent }),

  // With the files and folders that could not be read for it.
  'sessions.rows': record({ sessions: rows<SessionSummary>(), unread: orAbsent(listOf(string)) }),
  'session.view': record({
    view: orNull(shape<SessionView>()),
    error: stringOrNull,
    notice: orAbsent(string),
  }),
  'session.closed': record({ sessionId: id }),
  'session.continued': record({
    from: string,
    to: stringOrNull,
    cause: oneOf('clear', 'compact'),
    error: stringOrNull,
    warning: orAbsent(stringOrNull),
    /** Where a cleared conversation lies now; absent when there was none. */
    kept: orAbsent(oneOf('trash', 'list')),
  }),
  /**
   * `trust`: a folder whose settings the user may want to agree to. `stands`: said to whoever comes back to the session,
   * also after runs, until there is another; an empty one ends that. `untilSeen`: it goes when the user has confirmed
   * that he has read it. `passing`: it speaks of the run that goes on, and is no news after it. With an empty
   * id it speaks of what the user has just done, wherever he is.
   */
  'session.notice': record({
    sessionId: string,
    text: string,
    trust: orAbsent(string),
    stands: orAbsent(string),
    untilSeen: orAbsent(boolean),
    passing: orAbsent(boolean),
  }),
  /** Nobody else is left in its groups. */
  'workgroup.ended': record({ sessionId: id }),
  /** It changed by itself while no run went on; the text says why. */
  'session.mode': record({ sessionId: string, mode: permissionMode, text: string }),

  'models.rows': record({
    models: rows<OfferedModel>(),
    defaultModel: orAbsent(stringOrNull),
    mode: permissionMode,
    errors: rows<string>(),
    notice: orAbsent(stringOrNull),
    yoloBlocked: boolean,
    settingsUnreadable: orAbsent(string),
    modelsAway: orAbsent(boolean),
  }),
  'model.reached': record({ model: stringOrNull }),
  'modelsTab.view': record({ view: shape<ModelsTabView>(), error: stringOrNull, notice: stringOrNull }),
  'provider.probed': record({ probeId: string, models: orNull(rows<ProbedModel>()), error: stringOrNull }),
  'claude.login': record({ command: claudeLoginCommand }),

  'history.entries': record({ entries: listOf(string, 500) }),
  'mentions.paths': record({ requestId: id, cwd: string, paths: listOf(string, 60_000), partial: boolean }),
  'mentions.blocks': record({
    requestId: id,
    blocks: listOf(string),
    notes: listOf(string),
    attachable: orAbsent(boolean),
  }),
  'image.attached': record({
    requestId: id,
    name: string,
    image: orNull(isAttachedImage),
    error: orNull(isImageErrorCode),
    denied: boolean,
  }),
  'shell.done': record({ sessionId: string, command: string, output: string, failed: boolean }),

  'goal.view': record({
    sessionId: string,
    view: shape<GoalView>(),
    line: orNull(shape<PlainRecord>()),
  }),
  'goal.started': record({ sessionId: string, prompt: string }),
  'goal.proposal': record({ sessionId: string, objective: string }),
  'task.line': record({
    sessionId: string,
    line: (value: unknown): value is TaskLine => isRecord(value) && isRecord(value.task),
  }),
  'subagents.live': record({ sessionId: string, live: rows<LiveSubagent>(), running: number }),

  'suggestion.text': record({ sessionId: string, text: sideText, ...tokens }),
  'recap.text': record({
    sessionId: string,
    auto: boolean,
    text: sideText,
    reason: oneOf(null, 'empty', 'failed', 'unreachable'),
    ...tokens,
  }),
  'mode.recommendation': record({
    sessionId: string,
    current: string,
    error: stringOrNull,
    suggestion: orNull(record({ mode: oneOf('default', 'acceptEdits', 'plan'), reason: string })),
  }),

  'context.view': record({ sessionId: string, report: orNull(shape<ContextReport>()), error: stringOrNull }),
  'status.view': record({ data: shape<StatusReport>() }),
  'permissions.counts': record({
    sessionId: stringOrNull,
    session: orNull(rows<PermissionStatRow>()),
    all: orNull(withList<{ counts: PermissionStatRow[]; sessions: number }>('counts')),
  }),
  'permissions.view': viewOf<PermissionsView>(),
  'hooks.view': record({ view: withList<HooksView>('events') }),
  'agents.view': record({ view: withList<AgentsView>('defs') }),
  'settings.view': viewOf<SettingsView>(),
  'webSearch.view': viewOf<WebSearchView>(),
  'telemetry.view': viewOf<TelemetryView>(),
  'mcp.view': record({ state: withList<McpView>('servers'), message: stringOrNull }),
  'persona.view': record({
    sessionId: string,
    name: string,
    text: string,
    choices: orAbsent(rows<{ name: string; category: string; description: string }>()),
    categories: orAbsent(rows<{ id: string; label: string }>()),
  }),

  'lsp.notice': record({ cwd: string, text: string }),
  'dispatch.state': record({ state: shape<DispatchState>() }),
  'dispatch.result': record({ requestId: id, ok: boolean, value: anything, error: stringOrNull }),

  'remote.state': record({ line: text(0, 511), connected: boolean, policyOff: orAbsent(boolean) }),
  'remote.guard': record({}),
  /** The user has pressed stop on a phone, and no run goes on there: what waits in the page does not begin, either. */
  'remote.stop': record({ sessionId: id }),
  'remote.input': record({
    sessionId: id,
    text: text(1, maxRemoteText),
    unasked: orAbsent(unaskedPrompt),
    view: orNull(shape<SessionView>()),
  }),

  'workflow.formOptions': record({ requestId: id, options: isNewProjectOptions }),
  'workflow.report': record({ requestId: id, report: validateWorkflowReport, error: stringOrNull }),
  'workflow.statusText': record({ requestId: id, text: string }),
};

export type EngineToHostType = keyof typeof engineToHost;
export type EngineToHost<K extends EngineToHostType = EngineToHostType> = {
  [T in K]: { type: T } & Checked<(typeof engineToHost)[T]>;
}[K];

export type PageOutputType = keyof typeof engineToPage;
export type PageOutput<K extends PageOutputType = PageOutputType> = {
  [T in K]: { type: T } & Checked<(typeof engineToPage)[T]>;
}[K];

export type EngineOutput = EngineToHost | PageOutput;

export function isForHost(output: EngineOutput): output is EngineToHost {
  return Object.hasOwn(engineToHost, output.type);
}

export function isValidEngineMessage(value: unknown): value is EngineOutput {
  return checkByType(engineToHost, value) ?? checkByType(engineToPage, value) === true;
}
