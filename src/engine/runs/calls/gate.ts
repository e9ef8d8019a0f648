import { isDeepStrictEqual } from 'node:util';
import { ToolError } from '../../../shared/errors.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { resolvePath } from '../../../shared/paths.ts';
import { escapeUnsafe } from '../../../shared/text/safe-text.ts';
import { toolDoes, writtenPath } from '../../../shared/tool-acts.ts';
import { holdsTrimmedText, trimmedInputText } from '../../context/compaction/shorten.ts';
import type { HookResult } from '../../hooks/result.ts';
import type { ToolUseBlock } from '../../models/types.ts';
import { tooLongToSee } from '../../permissions/auto/auto-mode.ts';
import { fitsClassifier } from '../../permissions/auto/classifier.ts';
import type { PermissionChecker, PermissionDecision } from '../../permissions/checker.ts';
import type { SessionMeta } from '../../sessions/transcript/records.ts';
import { interruptedText } from '../../sessions/transcript/transcript.ts';
import { keySpellingError } from '../../tools/arguments.ts';
import { awaitToolAfterAbort } from '../../tools/await-abort.ts';
import { readFileLines } from '../../tools/files/file-lines.ts';
import { noText } from '../../tools/files/text-digest.ts';
import { changedText } from '../../tools/files/write.ts';
import { captureWriteTarget, pathChangedDenial, sameWriteTarget } from '../../tools/files/write-target.ts';
import type { ToolDefinition, ToolInput, WriteTarget } from '../../tools/types.ts';
import type { FireHook } from '../fire.ts';
import type { RunState } from '../run-state.ts';
import type { Approvals } from './approvals.ts';
import { approvalDetail, askReasonText } from './ask-reason.ts';
import { askedDiff, shellCallDescription, shownDiff } from './call-description.ts';
import { type JudgeDeps, judge } from './judge.ts';
import { namedTexts } from './named-texts.ts';
import { withStoredName } from './stored-name.ts';

export type GateDeps = JudgeDeps & {
  emit: (runId: string, event: RunEvent) => void;
  fireHook: FireHook;
  approvals: Approvals;
  /** Looks ahead for what the checker asks about the folder's repository. */
  prepareCheck: (folder: string) => Promise<void>;
  /** The host of a WebFetch address has a private address. Asking for it already tells the outside something. */
  resolvesPrivate: (input: ToolInput) => Promise<boolean>;
  /** Keeps an allow rule for good, or else for the session, and says where. */
  saveAlways: (rule: string, scope: 'project' | 'user', session: SessionMeta) => Promise<string>;
};

/** A call that may run, with all that belongs to this one run of it. */
export type ApprovedCall = {
  call: ToolUseBlock;
  tool: ToolDefinition;
  hookContext: string;
  writeTarget?: WriteTarget;
  /** The user was asked about this call, and saw what it replaces. */
  asked?: true;
  /** The user allowed this call to reach a private address. */
  privateApproved: boolean;
  /** A Write takes its place. */
  old?: OldFile | undefined;
};

type OldFile = {
  /** Null when it is no text. */
  lines: number | null;
  digest: string;
  /** Why nothing may take its place, if that is so. */
  refusal: string | null;
};

export type GateOutcome = ApprovedCall | { refusal: string };

type Passed = Pick<ApprovedCall, 'tool' | 'hookContext' | 'privateApproved' | 'old' | 'asked'>;

const textsChangedDenial =
  'denied: a file that this call names changed while the user was asked about it — read it and call again';
const hookAsks = 'a hook asks for approval';
const cutCallText =
  'invalid input: your answer reached its length limit in the middle of this call, so nothing was done. Write less at ' +
  'once: a long file with Write as far as it fits, and the rest with Edit, one part in each answer';

/** Decides call by call whether a model's tool call runs. What it refuses never runs; the model reads why. */
export class Gate {
  private readonly deps: GateDeps;

  constructor(deps: GateDeps) {
    this.deps = deps;
  }

