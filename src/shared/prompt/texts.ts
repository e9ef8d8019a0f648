/*
 * Holds the texts that answer slash commands: usage lines, refusals, the help, and lists of
 * models. The help is built from the command table, so a command added there appears here without
 * further work.
 */
import {
  type ParsedSlashCommand,
  type SlashCommandName,
  slashCommandHelp,
  slashCommandNames,
} from './commands.ts';

/**
 * An empty list joins to an empty text, which is replaced by the word for "none".
 */
function modelListText(ids: string[]): string {
  return ids.join(', ') || '없음';
}

/**
 * Lists every command unless the caller passes a narrower choice; names are shown in the order
 * given.
 */
const help = (names: readonly SlashCommandName[] = slashCommandNames) =>
  [
    '명령 (입력창 맨 앞에 / 와 이름):',
    ...names.map(name => `/${name} — ${slashCommandHelp[name]}`),
    '',
    'Alt+Enter: / 로 시작하는 글을 명령으로 보지 않고 모델에 그대로 보냅니다',
  ].join('\n');

export const slashCommandTexts = {
  notAlone: '명령 뒤에 다른 말이 있어 실행하지 않았습니다. 이 글을 메시지로 보내려면 Alt+Enter를 누르세요.',
  notWithImage:
    '명령에는 이미지를 붙일 수 없어 실행하지 않았습니다. 이미지를 빼고 다시 보내세요. 이미지와 함께 메시지로 보내려면 Alt+Enter를 누르세요.',
  restartUsage: '다시 시작: /restart',
  restartBusy: '다시 시작: 실행이 끝난 뒤 하세요',
  restartUpdating: '다시 시작: 업데이트 중입니다',
  restarting: '↻ 다시 시작합니다 — 이 세션을 다시 엽니다…',
  remoteUsage: '원격 제어: /remote [pair]',
  remotePair:
    '원격 제어: 페어링은 터미널에서 oru remote pair로 합니다 — 앱은 그 호스트(oru remote serve)에 열린 세션을 올립니다',
  goalUsage: '사용법: /goal [set <목표> | status | pause | resume | clear]',
  goalSetUsage: '사용법: /goal set <목표>',
  recapUsage: '/recap은 인자를 받지 않습니다',
  workgroupUsage:
    '사용법: /workgroup (창) · create [--back [--yes] <담당>=<폴더> …] · add [n] [--yes] <담당>=<폴더> … · remove <별칭> · confirm · cancel · end · send · leave · stop · start · loop [간격]',
  dispatchUsage: '사용법: /dispatch name [<이름> | -] · /dispatch list · /dispatch send',
  noDispatch: 'oru-dispatch 세션이 없습니다. 설정의 MCP 탭에서 oru-dispatch 서버를 두고 로그인하세요',
  resumeHint: '이어 할 세션은 왼쪽 목록에서 고르세요. /resume <id>로 고를 수도 있습니다',
  noSession: '세션을 먼저 여세요',
  updateUsage: 'update: /update [check]',
  terminalOnly: (name: string) => `/${name}: 터미널 UI 전용 명령이라 앱에는 없습니다`,

  // Takes the parser's result as it is. Null and unknown commands have no name to show and get the
  // general sentence; /goal has its own, which tells how to stop the run or pause the goal.
  whileRunning(command: ParsedSlashCommand | null) {
    if (command?.kind !== 'command') return '실행이 끝난 뒤에 쓸 수 있습니다';
    return command.name === 'goal'
      ? '/goal: 실행이 끝난 뒤에 바꿀 수 있습니다 (중단 버튼으로 실행 멈춤, /goal pause로 목표 멈춤)'
      : `/${command.name}: 실행이 끝난 뒤에 쓸 수 있습니다`;
  },
  help,
  // The unknown word comes first, then the whole help, limited to `names` when they are given.
  unknown: (word: string, names?: readonly SlashCommandName[]) =>
    `알 수 없는 명령: ${word}\n\n${help(names)}`,
  // A null model and an empty one both show as none.
  modelInfo: (model: string | null, ids: string[]) =>
    `모델: ${model || '없음'}\n쓸 수 있는 모델: ${modelListText(ids)}\n바꾸려면 /model <id>`,
  unknownModel: (id: string, ids: string[]) => `모르는 모델: ${id}\n쓸 수 있는 모델: ${modelListText(ids)}`,
  noSuchSession: (id: string) => `그런 세션이 없습니다: ${id}`,
  manySessions: (id: string) => `여러 세션이 맞습니다. id를 더 쓰세요: ${id}`,
};
