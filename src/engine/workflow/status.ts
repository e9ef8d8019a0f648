import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';

/** How the workflow of a folder stands. Nothing is built in yet that could tell more. */
export const workflowStatusAnswers = (emit: (output: EngineOutput) => void): Answers<'workflow.status'> => ({
  'workflow.status': ({ requestId }) =>
    emit({ type: 'workflow.statusText', requestId, text: '이 빌드에는 워크플로우 팩이 없습니다.' }),
});
