import { lineDiff } from '../line-diff.ts';
import type { IssuePublishPlan } from './publish-plan.ts';

export const countLines = (text: string): number => text.split('\n').length - 1;

/** What a plan is about, for headings. */
export function planTarget({ mode, iid }: IssuePublishPlan): string {
  if (mode === 'edit') return `#${iid} 고치기`;
  return iid > 0 ? `새 Issue #${iid}` : '새 Issue';
}

const listed = (labels: string[]) => labels.join(', ') || '(없음)';

/** What a publish would change, for the user, word for word; every line has its end. */
export function publishPreview(plan: IssuePublishPlan): string {
  const lines = [
    `미리보기 — ${planTarget(plan)}`,
    ...titleLines(plan),
    `  라벨: ${listed(plan.labelsBefore)} → ${listed(plan.labelsAfter)} (validation:passed는 다시 읽어 맞을 때만 붙인다)`,
    `  계약: owner ${plan.owner} · digest ${plan.digest}`,
    ...bodyLines(plan),
  ];
  return lines.map(line => `${line}\n`).join('');
}

function titleLines({ current, title, titleChanged }: IssuePublishPlan): string[] {
  if (!current) return [`  제목: ${title}`];
  if (!titleChanged) return [`  제목: 같음 — ${title}`];
  return [`  제목: ${current.title}`, `     → ${title}`];
}

function bodyLines({ current, body, bodyChanged }: IssuePublishPlan): string[] {
  if (!current) return [`  본문: ${countLines(body)}줄 (새로 만듦)`];
  if (!bodyChanged) return ['  본문: 같음'];
  // Whoever edits an Issue in a browser may leave other line ends behind.
  const [old, next] = [current.body, body].map(text => text.replaceAll('\r\n', '\n')) as [string, string];
  const { added, removed, lines, more, sections } = lineDiff(old, next);
  const places = sections.length > 0 ? ` (바뀐 절: ${sections.join(', ')})` : '';
  return [
    `  본문: +${added} -${removed}줄${places}`,
    ...lines.map(line => `    ${line}`),
    ...(more > 0 ? [`    … 바뀐 줄 ${more}개 더`] : []),
  ];
}