  async pass(run: RunState, given: ToolUseBlock, checker: PermissionChecker): Promise<GateOutcome> {
    const call = withStoredName(given, checker);
    const named = writtenPath(call.name, call.input);
    const path = named && resolvePath(run.session.meta.cwd, named, checker.ctx.platform);
    const before = path === null ? null : await targetBeforeApproval(path, checker);
    const isReplaced = call.name === 'Write' && before?.inode !== undefined;
    const old = isReplaced ? await oldFile(run, path!, before.path) : undefined;
    const outcome = await this.check(run, call, checker, old);
    if ('refusal' in outcome) return outcome;
    if (path === null || before === null) return { call, ...outcome };
    const after = await targetBeforeApproval(path, checker);
    if (!sameWriteTarget(before, after)) return { refusal: pathChangedDenial };
    // Now that the place is approved, another machine may be asked what lies there.
    const elsewhere = checker.otherMachine(after.path) !== null;
    const writeTarget = elsewhere
      ? await captureWriteTarget(after.path, checker.ctx.platform, () => true)
      : after;
    const agreed = outcome.asked && old ? { agreed: old.digest } : {};
    return { call, ...outcome, writeTarget: { ...writeTarget, ...agreed } };
  }

  private async check(
    run: RunState,
    call: ToolUseBlock,
    checker: PermissionChecker,
    old: OldFile | undefined,
  ): Promise<Passed | { refusal: string }> {
    const { name, input } = call;
    const tool = checker.hides(name) ? undefined : run.tools.find(candidate => candidate.name === name);
    this.announce(run, call, tool, old);
    const fault = inputFault(call, tool, run.cutCall === call.id);
    if (!tool || fault) return { refusal: fault ?? `unknown tool: ${name}` };

    const hook = await this.deps.fireHook(run, 'PreToolUse', { tool_name: name, tool_input: input }, name);
    if (hook.blocked || hook.decision === 'deny') {
      this.record(run, name, 'deny', 'hook');
      const reason = (hook.blocked && hook.reason) || hook.decisionReason || 'denied by hook';
      return { refusal: `denied by hook: ${reason}` };
    }
    const refusal = await run.parts.refusalOf(call);
    if (refusal !== null) {
      this.record(run, name, 'deny', 'default');
      return { refusal };
    }
    const passed = { tool, hookContext: hook.context, privateApproved: false, old };
    await this.deps.prepareCheck(checker.ctx.cwd);
    const outcome = await this.decide(run, call, { checker, hook, passed });
    if ('refusal' in outcome || outcome.privateApproved) return outcome;
    if (!toolDoes(name, 'fetches') || !(await this.leadsInside(run, call, checker))) return outcome;
    const decision = checker.check(name, input, { resolvedPrivate: true });
    return this.askedFor(run, call, { checker, decision, hook, passed });
  }

  private async decide(
    run: RunState,
    call: ToolUseBlock,
    { checker, hook, passed }: Omit<AskedCall, 'decision'>,
  ): Promise<Passed | { refusal: string }> {
    const { name, input } = call;
    const decision = checker.check(name, input);
    if (decision.decision === 'deny') {
      this.record(run, name, 'deny', decision.source);
      return { refusal: denialText(decision, checker.mode) };
    }
    const free = decision.decision === 'allow' || decision.source === 'default';
    if (hook.decision === 'allow' && free) {
      this.record(run, name, 'allow', decision.decision === 'allow' ? decision.source : 'hook');
      return passed;
    }
    if (decision.decision === 'allow' && hook.decision !== 'ask') {
      this.record(run, name, 'allow', decision.source);
      return passed;
    }
    return this.askedFor(run, call, { checker, decision, hook, passed });
  }

  /** To be asked only of a call that may run: looking up a name tells its owner whatever the name says. */
  private async leadsInside(
    { abort }: RunState,
    { name, input }: ToolUseBlock,
    { mode }: PermissionChecker,
  ): Promise<boolean> {
    if (mode === 'bypassPermissions' || mode === 'plan') return false;
    // The system may take long to give up on a name; a stopped run does not wait for that.
    const lookup = awaitToolAfterAbort(this.deps.resolvesPrivate(input), abort.signal, name, 0);
    return lookup.catch(() => false);
  }

