/*
 * Maps short typed phrases to fixed performances of what the app can show. `demonstrationFor`
 * reduces the prompt to two spellings and takes the first table entry whose pattern fits;
 * `answerTo` then calls that entry's `answer`, which returns the steps to play. When nothing fits
 * and no tool results wait to be reported, control falls to `repeatPrompt`, or to `help` for an
 * empty prompt. The same table feeds the list in `help` and the phrases that the suggestion side
 * question offers. No progress is stored here: it is read from the `Talk` passed in.
 */
import { promptTitle } from '../../../src/shared/text/request-fence.ts';
import type { Answer, Step } from '../steps.ts';
import { longAnswer } from './long-answer.ts';
import { backgroundTask, proposeGoal, taskResult, twoSubagents } from './long-work.ts';
import type { Talk } from './talk.ts';
import {
  askFirst,
  editFile,
  listFiles,
  readFile,
  runCommand,
  search,
  severalTools,
  writeFile,
} from './tool-demonstrations.ts';
import { prepareProject } from './workflow-issue.ts';
import { prepareWorkgroup } from './workgroup.ts';

/**
 * Both advertised phrases have to be recognised by the entry's own `words`, or `help` would invite
 * people to type something that ends in `repeatPrompt`. For example, `edit the file` loses its
 * article and blanks in `essence`, becomes `editfile`, and fits.
 */
type Demonstration = {
  /** What to type, and what it shows. */
  korean: [type: string, shows: string];
  english: [type: string, shows: string];
  /** Matched with the prompt as `essence` leaves it, or with the whole prompt. */
  words: RegExp;
  /**
   * Runs again on the request that follows a tool call, with the same prompt and a higher `turns`.
   * An answer that calls tools therefore has to look at `turns` or `outcomes`, or it would call
   * them again without end.
   */
  answer(talk: Talk): Answer;
};

/** Waits between the words, long enough to watch it and to interrupt it. */
const slowly = (text: string): Step[] =>
  text.split(/(?<= )/).flatMap(word => [{ wait: 600 }, { text: word }]);

/**
 * Order matters in three places: the first fitting pattern wins, `help` lists the entries from top
 * to bottom, and `suggest` offers the first phrase that does not yet occur in the conversation.
 */
