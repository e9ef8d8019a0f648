import { WrapperError } from '../../errors.ts';

export const claudeWrapperTexts = {
  notFound: 'claude CLI를 PATH에서 찾을 수 없습니다. 설치한 뒤 다시 켜세요',
  signedOut:
    'claude CLI에 로그인되어 있지 않습니다. 터미널에서 claude auth login으로 로그인한 뒤 다시 켜세요',
  versionFailed: '`claude --version`이 실패했습니다. claude CLI를 확인한 뒤 다시 켜세요',
  notNative: (found: string) =>
    `${found} 파일은 찾았지만 격리해 실행할 수 있는 claude.exe가 없습니다. Claude Code를 네이티브 설치 프로그램으로 설치한 뒤 다시 켜세요`,
  on: '모델 메뉴에서 claude-cli 를 고르세요: claude CLI를 모델로 씁니다',
  loginTyped: '셸 터미널에 claude 로그인 명령을 넣었습니다. 로그인한 뒤 스위치를 다시 켜세요',
};

/** Found out in the middle of work. */
const loggedOut =
  'claude CLI에 로그인되어 있지 않습니다. 설정의 모델 탭에서 claude CLI 래퍼를 껐다 켜면 로그인할 수 있습니다';

export function claudeError(text: string): WrapperError {
  return new WrapperError(/not logged in/i.test(text) ? loggedOut : `claude wrapper: ${text}`);
}
