import { escapeUnsafe } from '../../../shared/text/safe-text.ts';
import { catalogText } from '../../../shared/texts/catalogue.ts';
import type { PermissionDecision } from '../../permissions/checker.ts';
import type { ToolInput } from '../../tools/types.ts';

/** Nobody can judge what he is not shown; this much a card can still hold. */
const detailLimit = 100_000;

/** Why the user is asked; null when only no rule decided. */
export function askReasonText({ why, source, guarded, rule }: PermissionDecision): string | null {
  if (why) return why;
  if (source === 'protected') {
    return guarded === 'git'
      ? 'writes into .git, where git runs hooks and configured commands; always asks'
      : 'writes a settings file that controls permissions; always asks';
  }
  if (source === 'plant') {
    return 'writes a file other tools run code from (hooks, editor or agent settings, build scripts); always asks';
  }
  if (source === 'private') return catalogText('desktop.permission.webfetchPrivate');
  return source === 'rule' && rule ? `ask rule ${rule}` : null;
}

/** The whole input for the card, its long texts cut, and with nothing in it that hides or reorders the rest. */
export function approvalDetail(input: ToolInput): string {
  const shown = Object.entries(input).map(([key, value]) => [
    key,
    typeof value === 'string' && value.length > detailLimit
      ? `${value.slice(0, detailLimit)}… (${value.length} chars)`
      : value,
  ]);
  const lines = JSON.stringify(Object.fromEntries(shown), null, 2).split('\n');
  return lines.map(escapeUnsafe).join('\n');
}
