import { messageOf } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';
import { loadSessionState, type SessionState } from '../sessions/state.ts';
import { contextReport } from './context-report.ts';
import { type StatusSources, statusReport } from './status-report.ts';

export type ReportsDeps = StatusSources & { emit: (output: EngineOutput) => void };

/** What the user may want to know of a session, and of all that it needs. */
export const reportAnswers = (deps: ReportsDeps): Answers<'context.report' | 'status.report'> => ({
  'context.report': async ({ sessionId }) => {
    const type = 'context.view';
    try {
      const report = await contextReport(deps, await sessionToRead(deps, sessionId));
      deps.emit({ type, sessionId, report, error: null });
    } catch (error) {
      const problem = `세션을 열지 못했습니다: ${messageOf(error)}`;
      deps.emit({ type, sessionId, report: null, error: problem });
    }
  },
  'status.report': async ({ sessionId }) => {
    const session = sessionId === null ? null : await sessionToRead(deps, sessionId).catch(() => null);
    deps.emit({ type: 'status.view', data: await statusReport(deps, session) });
  },
});

/** A session that is not open is read for this once: nothing of it stays in memory. */
async function sessionToRead({ sessions }: ReportsDeps, id: string): Promise<SessionState> {
  const { store } = sessions.deps;
  return sessions.inMemory(id) ?? loadSessionState(store, id, await store.readInSlices(id));
}
