/*
 * Holds the Korean messages shown for the `claude` wrapper, mostly with an English part in
 * brackets, and turns the program's own error text into a `WrapperError`.
 */
import { WrapperError } from '../../errors.ts';

export const claudeWrapperTexts = {
  notFound:
    'claude CLI를 PATH에서 찾을 수 없습니다. 설치한 뒤 다시 켜세요 (claude wrapper: claude CLI not found on PATH)',
  signedOut:
    'claude CLI에 로그인되어 있지 않습니다. 터미널에서 claude auth login으로 로그인한 뒤 다시 켜세요',
  versionFailed:
    '`claude --version`이 실패했습니다. claude CLI를 확인한 뒤 다시 켜세요 (claude wrapper: `claude --version` failed)',
  // `found` is the bare file name that `locateClaude` passed over on Windows.
  notNative: (found: string) =>
    `${found} 파일은 찾았지만 격리해 실행할 수 있는 claude.exe가 없습니다. Claude Code를 네이티브 설치 프로그램으로 설치한 뒤 다시 켜세요 (claude wrapper: found ${found}, but only the native claude.exe runs isolated (install Claude Code with its native installer))`,
  on: '모델 메뉴에서 claude-cli 를 고르세요: claude CLI를 모델로 씁니다',
  loginTyped: '셸 터미널에 claude 로그인 명령을 넣었습니다. 로그인한 뒤 스위치를 다시 켜세요',
};

/**
 * "Not logged in" is matched in any letter case; the program's words stay in the message either
 * way.
 */
export function claudeError(text: string): WrapperError {
  const said = `claude wrapper: ${text}`;
  if (!/not logged in/i.test(text)) return new WrapperError(said);
  const help = '모델 탭에서 claude CLI 래퍼를 다시 켜면 로그인할 수 있습니다';
  return new WrapperError(`claude CLI에 로그인되어 있지 않습니다 (${said} — ${help})`);
}
