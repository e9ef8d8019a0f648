import { WrapperError } from '../../errors.ts';

export const claudeWrapperTexts = {
  notFound: 'claude wrapper: claude CLI not found on PATH',
  signedOut:
    'claude CLI에 로그인되어 있지 않습니다. 터미널에서 claude auth login으로 로그인한 뒤 다시 켜세요',
  versionFailed: 'claude wrapper: `claude --version` failed',
  notNative: (found: string) =>
    `claude wrapper: found ${found}, but only the native claude.exe runs isolated (install Claude Code with its native installer)`,
  on: '모델 메뉴에서 claude-cli 를 고르세요: claude CLI를 모델로 씁니다',
  loginTyped: '셸 터미널에 claude 로그인 명령을 넣었습니다. 로그인한 뒤 스위치를 다시 켜세요',
};

export function claudeError(text: string): WrapperError {
  const hint = /not logged in/i.test(text)
    ? ' — 모델 탭에서 claude CLI 래퍼를 다시 켜면 로그인할 수 있습니다'
    : '';
  return new WrapperError(`claude wrapper: ${text}${hint}`);
}
