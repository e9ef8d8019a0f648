/*
 * Rewrites what tools report to the model in English into Korean for the person reading along.
 * `plainResult` picks a list of pattern and replacement pairs by the tool's name and applies them
 * in order, each to the text that the one before has left. The order within a list therefore
 * matters: a narrow pattern has to stand before a wide one that would swallow its text, and a
 * pattern that looks for English words before the pair that replaces them. Text that no pattern
 * matches passes through as it is.
 */
import { encryptedText } from '../../../../shared/dispatch/workgroups.ts';
import { imageErrorTexts, koreanImageErrorTexts } from '../../../../shared/images.ts';
import type { ImageErrorCode } from '../../../../shared/messages/fields.ts';
import { readableError } from '../error-text.ts';
import type { Words } from './plain-words.ts';

const wrongCall = '에이전트가 도구를 잘못 불렀습니다';

/**
 * The notes stand in brackets below what was found. The lookahead `(?=\n\[|$)` takes one only when
 * another bracketed line or the end follows, so a like line among the matches is mostly left
 * alone. The pair for `and 3 more]` must precede the general one for files over 1 MiB: it turns
 * `a, b and 3 more]` into `a, b 외 3개]` and leaves the English beginning, which the next pair then
 * translates.
 */
const search: Words[] = [
  [/^\(no matches(?:: .*)?\)/, '(찾은 것이 없습니다)'],
  [/^\(no files were searched: .*\)$/, '(찾아볼 파일이 없습니다)'],
  [/\n\[(?:results )?truncated at (\d+)(?: entries)?\](?=\n\[|$)/, '\n[처음 $1개까지만 찾았습니다]'],
  [/\n\[output truncated at (\d+) characters; [^\n]*\](?=\n\[|$)/, '\n[처음 $1자까지만 읽었습니다]'],
  [/(\n\[not searched, over 1 MiB: .+) and (\d+) more\](?=\n\[|$)/, '$1 외 $2개]'],
  [/\n\[not searched, over 1 MiB: (.+)\](?=\n\[|$)/, '\n[1 MiB가 넘어 찾아보지 않은 파일: $1]'],
  [
    /\n\[packages in folders like (.+) were not searched; [^\n]*\](?=\n\[|$)/,
    '\n[$1 같은 폴더의 외부 패키지는 찾아보지 않았습니다]',
  ],
  [
    /\n\[the search ended in (.+) after (\d+) folder entries; [^\n]*\]$/,
    '\n[파일이 많아 $1 폴더까지만 찾았습니다]',
  ],
];

/**
 * One pair for each error code, made from the English text itself, so a reworded message still
 * matches. Both tables must hold the same codes.
 */
const imageFailures = Object.entries(imageErrorTexts).map(([code, said]): Words => {
  // In the pattern built with this text, dots and parentheses are escaped to match as themselves;
  // an English text with another special character would need it added there. The anchors demand
  // that the failure is the whole result, and `$1` is the name of the image.
  const read = koreanImageErrorTexts[code as ImageErrorCode];
  return [
    new RegExp(`^image (.+): ${said.replace(/[().]/g, '\\$&')}$`),
    `이미지를 읽지 못했습니다: $1: ${read}`,
  ];
});

/**
 * The note may open the text or follow `result: `, and `$1` puts back whichever it was. In
 * `taskLines` this pair has to be first, because a later one turns `result: ` into `결과: ` and the
 * note would no longer be found.
 */
const cutReply: Words = [
  /(^|\nresult: )\[cut off at the model's output limit: .*\]\n/g,
  '$1[모델의 출력 한도에 걸려 뒤가 잘린 답]\n',
];

/**
 * The keys are the status words as they stand in a task's line, and each makes a pattern of its
 * own in `taskLines`. A status without an entry here leaves the head of its line in English.
 */
const taskStates = { running: '실행 중', completed: '완료', failed: '실패', cancelled: '취소됨' };

/** The tasks that `TaskControl` names. What one has found is its own word. */
const taskLines: Words[] = [
  cutReply,
  [/\ntranscript: .*(?=\ntask_id=|$)/g, ''],
  [/^(task_id=.*)\nresult: cancelled$/gm, '$1'],
  [/^(task_id=.*\nresult: finished with .+?); partial result: /gm, '$1\n'],
  [/^(task_id=.*\n)result: finished with error_max_turns.*/gm, '$1턴 한도에 닿아 멈췄습니다'],
  [/^(task_id=.*\n)result: \(returned no text\)$/gm, '$1답 없이 끝났습니다'],
  [
    /^(task_id=.*\n)result: its end did not reach .*/gm,
    '$1어떻게 끝났는지 이 세션에 전해지지 않았습니다. 결과가 필요하면 다시 시작하게 하세요',
  ],
  [/^(task_id=.*\n)result: (?:cancelled; partial result: |finished with error )?/gm, '$1결과: '],
  [/^(task_id=.*) description="(.*)"$/gm, '$1 · $2'],
  ...Object.entries(taskStates).map(([status, read]): Words => {
    // These pairs end the list because the ones above find their place by a line that begins with
    // `task_id=`, which is gone afterwards. `task_id=a1 subagent=review status=completed turns=3
    // started=x` becomes `a1 (review): 완료, 3턴`, and a description already rewritten as ` · …`
    // stays behind it.
    const line = `^task_id=(\\S+) subagent=(.+?) status=${status} turns=(\\d+) started=\\S+`;
    // With `g` and `m`, every task of a list is rewritten, not just the first.
    return [new RegExp(line, 'gm'), `$1 ($2): ${read}, $3턴`];
  }),
];

/**
 * Used for `Write` and `Edit` alike. What the note goes on to tell the model, up to the closing
 * bracket, is dropped.
 */
const misreadScript: Words = [
  /\n\[misread when the user runs it: [^\n]*\]/,
  '\n[실행하면 한글이 깨지는 파일입니다]',
];

/** What a tool says to the model, by its name: all else is the word of a command, a page or a file. */
const results: { [tool: string]: Words[] } = {
  Read: [
    [/^\(empty file\)/, '(빈 파일입니다)'],
    [/^\[image: (.+)\]/, '[이미지: $1]'],
    ...imageFailures,
    [/\n\[the file is in CP949: [^\n]*\](?=\n\[|$)/, '\n[CP949로 된 파일]'],
    [/\n\[showing lines (\d+)-(\d+) of (\d+); [^\n]*\]$/, '\n[$3줄 가운데 $1~$2줄]'],
    [/\n\[output truncated at (\d+) characters(?:; [^\n]*)?\](?=\n\[|$)/, '\n[처음 $1자까지만 읽었습니다]'],
  ],
  Write: [
    misreadScript,
    [/^(.+ \(\d+ bytes.*), lines end in CR LF as before\)/, '$1, 줄 끝은 전처럼 CR LF)'],
    [/^(.+ \(\d+ bytes.*), lines end in CR LF\)/, '$1, 줄 끝은 CR LF)'],
    [/^(.+ \(\d+ bytes), in (.+) as before/, '$1, 인코딩은 전처럼 $2'],
    [/^(.+ \(\d+ bytes), in /, '$1, 인코딩은 '],
    [/^Created (.+) \((\d+) bytes/, '파일을 만들었습니다: $1 ($2바이트'],
    [/^Updated (.+) \((\d+) bytes/, '파일을 새로 썼습니다: $1 ($2바이트'],
  ],
  Edit: [
    misreadScript,
    [/^Edited (.+) \(1 replacement\) at line (\d+)/, '파일을 고쳤습니다: $1 ($2번째 줄)'],
    [/^Edited (.+) \((\d+) replacements\)/, '파일을 고쳤습니다: $1 ($2곳)'],
  ],
  PowerShell: [
    [/^\(no output\)(?=\n\(until|\n\(sandbox|$)/, '(출력이 없습니다)'],
    [/\n\(until matched after (\d+) run\(s\), (.+)\)$/, '\n($1번째 실행에서 기다리던 출력이 나왔습니다, $2)'],
    [
      /\n\(until: no match after (\d+) run\(s\), timed out after (.+)\)$/,
      '\n($1번 실행했지만 기다리던 출력이 나오지 않았습니다, $2)',
    ],
    [/(^|\n)\(exit code (-?\d+)\)$/, '$1(종료 코드 $2)'],
  ],
  Glob: search,
  Grep: search,
  WebFetch: [
    [
      /^\S+ redirected to a different host: (\S+)\n.*/,
      '다른 사이트로 이어지는 주소라 가져오지 않았습니다: $1',
    ],
    [/\n\[truncated: (\d+) more characters — [^\n]*\]$/, '\n[뒤에 $1자가 더 있습니다]'],
    [
      /(^|\n)\(the HTML of this page holds no text; .*\)$/,
      '$1(페이지에 글이 없습니다. 스크립트나 프레임이 그리는 내용은 읽지 못합니다)',
    ],
  ],
  WebSearch: [
    [
      /^Web search budget for this session is exhausted \((.+?)\)\. .*/,
      '이 세션의 웹 검색 한도를 다 썼습니다($1). 설정의 웹 검색 탭에서 늘릴 수 있습니다',
    ],
    [/^No results for "(.*)"\.$/, '찾은 것이 없습니다: $1'],
    [/^\(via (.+)\)\n/, '(검색 서비스: $1)\n'],
    [/backend unreachable(?<=^websearch: .*).*?(?=;|\)| — |$)/g, '연결하지 못했습니다'],
    [/^websearch: query must .*/, wrongCall],
    [
      /^websearch: the search key was rejected .*/,
      '검색 키가 거절됐습니다. 로그아웃했다가 다시 로그인하세요',
    ],
    [
      /^websearch: (.+?): invalid API key .*/,
      '검색 키가 맞지 않습니다: $1. 설정의 웹 검색 탭에서 다시 넣으세요',
    ],
    [/^websearch: (.+?): quota or rate limit .*/, '검색 서비스의 사용 한도에 닿았습니다: $1'],
    [/^websearch: .* requires .*/, '검색 서비스의 키나 주소가 없습니다. 설정의 웹 검색 탭에서 넣으세요'],
    [
      /^websearch: (?:no provider configured|unknown provider) .*/,
      '검색 서비스를 설정의 웹 검색 탭에서 고르세요',
    ],
    [
      /^websearch: relay: the gateway has no(?:ne of| search tool) .*/,
      '로그인한 서비스에 검색 도구가 없습니다. 설정의 웹 검색 탭에서 검색 서비스를 고르세요',
    ],
    [
      /^websearch: relay: (?:this key is not allowed to use|the service behind) search tool "(.*?)".*/,
      '검색 도구를 쓸 수 없습니다: $1. 서비스 관리자에게 문의하세요',
    ],
    [/^websearch: relay: no search tool answered \((.*)\).*/, '검색 도구가 모두 답하지 않았습니다: $1'],
    [
      /^websearch: web_search\S* must .*/,
      '설정 파일의 web_search 값이 맞지 않습니다. 설정의 웹 검색 탭에서 다시 고르세요',
    ],
    [/^websearch: (.*?)(?: — continue without web search)?$/, '웹 검색을 하지 못했습니다: $1'],
  ],
  Agent: [
    cutReply,
    [
      /^task started: task_id=(\S+) \(subagent=(.+?)\)\. .*/,
      '백그라운드에서 시작했습니다: $1 ($2). 끝나면 에이전트가 결과를 받습니다',
    ],
    [/^subagent (.+?) interrupted \(transcript .*?\); partial result: /, '중단했습니다: $1\n'],
    [/^subagent (.+?) interrupted .*/, '중단했습니다: $1'],
    [/^(subagent .+? finished with .+?); partial result: /s, '$1\n'],
    [/^subagent (.+?) finished with error_max_turns.*/, '턴 한도에 닿아 멈췄습니다: $1'],
    [/^subagent (.+?) finished with \S+/, '끝내지 못했습니다: $1'],
    [/^\(subagent (.+) returned no text\)$/, '답 없이 끝났습니다: $1'],
    [/^unknown subagent "(.*)" .*/, '에이전트가 없는 하위 에이전트를 불렀습니다: $1'],
    [
      /^subagent: background task cap reached \((\d+) running\)$/,
      '백그라운드 작업 $1개가 돌고 있어 더 시작하지 않았습니다',
    ],
    [/^agent: prompt is required$/, wrongCall],
  ],
  TaskControl: [
    ...taskLines,
    [/^no background tasks$/, '백그라운드 작업이 없습니다'],
    [/^cancel requested for task (\S+); .*/, '작업을 멈추게 했습니다: $1'],
    [/^task (\S+) is not running .*/, '이미 끝난 작업입니다: $1'],
    [/^(?:taskcontrol|subagent): unknown task "(.*)"$/, '없는 작업입니다: $1'],
    [/^taskcontrol: .*/, wrongCall],
  ],
  propose_goal: [
    [/^Goal proposal recorded\. .*/, '목표를 제안했습니다. 승인해야 시작합니다'],
    [
      /^propose_goal: a proposal is already .*/,
      '앞서 제안한 목표가 승인을 기다리고 있어 새로 제안하지 않았습니다',
    ],
    [/^propose_goal: a goal is already .*/, '이미 목표가 있어 새로 제안하지 않았습니다'],
    [/^propose_goal: .*/, wrongCall],
  ],
  get_goal: [[/^\{"active":false\}$/, '목표가 없습니다']],
  update_goal: [
    [/^Terminal proposal recorded .*/, '목표를 끝내자고 제안했습니다. 검증기가 판단합니다'],
    [/^update_goal: no active goal$/, '진행 중인 목표가 없습니다'],
    [/^update_goal: .*/, wrongCall],
  ],
  // In conversations of earlier versions.
  WorkgroupSend: [
    [
      / · kept: nobody can be reached there now.*/,
      ' · 받을 세션이 없어 보관했고, 다시 열리면 저절로 보냅니다',
    ],
  ],
};

/** A page that was fetched may begin with the same words. */
const failedFetch: Words[] = [
  [/^unsupported URL "(.*)" .*/, 'http나 https 주소가 아닙니다: $1'],
  [/^redirect to an unsupported URL .*/, '열 수 없는 주소로 이어지는 페이지입니다'],
  [/^too many redirects .*/, '다른 주소로 너무 여러 번 이어져 멈췄습니다'],
  [/^unsupported content type "(.*)" .*/, '글이 아닌 내용이라 읽지 않았습니다: $1'],
  [/^(?:content too large|the page took too long) .*/, '페이지가 너무 커서 읽지 않았습니다'],
];

/** The result of a tool that has no better word for how it ended, as a person reads it. */
export function plainResult(tool: string, result: string, isError = false): string {
  // Checked before the tool's name matters, so it reads the same for a tool that has no words
  // here. The anchors leave an output alone that merely quotes the marker.
  if (/^\[tool (?:output|error) removed by compaction\]$/.test(result))
    return '(대화를 압축하면서 출력을 지웠습니다)';
  // The name comes from outside this table: a plain lookup of `constructor` would find an
  // inherited function instead of a list. An unknown tool gets no pairs and keeps its text.
  const known = Object.hasOwn(results, tool) ? results[tool]! : [];
  // Without an error, the result is the page itself, and a page that opens with `too many
  // redirects` must not be reported as a failure. With one, only the failure words apply.
  const words = tool === 'WebFetch' && isError ? failedFetch : known;
  // `websearch: brave: HTTP 500 — continue without web search` passes the pairs for keys and
  // quotas unchanged and is caught by the last, which gives `웹 검색을 하지 못했습니다: brave: HTTP 500`.
  const read = words.reduce((text, [said, read]) => text.replace(said, read), result);
  // This runs whether or not a pair has matched.
  if (tool === 'WorkgroupSend') return encryptedText(read);
  // Only a search text that some pair has changed goes on to `readableError`, which can then put
  // an error inside it into words. One that no pair knows is returned untouched.
  return tool === 'WebSearch' && read !== result ? readableError(read) : read;
}
