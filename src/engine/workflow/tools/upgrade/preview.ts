/*
 * Turns an upgrade plan into the text that a person reads before agreeing to it. The files are
 * grouped by action, followed by the dropped paths, the record, an added initialization and the
 * note on seals and git. `itemLines` writes one file and, for a skipped one, the start of its diff
 * from `skippedDiff`. `runUpgrade` uses `skippedDiff` too, so the line counts in the report and in
 * the text agree.
 */
import { recordPath } from '../../checks/gate/record.ts';
import { bindingPath, lockPath } from '../../checks/gate/seals.ts';
import { redact } from '../../gitlab/redact.ts';
import { withoutCr } from '../install/line-ends.ts';
import type { InstallAction, InstallPlanItem } from '../install/types.ts';
import { type LineDiff, lineDiff } from '../line-diff.ts';
import type { UpgradePlan } from './plan.ts';

const shownDiffLines = 6;

/**
 * The order here is the order of the sections. An item whose action is not listed would not be
 * shown.
 */
const groups: [InstallAction, string][] = [
  ['update', '새 판으로 바꿈'],
  ['create', '새로 만듦'],
  ['same', '같아서 그대로 둠'],
  ['skip', '건너뜀(덮어쓰지 않음)'],
];

/** From the user's file to the new build's; null where the user has none. */
export const skippedDiff = ({ action, before, want }: InstallPlanItem): LineDiff | null => {
  // Only null or undefined stops the diff. An empty file is still an object and is compared with
  // the new content.
  if (action !== 'skip' || !before || !want) return null;
  // CR is taken out on both sides, so a checkout with CR LF does not show each line as changed.
  const text = (bytes: Uint8Array) => Buffer.from(withoutCr(bytes)).toString('utf8');
  return lineDiff(text(before), text(want));
};

export const upgradePreview = (
  { plan, from, to, dropped }: UpgradePlan,
  rollbackRevision: string,
  initializationAdded: boolean,
): string => {
  // The record has a line of its own further down and would otherwise also be counted among the
  // updated files.
  const files = plan.items.filter(({ path }) => path !== recordPath);
  const lines = [
    `미리보기 — upgrade ${from} → ${to} (되돌릴 리비전 ${rollbackRevision})`,
    ...groups.flatMap(([action, title]) => {
      const items = files.filter(item => item.action === action);
      return items.length === 0 ? [] : [`  ${title} (${items.length}):`, ...items.flatMap(itemLines)];
    }),
    ...(dropped.length > 0 ? [`  새 판에 없음 — 지우지 않고 기록에서만 뺌 (${dropped.length}):`] : []),
    ...dropped.map(path => `    ${path}`),
    `  ${recordPath} — 팩 판·파일 기준을 ${to}로`,
    ...(initializationAdded
      ? [
          '  초기화 기록이 없어 이 upgrade를 근거로 더한다(from: upgrade, copy-into-existing-target, 되돌릴 리비전 = 지금 HEAD, 초기화 Issue 없음)',
        ]
      : []),
    `  봉인(${bindingPath}·${lockPath})은 그대로 둔다. git: 브랜치·인덱스·커밋은 건드리지 않는다`,
  ];
  return lines.map(line => `${line}\n`).join('');
};

const itemLines = (item: InstallPlanItem): string[] => {
  const note = item.note !== '' && item.action !== 'same' ? ` — ${item.note}` : '';
  const diff = skippedDiff(item);
  if (!diff) return [`    ${item.path}${note}`];
  const shown = diff.lines.slice(0, shownDiffLines);
  // Adds what is cut off here to what `lineDiff` left out itself: with 10 lines and `more` at 3, 6
  // are shown and 7 are announced.
  const more = diff.lines.length - shown.length + diff.more;
  return [
    `    ${item.path}${note}`,
    `      차이: 이 저장소 → 새 판, +${diff.added} -${diff.removed}줄`,
    ...shown.map(line => `        ${redact(line)}`),
    ...(more > 0 ? [`        … 바뀐 줄 ${more}개 더`] : []),
  ];
};
