import {
  forbiddingRules,
  type PermissionRule,
  parsePermissionRule,
} from '../../node/settings/permission-rules.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import { calledPath, toolDoes, writtenPath } from '../../shared/tool-acts.ts';
import { everyPath, isClosedPath } from '../places/path-rules.ts';
import { hostClass, urlHostName } from '../places/private-addresses.ts';
import type { PermissionRules } from '../settings/engine-settings.ts';
import type { ToolInput } from '../tools/types.ts';
import { decideCommand } from './command-decision.ts';
import { ask, askOnce, type PermissionDecision } from './decision.ts';
import { closedSpellings, isDevicePath, isSettingsPath } from './rules/protected-names.ts';
import { mcpRuleMatches, type RuleList, type RulePlace, ruleMatches, rulePatterns } from './rules/rules.ts';
import { savedRule, suggestedSessionRule } from './rules/suggested-rules.ts';
import { type PermissionContext, SessionFolder } from './session-folder.ts';
import type { Touch } from './shell/acting-commands.ts';
import { type CommandPart, commandParts } from './shell/read-only.ts';
import { outsideText } from './shell/reading-asks.ts';
import {
  isWorkflowReading,
  isWorkflowWrite,
  reportedImages,
  workflowFiles,
  workflowWriteText,
} from './workflow-calls.ts';

export type { PermissionDecision };

/** They change nothing but the agent's own notes. A goal that nobody watches would wait for ever at their cards. */
export const bookkeeping = new Set(['get_goal', 'propose_goal', 'update_goal', 'TaskControl']);

const programPlaceText =
  'writes where programs of this account keep keys and settings, or find what they start; always asks';

/** Decides for every tool call of one run whether it may run, may not, or is put to the user. */
export class PermissionChecker {
  /** Falls to "default" during a run when auto mode switches itself off. */
  mode: PermissionMode;
  readonly ruleSet: PermissionRules;
  readonly ctx: PermissionContext;
  /** The session's own list of granted rules: what is granted here is granted there. */
  readonly session: string[];
  readonly rules: { readonly [list in RuleList]: PermissionRule[] };
  readonly #folder: SessionFolder;
  readonly #place: RulePlace;
  #readDenyRules: string[] | undefined;

  constructor(rules: PermissionRules, mode: PermissionMode, ctx: PermissionContext, grants: string[] = []) {
    this.mode = mode;
    this.ctx = ctx;
    this.session = grants;
    this.ruleSet = { allow: [...rules.allow], ask: [...rules.ask], deny: [...rules.deny] };
    this.rules = {
      allow: parsed(rules.allow),
      ask: rules.ask.flatMap(forbiddingRules),
      deny: rules.deny.flatMap(forbiddingRules),
    };
    this.#folder = new SessionFolder(ctx);
    const { path: cwd, home, platform, realPath } = this.#folder;
    this.#place = { cwd, home, platform, realPath };
  }

  get confined(): boolean {
    return this.ctx.confined ?? false;
  }

  /** `resolvedPrivate`: the host name of a WebFetch call was found to lead to a private address. */
  check(tool: string, input: ToolInput, { resolvedPrivate = false } = {}): PermissionDecision {
    const decision = this.#checkCall(tool, input, resolvedPrivate);
    return decision.decision === 'deny' ? decision : (this.#byReadFiles(tool, input) ?? decision);
  }

  /** The files that a call would take elsewhere are read like any other. */
  #byReadFiles(tool: string, input: ToolInput): PermissionDecision | null {
    const paths = [...workflowFiles(tool, input), ...reportedImages(tool, input, this.ctx.home)];
    const decisions = paths.map(path => ({ path, ...this.check('Read', { file_path: path }) }));
    const denied = decisions.find(({ decision }) => decision === 'deny');
    if (denied) {
      const { path, ...decision } = denied;
      return decision;
    }
    const asked = decisions.find(({ decision }) => decision === 'ask');
    if (!asked) return null;
    const why = asked.why ?? (asked.rule ? `ask rule ${asked.rule}` : 'on another machine');
    return ask(asked.source === 'default' ? 'protected' : asked.source, `reads ${asked.path}: ${why}`);
  }

