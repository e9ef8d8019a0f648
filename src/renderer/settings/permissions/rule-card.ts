/*
 * Turns a set of permission rules into a card with one row per rule, or a short line if there are
 * none. Removing goes through the callback, and the card itself changes nothing.
 */
import type { PermissionRules } from '../../../shared/messages/views.ts';
import { makeElement } from '../../dom/elements.ts';
import { cardOf, itemOf, removeButton } from '../controls/card.ts';

type List = keyof PermissionRules;

/**
 * The mapped type demands an entry for each list, so a list added to the rules without a label
 * does not compile.
 */
export const listLabels: { readonly [list in List]: string } = { allow: '허용', ask: '묻기', deny: '거부' };
const tones: { readonly [list in List]: string } = { allow: 'good', ask: 'high', deny: 'bad' };

export const ruleCount = ({ allow, ask, deny }: PermissionRules): number =>
  allow.length + ask.length + deny.length;

/**
 * The rules of one place. `locked` says why none of them can be removed now; `unagreed` are allow rules that do not count
 * yet.
 */
export function ruleCard(
  rules: PermissionRules,
  remove: ((list: List, rule: string) => void) | null,
  locked = '',
  unagreed: readonly string[] = [],
): HTMLElement {
  if (ruleCount(rules) === 0) return makeElement('p', 'muted', '규칙 없음');
  // Fixes the order of the rows by list; within a list the rules keep theirs.
  const rows = (['allow', 'ask', 'deny'] as const).flatMap(list =>
    rules[list].map(rule => {
      const row = itemOf(
        makeElement('span', `badge ${tones[list]}`, listLabels[list]),
        makeElement('code', '', rule),
      );
      // The mark is for allow rules only: the same text under ask or deny stays unmarked.
      if (list === 'allow' && unagreed.includes(rule)) {
        const mark = makeElement('span', 'muted', '동의 전이라 쓰지 않음');
        mark.title = '이 폴더의 설정에 동의하면 씁니다';
        row.append(mark);
      }
      if (remove) {
        // `locked` is both the flag and the explanation on the button.
        const button = removeButton(locked || '이 규칙 지우기', () => remove(list, rule));
        button.disabled = locked !== '';
        row.append(button);
      }
      return row;
    }),
  );
  return cardOf(rows);
}
