/*
 * Turns the English line that opens a tool result into a Korean sentence, and does the same for
 * the reasons why a call needs approval. callEnd goes through the groups in ends, takes the first
 * pattern that fits, and lets its group decide the state label and the failed flag. The new
 * sentence then passes through askedReason, as a denial may quote such a reason, and through
 * readableError. The two ways of matching differ: callEnd uses one pattern, while askedReason
 * applies its whole table in turn. In both, the order of the entries matters.
 */
import { readableError } from '../error-text.ts';

/** What the engine says to models, in English, and how a person reads it. */
export type Words = [said: RegExp, read: string];

/** How a call ended that brought no result of its own. */
export type CallEnd = { state: string; text: string; failed: boolean };

/**
 * A replacement covers just what its pattern matched. The first entry has no end anchor, so
 * further words of that line would stay behind the Korean; the third ends in .* and takes the rest
 * of the line with it.
 */
const stopped: Words[] = [
  [/^interrupted before completion/, '끝나기 전에 중단했습니다'],
  [/^cancelled$/, '중단했습니다'],
  [/^.+: stopped, but the tool did not end .*/, '중단했지만 도구가 아직 끝나지 않았습니다'],
];

/**
 * Stands apart from barred for the sake of the label: a no from the user reads 거절함, while a block
 * by a mode, rule or hook reads 막음.
 */
const refused: Words[] = [[/^the user denied this tool call/, '거절해서 실행하지 않았습니다']];

/**
 * Narrow patterns have to stand above wide ones. The general "permission denied: (.+)" would also
 * catch the plan mode, rule, confined and no-prompt lines above it. Likewise the bare "denied by
 * hook: denied by hook" comes before the general hook entry, or people would read the English
 * words again after the colon.
 */
const barred: Words[] = [
  [
    /^permission denied: plan mode is read-only/,
    'plan mode에서는 읽기만 합니다. 실행하게 하려면 입력창 아래에서 권한 모드를 바꾸세요',
  ],
  [
    /^permission denied: plan mode does not reach other machines \((.*)\)/,
    'plan mode에서는 다른 컴퓨터에 접근하지 않습니다: $1',
  ],
  [
    /^permission denied: denied by rule ?(.*)/,
    '권한 규칙이 막았습니다: $1. 설정의 권한 탭에서 볼 수 있습니다',
  ],
  [
    /^permission denied: (.+) is covered by a Read deny rule/,
    '읽지 못하게 한 규칙이 있습니다: $1. 설정의 권한 탭에서 볼 수 있습니다',
  ],
  [
    /^permission denied: confined\b.*/,
    '이 세션의 에이전트는 여기에 쓸 수 없습니다. 작업 폴더와 임시 폴더의 파일만 고칩니다',
  ],
  [
    /^permission denied: (.+?) — this run cannot prompt for approval.*/,
    '승인을 물을 수 없는 실행이라 막았습니다: $1',
  ],
  [/^permission denied: (.+)/, '허용되지 않았습니다: $1'],
  [
    /^blocked by the auto-mode classifier: (.*?)\.? Do not retry it .*/,
    'auto mode가 막았습니다: $1. 필요하면 권한 모드를 바꾸거나 허용 규칙을 추가하세요',
  ],
  [
    /^denied by hook: its script is gone \((.+?)\), and the user has yet to agree .*/,
    'hook의 스크립트가 없어져 막았습니다: $1. 이 폴더로 새 세션을 만들면 바뀐 hook에 동의할 수 있습니다',
  ],
  [/^denied by hook: denied by hook$/, 'hook이 막았습니다'],
  [/^denied by hook: (.*)/, 'hook이 막았습니다: $1'],
  [
    /^(?:the call has been carried out, and then a )?hook blocked (?:its|the) result: (.*)/,
    'hook이 결과를 막았습니다: $1',
  ],
  [
    /^denied: (?:the path|a file that this call names) changed while .*/,
    '확인하는 동안 파일이나 폴더가 바뀌어 실행하지 않았습니다',
  ],
  [
    /^(.+) has changed since you last saw it — .*/,
    '에이전트가 본 뒤에 바뀐 파일이라 덮어쓰지 않았습니다: $1',
  ],
  [
    /^(.+) already exists, and you have not seen all of it — .*/,
    '이미 있는 파일인데 에이전트가 다 읽지 않아 덮어쓰지 않았습니다: $1',
  ],
  [/^(.+) already exists and is no text — .*/, '텍스트 파일이 아니라서 덮어쓰지 않았습니다: $1'],
  [/^refused a fixed wait .*/, '정해진 시간을 그냥 기다리는 명령이라 실행하지 않았습니다'],
  [/^refused: .*사설 주소.*/, '사설·내부 주소라서 가져오지 않았습니다'],
];

