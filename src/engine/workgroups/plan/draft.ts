import { randomBytes } from 'node:crypto';
import { folderOwnSettings } from '../../../node/settings/folder-own-settings.ts';
import type { GuardedEntry } from '../../../node/settings/guarded-settings.ts';
import type { Plan } from '../roster/teams.ts';
import { parseMemberSpecs, planConfirmLine, planEndLine, workgroupPlanText } from './members.ts';
import type { WorkgroupOptions } from './options.ts';

export type DraftContext = {
  /** Of the orchestrator. */
  folder: string;
  persona: string;
  models: readonly string[];
  /** Where new projects go; null when nobody can make any. */
  place: WorkgroupOptions | null;
  /** Nobody is asked before it begins. */
  yes: boolean;
  /** What the user has yet to agree to in a folder's own settings. */
  unagreed: (folder: string) => GuardedEntry[];
};

/** Who would be started, and how the user is told of it, with all that the folders bring along. */
export function draftPlan(
  specs: string,
  { folder, persona, models, place, yes, unagreed }: DraftContext,
): ({ text: string } & Pick<Plan, 'members' | 'news' | 'settings'>) | { error: string } {
  const plan = parseMemberSpecs(specs, {
    folder,
    suffix: randomBytes(2).toString('hex'),
    ignoresCase: process.platform === 'win32',
    models,
    place,
  });
  if ('error' in plan) return plan;
  const { members, news, skipped } = plan;
  const lines = workgroupPlanText(persona, folder, members, news).split('\n');
  const settings = new Map(members.map(({ dir }) => [dir, unagreed(dir)]));
  const brought = members.flatMap(({ role, dir }) =>
    folderOwnSettings(dir).map(found => `${role}: ${found}`),
  );
  if (brought.length > 0) {
    const line = `  신뢰하면 이 폴더들의 .oru/ 설정도 사용자 권한으로 실행됩니다 — ${brought.join(' · ')}`;
    lines.splice(lines.indexOf(planEndLine), 0, line);
  }
  const named = members.flatMap(({ role, dir }) =>
    settings.get(dir)!.map(({ label }) => `    ${role}: ${label}`),
  );
  if (named.length > 0) lines.splice(lines.indexOf(planEndLine), 0, '  새로 동의하는 설정:', ...named);
  if (yes) lines.splice(lines.indexOf(planConfirmLine), 1);
  if (skipped.length > 0) {
    lines.push(`  ⚠ 뺀 담당 (폴더를 고친 뒤 /workgroup add): ${skipped.join('; ')}`);
  }
  return { members, news, settings, text: lines.join('\n') };
}
