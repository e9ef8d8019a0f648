import type { AccountRefusal, AccountState } from '../../shared/messages/account.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';

/** What the user is told when an account cannot be had or used, and what to do then. */
const refusals: { [kind in AccountRefusal]: string } = {
  notSignedIn: '로그인이 만료되었습니다. 다시 로그인하세요.',
  denied: '로그인 요청이 거부되었습니다. 다시 로그인하고, 열리는 페이지에서 승인하세요.',
  codeExpired: '승인하기 전에 코드가 만료되었습니다. 다시 로그인하세요.',
  noDeviceLogin: '로그인 서버가 이 앱의 로그인을 받지 않습니다. 관리자에게 문의하세요.',
  deviceStart: '로그인 서버가 이 앱의 로그인을 받지 않습니다. 관리자에게 문의하세요.',
  failed: '로그인을 마치지 못했습니다. 다시 로그인하고, 계속 안 되면 관리자에게 문의하세요.',
  discovery: '로그인 서버의 설정이 올바르지 않습니다. 관리자에게 문의하세요.',
  cliDisabled: '이 계정은 oru를 쓰지 못하게 되어 있습니다. 관리자에게 문의하세요.',
  forbidden: '이 계정에는 oru를 쓸 권한이 없습니다. 관리자에게 문의하세요.',
  monthlyBudgetExceeded:
    '이번 달 사용 한도를 다 썼습니다. 다음 달에 다시 로그인하거나, 관리자에게 한도를 늘려 달라고 하세요.',
  rateLimited: '서버가 요청을 너무 많이 받았습니다. 잠시 뒤에 다시 로그인하세요.',
  secretUnread: '이 PC에 저장된 로그인을 읽을 수 없습니다. 다시 로그인하세요.',
  secretsBlocked:
    '로그인을 저장하는 곳을 읽거나 쓸 수 없습니다. 권한과 남은 공간을 확인하거나, 다른 곳으로 옮긴 뒤 다시 로그인하세요',
  secretsLeft:
    '로그아웃했지만 이 PC에 저장된 로그인을 지우지 못했습니다. 다시 로그인되지 않게, 이 폴더에서 이름이 oru-windows로 시작하는 파일을 지우세요',
  unprotected: catalogText('desktop.account.safeStorageUnavailable'),
};

/** Null for everything else: what went wrong is then told in other words. */
export function refusalText({ errorKind, errorPlace, unreachable }: AccountState): string | null {
  if (!errorKind || errorKind === 'cancelled' || unreachable) return null;
  if (errorKind === 'network') return catalogText('common.login.error.network');
  return errorPlace ? `${refusals[errorKind]}: ${errorPlace}` : refusals[errorKind];
}
