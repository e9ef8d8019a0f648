/*
 * Sums up permission statistics in one line of text. For example, asked calls with 6 `once`, 2
 * `session`, 2 `denied` and 1 `unavailable` give 8 approved and 2 refused, a rate of 80.0% (8/10),
 * and 11 asked in all.
 */
import type { PermissionStatRow } from '../../../shared/messages/views.ts';

/** How the calls of tools were decided, in one line. */
export function decisionSummary(rows: PermissionStatRow[]): string {
  if (!rows.some(({ n }) => n > 0)) return '기록 없음';
  // Without responses it adds up all rows of the decision, whatever was answered.
  const count = (decision: string, ...responses: string[]) =>
    rows
      .filter(row => row.decision === decision && (!responses.length || responses.includes(row.response)))
      .reduce((sum, { n }) => sum + n, 0);
  const approved = count('ask', 'once', 'session', 'project', 'user');
  const refused = count('ask', 'denied');
  const unavailable = count('ask', 'unavailable');
  const answers = [`승인 ${approved}`, `거절 ${refused}`];
  if (unavailable > 0) answers.push(`물을 수 없음 ${unavailable}`);
  // Questions that could not be put to anybody stay out of the rate, since nobody decided them.
  const answered = approved + refused;
  // With no answers this is 0/0 and yields the text "NaN"; the next line then takes the wording
  // without a share.
  const share = ((100 * approved) / answered).toFixed(1);
  const rate = answered > 0 ? `승인율 ${share}% (${approved}/${answered})` : '승인율 — (답한 물음 없음)';
  return `허용 ${count('allow')}, 거절 ${count('deny')}, 물음 ${count('ask')}(${answers.join(', ')}) · ${rate}`;
}
