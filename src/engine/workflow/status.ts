import { messageOf } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';
import { getWorkflowPack } from './pack/load.ts';

/** How the workflow of a folder stands. */
export const workflowStatusAnswers = (emit: (output: EngineOutput) => void): Answers<'workflow.status'> => ({
  'workflow.status': ({ requestId, cwd, verbose }) =>
    emit({ type: 'workflow.statusText', requestId, text: statusText(cwd, verbose) }),
});

/** For the report on everything that sessions need; absent in a build without a pack. */
export function packState(): { version: string; files: number } | { problem: string } | undefined {
  try {
    const pack = getWorkflowPack();
    return pack ? { version: pack.version, files: pack.list().length } : undefined;
  } catch (error) {
    return { problem: messageOf(error) };
  }
}

function statusText(folder: string | null, verbose: boolean): string {
  try {
    const pack = getWorkflowPack();
    if (!pack) return '이 빌드에는 워크플로우 팩이 없습니다.';
    const lines = [`워크플로우 팩: ${pack.version}`];
    if (folder === null) lines.unshift('세션을 고르면 그 폴더의 상태를 보입니다.');
    else if (verbose) {
      lines.push(
        `보정본 digest: ${pack.packDigest}`,
        `보정 digest: ${pack.correctionsDigest}`,
        `배포 digest: ${pack.distributionDigest}`,
      );
    }
    return lines.join('\n');
  } catch (error) {
    return `상태를 읽지 못했습니다: ${messageOf(error)}`;
  }
}
