/*
 * Puts a warning box in front of the switch to yolo mode and turns the button pressed into the
 * page's answer, unless the settings file already holds an acceptance.
 */
import { readSettingsFile } from '../node/settings/files.ts';
import { settingsFile } from '../node/settings/paths.ts';
import type { YoloAnswer } from '../shared/messages/desktop-api.ts';
import type { PageAnswers } from './bridge/page-answers.ts';
import type { HostDeps } from './deps.ts';

/**
 * Same order as `buttons` below: response 2, the third button, gives 'remember'. Change both
 * together.
 */
const answersByButton: YoloAnswer[] = ['cancel', 'yes', 'remember'];

/** Asks before a session may do everything unasked. What follows from the answer is the page's business. */
export function yoloQuestion({
  shell,
  dataDir,
}: Pick<HostDeps, 'shell' | 'dataDir'>): PageAnswers<'confirmYolo'> {
  return {
    async confirmYolo() {
      if (hasAccepted(settingsFile(dataDir))) return 'skipped';
      const { response } = await shell.messageBox({
        type: 'warning',
        title: 'yolo mode',
        message: 'yolo mode로 바꿀까요?',
        detail:
          '모든 도구를 묻지 않고 실행합니다. 파일 삭제와 명령 실행도 확인 없이, 격리 없이 실행됩니다. 따로 격리된 환경에서만 쓰세요.',
        buttons: ['아니오, 취소', '예, 위험을 이해했습니다', '예, 다음부터 묻지 않기'],
        defaultId: 0,
        cancelId: 0,
      });
      return answersByButton[response] ?? 'cancel';
    },
  };
}

function hasAccepted(file: string): boolean {
  try {
    // Just a literal `true` skips the question. A settings file that cannot be read leads to
    // asking again.
    return readSettingsFile(file).bypassPermissionsAccepted === true;
  } catch {
    return false;
  }
}
