/*
 * Holds the rules for everything the page may ask of the engine, and derives the request types
 * from them. A request is looked up by its `type` in one table, whose row checks its fields. Small
 * rules shared by many rows come first, then the larger forms that are nested in a row or laid
 * over it, then the table. Fields that a rule does not name are let through, and `type` itself
 * relies on that, as do the rows that join two rules with `both`.
 */
import {
  bugImageBase64Max,
  bugReportImagesMax,
  isBugImageType,
  isBugKind,
  isBugProduct,
} from '../bug-report.ts';
import {
  anything,
  boolean,
  both,
  type Checked,
  filledText,
  listOf,
  matching,
  oneOf,
  orAbsent,
  orNull,
  record,
  text,
  variants,
  where,
} from '../checks.ts';
import { isValidSetting } from '../settings/schema.ts';
import {
  approvalAnswers,
  checkByType,
  folder,
  id,
  isAddressText,
  isAttachedImage,
  isFolderOrNull,
  isKeyText,
  isPricing,
  isSelectedRowId,
  isTokenCountOrNull,
  maxAttachmentChars,
  maxAttachments,
  maxQueued,
  maxRunImages,
  maxShellCommandChars,
  maxTextChars,
  modelProtocol,
  permissionMode,
  unaskedPrompt,
  waitingPrompt,
  webSearchProviders,
} from './fields.ts';

/**
 * For kinds that carry no data beyond their `type`. Extra fields do not make the request fail.
 */
const nothing = record({});
const session = record({ sessionId: id });
/**
 * The field has to be there even when there is no session: null passes, a missing `sessionId` does
 * not.
 */
const sessionOrNull = record({ sessionId: orNull(id) });
/**
 * Null stands for no folder. An empty string is refused, because a folder needs at least one
 * character.
 */
const ofFolder = record({ cwd: isFolderOrNull });
/**
 * Not every model field uses this limit: 256 characters fail in `session.update` but pass in
 * `model.preconnect`, and `run.start` also takes an empty model.
 */
const modelName = text(1, 255);
/**
 * Unlike `modelName`, this refuses text that is only white space.
 */
const filledName = filledText(255);

/**
 * `op` chooses the rule for the other fields. None of those is optional: a value that is not known
 * or not wanted is sent as null, so `add` with `found: null` passes and `add` without `found`
 * fails. An `op` without a rule here is refused.
 */
export const isValidModelsEdit = variants('op', {
  add: record({
    preset: text(0, 64),
    baseUrl: isAddressText,
    key: orNull(isKeyText),
    id: filledName,
    found: orNull(record({ id: filledName, contextWindow: isTokenCountOrNull, vision: orNull(boolean) })),
  }),
  replace: record({
    id: filledName,
    contextWindow: isTokenCountOrNull,
    autoCompactTokens: isTokenCountOrNull,
    vision: orNull(boolean),
    pricing: isPricing,
  }),
  remove: record({ id: filledName }),
  key: record({ baseUrl: isAddressText, protocol: modelProtocol, key: orNull(isKeyText) }),
  env: record({ baseUrl: isAddressText, name: orNull(text(1, 255)) }),
});
export type ModelsEdit = Checked<typeof isValidModelsEdit>;

/**
 * Names the other side by two texts, which may be empty. `send` and `wgCreate` use it, while `to`
 * in `wgSend` is a single id.
 */
const peer = record({ clientKind: text(0, 256), sessionId: text(0, 256) });
const title = text(0, 4_096);
/**
 * With `title`, shared by bug reports, direct messages and workgroup messages, so a change of
 * either limit reaches all three.
 */
const body = text(0, 65_536);
/**
 * Looser than `id`: up to 256 characters of any kind, where `id` takes at most 64 from a small
 * set.
 */
const longId = text(1, 256);

/**
 * `call` chooses the rule. In the table this is joined with a `requestId` by `both`, so the fields
 * of a call lie beside `requestId` and `type` and not in an object of their own; a new call must
 * not use those two names for something else. `wgCreate` needs 1 to 15 members, and the code of
 * `trust` has exactly 23 characters.
 */
export const isValidDispatchCall = variants('call', {
  inbox: nothing,
  sessions: nothing,
  bugMine: nothing,
  workgroups: nothing,
  // Wider than the form's own rules, which the engine applies again before it sends a report.
  bugReport: record({
    product: isBugProduct,
    kind: orAbsent(isBugKind),
    title,
    body,
    images: listOf(
      record({ mimeType: isBugImageType, data: text(0, bugImageBase64Max) }),
      bugReportImagesMax,
    ),
  }),
  read: record({ id: longId }),
  trust: record({ device: longId, code: text(23, 23) }),
  rename: record({ name: text(0, 256) }),
  send: record({ to: peer, title, body }),
  wgCreate: record({ members: listOf(peer, 15, 1) }),
  wgSend: record({ id: longId, title, body, to: orAbsent(longId) }),
  wgLeave: record({ id: longId }),
  wgAuto: record({ on: boolean }),
});
export type DispatchCall = Checked<typeof isValidDispatchCall>;