export const demonstrations: Demonstration[] = [
  {
    korean: ['생각', '생각하는 과정'],
    english: ['thinking', 'the thinking before an answer'],
    words: /^(생각|think|thinking)$/,
    answer: ({ say }) => [
      {
        thinking: say(
          '생각하는 모습을 보고 싶어 하는군요. 저는 정해진 말만 하니 진짜로 생각하지는 않지만, 생각이 어디에 어떻게 보이는지는 보여 줄 수 있어요. 이 글은 답과 따로 전해지고 서명되어 있어서, 다음 질문과 함께 그대로 돌아와야 합니다.',
          'They want to see thinking. I only say fixed lines, so this is no real thought, but it shows where thinking appears and how. It travels apart from the answer, and it is signed: it has to come back unchanged with the next question.',
        ),
      },
      {
        text: say(
          '답하기 전에 조금 생각했어요. 생각은 답 위에 따로 보입니다.',
          'I thought for a moment first. The thinking is shown above, apart from this answer.',
        ),
      },
    ],
  },
  {
    korean: ['긴 답', '제목, 목록, 표, 코드가 있는 답'],
    english: ['long answer', 'headings, a list, a table and code'],
    words: /^(긴답|긴답변|마크다운|long|longanswer|markdown)$/,
    answer: ({ say }) => [{ text: say(longAnswer.korean, longAnswer.english) }],
  },
  {
    korean: ['파일 목록', '도구로 폴더 살펴보기'],
    english: ['list files', 'a tool that looks through the folder'],
    words: /^(파일|파일목록|listfiles|files)$/,
    answer: listFiles,
  },
  {
    korean: ['파일 읽기', '파일 내용 보기 (`README.md 읽기`처럼 이름을 붙여도 됩니다)'],
    english: ['read a file', 'what is in a file (or name it: `read README.md`)'],
    words: /^(파일을?읽(기|어)|readfile|read \S+\.\w+|\S+\.\w+ ?[을를]? ?읽(기|어))$/,
    answer: readFile,
  },
  {
    korean: ['TODO 검색', '파일 안에서 찾기'],
    english: ['search TODO', 'searching inside the files'],
    words: /^(검색|search|search \S+|\S+ (검색|찾기|찾아))$/,
    answer: search,
  },
  {
    korean: ['파일 쓰기', '허락을 묻고 파일 만들기'],
    english: ['write a file', 'making a file, after asking you'],
    words: /^(파일을?(쓰기|써|만들기|만들어)|writefile)$/,
    answer: writeFile,
  },
  {
    korean: ['파일 고치기', '파일에서 바뀐 곳'],
    english: ['edit the file', 'what changes in a file'],
    words: /^(파일을?(고치기|고쳐|수정)|editfile)$/,
    answer: editFile,
  },
  {
    korean: ['허락 묻기', '허락을 묻는 카드 (언제나 묻습니다)'],
    english: ['ask me first', 'the card that asks for permission (it always asks)'],
    words: /^(허락|허락묻기|허락을?물어|허락카드|askfirst|askforpermission|askpermission|permission)$/,
    answer: askFirst,
  },
  {
    korean: ['명령 실행', '명령과 그 출력'],
    english: ['run a command', 'a command and its output'],
    words: /^(명령|명령을?실행|runcommand|command)$/,
    answer: runCommand,
  },
  {
    korean: ['도구 여러 개', '한꺼번에 부른 도구들'],
    english: ['several tools', 'tools called at once'],
    words: /^(도구여러개|여러도구|severaltools|tools)$/,
    answer: severalTools,
  },
  {
    korean: ['하위 에이전트', '나란히 일하는 하위 에이전트 둘'],
    english: ['subagents', 'two subagents that work side by side'],
    words: /^(하위에이전트|에이전트|subagents?|agents?)$/,
    answer: twoSubagents,
  },
  {
    korean: ['백그라운드 작업', '답이 끝난 뒤에도 이어지는 일'],
    english: ['background task', 'work that goes on after the answer'],
    words: /^(백그라운드|백그라운드작업|background|backgroundtask)$/,
    answer: backgroundTask,
  },
  {
    korean: ['작업 결과', '백그라운드 작업이 알린 결과'],
    english: ['task result', 'what a background task has reported'],
    words: /^(작업결과|taskresults?)$/,
    answer: taskResult,
  },
  {
    korean: ['목표', '검증을 통과할 때까지 스스로 이어 가는 일 (승인하면 시작합니다)'],
    english: ['goal', 'work that goes on until a judge agrees (it begins when you approve)'],
    words: /^(목표|목표제안|goal)$/,
    answer: proposeGoal,
  },
  {
    korean: ['워크그룹', '오케스트레이터가 담당 둘에게 일을 나눠 주는 연습'],
    english: ['workgroup', 'an orchestrator that shares work out between two members'],
    words: /^(워크그룹|workgroup)$/,
    answer: prepareWorkgroup,
  },
  {
    korean: ['워크플로우', 'GitLab의 Issue 하나를 초안에서 병합까지 (연습 프로젝트를 만듭니다)'],
    english: ['workflow', 'an Issue on GitLab, from its draft to the merge (makes a practice project)'],
    words: /^(워크플로우|workflow)$/,
    answer: prepareProject,
  },
  {
    korean: ['천천히', '느린 답 (중간에 멈춰 보세요)'],
    english: ['slow', 'a slow answer (try to stop it)'],
    words: /^(천천히|느린답|느리게|slow|slowly|slowanswer)$/,
    // The split keeps each blank with the word before it, so the pieces join to the unchanged
    // text. The English text has 22 words: 2000 + 22 × 600 = 15200 of waiting, the 15 s that the
    // table in the long answer names.
    answer: ({ say }) => [
      { wait: 2000 },
      ...slowly(
        say(
          '이 답은 아주 천천히 옵니다. 기다려도 되고, 다 오기 전에 멈춰도 됩니다. 멈추면 여기까지 온 말은 남습니다.',
          'This answer comes very slowly. You can wait for it, or stop it before it ends. What has come by then stays.',
        ),
      ),
    ],
  },
  {
    korean: ['오류', '서버 오류'],
    english: ['error', 'a failing server'],
    words: /^(오류|에러|error)$/,
    // `attempt` plays no part, so asking again fails in the same way, unlike the rate limit below.
    answer: ({ say }) => [
      {
        status: 500,
        message: say('보여 드리려고 일부러 낸 오류입니다', 'This error was made on purpose, to show one'),
      },
    ],
  },
  {
    korean: ['사용량 한도', '잠시 거절당한 뒤 다시 묻기'],
    english: ['rate limit', 'being refused for a moment, and asking again'],
    words: /^(한도|사용량한도|ratelimit)$/,
    // `attempt` counts earlier failures of this same request: 0 gives the refusal, and 1 or more
    // gives the text. Without that test a client that retries would be refused each time and never
    // see the answer.
    answer: ({ attempt, say }) =>
      attempt === 0
        ? [{ status: 429, retryAfter: 2, message: 'This request would exceed the practice rate limit' }]
        : [
            {
              text: say(
                '처음에는 사용량 한도(HTTP 429)라며 2초 뒤에 다시 오라고 했어요. 앱이 기다렸다가 다시 물어서 지금 답합니다.',
                'At first I refused with a rate limit (HTTP 429) and asked for two seconds. The app waited and asked again, so here is the answer.',
              ),
            },
          ],
  },
  {
    korean: ['끊긴 답', '중간에 연결이 끊긴 답'],
    english: ['broken answer', 'a connection lost in the middle'],
    words: /^(끊긴답|끊김|brokenanswer|brokenstream|broken)$/,
    // The text comes before the cut so that part of an answer has already been sent when the
    // connection ends.
    answer: ({ say }) => [
      { text: say('이 답은 끝까지 오지 못합니다. 왜냐하면', 'This answer will not get to its end, because') },
      { cut: true },
    ],
  },
];

