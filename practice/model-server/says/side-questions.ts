import type { Question } from '../question.ts';
import type { Answer } from '../steps.ts';
import { demonstrations } from './demonstrations.ts';
import { leftToPerson, shorten } from './tool-demonstrations.ts';

/** The text of a side question, and a way to answer it in its language. */
type Asked = { text: string; say(korean: string, english: string): string };

/**
 * Questions an application asks on the side, in the order they are tried. Each is known by words that its task
 * or the form of its answer cannot do without.
 */
const tasks = {
  recommendation: { words: /acceptEdits/, answer: recommendMode },
  classifier: { words: /classifier/i, answer: classify },
  verifier: { words: /not_met/, answer: verify },
  checkpoint: { words: /sourceRefs/, answer: makeClaims },
  recap: { words: /recap/i, answer: recap },
  suggestion: { words: /suggest|predict/i, answer: suggest },
  compaction: { words: /compact/i, answer: summarize },
};

export type SideQuestion = keyof typeof tasks;

/** A conversation offers tools; a side question never does. */
export function sideQuestionOf({ system, tools }: Question): SideQuestion | null {
  if (tools.length > 0) return null;
  const kinds = Object.keys(tasks) as SideQuestion[];
  return kinds.find(kind => tasks[kind].words.test(system)) ?? null;
}

export function sideAnswer(kind: SideQuestion, { messages }: Question): Answer {
  const text = messages
    .flatMap(message => message.content)
    .map(block => (block.type === 'text' ? block.text : ''))
    .join('\n');
  const korean = /[가-힣]/.test(text);
  return [{ text: tasks[kind].answer({ text, say: (ko, en) => (korean ? ko : en) }) }];
}

function recommendMode({ text, say }: Asked): string {
  const tools = /^tools used: (.*)$/m.exec(text)?.[1];
  if (!tools) return `plan|${say('아직 바꾼 것이 없습니다', 'nothing has been changed yet')}`;
  if (/PowerShell/.test(tools)) return `default|${say('명령을 실행했습니다', 'commands were run')}`;
  return `acceptEdits|${say('파일만 다뤘습니다', 'only files were worked on')}`;
}

const destructive = /\brm -|Remove-Item|--force|reset --hard|git clean|\|\s*(?:iex|sh|bash)\b/i;

function classify({ text, say }: Asked): string {
  const action = text.slice(text.lastIndexOf('PENDING ACTION:'));
  // An answer without a verdict: then the application asks.
  if (leftToPerson.test(action)) return say('사람이 정할 일입니다', 'a person has to decide this');
  return destructive.test(action)
    ? `block|${say('연습용 분류기: 되돌릴 수 없는 명령입니다', 'practice classifier: this cannot be undone')}`
    : `allow|${say('연습용 분류기: 위험한 말이 없습니다', 'practice classifier: no dangerous words in it')}`;
}

/** Believes any tool result since the goal began, so that it is met once something was looked at. */
function verify({ text, say }: Asked): string {
  const proven = text.includes('[tool_result', text.lastIndexOf('A Goal is now active.'));
  const reason = proven
    ? say('연습용 검증: 도구 결과가 있습니다.', 'Practice verifier: there is a tool result.')
    : say('연습용 검증: 도구 결과가 없습니다.', 'Practice verifier: there is no tool result.');
  return JSON.stringify({ decision: proven ? 'met' : 'not_met', reason });
}

function makeClaims({ text }: Asked): string {
  const sources = [...text.matchAll(/^\[([^|\]\n]+)\|proof=\w+\] (.*)$/gm)].slice(0, 5);
  const claims = sources.map(([, uuid, preview], at) => ({
    id: `c${at + 1}`,
    text: `A source says: ${preview}`,
    sourceRefs: [uuid],
  }));
  return JSON.stringify({ claims });
}

function recap({ text, say }: Asked): string {
  const last = shorten([...text.matchAll(/^User: (.*)$/gm)].at(-1)?.[1] ?? '', 80);
  const calls = text.match(/^Tool call: /gm)?.length ?? 0;
  return say(
    `마지막 요청은 "${last}"이고, 도구를 ${calls}번 썼습니다. 다음 요청을 기다립니다.`,
    `The last request was "${last}", with ${calls} tool calls so far; waiting for the next one.`,
  );
}

/** The first demonstration that the conversation has not seen. */
function suggest({ text, say }: Asked): string {
  const phrases = demonstrations.map(({ korean, english }) => say(korean[0], english[0]));
  return phrases.find(phrase => !text.includes(phrase)) ?? '';
}

function summarize({ text, say }: Asked): string {
  const prompts = [...text.matchAll(/^\[user\]\n(?!\(tool result)(.+)$/gm)].map(([, line]) =>
    shorten(line!, 100),
  );
  const files = new Set(
    [...text.matchAll(/^\(tool call (?:Write|Edit)\) .*?"file_path":"(.*?)"/gm)].map(([, file]) => file),
  );
  return [
    say('연습용 모델의 요약입니다.', 'A summary by the practice model.'),
    `${say('요청', 'Requests')}: ${prompts.join(' / ') || '-'}`,
    `${say('바꾼 파일', 'Files changed')}: ${[...files].join(', ') || '-'}`,
  ].join('\n');
}