/**
 * Limits types and lengths only. Empty texts pass, and so does any combination of the three flags,
 * so whoever reads the form has to settle what fits together.
 */
export const isValidMcpAddForm = record({
  name: text(0, 256),
  address: text(0, 4_096),
  arguments: text(0, 8_192),
  isHttp: boolean,
  signIn: boolean,
  dispatch: boolean,
});
export type McpAddForm = Checked<typeof isValidMcpAddForm>;

/**
 * Exactly one of `plan` and `approved` must be true: true with false passes, while true with true
 * and false with false are both refused. `choice` needs a `path` for both group kinds, though it
 * may be empty, and none for `personal`.
 */
export const isValidWorkflowNewRequest = where(
  record({
    name: text(1, 100),
    subdir: boolean,
    choice: variants('kind', {
      personal: nothing,
      group: record({ path: text(0, 511) }),
      'new-group': record({ path: text(0, 511) }),
    }),
    host: orAbsent(text(0, 255)),
    agent: orAbsent(text(0, 8)),
    goal: text(0, maxTextChars),
    plan: boolean,
    approved: boolean,
  }),
  request => request.plan !== request.approved,
);
/**
 * The type shows two independent booleans. That they differ is known only after the check has run,
 * so code that builds such a request gets no help from the compiler there.
 */
export type NewProjectRequest = Checked<typeof isValidWorkflowNewRequest>;

/**
 * Checks the form of a name and not whether such a wrapper exists: `codex` passes, `Codex` fails
 * on its capital.
 */
const wrapperName = matching(/^[a-z]{1,16}$/);

