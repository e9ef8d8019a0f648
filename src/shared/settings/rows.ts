/*
 * Describes the settings list as plain data, and picks which update rows a build shows. A row
 * joins a key path to its texts and a kind of control. Joined with dots, that path is also the key
 * under which schema.ts looks up its check, so a row without an entry there could be shown but not
 * stored. The default token budget and the effort levels are read from their own modules when this
 * one loads, so list and rules share one source. The update keys name rows by the dotted form of
 * their paths.
 */
import { koreanCatalogue } from '../texts/korean.ts';
import { effortLevels } from './effort.ts';
import { goalBudgets } from './limits.ts';

/**
 * `value` is what would be stored, so a filled one has to pass the check of the row's key: 'low'
 * passes for thinking.effort. An empty value would be refused there; it has to become null, which
 * removes the key.
 */
export type SettingsChoice = { value: string; label: string };

/** One row of the settings list. What each kind of control offers and stores is the list's own. */
export type SettingsRow = { key: string[]; label: string; detail: string } & (
  | { kind: 'startMode' | 'share' | 'tokens' | 'count' | 'model' | 'budget' }
  /** `defaultOn`: what the box shows when no file sets the key; on when it is missing. */
  | { kind: 'bool'; defaultOn?: boolean }
  /** The choice with an empty value removes the key. */
  | { kind: 'choice'; choices: SettingsChoice[] }
);

/** In per cent. */
export const shareChoices = Array.from({ length: 20 }, (_, index) => (index + 1) * 5);

/**
 * Each part of a `key` must be free of dots, since isValidSetting refuses a path such as
 * ['ui.thinking']. A bool row without `defaultOn` shows as on when no file sets it, so a feature
 * that must be asked for needs `defaultOn: false`, as autoUpdateInstall has. A choice row can give
 * up its key only if it offers an empty value: thinking.effort does, ui.thinking does not. The
 * budget text writes its default with English grouping, 30000000 as 30,000,000, whatever the
 * locale of the machine.
 */
