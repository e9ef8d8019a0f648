import { messageOf } from '../../shared/errors.ts';

/** Writes into the user's settings. Gives what he reads when the file is broken or held by another program, else null. */
export function savingProblem(write: () => void): string | null {
  try {
    write();
    return null;
  } catch (error) {
    return `설정을 저장하지 못했습니다: ${messageOf(error)}`;
  }
}
