/*
 * Holds the words for the permission modes and for the state of the sandbox. The names come from
 * the shared settings, the help texts from the table here.
 */
import type { PermissionMode } from '../../../shared/messages/fields.ts';
import { modeLabels } from '../../../shared/settings/modes.ts';

const helps: { readonly [mode in PermissionMode]: string } = {
  default: '읽기 전용 작업은 자동으로 하고, 파일 수정과 그 밖의 명령 실행은 매번 묻습니다',
  acceptEdits: '작업 폴더 안 파일 수정은 묻지 않습니다. 그 밖의 명령 실행은 계속 묻습니다',
  plan: '읽기만 합니다. 파일 수정과 읽기 전용이 아닌 명령 실행은 거부됩니다',
  auto: 'edits mode에 더해, 규칙이 정하지 못한 명령은 분류 모델이 허용·차단을 판단합니다',
  bypassPermissions: '모든 도구를 묻지 않고 실행합니다. 격리 없이 실행되니 주의하세요',
};

/**
 * A mode that the table does not know at run time gets the words of the default mode; the same
 * holds for the help.
 */
export const permissionModeName = (mode: PermissionMode): string => modeLabels[mode] ?? modeLabels.default;
export const permissionModeHelp = (mode: PermissionMode): string => helps[mode] ?? helps.default;

/** What keeps the commands of a session apart from the computer. */
export function sandboxLine(mode: PermissionMode, problem: string | null): { on: boolean; text: string } {
  // Asked first, because this mode runs without isolation whether or not the sandbox would work.
  // Otherwise a problem turns it off, and null or an empty text counts as on.
  if (mode === 'bypassPermissions') return { on: false, text: 'off (bypassPermissions)' };
  return problem
    ? {
        on: false,
        text: `쓸 수 없습니다. 명령을 격리 없이 실행합니다 (process-only — unavailable: ${problem} (commands run without OS isolation))`,
      }
    : {
        on: true,
        text: 'process-only (no fs isolation): 명령마다 Job Object(명령이 끝나면 남은 프로세스도 끝내고, 프로세스마다 메모리 2GiB). 파일 격리는 없습니다',
      };
}