  private async askedFor(
    run: RunState,
    call: ToolUseBlock,
    { checker, decision, hook, passed }: AskedCall,
  ): Promise<Passed | { refusal: string }> {
    const { name, input } = call;
    const hookAsked = hook.decision === 'ask';
    const open = decision.source === 'default' || decision.source === 'outside-cwd';
    if (!hookAsked && open && run.parts.allows(call)) {
      this.record(run, name, 'allow', 'default');
      return passed;
    }
    let source: string = hookAsked ? 'hook' : decision.source;
    const why = askReasonText(decision);
    let reason = why;
    if (!hookAsked && open && checker.mode === 'auto') {
      const verdict = fitsClassifier({ tool: name, input })
        ? await judge(this.deps, run, call, checker)
        : { question: `${tooLongToSee}; ${why ?? 'no rule matched; auto mode asks'}` };
      if (verdict === 'allowed' || 'refusal' in verdict) {
        const allowed = verdict === 'allowed';
        this.record(run, name, allowed ? 'allow' : 'deny', 'classifier');
        return allowed ? passed : verdict;
      }
      if (verdict.question === null) source = 'classifier_error';
      reason = verdict.question ?? why;
    }
    if (hookAsked) {
      // A yes also answers what the checker itself would ask, so the card has to name it.
      const also = decision.decision === 'ask' && why !== null ? [why] : [];
      reason = [hook.decisionReason || hookAsks, ...also].join('; ');
    }
    if (run.listener) {
      this.record(run, name, 'ask', source, 'unavailable');
      return { refusal: unattendedText(reason ?? `no rule matched; ${checker.mode} mode asks`) };
    }
    return this.askUser(run, call, { checker, passed, source, reason, decision, hookAsked });
  }

  private async askUser(
    run: RunState,
    call: ToolUseBlock,
    { checker, passed, source, reason, decision, hookAsked }: AskUser,
  ): Promise<Passed | { refusal: string }> {
    const { name, input } = call;
    const fault = passed.old?.refusal ?? (await certainFault(passed.tool, input, checker));
    if (fault !== null) {
      this.record(run, name, 'deny', source);
      return { refusal: fault };
    }
    const grantable = decision.grantable && !hookAsked;
    const persistRule = grantable ? checker.persistRule(name, input) : null;
    const onlyHere = checker.onlyHere(name);
    const { cwd } = run.session.meta;
    const diff = askedDiff(name, input, cwd, checker.ctx.platform, passed.old?.lines);
    const texts = await namedTexts(name, input, cwd, checker);
    const asked = performance.now();
    const card = {
      id: call.id,
      tool: name,
      summary: summaryOf(passed.tool, input),
      detail: approvalDetail({ ...input, ...texts }),
      ...(diff ? { diff } : {}),
      grantable,
      grantLabel: grantable ? (decision.grantLabel ?? null) : null,
      persistRule,
      ...(onlyHere ? { onlyHere } : {}),
      reason,
    };
    const grants = grantable ? (decision.grants ?? []) : null;
    const shown = { ...call, input: { ...input, ...texts } };
    const answer = await this.deps.approvals.ask(run, card, { call: shown, grants });
    run.parts.tell('toolWaited', call, performance.now() - asked);
    if (answer === 'deny') {
      this.record(run, name, 'ask', source, 'denied');
      return { refusal: run.abort.signal.aborted ? interruptedText : 'the user denied this tool call' };
    }
    // A subagent, or a program, may have written them while the user was reading.
    if (!isDeepStrictEqual(await namedTexts(name, input, cwd, checker), texts)) {
      this.record(run, name, 'deny', source);
      return { refusal: textsChangedDenial };
    }
    const wanted = answer === 'always-project' ? 'project' : answer === 'always-user' ? 'user' : null;
    const always = wanted && onlyHere ? 'project' : wanted;
    const saved = always !== null && persistRule !== null;
    this.record(run, name, 'ask', source, saved ? always : answer === 'once' ? 'once' : 'session');
    if (saved) {
      checker.allow(persistRule, always);
      const text = await this.deps.saveAlways(persistRule, always, run.session.meta);
      this.deps.emit(run.id, { kind: 'notice', text });
    } else if (answer !== 'once' && grantable) {
      checker.grant(decision);
      this.saveGrants(run);
    }
    return { ...passed, asked: true, privateApproved: decision.source === 'private' };
  }

  private saveGrants({ session }: RunState) {
    try {
      session.store.writeMeta(session.meta);
    } catch {
      // The grant holds in memory; the end of the run writes the file again.
    }
  }

