import { tmpdir } from 'node:os';
import type { PlatformKind } from '../../shared/paths.ts';
import type { RunState } from '../runs/run-state.ts';
import type { SessionMeta } from '../sessions/transcript/records.ts';
import type { PermissionRules } from '../settings/engine-settings.ts';
import { PermissionChecker } from './checker.ts';
import { invalidPermissionRules, invalidRuleMessage } from './rules/rules.ts';

export type RunCheckerFacts = {
  dataDir: string;
  home: string;
  platform: PlatformKind;
  /** The rules added for one session only. */
  rulesOf: (sessionId: string) => PermissionRules;
  hooksPath: (folder: string) => string | null;
  /** Allow rules that no file of the folder has brought along. */
  trustedAllow: (sessionId: string) => string[];
  /** Allow rules that only the user's own settings hold. */
  ownAllow: (session: SessionMeta) => string[];
  /** Programs that the folder's own lists start. */
  mcpCommands: (folder: string) => string[];
  /** The folder has put another tool server in the place of the user's own. */
  isReplaced: (folder: string, tool: string) => boolean;
};

const mendText = '설정 창의 권한 탭에서 고치세요. 관리자 설정에 있는 규칙은 관리자만 고칠 수 있습니다';

/** Judges the calls of one run by all rules that hold for it. Fails with the rules that cannot be read. */
export function runChecker(facts: RunCheckerFacts, { session, settings }: RunState): PermissionChecker {
  const { id, cwd, permission_mode: mode, session_allowed_tools: grants } = session.meta;
  const own = facts.rulesOf(id);
  const list = (name: keyof PermissionRules) => [...settings.permissions[name], ...own[name]];
  const rules = { allow: list('allow'), ask: list('ask'), deny: list('deny') };
  const bad = invalidPermissionRules(rules).map(invalidRuleMessage);
  if (bad.length > 0) throw new Error(`${bad.join('; ')}. ${mendText}`);
  const { dataDir, home, platform, hooksPath } = facts;
  const context = {
    cwd,
    home,
    platform,
    protectedFolders: [dataDir],
    hooksPath,
    trustedAllow: facts.trustedAllow(id),
    ownAllow: () => facts.ownAllow(session.meta),
    isReplaced: (tool: string) => facts.isReplaced(cwd, tool),
    ownCommands: [
      ...Object.values(settings.hooks).flatMap(entries => entries.map(({ command }) => command)),
      ...facts.mcpCommands(cwd),
      JSON.stringify(settings.lsp ?? ''),
    ],
    tempDir: tmpdir(),
    confined: session.meta.confined === true,
  };
  return new PermissionChecker(rules, mode, context, grants);
}
