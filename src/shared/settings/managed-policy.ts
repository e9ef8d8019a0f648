/** What the user reads when the administrator's settings stop the application or bar yolo mode. */
export const managedPolicyTexts = {
  blocked: '관리자 설정을 쓸 수 없어 시작하지 않습니다',
  blockedHelp: (file: string) =>
    `조직이 배포한 ${file} 파일입니다. 조직 정책이 빠진 채로 쓰지 않도록 앱을 열지 않습니다. 관리자에게 알리고, 고친 뒤 다시 확인하세요.`,
  yoloRefused: 'yolo mode는 조직의 관리자 설정이 막았습니다 (permissions.disableBypassPermissionsMode)',
  yoloLowered:
    '조직의 관리자 설정이 yolo mode를 막아 이 세션을 default mode로 바꿨습니다 (permissions.disableBypassPermissionsMode)',
};
