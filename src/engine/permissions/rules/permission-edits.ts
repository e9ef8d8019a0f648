import { excludeUntracked } from '../../../node/programs/git.ts';
import { agreeTo } from '../../../node/settings/agreements.ts';
import { guardedEntries } from '../../../node/settings/guarded-settings.ts';
import { type LayeredConfig, layerOf, loadLayeredConfig } from '../../../node/settings/layers.ts';
import { localConfigPath, refuseLinkedProjectConfig, settingsFile } from '../../../node/settings/paths.ts';
import {
  addPermissionRule,
  permissionListsOf,
  removePermissionRule,
} from '../../../node/settings/permission-lists.ts';
import { parsePermissionRule } from '../../../node/settings/permission-rules.ts';
import type { PlainRecord } from '../../../shared/checks.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../../shared/messages/page-requests.ts';
import type { SessionListener } from '../../sessions/listeners.ts';
import { inUseText, type Sessions } from '../../sessions/sessions.ts';
import type { SessionMeta } from '../../sessions/transcript/records.ts';
import { type PermissionRules, settingsRefusal } from '../../settings/engine-settings.ts';
import { idlePermissionRules, invalidPermissionRules, invalidRuleMessage, joinsTargets } from './rules.ts';

const noRules = (): PermissionRules => ({ allow: [], ask: [], deny: [] });
const chooseSessionText = '세션을 고르세요';

type Edit = PageRequest<'permissions.edit'>;

/** The rules of the permission gate: those of the files, and those that live as long as this engine. */
export class PermissionEdits {
  private readonly dataDir: string;
  private readonly managedFile: string | null;
  private readonly sessions: Sessions;
  private readonly sessionRules = new Map<string, PermissionRules>();

  constructor(dataDir: string, managedFile: string | null, sessions: Sessions) {
    this.dataDir = dataDir;
    this.managedFile = managedFile;
    this.sessions = sessions;
  }

  /** The rules added for one session only. */
  rulesOf(sessionId: string): PermissionRules {
    return this.sessionRules.get(sessionId) ?? noRules();
  }

  /** Allow rules that no file of the session's folder can have brought along. */
  trustedAllow(sessionId: string): string[] {
    const { user = null, managed = null } = loadLayeredConfig(
      settingsFile(this.dataDir),
      null,
      this.managedFile,
    ).layers;
    return [
      ...[user, managed].flatMap(layer => permissionListsOf(layer).allow),
      ...this.rulesOf(sessionId).allow,
    ];
  }

  /** Allow rules that only the user's own settings hold. */
  ownAllow(sessionId: string, folder: string): string[] {
    const { layers } = loadLayeredConfig(settingsFile(this.dataDir), folder, this.managedFile);
    const allowOf = (layer: PlainRecord = {}) => permissionListsOf(layer).allow;
    const others = [layers.local, layers.managed].flatMap(allowOf).concat(this.rulesOf(sessionId).allow);
    return allowOf(layers.user).filter(rule => !others.includes(rule));
  }

  readonly listener: SessionListener = {
    onCopied: (from, to) => this.restrict(from, to),
    // What was cleared is still there, and with it what the user has forbidden in it.
    onForgotten: id => {
      if (this.sessions.isStored(id)) this.restrict(id, id);
      else this.sessionRules.delete(id);
    },
  };

  /** The conversation goes on in another session. The old one can be opened again, and keeps its rules. */
  moved(from: string, to: string): void {
    this.sessionRules.set(to, this.rulesOf(from));
  }

  /** What was allowed in one conversation was not allowed in another. */
  private restrict(from: string, to: string): void {
    this.sessionRules.set(to, { ...this.rulesOf(from), allow: [] });
  }

  /** Gives what is wrong, or null. */
  edit(edit: Edit): string | null {
    const rule = edit.rule.trim();
    const protectsNothing = edit.list !== 'allow' && joinsTargets(rule);
    if (edit.op === 'add' && (protectsNothing || !parsePermissionRule(rule))) return invalidRuleMessage(rule);
    const meta = edit.sessionId === null ? null : this.metaOf(edit.sessionId);
    if (edit.sessionId !== null && !meta) return '세션을 찾지 못했습니다';
    if (edit.scope === 'grant') return meta ? this.removeGrant(meta, rule) : chooseSessionText;
    if (edit.scope === 'session') return meta ? this.editSession(meta.id, edit, rule) : chooseSessionText;
    return this.editFile(edit, rule, edit.scope, meta?.cwd ?? null);
  }

  /** Saves the rule of an "always" answer and says where; the call itself is allowed either way. */
  async saveAlways(
    rule: string,
    scope: 'project' | 'user',
    { id, cwd: folder }: SessionMeta,
  ): Promise<string> {
    try {
      const refusal = scope === 'project' ? refusalOf(folder) : null;
      if (refusal) throw new Error(refusal);
      this.mustCount();
      const file = this.ruleFile(scope, folder)!;
      if (scope === 'project') this.agreeToRule(folder, rule);
      addPermissionRule(file, 'allow', rule);
      if (scope === 'project') await keepOutOfCommits(folder);
      const place = scope === 'project' ? '이 프로젝트에서' : '모든 프로젝트에서';
      return `${place} 항상 허용: ${rule} — ${file}에 저장했습니다`;
    } catch (error) {
      this.editSession(id, { op: 'add', list: 'allow' }, rule);
      return `이 세션에서만 허용: ${rule} — 저장하지 못했습니다: ${messageOf(error)}`;
    }
  }