export const settingsRows: SettingsRow[] = [
  {
    key: ['permissionMode'],
    kind: 'startMode',
    label: '새 세션 권한 모드',
    detail:
      '새 세션을 시작할 때의 권한 모드입니다. 세션 중에는 도구 막대에서 바꿉니다. yolo mode는 설정으로 정할 수 없습니다',
  },
  {
    key: ['autoCompact', 'enabled'],
    kind: 'bool',
    label: '자동 압축',
    detail: '대화가 압축 시점에 이르면 자동으로 압축합니다. 꺼도 대화 압축 메뉴는 됩니다',
  },
  {
    key: ['autoCompact', 'threshold'],
    kind: 'share',
    label: '자동 압축 시점',
    detail: '컨텍스트의 몇 %에서 압축할지 정합니다',
  },
  {
    key: ['autoCompact', 'tokens'],
    kind: 'tokens',
    label: '자동 압축 토큰 수',
    detail: '이 토큰 수에서 압축합니다. 위 비율보다 작을 때만 씁니다. 비우면 쓰지 않습니다',
  },
  {
    key: ['auto_permission', 'model'],
    kind: 'model',
    label: 'auto 분류 모델',
    detail: 'auto mode에서 규칙이 정하지 못한 호출을 판단할 모델입니다. 고르지 않으면 세션의 모델을 씁니다',
  },
  {
    key: ['auto_memory', 'enabled'],
    kind: 'bool',
    label: '자동 메모리',
    detail:
      '실행이 끝날 때마다 세션 요약을 이 폴더의 메모리에 쓰고, 새 세션의 첫 메시지에 최근 요약 목록을 붙입니다',
  },
  {
    key: ['goal', 'tokenBudget'],
    kind: 'budget',
    label: '목표 토큰 예산',
    detail: `목표 하나가 실행과 검증에 쓸 토큰 수입니다. 다 쓰면 인계 요약을 한 번 받고 멈춥니다. 0이면 상한이 없고, 비우면 기본값 ${goalBudgets.tokenBudget.toLocaleString('en')}입니다. 목표를 정할 때 정해집니다`,
  },
  {
    key: ['goal', 'verifierModel'],
    kind: 'model',
    label: '목표 검증 모델',
    detail:
      '목표 달성 여부를 판단할 모델입니다. 고르지 않으면 세션의 모델을 씁니다. 목록에 없는 모델이면 다른 모델로 대신하지 않고 목표가 멈춥니다',
  },
  {
    key: ['maxTurns'],
    kind: 'count',
    label: '질문당 턴 상한',
    detail:
      '질문 하나에 모델을 부르는 수의 상한입니다(목표의 자율 턴과 Stop hook이 이어 간 턴 포함). 이르면 "턴 한도"로 끝납니다. 비우면 없습니다. 다음 실행부터 씁니다. 하위 에이전트는 30턴 그대로입니다',
  },
  {
    key: ['ui', 'thinking'],
    kind: 'choice',
    choices: [
      { value: 'collapsed', label: '접힘' },
      { value: 'expanded', label: '펼침' },
    ],
    label: '생각 과정 펼침',
    detail:
      '생각 과정을 접어(걸린 시간 한 줄) 보일지 펼쳐 보일지 정합니다. 펼침이면 도구 묶음과 도구 결과도 모두 펼칩니다. Ctrl+O는 이번 실행에서만 바꿉니다',
  },
  {
    key: ['thinking', 'enabled'],
    kind: 'bool',
    label: '생각 모드',
    detail:
      '모델이 답하기 전에 생각합니다. 끄면 빨라지지만 어려운 작업의 답이 나빠질 수 있습니다(Ollama·OpenAI 호환 모델과 claude·codex·copilot 래퍼). 다음 실행부터 쓰고, 하위 에이전트도 같습니다',
  },
  {
    key: ['thinking', 'effort'],
    kind: 'choice',
    choices: [
      { value: '', label: '모델 기본' },
      ...effortLevels.map(level => ({ value: level, label: level })),
    ],
    label: '생각 수준',
    detail:
      '생각을 얼마나 할지 정합니다. 모델에 따라 효과가 없을 수 있고, 생각 모드가 꺼져 있으면 쓰지 않습니다',
  },
  {
    key: ['ui', 'autoUpdateDownload'],
    kind: 'bool',
    label: koreanCatalogue['common.update.autoDownload'],
    detail: koreanCatalogue['desktop.win.settings.autoDownload.detail'],
  },
  {
    key: ['ui', 'autoUpdateInstall'],
    kind: 'bool',
    defaultOn: false,
    label: koreanCatalogue['common.update.autoInstall'],
    detail: koreanCatalogue['desktop.win.settings.autoInstall.detail'],
  },
  {
    key: ['ui', 'updateNotice'],
    kind: 'bool',
    label: koreanCatalogue['common.update.notify'],
    detail: koreanCatalogue['desktop.win.settings.notify.detail'],
  },
  {
    key: ['ui', 'promptSuggestion'],
    kind: 'bool',
    label: '다음 질문 제안',
    detail:
      '답변이 끝나면 다음에 입력할 만한 질문을 빈 입력창에 흐리게 보여 줍니다(Tab·→로 채움). 같은 모델을 한 번 더 부르고 그 토큰도 사용량에 더합니다. Ollama 모델은 다음 답이 늦어지므로 제안하지 않습니다',
  },
  {
    key: ['ui', 'awaySummary'],
    kind: 'bool',
    label: '자리 비움 요약',
    detail:
      '창을 떠난 지 3분이 지나면 세션 요약 한 줄을 미리 만들어 두었다가 돌아오면 한 번 보여 줍니다(/recap은 언제든 씁니다). 같은 모델을 한 번 더 부르고 그 토큰도 사용량에 더합니다. 환경 변수 ORU_AWAY_SUMMARY=0이면 끕니다',
  },
  {
    key: ['remote', 'enabled'],
    kind: 'bool',
    defaultOn: false,
    label: '원격 제어에 열린 세션 올리기',
    detail:
      'oru CLI의 원격 호스트(oru remote serve)에 붙어 열린 세션을 페어링한 기기에 보입니다. 페어링과 기기 관리는 터미널에서 oru remote pair·devices·rm으로 합니다. 사용자 설정과 관리자 설정에서만 켤 수 있습니다',
  },
  {
    key: ['session_remote'],
    kind: 'bool',
    defaultOn: false,
    label: koreanCatalogue['desktop.settings.sessionRemoteLabel'],
    detail: koreanCatalogue['desktop.settings.sessionRemoteDetail'],
  },
  {
    key: ['bypassPermissionsAccepted'],
    kind: 'bool',
    defaultOn: false,
    label: 'yolo mode 확인 생략',
    detail:
      'yolo mode로 바꿀 때 묻지 않습니다. 확인 창의 "예, 다음부터 묻지 않기"가 켭니다. 사용자 설정에서만 쓰입니다',
  },
];

/** The rows that stand in the update section instead of the general list. */
export const updateRowKeys = ['ui.autoUpdateDownload', 'ui.autoUpdateInstall', 'ui.updateNotice'] as const;
/**
 * Taken from the list, so a key added there joins the type by itself. Nothing ties these strings
 * to `settingsRows`: if a row's path changes, its dotted key has to be changed by hand as well.
 */
export type UpdateRowKey = (typeof updateRowKeys)[number];

/** Only development builds download and install by themselves. */
export function updateRowsFor(developmentBuild: boolean): UpdateRowKey[] {
  // The copy is needed because the list is readonly and the return type is not; a caller may
  // change what it gets without touching the shared list. True gives three keys, false only the
  // notice.
  return developmentBuild ? [...updateRowKeys] : ['ui.updateNotice'];
}