  private announce(
    run: RunState,
    call: ToolUseBlock,
    tool: ToolDefinition | undefined,
    old: OldFile | undefined,
  ) {
    const { id, name, input } = call;
    const diff = shownDiff(name, input, run.session.meta.cwd, old?.lines);
    this.deps.emit(run.id, {
      kind: 'tool_start',
      id,
      name,
      summary: tool ? summaryOf(tool, input) : '',
      ...(diff ? { diff } : {}),
      ...shellCallDescription(name, input),
    });
    run.parts.tell('toolStarted', call);
  }

  private record(
    { session }: RunState,
    tool: string,
    decision: 'allow' | 'deny' | 'ask',
    source: string,
    response?: string,
  ) {
    const written = source === 'grant' ? 'session' : source === 'outside-cwd' ? 'default' : source;
    const payload = { tool, decision, source: written, ...(response ? { response } : {}) };
    try {
      session.store.append(session.meta.id, { type: 'permission', payload });
    } catch {
      // A record that is missing changes no decision.
    }
  }
}

type AskedCall = {
  checker: PermissionChecker;
  decision: PermissionDecision;
  hook: HookResult;
  passed: Passed;
};

type AskUser = Omit<AskedCall, 'hook'> & { source: string; reason: string | null; hookAsked: boolean };

/** What makes a call useless before anyone is asked about it. `atLimit`: its answer had no room for more. */
function inputFault(
  { name, input }: ToolUseBlock,
  tool: ToolDefinition | undefined,
  atLimit: boolean,
): string | null {
  if (!tool) return `unknown tool: ${name}`;
  const isBroken = Object.hasOwn(input, '_raw_arguments');
  if (atLimit && (isBroken || Object.keys(input).length === 0)) return cutCallText;
  if (isBroken) {
    return 'tool arguments were not valid JSON; send the call again with a JSON object';
  }
  return keySpellingError(tool.parameters, input) ?? (holdsTrimmedText(input) ? trimmedInputText : null);
}

/** For a run that nobody watches. */
const unattendedText = (why: string) =>
  `permission denied: ${why} — this run cannot prompt for approval. Say so in your answer: only the user can allow it, ` +
  'with a permissions.allow rule in settings or a broader permission mode';

function denialText({ why, source, rule }: PermissionDecision, mode: string): string {
  if (why) return `permission denied: ${why}`;
  if (source === 'mode') return `permission denied: ${mode} mode is read-only`;
  return `permission denied: denied by rule ${rule ?? ''}`.trim();
}

/** Looked at before anyone is asked. What changes later is found when it is written. */
async function oldFile({ session, abort }: RunState, path: string, real: string): Promise<OldFile> {
  const found = await readFileLines(real, 1, 0, 0, abort.signal).catch(() => null);
  const digest = found?.digest ?? noText;
  const refusal = session.seen.knows(real, digest) === 'older' ? changedText(path) : null;
  return { lines: found?.count ?? null, digest, refusal };
}

/** Why the call would fail whatever the user says. That tells what lies there, so it must be free to read. */
async function certainFault(
  { name, precheck }: ToolDefinition,
  input: ToolInput,
  checker: PermissionChecker,
): Promise<string | null> {
  const place = writtenPath(name, input) ?? input.directory;
  const isFree =
    typeof place !== 'string' || checker.check('Read', { file_path: place }).decision === 'allow';
  if (!precheck || !isFree) return null;
  const { cwd, platform } = checker.ctx;
  try {
    await precheck(input, { cwd, ...(platform ? { platform } : {}) });
  } catch (error) {
    if (error instanceof ToolError) return error.message;
  }
  return null;
}

/** The session's own folder may lie on another machine; no other is asked about the path. */
function targetBeforeApproval(path: string, checker: PermissionChecker): Promise<WriteTarget> {
  return captureWriteTarget(path, checker.ctx.platform, place => checker.otherMachine(place) === null);
}

/** With nothing in it that makes a name look like another. A summary that fails is an empty one. */
export function summaryOf(tool: ToolDefinition, input: ToolInput): string {
  try {
    return escapeUnsafe(tool.summary(input));
  } catch {
    return '';
  }
}