/**
 * The general entries for "cannot write" and for web addresses come after their special cases. Two
 * worked lines: "offset 9 is past the end of the file (3 lines)" becomes "파일은 3줄까지 있습니다", and in
 * "cannot read a.md: EACCES: denied" $1 is a.md and $2 is ": EACCES: denied". Without such a code
 * $2 is empty and just the name is shown.
 */
const failed: Words[] = [
  [/^unknown tool: (.*)/, '에이전트가 없는 도구를 불렀습니다: $1'],
  [
    /^(?:tool arguments were not valid JSON|invalid input: |invalid until: |bad pattern: |unknown output_mode |old_string must not |new_string |[a-z_]+ (?:is required|must be )).*/,
    '에이전트가 도구를 잘못 불렀습니다',
  ],
  [/^(?:file )?not found: (.*)/, '파일이 없습니다: $1'],
  [/^directory not found: (.*)/, '폴더가 없습니다: $1'],
  [/^not a folder: (.*)/, '폴더가 없습니다: $1'],
  [
    /^the working folder is gone: (.*?) — .*/,
    '작업 폴더가 없습니다. 되돌려 놓을 때까지 아무것도 쓰지 않습니다: $1',
  ],
  [/^(.+) is a directory(?:, not a file)?$/, '파일이 아니라 폴더입니다: $1'],
  [/^(.+) is over 1 MiB, so it was not searched — .*/, '1 MiB가 넘는 파일이라 찾아보지 않았습니다: $1'],
  [/^(.+) looks like a binary file$/, '글이 아닌 파일이라 읽지 않았습니다: $1'],
  [/^offset \d+ is past the end of the file \((\d+) lines\)/, '파일은 $1줄까지 있습니다'],
  [/^cannot read (.+?)(: E[A-Z]+: .*)?$/, '파일을 읽지 못했습니다: $1$2'],
  [
    /^cannot write (.+?): .* code page \S+, which has no "(.+)" — .*/,
    '파일이 예전 한글 인코딩이라 "$2" 글자를 쓸 수 없습니다: $1',
  ],
  [/^cannot write .+?: Windows has no files named "(.+)" — .*/, '파일 이름으로 쓸 수 없는 이름입니다: $1'],
  [/^cannot write (.+?): (.*)/, '파일에 쓰지 못했습니다: $1: $2'],
  [/^old_string not found in (.+?) — .*/, '바꿀 글이 파일에 없습니다: $1'],
  [/^old_string is not unique in (.+?) \((\d+) occurrences\).*/, '바꿀 글이 파일에 $2번 있습니다: $1'],
  [/^(.+) is not valid \S+ text, so it was left as it is.*/, '인코딩을 알 수 없어 그대로 두었습니다: $1'],
  [/^timed out after (\d+)s/, '$1초 안에 끝나지 않아 멈췄습니다'],
  [/^(?:cannot|could not) start the [^:\n]*: /, '명령을 시작하지 못했습니다: '],
  [/^the command is too long for the terminal .*/, '터미널에서 실행하기에는 명령이 너무 깁니다'],
  [/^(?:until|the search|the pattern) took (?:too long|more than) .*/, '찾는 데 너무 오래 걸려 멈췄습니다'],
  [/^(https?:\S+): HTTP (\d+)$/, '페이지를 가져오지 못했습니다(HTTP $2): $1'],
  [/^(https?:\S+): no answer within (\d+) s$/, '페이지가 $2초 안에 답하지 않았습니다: $1'],
  [/^(https?:\S+): aborted$/, '페이지를 받다가 연결이 끊겼습니다: $1'],
  [/^(https?:\S+): (.*)/, '페이지를 가져오지 못했습니다: $1 ($2)'],
  [/^tool failed: /, '도구가 실패했습니다: '],
];

/**
 * Searched from top to bottom, so a line that fits two groups belongs to the higher one. A denial
 * that happens to end in "is a directory" is still 막음 and not 오류.
 */
