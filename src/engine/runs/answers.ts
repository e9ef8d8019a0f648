import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';
import type { DispatchHeaders } from '../dispatch/headers.ts';
import type { Approvals } from './calls/approvals.ts';
import type { Runs } from './runs.ts';
import { runShellLine, type ShellLineDeps } from './shell-line.ts';

export type RunAnswersDeps = {
  runs: Runs;
  /** Ends the run of that id, or whatever keeps the session of that id busy. */
  cancel: (id: string) => void;
  /** Nothing waits for its service in the session any more. */
  withdrawn: (sessionId: string) => void;
  approvals: Approvals;
  headers: DispatchHeaders;
  shell: ShellLineDeps;
  emit: (output: EngineOutput) => void;
};

type Kinds = `run.${'start' | 'cancel' | 'queue'}` | 'prompts.withdraw' | 'approval.answer' | 'shell.run';

export const runAnswers = ({
  runs,
  cancel,
  withdrawn,
  approvals,
  headers,
  shell,
  emit,
}: RunAnswersDeps): Answers<Kinds> => ({
  'run.start': request => void headers.scope(() => runs.start(request)),
  'run.cancel': ({ runId }) => cancel(runId),
  'run.queue': request => runs.queue(request),
  'prompts.withdraw': ({ sessionId, ids }) => {
    runs.withdraw(sessionId, ids);
    withdrawn(sessionId);
  },
  'approval.answer': ({ requestId, answer }) => approvals.answer(requestId, answer),
  'shell.run': async request => {
    const { sessionId, command } = request;
    emit({ type: 'shell.done', sessionId, command, ...(await runShellLine(shell, request)) });
  },
});
