import { randomBytes } from 'node:crypto';
import { folderOwnSettings } from '../../../node/settings/folder-own-settings.ts';
import {
  type BackgroundMember,
  parseMemberSpecs,
  planConfirmLine,
  planEndLine,
  workgroupPlanText,
} from './members.ts';
import type { NewMemberProject } from './new-projects.ts';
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
};

/** Who would be started, and how the user is told of it, with all that the folders bring along. */
export function draftPlan(
  specs: string,
  { folder, persona, models, place, yes }: DraftContext,
): { members: BackgroundMember[]; news: NewMemberProject[]; text: string } | { error: string } {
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
  const brought = members.flatMap(({ role, dir }) =>
    folderOwnSettings(dir).map(found => `${role}: ${found}`),
  );
  if (brought.length > 0) {
    const line = `  신뢰하면 이 폴더들의 .oru/ 설정도 사용자 권한으로 실행됩니다 — ${brought.join(' · ')}`;
    lines.splice(lines.indexOf(planEndLine), 0, line);
  }
  if (yes) lines.splice(lines.indexOf(planConfirmLine), 1);
  if (skipped.length > 0) {
    lines.push(`  ⚠ 뺀 담당 (폴더를 고친 뒤 /workgroup add): ${skipped.join('; ')}`);
  }
  return { members, news, text: lines.join('\n') };
}
