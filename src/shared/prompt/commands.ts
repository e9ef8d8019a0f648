import { workflowMenuTexts } from '../workflow/texts.ts';

/** The commands of the prompt box in the order they are listed, each with its help line. */
export const slashCommandHelp = {
  help: '명령 목록',
  goal: '목표(Goal) 창 · set <목표> · status · pause · resume · clear',
  clear: '대화 지우기 (지금 세션을 그 자리에서 비웁니다)',
  compact: '대화 압축 [지시]',
  context: '컨텍스트와 사용량',
  config: '설정 창',
  restart: '앱을 다시 시작하고 이 세션을 다시 엶 · 루프·권한 모드·워크그룹 담당이 이어짐',
  update: '업데이트 확인 · 다시 시작한 뒤에도 루프가 이어짐',
  cost: '컨텍스트와 사용량 (비용·토큰)',
  doctor: '상태와 진단',
  mcp: '설정의 MCP 탭',
  inbox: 'dispatch 받은 요청',
  dispatch: 'dispatch 활성 세션과 보내기 · name [<이름> | -]',
  workgroup:
    'dispatch 워크그룹 · 묶기 · create --back 역할=폴더 … (담당 백그라운드) · add [n] 역할=폴더 … · remove <별칭> · confirm · cancel (계획) · end (백그라운드 담당 끝) · 보내기 · 나가기 · stop · start · loop [간격] (내장 오케스트레이터 지시문 루프)',
  memory: '상태와 진단 (지침 파일)',
  model: '모델 보기 · /model <id>로 바꾸기',
  provider: '설정의 모델 탭',
  remote: '원격 제어 상태와 설정 · pair: 기기 연결 방법',
  login: 'oru 로그인',
  logout: 'oru 로그아웃',
  permissions: '설정의 권한 탭',
  persona: '페르소나 목록 · /persona <이름> · off',
  resume: '이어 할 세션 고르기 (/resume <id>)',
  status: '상태와 진단',
  agents: '설정의 에이전트 탭',
  hooks: '설정의 Hooks 탭',
  usage: '/cost와 같음',
  version: '상태와 진단 (버전)',
  vim: '앱에는 없음 (터미널 UI 전용)',
  mouse: '앱에는 없음 (터미널 UI 전용)',
  recap: '지금 세션을 한 줄로 요약',
  loop: '프롬프트·명령을 일정 간격으로 되풀이 · /loop 5m <내용> · list · stop',
  exit: '앱 끝내기',
  quit: '/exit와 같음',
  workflow: workflowMenuTexts.summary,
} as const;
export type SlashCommandName = keyof typeof slashCommandHelp;
export const slashCommandNames = Object.keys(slashCommandHelp) as SlashCommandName[];

export type ParsedSlashCommand =
  | { kind: 'command'; name: SlashCommandName; args: string }
  /** `word` as it was typed, with its slash. */
  | { kind: 'unknown'; word: string };

function isSlashCommandName(word: string): word is SlashCommandName {
  return Object.hasOwn(slashCommandHelp, word);
}

/** The text before the first white space, and the trimmed rest. */
export function splitFirstWord(text: string): [word: string, rest: string] {
  const end = text.search(/\s/);
  return end < 0 ? [text, ''] : [text.slice(0, end), text.slice(end).trim()];
}

/**
 * The command that a prompt is, or null when it is text for the model: also a path like /usr/bin/env, and code that
 * begins with a comment.
 */
export function parseSlashCommand(text: string): ParsedSlashCommand | null {
  const [word, args] = splitFirstWord(text.trim());
  if (!word.startsWith('/') || word.startsWith('/*') || word.includes('/', 1)) return null;
  const name = word.slice(1).toLowerCase();
  return isSlashCommandName(name) ? { kind: 'command', name, args } : { kind: 'unknown', word };
}

export function isSlashCommand(text: string): boolean {
  return parseSlashCommand(text)?.kind === 'command';
}

/** The commands to offer while `text` is being typed. */
export function completeSlashCommand(text: string): SlashCommandName[] {
  if (!/^\/\S*$/.test(text)) return [];
  const typed = text.slice(1).toLowerCase();
  return slashCommandNames.filter(name => name.startsWith(typed));
}

/** Which rows of a menu of `count` commands are in view: the first, and the one after the last. */
export function menuWindow(count: number, selected: number, size = 10): [first: number, end: number] {
  const first = Math.max(0, Math.min(selected - size + 1, count - size));
  return [first, Math.min(count, first + size)];
}
