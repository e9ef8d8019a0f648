/*
 * Words the plan shown before labels are made and the comment left after it, both from the same
 * report. From setup.ts it takes only a type, so the two files do not depend on each other in a
 * circle at run time.
 */
import type { LabelsSetupReport } from './setup.ts';
import type { LabelComparison } from './wanted.ts';

/** Lines, each with its end. */
export function labelsPlanText(
  { create, exists, differs, differ }: LabelsSetupReport,
  rows: readonly LabelComparison[],
): string {
  const byPrefix = new Map<string, number>();
  for (const { label, state } of rows) {
    if (state !== 'create') continue;
    // Groups by what stands up to the first "::", so "priority::p1" counts under "priority::".
    // "validation:passed" has a single colon and stands under its full name.
    const prefix = /^.*?::/.exec(label.name)?.[0] ?? label.name;
    byPrefix.set(prefix, (byPrefix.get(prefix) ?? 0) + 1);
  }
  return [
    `라벨 계획: 만들 것 ${create} · 이미 있음 ${exists} · 있지만 색/설명이 다름 ${differs}(그대로 둠)\n`,
    ...[...byPrefix].map(([prefix, count]) => `  만듦 ${prefix.padEnd(12)} ${count}개\n`),
    ...differ.map(entry => `  그대로 둠: ${entry}\n`),
  ].join('');
}

/** The comment on the initialization Issue. */
export function labelsResultComment(agentId: string, report: LabelsSetupReport): string {
  const { created, exists, differs, differ } = report;
  // These are part of the total below: 5 that exist and 2 that differ are given as 7, 2 of them
  // left as they are.
  const left = differ.length > 0 ? `(그중 ${differ.length}개는 색/설명이 달라 그대로 둠)` : '';
  return (
    `oru workflow setup labels (에이전트 ID ${agentId}): 라벨 ${created.length}개를 만들고 다시 읽어 확인했다. ` +
    `이미 있던 것 ${exists + differs}개${left}.\n\n만든 라벨:\n${created.map(name => `- \`${name}\``).join('\n')}`
  );
}