/** Everything the page may ask of the engine: one row a kind, each field with its rule. */
export const pageRequests = {
  'models.list': nothing,
  'run.start': record({
    runId: id,
    sessionId: orNull(id),
    cwd: folder,
    prompt: filledText(maxTextChars),
    /** The prompt's, as in `WaitingPrompt`. */
    id: orAbsent(id),
    unasked: orAbsent(unaskedPrompt),
    model: orAbsent(text(0, 255)),
    mode: orAbsent(permissionMode),
    queued: orAbsent(listOf(waitingPrompt, maxQueued)),
    images: orAbsent(listOf(isAttachedImage, maxRunImages)),
    attachments: orAbsent(listOf(text(0, maxAttachmentChars), maxAttachments)),
    hidden: orAbsent(boolean),
    /** Whom it was written for: it goes to nobody else. */
    service: orAbsent(isAddressText),
    /** In place of `id`: that prompt stands in the conversation already, and no model has read it. */
    resendOf: orAbsent(id),
  }),
  'run.cancel': record({ runId: id }),
  'run.queue': both(
    record({ runId: id }),
    variants('op', {
      /** All that the user has written. */
      take: record({}),
      now: waitingPrompt,
      add: both(waitingPrompt, record({ text: filledText(maxTextChars) })),
    }),
  ),
  /** They reached no model and are back with the user, who may not want them sent any more. */
  'prompts.withdraw': record({ sessionId: id, ids: listOf(id, 100, 1) }),
  'approval.answer': record({ requestId: id, answer: oneOf(...approvalAnswers) }),
  'shell.run': record({ sessionId: id, command: filledText(maxShellCommandChars) }),
  'history.add': record({ text: text(1, maxTextChars) }),
  'history.list': nothing,

  'image.attach': record({
    requestId: id,
    sessionId: orNull(id),
    cwd: text(0, 4_095),
    path: where(text(1, 4_095), path => !path.includes('\0')),
  }),
  'mentions.list': record({ requestId: id, cwd: folder }),
  'mentions.attach': record({
    requestId: id,
    sessionId: orNull(id),
    cwd: folder,
    text: text(0, maxTextChars),
    check: orAbsent(boolean),
  }),

  'sessions.list': nothing,
  'session.open': session,
  'session.preview': session,
  'session.fork': session,
  'session.close': session,
  'session.delete': session,
  'session.create': record({ cwd: folder, model: orNull(text(0, 255)), mode: orNull(permissionMode) }),
  'session.update': record({ sessionId: id, model: orAbsent(modelName), mode: orAbsent(permissionMode) }),
  'session.compact': record({ sessionId: id, directive: orNull(text(0, 4_000)) }),
  'session.clear': session,
  'context.report': session,
  'persona.set': record({ sessionId: id, name: orNull(text(0, 64)) }),
  'recap.make': record({ sessionId: id, auto: boolean }),
  'suggestion.drop': session,
  'mode.recommend': session,
  'status.report': sessionOrNull,
  'permissions.count': record({ sessionId: orNull(id), all: boolean }),
  'model.preconnect': record({ model: text(1, 256) }),
  'model.reach': record({ model: orNull(text(1, 256)) }),
  'model.warm': record({ sessionId: id, model: orNull(modelName), mode: permissionMode }),
  'dispatch.focus': sessionOrNull,
  'remote.notice': record({ sessionId: id, text: text(1, 1_023) }),

  'goal.get': sessionOrNull,
  'goal.pause': sessionOrNull,
  'goal.resume': sessionOrNull,
  'goal.clear': sessionOrNull,
  'goal.set': record({ sessionId: id, objective: filledText(8_000) }),
  'goal.answer': record({ sessionId: id, approve: boolean }),
  'task.cancel': record({ sessionId: id, taskId: matching(/^[0-9a-f]{8}$/) }),
  'subagents.list': sessionOrNull,
  'workgroup.command': record({
    sessionId: id,
    sub: oneOf('create', 'confirm', 'cancel', 'end', 'add', 'remove', 'tick'),
    args: orAbsent(text(0, 4_096)),
  }),
  'loops.report': record({ sessionIds: listOf(id, 64) }),
  'loops.reopen': record({ sessionIds: listOf(id, 64) }),
  'loop.deliver': record({ sessionId: id, text: filledText(16_000) }),

  'settings.get': ofFolder,
  'hooks.get': ofFolder,
  'agents.get': ofFolder,
  'settings.set': where(record({ cwd: isFolderOrNull, key: listOf(text()), value: anything }), request =>
    isValidSetting(request.key, request.value),
  ),
  'webSearch.get': ofFolder,
  'webSearch.setKey': record({
    cwd: isFolderOrNull,
    provider: oneOf(...webSearchProviders),
    key: orNull(isKeyText),
  }),
  'telemetry.get': ofFolder,
  'telemetry.setKey': record({
    cwd: isFolderOrNull,
    kind: oneOf('public', 'secret'),
    key: orNull(isKeyText),
  }),
  'permissions.get': sessionOrNull,
  'permissions.edit': where(
    record({
      sessionId: orNull(id),
      op: oneOf('add', 'remove'),
      list: oneOf('allow', 'ask', 'deny'),
      rule: filledText(1_000),
      scope: oneOf('session', 'project', 'user', 'grant'),
    }),
    request => request.scope !== 'grant' || request.op === 'remove',
  ),

  'modelsTab.get': record({ selected: isSelectedRowId }),
  'modelsTab.edit': record({ selected: isSelectedRowId, edit: isValidModelsEdit }),
  'provider.probe': record({
    probeId: id,
    preset: text(0, 64),
    baseUrl: isAddressText,
    key: orNull(isKeyText),
  }),
  'claude.set': record({ on: boolean, selected: isSelectedRowId }),
  'claude.refresh': record({ login: boolean, selected: isSelectedRowId }),
  'wrapper.set': record({ name: wrapperName, on: boolean, selected: isSelectedRowId }),
  'wrapper.refresh': record({ name: wrapperName, selected: isSelectedRowId }),

  'mcp.get': nothing,
  'connection.retry': nothing,
  'mcp.reconnect': nothing,
  'mcp.add': record({ form: isValidMcpAddForm }),
  'mcp.remove': record({ name: modelName }),

  'dispatch.call': both(record({ requestId: id }), isValidDispatchCall),
  'workflow.options': record({ requestId: id, cwd: folder, host: text(0, 255) }),
  'workflow.create': record({ requestId: id, cwd: folder, request: isValidWorkflowNewRequest }),
  'workflow.status': record({ requestId: id, cwd: isFolderOrNull, verbose: boolean }),
};

/**
 * Taken from the table, so a new row widens this union and the set of accepted requests in one
 * step.
 */
export type PageRequestType = keyof typeof pageRequests;
/**
 * Builds one record type for each kind and then takes their union, which keeps `type` tied to its
 * own fields: testing `type` narrows the rest. `type` is added here because the rows do not state
 * it.
 */
export type PageRequest<K extends PageRequestType = PageRequestType> = {
  [T in K]: { type: T } & Checked<(typeof pageRequests)[T]>;
}[K];
export type RunRequest = PageRequest<'run.start'>;

/** True for a record of one of the 70 page request kinds whose every field passes its rule. */
export function isValidRequest(value: unknown): value is PageRequest {
  // The lookup gives null for a kind without a row, and the comparison makes that false too. A
  // caller therefore cannot tell an unknown kind such as `host.hello` from a `run.start` with a
  // bad field.
  return checkByType(pageRequests, value) === true;
}