  view(sessionId: string | null, error: string | null): PageOutput<'permissions.view'> {
    const meta = sessionId === null ? null : this.metaOf(sessionId);
    const folder = meta?.cwd ?? null;
    const linked = folder === null ? null : refusalOf(folder);
    const config = loadLayeredConfig(settingsFile(this.dataDir), folder, this.managedFile);
    const { layers, merged, wholeLocal } = config;
    const session = meta ? this.rulesOf(meta.id) : noRules();
    const local = folder === null ? null : linked ? noRules() : permissionListsOf(wholeLocal);
    const inForce = permissionListsOf(layers.local ?? null).allow;
    const inAll = (find: (rules: PermissionRules) => string[]) => [
      ...new Set([permissionListsOf(merged), session].flatMap(find)),
    ];
    const view = {
      sessionId: meta?.id ?? null,
      cwd: folder,
      running: meta !== null && this.isRunning(meta.id),
      session: structuredClone(session),
      grants: [...(meta?.session_allowed_tools ?? [])],
      local,
      unagreed: local?.allow.filter(rule => !inForce.includes(rule)) ?? [],
      localPath: folder === null ? null : localConfigPath(folder),
      user: permissionListsOf(layers.user ?? null),
      userPath: settingsFile(this.dataDir),
      managed: permissionListsOf(layers.managed ?? null),
      allowIsManaged: allowIsManaged(config),
      bad: inAll(invalidPermissionRules),
      idle: inAll(idlePermissionRules),
    };
    const unread = settingsRefusal({ unread: config.unread, hooksError: null });
    return { type: 'permissions.view', view, error: error ?? linked ?? unread };
  }

  private ruleFile(scope: 'project' | 'user', folder: string | null): string | null {
    if (scope === 'user') return settingsFile(this.dataDir);
    return folder === null ? null : localConfigPath(folder);
  }

  private mustCount(): void {
    const config = loadLayeredConfig(settingsFile(this.dataDir), null, this.managedFile);
    if (allowIsManaged(config)) throw new Error('허용 규칙은 관리자가 정합니다');
  }

  /** Whoever has a rule written here has said yes to it. */
  private agreeToRule(folder: string, rule: string): void {
    agreeTo(this.dataDir, folder, guardedEntries({ permissions: { allow: [rule] } }));
  }

  private metaOf(id: string): SessionMeta | null {
    try {
      return this.sessions.inMemory(id)?.meta ?? this.sessions.deps.store.meta(id);
    } catch {
      return null;
    }
  }

  /** Its subagents have taken the grants along, and may work on when its run has ended. */
  private isRunning(id: string): boolean {
    const { openIds, deps } = this.sessions;
    return openIds.has(id) && ((this.sessions.inMemory(id)?.running ?? false) || deps.hasTasks(id));
  }

  private removeGrant(meta: SessionMeta, rule: string): string | null {
    if (this.isRunning(meta.id)) return '실행 중인 세션의 허용은 지울 수 없습니다';
    // Its owner keeps the grants in memory, and would write them back.
    if (this.sessions.deps.locks.inUseElsewhere(meta.id)) return inUseText;
    const index = meta.session_allowed_tools.indexOf(rule);
    if (index >= 0) meta.session_allowed_tools.splice(index, 1);
    try {
      this.sessions.deps.store.writeMeta(meta);
      return null;
    } catch (error) {
      return `저장하지 못했습니다: ${messageOf(error)}`;
    }
  }

  private editSession(id: string, { op, list }: Pick<Edit, 'op' | 'list'>, rule: string): null {
    const rules = this.rulesOf(id);
    const edited =
      op === 'add' ? [...new Set([...rules[list], rule])] : rules[list].filter(entry => entry !== rule);
    // An edit while the session runs is for its next run: the list of this one is left alone.
    this.sessionRules.set(id, { ...rules, [list]: edited });
    return null;
  }

  private editFile({ op, list }: Edit, rule: string, scope: 'project' | 'user', folder: string | null) {
    const file = this.ruleFile(scope, folder);
    if (file === null) return chooseSessionText;
    const refusal = scope === 'project' ? refusalOf(folder!) : null;
    if (refusal) return refusal;
    try {
      if (op === 'add' && list === 'allow') this.mustCount();
      if (op === 'add' && list === 'allow' && scope === 'project') this.agreeToRule(folder!, rule);
      if (op === 'add') addPermissionRule(file, list, rule);
      else removePermissionRule(file, list, rule);
      if (op === 'add' && scope === 'project') void keepOutOfCommits(folder!);
      return null;
    } catch (error) {
      return `${op === 'add' ? '규칙을 저장하지' : '규칙을 지우지'} 못했습니다: ${messageOf(error)}`;
    }
  }
}

const allowIsManaged = (config: LayeredConfig): boolean =>
  layerOf(config, ['permissions', 'allow']) === 'managed';

/** They are this user's alone. The rule is saved, whatever comes of it. */
const keepOutOfCommits = (folder: string): Promise<void> =>
  excludeUntracked(folder, '.oru/config.local.json', '# oru: your own settings').catch(() => {});

/** A folder that the system does not let us look at is left alone like a linked one. */
function refusalOf(folder: string): string | null {
  try {
    return refuseLinkedProjectConfig(folder);
  } catch (error) {
    return messageOf(error);
  }
}
