/** Stands beside every code that a user is to confirm: others may ask him to confirm theirs. */
export const deviceCodeWarning =
  '이 코드는 지금 이 앱에서 시작한 로그인에만 씁니다. 내가 시작한 로그인이 아니면 입력하지 말고, 이 코드를 다른 사람에게 알려 주지 마세요.';
