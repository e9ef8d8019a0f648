import { workflowSubcommands } from './menu.ts';

export const workflowMenuTexts = {
  title: '워크플로우',
  back: '← 뒤로',
  summary: '워크플로우 메뉴 · /workflow <명령> [인자]는 바로 실행',
  usage: `workflow: /workflow <명령> [인자] — ${workflowSubcommands.join(', ')}`,
  fill: (path: string) => `workflow ${path}: 나머지를 입력하고 Enter`,
  noHook:
    'workflow setup hook: 앱에는 아직 없습니다. Issue 계약은 merge request에서 CI 작업(/workflow setup ci)이 확인합니다',
  hint: 'Enter 또는 클릭: 고르기 · ↑/↓ 이동 · Esc 닫기',
};

/** What the status tab says itself, and what the engine answers there in place of a report. */
export const workflowPanelTexts = {
  title: '워크플로우',
  about: '/workflow status와 같은 내용입니다. 설치·점검·설정은 대화창의 /workflow 메뉴로 합니다.',
  verbose: '팩 원본·digest도 보기',
  refresh: '다시 읽기',
  loading: '읽는 중…',
  noPack: '이 빌드에는 워크플로우 팩이 없습니다.',
  noSession: (packVersion: string) =>
    `세션을 고르면 그 폴더의 상태를 보입니다.\n워크플로우 팩: ${packVersion}`,
  failed: '상태를 읽지 못했습니다',
};

/** What the new-project form is answered by a build without a pack. */
export const noPackForProject = '이 빌드에는 워크플로우 팩이 없습니다';