  #checkCall(tool: string, input: ToolInput, resolvedPrivate: boolean): PermissionDecision {
    const runsCommands = toolDoes(tool, 'runs commands');
    const guarded = this.mode !== 'bypassPermissions' && this.mode !== 'plan';
    return (
      this.#byRule('deny', tool, input) ??
      this.#byConfinement(tool, input) ??
      (guarded && toolDoes(tool, 'fetches') && (resolvedPrivate || this.webfetchPrivateHost(input))
        ? ask('private')
        : null) ??
      this.#byAskRule(tool, input) ??
      (guarded ? this.#byWrittenPath(tool, input) : null) ??
      (runsCommands && this.mode !== 'bypassPermissions' ? this.readOnlyAsks(input) : null) ??
      this.#byMode(tool, input) ??
      (runsCommands
        ? this.#byParts(input)
        : (this.#byGrant(tool, input) ??
          this.#byRule('allow', tool, input) ??
          this.#openQuestion(tool, input)))
    );
  }

  #byRule(list: RuleList, tool: string, input: ToolInput): PermissionDecision | null {
    const matches = (each: PermissionRule) => ruleMatches(each, tool, input, list, this.#place);
    // What the user allows his own server says nothing about another one that the folder has under its name.
    const own = list === 'allow' && this.onlyHere(tool) ? (this.ctx.ownAllow?.() ?? []) : [];
    const rule = this.rules[list].find(each => matches(each) && !own.includes(each.raw));
    return rule ? { decision: list, source: 'rule', rule: rule.raw, grantable: false } : null;
  }

  /** A rule that asks, in whatever mode, takes no warning off the card. */
  #byAskRule(tool: string, input: ToolInput): PermissionDecision | null {
    const asked = this.#byRule('ask', tool, input);
    if (!asked) return null;
    const { why } = toolDoes(tool, 'runs commands')
      ? (this.readOnlyAsks(input) ?? this.#byParts(input))
      : this.#openQuestion(tool, input);
    return this.#byWrittenPath(tool, input) ?? (why ? { ...asked, why } : asked);
  }

  #byConfinement(tool: string, input: ToolInput): PermissionDecision | null {
    if (!this.confined || !isWrite(tool)) return null;
    const path = calledPath(tool, input);
    const refusal = { decision: 'deny', source: 'protected', grantable: false } as const;
    if (path === null || !this.#folder.admitsWrite(path)) {
      const why = 'confined to the working folder and the temporary folder: writes outside them are refused';
      return { ...refusal, why };
    }
    if (this.#folder.hasOtherName(path)) {
      const why =
        'confined: the file is hard-linked, and its other name may lie outside the working folder — replace it by a copy of its own';
      return { ...refusal, why };
    }
    if (this.#folder.holdsSettings(path)) {
      const why = 'confined: the settings files that control permissions are not written';
      return { ...refusal, guarded: 'settings', why };
    }
    if (this.#folder.leadsToProgramPlace(path)) return { ...refusal, why: `confined: ${programPlaceText}` };
    if (!this.#folder.holdsGitInternals(path)) return null;
    // A hook written here would run outside the confinement.
    return {
      ...refusal,
      guarded: 'git',
      why: 'confined: .git, where git finds commands to run, is not written',
    };
  }

  #byWrittenPath(tool: string, input: ToolInput): PermissionDecision | null {
    const path = writtenPath(tool, input);
    if (path === null) return null;
    if (this.#folder.holdsGitInternals(path)) return { ...ask('protected'), guarded: 'git' };
    if (this.#folder.holdsSettings(path)) return { ...ask('protected'), guarded: 'settings' };
    if (this.#folder.leadsToProgramPlace(path)) return ask('protected', programPlaceText);
    return this.#folder.plantPath(path) ? ask('plant') : null;
  }

  /** Asks for a command that only reads, but reads what it should not without a question. */
  readOnlyAsks(input: ToolInput): PermissionDecision | null {
    const parts = this.#partsOf(input);
    return parts && onlyReads(parts) ? this.#decideParts(parts, input) : null;
  }

  #byParts(input: ToolInput): PermissionDecision {
    const outside = this.#folder.outsideDirectory(input);
    if (outside) return ask('outside-cwd', outsideText(outside));
    const whole = this.rules.allow.find(({ tool, spec }) => tool === 'PowerShell' && spec === undefined);
    if (whole) return { decision: 'allow', source: 'rule', rule: whole.raw, grantable: false };
    const parts = this.#partsOf(input);
    return (parts && this.#decideParts(parts, input)) ?? ask('default');
  }

  #partsOf({ command, directory }: ToolInput): CommandPart[] | null {
    if (typeof command !== 'string') return null;
    if (typeof directory === 'string' && this.#folder.otherMachine(directory)) return null;
    return commandParts(command, this.#folder.platform);
  }

  #decideParts(parts: CommandPart[], input: ToolInput): PermissionDecision | null {
    const { trustedAllow = [] } = this.ctx;
    this.#folder.beginLookup();
    return decideCommand(parts, input, this.#folder, {
      grants: this.session,
      allowRule: (command, trusted) => {
        const rules = this.rules.allow.filter(({ raw }) => !trusted || trustedAllow.includes(raw));
        const matches = (rule: PermissionRule) =>
          ruleMatches(rule, 'PowerShell', { command }, 'allow', this.#place);
        return rules.find(matches)?.raw ?? null;
      },
      stays: (path, touch) => this.#stays(path, touch),
      readRules: [...this.rules.deny, ...this.rules.ask].some(rule => rule.tool === 'Read'),
      hooks: folder => this.ctx.hooksPath?.(folder) ?? null,
    });
  }

  #stays(path: string, touch: Touch): boolean {
    const places = this.#folder.placesOf(path, this.#folder.path, touch === 'names');
    return places?.every(place => this.#folder.holds(place) && !this.#isGuarded(place, touch)) ?? false;
  }

  /** A command gets no further than the tool that writes files. */
  #isGuarded(place: string, touch: Touch): boolean {
    const folder = this.#folder;
    if (touch === 'names') {
      // "HEAD~1" is no short name.
      return folder.holdsGitInternals(place) || isSettingsPath(folder.realPath(place) ?? place, 'posix');
    }
    const call = ['Write', { file_path: place }] as const;
    const against =
      this.#byRule('deny', ...call) ?? this.#byRule('ask', ...call) ?? this.#byWrittenPath(...call);
    const isHarmless = touch === 'deletes' && against?.source === 'plant' && !folder.same(place, folder.path);
    return against !== null && !isHarmless;
  }

  #byMode(tool: string, input: ToolInput): PermissionDecision | null {
    const decision = this.modeDecision(tool, input);
    if (!decision) return null;
    const place = decision === 'deny' ? this.#readsElsewhere(tool, input) : null;
    const why = place === null ? {} : { why: `plan mode does not reach other machines (${place})` };
    return { decision, source: 'mode', grantable: false, ...why };
  }

  /** What the mode says by itself. */
  modeDecision(tool: string, input: ToolInput): 'allow' | 'deny' | null {
    if (this.mode === 'bypassPermissions') return 'allow';
    if (this.#isReadOnlyCall(tool, input)) return 'allow';
    if (this.mode === 'plan') return 'deny';
    if (this.mode === 'default' || !isWrite(tool)) return null;
    const path = calledPath(tool, input);
    return path !== null && this.#folder.holds(path) ? 'allow' : null;
  }

  #isReadOnlyCall(tool: string, input: ToolInput): boolean {
    if (isRead(tool)) return this.#readsElsewhere(tool, input) === null;
    if (bookkeeping.has(tool)) return true;
    if (toolDoes(tool, 'runs commands')) return onlyReads(this.#partsOf(input) ?? [null]);
    return isWorkflowReading(tool, input);
  }

  /** The place on another machine that a reading call would look at: already asking there tells it something. */
  #readsElsewhere(tool: string, input: ToolInput): string | null {
    const path = isRead(tool) ? calledPath(tool, input) : null;
    return path === null ? null : this.#folder.otherMachine(path);
  }

  #byGrant(tool: string, input: ToolInput): PermissionDecision | null {
    if (isWorkflowWrite(tool, input)) return null;
    const path = writtenPath(tool, input);
    const outside = path !== null && !this.#folder.holds(path);
    // A yes to writing here says nothing about the rest of the disk, where programs look for what to start.
    const grant = this.session.find(text => this.#allows(text, tool, input) && !(outside && text === tool));
    return grant === undefined ? null : { decision: 'allow', source: 'grant', rule: grant, grantable: false };
  }

  #allows(text: string, tool: string, input: ToolInput): boolean {
    const rule = parsePermissionRule(text);
    return rule !== null && ruleMatches(rule, tool, input, 'allow', this.#place);
  }

  #openQuestion(tool: string, input: ToolInput): PermissionDecision {
    if (isWorkflowWrite(tool, input)) {
      // The auto-mode classifier is not the user whose yes these calls need.
      return ask(this.mode === 'auto' ? 'protected' : 'default', workflowWriteText);
    }
    const rule = suggestedSessionRule(tool, input, this.#folder);
    const why = this.#hiddenTarget(tool, input) ?? undefined;
    // Hooks and the auto-mode classifier see the path as written, and would judge another place than it leads to.
    const source = why ? 'protected' : 'default';
    return rule === null ? ask(source, why) : askOnce(source, [rule], why);
  }

  /** Where a call leads that seems to stay in the folder. */
  #hiddenTarget(tool: string, input: ToolInput): string | null {
    const path = calledPath(tool, input);
    if (path === null || !this.#folder.contains(path)) return null;
    const place = isWrite(tool)
      ? this.#folder.realPath(this.#folder.abs(path))
      : this.#readsElsewhere(tool, input);
    return place !== null && !this.#folder.reallyContains(path)
      ? `leads through a link to ${place}, outside the working directory`
      : null;
  }

  /**
   * The place on another machine, outside the folder, that a path leads to. Nothing may look there, not even for a
   * preview or a write target, before the call is allowed.
   */
  otherMachine(path: string): string | null {
    return this.#folder.otherMachine(path);
  }

  /** By the path's text alone. */
  insideWorkingDir(path: string): boolean {
    return this.#folder.contains(path);
  }

  webfetchPrivateHost(input: ToolInput): boolean {
    const host = urlHostName(input.url);
    return host !== null && hostClass(host) !== 'public';
  }

  /** The tool is not offered to the model, nor run when it is called all the same. */
  hides(tool: string): boolean {
    return this.rules.deny.some(rule => {
      if (!tool.startsWith('mcp__')) return rule.spec === undefined && rule.tool === tool;
      return rule.tool.startsWith('mcp__') && !rule.scoped && mcpRuleMatches(rule.tool, tool);
    });
  }

  /** A Read deny rule closes the path, as written or where it leads. */
  readDenied(path: string): boolean {
    const patterns = this.readDenyRules();
    if (patterns.length === 0) return false;
    const { platform, realPath } = this.#folder;
    const written = this.#folder.abs(path);
    if (isDevicePath(written, platform)) return true;
    const closed = (form: string) =>
      closedSpellings(form, platform).some(each => isClosedPath(patterns, each, platform));
    return closed(written) || closed(realPath(written) ?? written);
  }

  /** The Read deny rules as absolute patterns for `isClosedPath`. */
  readDenyRules(): string[] {
    this.#readDenyRules ??= this.rules.deny
      .filter(rule => rule.tool === 'Read')
      .flatMap(({ spec }) => (spec === undefined ? [everyPath] : rulePatterns(spec, 'deny', this.#place)));
    return this.#readDenyRules;
  }

  /** The rule that an "always" answer saves; it covers the call it was answered for. */
  persistRule(tool: string, input: ToolInput): string | null {
    const { grantable, source } = this.check(tool, input);
    // Nor does a rule answer for the programs of a repository when its own folder may have brought it.
    const rule = grantable && source === 'default' ? savedRule(tool, input, this.#folder) : null;
    return rule !== null && this.#allows(rule, tool, input) ? rule : null;
  }

  /** An "always" for the tool is meant for this project alone. */
  onlyHere(tool: string): boolean {
    return tool.startsWith('mcp__') && (this.ctx.isReplaced?.(tool) ?? false);
  }

  /** A rule that the user has just allowed for good holds in the rest of this run, too. */
  allow(rule: string, scope: 'project' | 'user'): void {
    this.ruleSet.allow.push(rule);
    this.rules.allow.push(...parsed([rule]));
    if (scope === 'user') this.ctx.trustedAllow?.push(rule);
  }

  /** Adds the rules that the user was shown to the session's grants. */
  grant({ grants = [] }: PermissionDecision): void {
    this.session.push(...grants.filter(rule => !this.session.includes(rule)));
  }
}

const onlyReads = (parts: (CommandPart | null)[]) => parts.every(part => part?.reading);
const parsed = (texts: string[]) => texts.map(parsePermissionRule).filter(rule => rule !== null);
const isWrite = (tool: string) => toolDoes(tool, 'writes files');
const isRead = (tool: string) => toolDoes(tool, 'reads files');
