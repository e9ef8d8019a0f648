/*
 * Answers for sessions that work together, and picks the part to play from the prompt alone: a
 * turn of the orchestrator, a reply, a request sent straight to the session, or a piece of work
 * for a member. How far a part has got is read from the turns and outcomes of the talk, so nothing
 * is remembered here between requests. Preparing the practice folders for a workgroup is a course
 * of its own, with one round of writes and then the instructions.
 */
import { orchestratorTurnTitle } from '../../../src/shared/text/request-fence.ts';
import type { Answer } from '../steps.ts';
import type { Talk } from './talk.ts';
import { call, reportOutcomes } from './tool-demonstrations.ts';

const sendTool = 'WorkgroupSend';
const folders = ['practice-web', 'practice-api'];
const status = (pending: number) =>
  `\`회차 상태: 원장 r1 · 대기 ${pending}건 · 정체 없음 · 변화 없음 연속 0회\``;

/** Two projects for the members of a workgroup, and how to set them to work. */
export function prepareWorkgroup(talk: Talk): Answer {
  // Comes before the look at the turns, so a failed write is reported instead of being followed by
  // instructions for folders that may not exist.
  if (talk.outcomes.some(({ failed }) => failed)) return reportOutcomes(talk);
  if (talk.turns === 0) {
    const files = folders.map(folder => ({
      tool: 'Write',
      input: { file_path: `${folder}/.oru/workflow.json`, content: '{}\n' },
    }));
    const why = talk.say(
      '담당 둘이 일할 연습 폴더를 만들게요.',
      'Let me make two practice folders for two members.',
    );
    return call(talk, why, ...files);
  }
  const create = `/workgroup create --back developer-front-react=./${folders[0]} tester=./${folders[1]}`;
  const text = talk.say(
    `연습 폴더 둘이 생겼어요. 이제 이 세션이 오케스트레이터가 되어 담당 둘에게 일을 나눠 줄 수 있습니다.\n\n1. 설정의 일반 탭에서 "다른 PC 세션 연동"을 켭니다.\n2. \`/persona orchestrator\`\n3. \`${create}\`\n4. \`/workgroup confirm\`\n5. \`/workgroup tick\`\n\n담당은 세션 목록에 보이고, 끝나면 여기로 보고합니다. \`/workgroup end\`로 끝냅니다.`,
    `Two practice folders are there. This session can now lead two members.\n\n1. Switch on "다른 PC 세션 연동" in the 일반 tab of the settings.\n2. \`/persona orchestrator\`\n3. \`${create}\`\n4. \`/workgroup confirm\`\n5. \`/workgroup tick\`\n\nThe members stand in the list of sessions and report here. \`/workgroup end\` ends them.`,
  );
  return [{ text }];
}

/** What the practice model does for other sessions: it leads, does its part, or answers. Nothing for any other prompt. */
export function workInGroup(talk: Talk): Answer | undefined {
  const { prompt } = talk;
  if (prompt.startsWith(orchestratorTurnTitle)) return lead(talk);
  const request = /^<dispatch-request id="([^"]+)" kind="(\w+)"/.exec(prompt);
  if (!request) return undefined;
  const title = /\ntitle: (.*)/.exec(prompt)?.[1] ?? '';
  // A reply is only acknowledged in text. Answering it with another message could keep two
  // sessions writing to each other without end.
  if (request[2] === 'reply') return [{ text: `보고를 받았어요: ${title}` }];
  // The instruction has to end the prompt, as the pattern is tied to its end. Both captures are
  // JSON, a quoted string and a flat object, and are parsed before they go into the call.
  const direct = directAnswer.exec(prompt);
  return direct
    ? answerDirectly(talk, { reply_to: JSON.parse(direct[1]!), to: JSON.parse(direct[2]!) }, title)
    : doPart(talk, request[1]!, title);
}