const ends: [words: Words[], state: string, failed: boolean][] = [
  [stopped, '중단됨', false],
  [refused, '거절함', false],
  [barred, '막음', false],
  [failed, '오류', true],
];

/**
 * Its first line says how a call ended; what the tool has written until then stands below. Null when the tool, a
 * command or a service has its own words.
 */
export function callEnd(result: string): CallEnd | null {
  // An empty result gives one empty line, which fits no pattern, so it ends in null.
  const [line = '', ...rest] = result.split('\n');
  for (const [words, state, failed] of ends) {
    // Calling test again and again on these shared patterns is sound because none has the g flag,
    // which would carry lastIndex over from one call to the next.
    const known = words.find(([said]) => said.test(line));
    if (!known) continue;
    // The pair is spread into the pattern and its replacement, which fills $1 and $2. A quoted
    // reason is translated next: "permission denied: a hook asks for approval" first becomes "허용되지
    // 않았습니다: a hook asks for approval", then "허용되지 않았습니다: hook이 승인을 묻게 했습니다".
    const read = readableError(askedReason(line.replace(...known)));
    // Lines below the first go back unchanged, so the output of a command that was stopped midway
    // stays readable.
    return { state, text: [read, ...rest].join('\n'), failed };
  }
  return null;
}

/** Why a call is asked about; several reasons may stand in one line. */
const reasons: Words[] = [
  [
    /writes into \.git, where git runs hooks and configured commands; always asks/,
    '.git 안에 씁니다. git이 실행하는 hook과 명령이 있는 곳이라 늘 묻습니다',
  ],
  [
    /writes a settings file that controls permissions; always asks/,
    '권한을 정하는 설정 파일에 씁니다. 늘 묻습니다',
  ],
  [
    /writes a file other tools run code from \(.*?\); always asks/,
    '다른 도구가 실행하는 파일(hook, 편집기·에이전트 설정, 빌드 스크립트)에 씁니다. 늘 묻습니다',
  ],
  [
    /writes to GitLab or sets up a project; asked each time/,
    'GitLab에 쓰거나 프로젝트를 설정합니다. 매번 묻습니다',
  ],
  [/a Read rule is set; shell commands that read files ask/, '읽기 규칙이 있어, 파일을 읽는 명령은 묻습니다'],
  [
    /git would start programs, or reach machines or folders, that this repository's own settings name/,
    '이 저장소의 설정에 적힌 프로그램을 git이 시작하거나, 거기 적힌 컴퓨터나 폴더에 접근합니다',
  ],
  [/runs in (.+?), outside the working directory/, '작업 폴더 밖에서 실행합니다: $1'],
  [
    /leads through a link to (.+?), outside the working directory/,
    '링크를 따라 작업 폴더 밖으로 나갑니다: $1',
  ],
  [/^reads (.+?): /, '$1 파일을 읽습니다: '],
  [/\bon another machine$/, '다른 컴퓨터에 있습니다'],
  [/\bask rule (.+)/, '묻기 규칙: $1'],
  [/a hook asks for approval/, 'hook이 승인을 묻게 했습니다'],
  [/too long for the auto classifier to see whole/, '너무 길어서 auto mode가 끝까지 볼 수 없습니다'],
  [/; no rule matched; auto mode asks/, ''],
  [/no rule matched; (.+?) mode asks/, '맞는 규칙이 없습니다'],
  // What auto mode says of itself.
  [/^the auto-mode classifier could not decide: /, ''],
  [/^timed out$/, '제때 답하지 않았습니다'],
  [/^the answer did not finish$/, '답이 끝나기 전에 끊겼습니다'],
  [/^empty answer$/, '빈 답을 보냈습니다'],
  [/^unexpected answer: /, '뜻밖의 답을 보냈습니다: '],
  [
    /auto is off for this session after repeated blocks/,
    '차단이 되풀이되어 이 세션에서는 auto가 꺼져 있습니다',
  ],
  [/\(allowed earlier in this session\)$/, '(이 세션에서 앞서 허용함)'],
];

/**
 * A pattern works on what the earlier ones left. "the auto-mode classifier could not decide: timed
 * out" first loses its opening, and just then does ^timed out$ fit. The entry that removes "; no
 * rule matched; auto mode asks" must also come before the wider mode entry, which would leave a
 * Korean sentence in its place. Text that no pattern knows comes back as it was.
 */
export const askedReason = (text: string): string =>
  reasons.reduce((said, [pattern, read]) => said.replace(pattern, read), text);
