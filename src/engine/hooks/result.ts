import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { bothEnds } from '../../shared/text/output-ends.ts';

export type HookDecision = 'allow' | 'ask' | 'deny';

/** What all hooks of one event say together. */
export type HookResult = {
  blocked: boolean;
  reason: string;
  decision: HookDecision | null;
  decisionReason: string;
  /** For the model. */
  context: string;
  /** Of hooks that have failed. A `cause` is one hook with one exit code, whatever it says. */
  errors: { cause: string; text: string }[];
};

export const noHookResult = (): HookResult => ({
  blocked: false,
  reason: '',
  decision: null,
  decisionReason: '',
  context: '',
  errors: [],
});

export type HookOutcome = { code: number; stdout: string; stderr: string };

const ranks: { [decision: string]: number } = { allow: 1, ask: 2, deny: 3 };
const blockExitCode = 2;
const blockedText = 'blocked by hook';
/** Code points of one text: it goes out with each later request. Who has tried many things sums up at the end. */
const mostSaid = 30_000;

/** Takes one hook's outcome into the event's result: the strictest decision and the first context win. */
export function foldHookResults(
  result: HookResult,
  { code, stdout, stderr }: HookOutcome,
  hook: string,
): void {
  if (code === blockExitCode) {
    block(result, bothEnds(stderr.trim(), mostSaid));
    return;
  }
  if (code !== 0) {
    const said = stderr.trim();
    // So ends `grep -q … && exit 2` when there is nothing to find.
    if (code !== 1 || said !== '')
      result.errors.push({ cause: `${hook} ${code}`, text: `hook exited ${code}: ${said}` });
    return;
  }
  const answer = readAnswer(stdout);
  if (!answer) return;
  const inner = isRecord(answer.hookSpecificOutput) ? answer.hookSpecificOutput : {};
  const own = textOf(answer, 'permissionDecision');
  const ownReason = textOf(answer, 'permissionDecisionReason');
  const decision = own || textOf(inner, 'permissionDecision');
  const reason = own ? ownReason : ownReason || textOf(inner, 'permissionDecisionReason');
  if (answer.decision === 'block') {
    block(result, reason || textOf(answer, 'reason'));
    return;
  }
  if ((ranks[decision] ?? 0) > (ranks[result.decision ?? ''] ?? 0)) {
    result.decision = decision as HookDecision;
    result.decisionReason = reason;
  }
  result.context ||= textOf(answer, 'additionalContext') || textOf(inner, 'additionalContext');
}

function block(result: HookResult, reason: string) {
  result.blocked = true;
  result.reason ||= reason || blockedText;
}

function readAnswer(stdout: string): PlainRecord | null {
  try {
    const answer: unknown = JSON.parse(stdout.trim());
    return isRecord(answer) ? answer : null;
  } catch {
    return null;
  }
}

function textOf(record: PlainRecord, key: string): string {
  const value = record[key];
  return typeof value === 'string' ? bothEnds(value, mostSaid) : '';
}