/** How a request is to be answered that was sent straight to the session. */
const directAnswer =
  /When done, call dispatch_send once with kind "reply", reply_to ("(?:[^"\\]|\\.)*"), to (\{[^{}]*"kind":"session"[^{}]*\}), .*$/;

function answerDirectly(talk: Talk, address: { reply_to: string; to: object }, title: string): Answer {
  const [outcome] = talk.outcomes;
  // One send is all: its outcome leads to a closing line or the report of the failure, not to
  // another call.
  if (outcome) return outcome.failed ? reportOutcomes(talk) : [{ text: '답장을 보냈어요.' }];
  // Compared by its ending, so a name with something in front of dispatch_send is found too, and
  // is then called in full.
  const tool = talk.tools.find(name => name.endsWith('dispatch_send'));
  const body = `연습 모델이 "${title}" 요청을 읽었습니다. 실제로 하는 일은 없고, 요청과 답장이 오가는 모습만 보여 줍니다.`;
  if (!tool) return [{ text: body }];
  const input = { kind: 'reply', ...address, title, body };
  return call(talk, '다른 세션의 요청을 읽었어요. 답장을 보낼게요.', { tool, input });
}

function lead(talk: Talk): Answer {
  // The sends went out together in one answer, so the number of outcomes is the number of requests
  // now pending.
  if (talk.turns > 0) {
    return talk.outcomes.some(({ failed }) => failed)
      ? reportOutcomes(talk)
      : [
          {
            text: `담당 ${talk.outcomes.length}명에게 일을 나눠 주었어요.\n\n${status(talk.outcomes.length)}`,
          },
        ];
  }
  // Takes the name in brackets from lines such as "- a1 (tester) · 폴더 ./practice-api · 실행 중". A
  // member in another state does not match and gets no work.
  const members = [...talk.prompt.matchAll(/^- \S+ \((.+)\) · 폴더 .* · 실행 중$/gm)].map(
    ([, name]) => name!,
  );
  if (members.length === 0 || talk.used.includes(sendTool)) return [{ text: `변화 없음\n\n${status(0)}` }];
  // The parts are numbered from 1 and all belong to R-1: two members get F-1 and F-2.
  const parts = members.map((to, at) => ({
    tool: sendTool,
    input: {
      to,
      title: `[F-${at + 1} → R-1] 인사말 쓰기`,
      body: '폴더에 인사말 파일 하나를 만들고 알려 주세요.',
    },
  }));
  return call(talk, '요구 하나를 담당마다 한 조각씩 나눌게요.', ...parts);
}

/**
 * Goes from writing the file to reporting it and then to a closing line, choosing the step by the
 * tool that gave the last outcome.
 */
function doPart(talk: Talk, replyTo: string, title: string): Answer {
  const [outcome] = talk.outcomes;
  // A call that was cut off is made again.
  const isCutOff = outcome !== undefined && /interrupted/.test(outcome.content) && talk.turns < 5;
  // Repeats an interrupted write while there are fewer than five turns; after that it goes on to
  // the report.
  if (!outcome || (isCutOff && outcome.name === 'Write')) {
    const input = { file_path: 'hello.md', content: `# 안녕하세요\n\n${title}\n` };
    return call(talk, '맡은 조각을 만들게요.', { tool: 'Write', input });
  }
  // An interrupted report falls through to the call at the end and is sent again.
  if (outcome.name === sendTool && !isCutOff) {
    return [{ text: outcome.failed ? outcome.content : '끝내고 보고했어요.' }];
  }
  // A failed write is still reported, as 보류 with the error for its body, so the orchestrator is
  // not left waiting.
  const isDone = outcome.name === sendTool || !outcome.failed;
  const body = isDone ? '`hello.md`를 만들었습니다.' : outcome.content;
  return call(talk, '결과를 알릴게요.', {
    tool: sendTool,
    input: { reply_to: replyTo, title: `${title}: ${isDone ? '완료' : '보류'}`, body },
  });
}
