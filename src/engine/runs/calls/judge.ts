/*
 * Puts a tool call to a classifier model and turns its verdict into what the gate acts on: run it,
 * refuse it with a text, or ask the user. The session's auto object takes the cache key, the scope
 * and two callbacks, one that makes the model request and one that leaves auto mode. Failures in
 * the request are thrown as ClassifierFailure with a kind, while the run's abort signal is passed
 * along to the model call.
 */
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { ProviderError } from '../../models/errors.ts';
import { failedCallText } from '../../models/failed-call.ts';
import type { ModelCallResult, ToolUseBlock } from '../../models/types.ts';
import {
  autoModeCacheKey,
  autoModeOffNotice,
  autoModeScope,
  tooLongToSee,
} from '../../permissions/auto/auto-mode.ts';
import {
  ClassifierFailure,
  type ClassifierInput,
  type ClassifierVerdict,
  classifierBlockedText,
  classifierJson,
  classifierMaxTokens,
  classifierTimeoutMs,
  classifierUserText,
  parseClassifierAnswer,
} from '../../permissions/auto/classifier.ts';
import { classifierSystemPrompt } from '../../permissions/auto/classifier-prompt.ts';
import type { PermissionChecker } from '../../permissions/checker.ts';
import type { AskInRun } from '../patience.ts';
import type { RunState } from '../run-state.ts';

export type JudgeDeps = {
  ask: AskInRun;
  emit: (runId: string, event: RunEvent) => void;
};

/** Auto mode's word on a call: allowed, the text that refuses it, or that the user has to decide, and perhaps why. */
export async function judge(
  deps: JudgeDeps,
  run: RunState,
  { id, name: tool, input }: ToolUseBlock,
  checker: PermissionChecker,
): Promise<'allowed' | { refusal: string } | { question: string | null }> {
  const { meta, auto, store } = run.session;
  deps.emit(run.id, { kind: 'auto', id, verdict: null });
  const verdict = await auto.decide(
    { tool, input },
    autoModeCacheKey(tool, input, path => checker.insideWorkingDir(path)),
    autoModeScope(meta.id, checker.mode, checker.ruleSet, checker.session),
    request => classify(deps, run, request),
    cause => {
      // The gate reads this same checker, so its later calls no longer meet the auto condition and
      // skip the judge. The session meta has to change with it, or the stored mode would differ
      // from the one in force.
      checker.mode = 'default';
      meta.permission_mode = 'default';
      try {
        store.writeMeta(meta);
      } catch {
        // The next write of the session brings it to disk.
      }
      deps.emit(run.id, { kind: 'mode', mode: 'default', text: autoModeOffNotice(cause) });
    },
  );
  // Whoever stops the run while the model judges is asked nothing.
  if (verdict.kind === 'ask' && run.abort.signal.aborted) return { question: null };
  deps.emit(run.id, { kind: 'auto', id, verdict });
  if (verdict.kind === 'ask') {
    // Null makes the gate record classifier_error and fall back on the checker's own reason; only
    // a too-long text is shown to the user as it stands.
    return { question: verdict.reason.startsWith(tooLongToSee) ? verdict.reason : null };
  }
  return verdict.kind === 'allowed' ? 'allowed' : { refusal: classifierBlockedText(verdict.reason) };
}

async function classify(deps: JudgeDeps, run: RunState, input: ClassifierInput): Promise<ClassifierVerdict> {
  const { classifier, abort, session } = run;
  if (typeof classifier === 'string') throw new ClassifierFailure('call', classifier);
  // The split below matches positions, not characters, so the pieces joined again equal this text:
  // "a\n- b\n" gives "a\n" and "- b\n".
  const text = `${classifierUserText(input)}Working folder: ${classifierJson(session.meta.cwd)}\n`;
  // At its items; what is asked about stands in the last one.
  const pieces = text.split(/(?<=.\n)(?=- |\nPENDING ACTION:)/);
  let answer: ModelCallResult;
  try {
    const request = {
      system: classifierSystemPrompt,
      messages: [{ role: 'user' as const, content: [{ type: 'text' as const, text, pieces }] }],
      maxTokens: classifierMaxTokens,
      temperature: 0,
    };
    const limits = { signal: abort.signal, timeoutMs: classifierTimeoutMs };
    answer = await deps.ask(run, classifier, request, limits);
  } catch (error) {
    const { message } = error as Error;
    // Both class and exact message must match; a reworded timeout would count as a plain call
    // failure.
    const timedOut = error instanceof ProviderError && message === 'model call timed out';
    throw timedOut
      ? new ClassifierFailure('timedOut', 'timed out')
      : new ClassifierFailure('call', failedCallText(error, classifier));
  }
  // Checked before parsing, so that half an answer is never read as a verdict.
  if (!answer.complete) throw new ClassifierFailure('incomplete', 'the answer did not finish');
  return parseClassifierAnswer(
    answer.blocks.map(block => (block.type === 'text' ? block.text : '')).join(''),
  );
}