/** The prompt without politeness, articles and blanks: "Show me an error, please!" is "error". */
const essence = (prompt: string) =>
  prompt
    .toLowerCase()
    .replace(/[.,!?~"'`]/g, '')
    .replace(/\b(please|show|me|an?|the|some)\b/g, '')
    .replace(/(^| )좀 /g, ' ')
    .replace(/(보여|해)?\s*(줘|줘요|주세요|봐|봐요)?\s*$/, '')
    .replace(/\s+/g, '');

export function demonstrationFor({ prompt }: Talk): Demonstration | undefined {
  // Patterns with `\S+` fit words of any length, so this limit keeps long prompts out of the
  // table. A prompt of exactly 60 characters is still tried.
  if (prompt.length > 60) return undefined;
  const short = essence(prompt);
  // Keeps case, dots and inner blanks, which `essence` removes and file names need. `README.md 읽어
  // 줘` becomes `README.md 읽어` here and fits the reading pattern, while its essence `readmemd읽어`
  // does not.
  const plain = prompt.trim().replace(/\s*(줘|주세요)?[.!?]*$/, '');
  // The patterns must stay without the `g` flag: a global regex remembers its last position
  // between `test` calls, and these objects are shared by all requests.
  return demonstrations.find(({ words }) => words.test(short) || words.test(plain));
}

export function help({ say }: Talk): Answer {
  // Built from the table at each call, so a new entry appears in the help without further work.
  // The phrase stands in backticks because it is what to type.
  const list = demonstrations.map(({ korean, english }) =>
    say(`- \`${korean[0]}\`: ${korean[1]}`, `- \`${english[0]}\`: ${english[1]}`),
  );
  const text = say(
    `안녕하세요! 저는 연습용 모델이에요. 진짜 AI가 아니라 정해진 답만 하지만, 이 앱에서 무엇이 어떻게 보이는지는 보여 드릴 수 있어요. 이렇게 입력해 보세요.\n\n${list.join('\n')}\n\n진짜 모델을 연결하는 방법은 README에 있습니다.`,
    `Hello! I am the practice model: not a real AI, only fixed answers, but I can show you how things look in this app. Try typing one of these:\n\n${list.join('\n')}\n\nTo connect a real model, see the README.`,
  );
  return [{ text }];
}

/**
 * Matches at the start of the prompt. The `\b` keeps `history` from passing as `hi`, the lookahead
 * keeps `하이킹` from passing as `하이`, and `help` counts only when no further word follows it. `안녕`
 * and `반가` are beginnings, so longer forms such as `안녕하세요` fit too.
 */
const greeting =
  /^(?:(?:hi|hello|hey|howdy|good (?:morning|afternoon|evening))\b|help\W*$|안녕|하이(?![가-힣])|반가|도움말)/i;

/**
 * The last resort of `answerTo`, for a prompt that is not empty and that nothing else took.
 */
export function repeatPrompt(talk: Talk): Answer {
  const { prompt, images, say } = talk;
  // A greeting of more than 40 characters probably carries a request as well, so it is quoted back
  // instead of being answered with the help.
  if (greeting.test(prompt) && prompt.length <= 40) return help(talk);
  // `split` gives at least one element even for an empty title, which is why the `!` holds.
  const line = promptTitle(prompt).split('\n', 1)[0]!;
  // The ellipsis counts towards the limit: a line of 51 characters becomes 49 and the ellipsis, 50
  // in all.
  const asked = line.length > 50 ? `${line.slice(0, 49)}…` : line;
  // The leading blank belongs to this sentence, so that without images no double blank is left in
  // the text below.
  const seen = images > 0 ? say(` 그림 ${images}개도 받았어요.`, ` ${images} image(s) arrived too.`) : '';
  const text = say(
    `"${asked}"라고 하셨네요.${seen} 저는 연습용 모델이라 진짜로 답하지는 못해요. \`안녕\`이라고 입력하면 무엇을 보여 드릴 수 있는지 알려 드릴게요.`,
    `You wrote "${asked}".${seen} I am only the practice model and cannot really answer that. Type \`hello\` to see what I can show you.`,
  );
  return [{ text }];
}
