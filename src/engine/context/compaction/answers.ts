/*
 * Wires up the compaction and clearing that the user asks for. sessionContinuation() narrows the
 * engine's parts to the few functions a SessionContinuation needs, and compactionAnswers() turns
 * the two page requests into calls of it.
 */
import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import type { Answers } from '../../answers.ts';
import { HookRunner } from '../../hooks/runner.ts';
import type { AskModel } from '../../models/ask.ts';
import type { ModelCatalog } from '../../models/catalog/model-catalog.ts';
import type { FireHook } from '../../runs/fire.ts';
import type { Sessions } from '../../sessions/sessions.ts';
import type { SessionState } from '../../sessions/state.ts';
import { transcriptRecords } from '../memory/transcript-stream.ts';
import { SessionContinuation } from './continuation.ts';

export type CompactionDeps = {
  sessions: Sessions;
  models: ModelCatalog;
  ask: AskModel;
  hookShell: () => string | null;
  fireHook: FireHook;
  emit: (output: EngineOutput) => void;
  /** What belongs to a conversation follows it to its new session. */
  moved: (from: string, to: string) => void;
  stayed: (sessionId: string) => void;
  writeMemory: (session: SessionState) => Promise<void>;
  persona: (sessionId: string) => string;
  hasGoal: (sessionId: string) => Promise<boolean>;
};

/** Compacts and clears conversations at the user's wish. */
export function sessionContinuation(deps: CompactionDeps): SessionContinuation {
  const { sessions, models, ask, hookShell, fireHook, emit, moved, stayed, writeMemory, persona, hasGoal } =
    deps;
  const { store } = sessions.deps;
  return new SessionContinuation({
    sessions,
    store,
    emit,
    // Wrapped in functions, as a bare `models.settings` would lose its `this`.
    settings: folder => models.settings(folder),
    movedProblem: (id, model) => models.movedProblem(id, model),
    call: ask,
    // Each call makes its own runner from the hooks passed in and the conversation's id and
    // folder, and asks for the shell only then. The trigger `manual` lets a hook tell this from
    // the `auto` and `overflow` of autoCompact().
    firePreCompact: ({ meta }, { hooks: config }, signal) => {
      const hooks = new HookRunner({ config, sessionId: meta.id, cwd: meta.cwd, shell: hookShell() });
      return fireHook({ hooks, abort: { signal } }, 'PreCompact', { trigger: 'manual' });
    },
    records: id => transcriptRecords(store.transcriptFile(id)),
    moved,
    stayed,
    writeMemory,
    persona,
    hasGoal,
  });
}

/**
 * The key type stands for exactly `session.compact` and `session.clear`. An answer returns
 * nothing, so `void` drops the promise and the caller does not wait for the compaction.
 */
export const compactionAnswers = (
  continuation: SessionContinuation,
): Answers<`session.${'compact' | 'clear'}`> => ({
  'session.compact': ({ sessionId, directive }) => void continuation.compactSession(sessionId, directive),
  'session.clear': ({ sessionId }) => void continuation.clearSession(sessionId),
});
