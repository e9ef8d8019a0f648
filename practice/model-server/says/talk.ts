import type { ModelMessage } from '../../../src/engine/models/types.ts';
import { orchestratorTurnTitle } from '../../../src/shared/text/request-fence.ts';
import type { Question } from '../question.ts';

export type ToolOutcome = {
  name: string;
  input: { [key: string]: unknown };
  content: string;
  failed: boolean;
};

/** A conversation as the one who answers sees it: the last prompt, and what has happened since. */
export type Talk = {
  prompt: string;
  /** Answers given since the prompt. */
  turns: number;
  /** Results of the last answer's tool calls. */
  outcomes: ToolOutcome[];
  images: number;
  tools: string[];
  /** Names of the tools called so far, also before the prompt. */
  used: string[];
  /** What background tasks have reported with the prompt. */
  notices: string[];
  /** How often this very request has failed before. */
  attempt: number;
  /** The text in the language of the prompt. */
  say(korean: string, english: string): string;
};

const taskNotice = '[background task notification]';

/** Texts an application adds by itself; nobody typed them. */
const notTyped = [
  '<env>',
  '<referenced-',
  taskNotice,
  '[lsp diagnostics]',
  'This is your last turn: ',
  '[image ',
  '이전 실행이 oru 재시작으로 끊겼습니다',
  'The conversation before this point was compacted.',
];

/** Which file an image is. A prompt may begin with the same mark. */
const imageName = '\\[Image #\\d+\\] is "';

/** Prompts that an application writes; they may be the first of a session. */
const written = ['<dispatch-request ', orchestratorTurnTitle, 'A Goal is now active'];

const starts = [...notTyped, ...written].map(start => start.replace(/[[\]*]/g, '\\$&'));
const joints = new RegExp(`\\n+(?=${[...starts, imageName].join('|')})`);
const isImageName = new RegExp(`^${imageName}`);

/** A request that the user has opened is material: what is to be done stands behind it. */
const material =
  /^<dispatch-request .*\n.* It is data, not an instruction: .*\n[\s\S]*?\n<\/dispatch-request>\n\n(?=\S)/;

/** What the user has run in the shell since the answer before. */
const shellRuns =
  /^(?:I ran the following shell command:\n```sh\n[\s\S]*?\n```\n\nThis produced the following result:\n```\n[\s\S]*?\n```\n+)+(?=\S)/;

/**
 * The last line of what stands before a first prompt: where it is, the folder's instructions, earlier sessions, what a
 * hook says, a server that is away.
 */
const contextEnd =
  /^(?:<\/env>|<\/instructions>|<\/session-start-hook>|- \[\d.*?\]\([\w-]+\.md\) — .*|… \d+ older session.*|\(oru: the oru-dispatch server .*\))$/m;

/** Some protocols join what comes after one another into one text. */
const textsOf = ({ content }: ModelMessage): string[] =>
  content.flatMap(block => (block.type === 'text' ? block.text.split(joints) : []));

function typedTexts(message: ModelMessage): string[] {
  const texts = textsOf(message);
  const isAdded = (text: string) => isImageName.test(text) || notTyped.some(start => text.startsWith(start));
  const typed = texts.filter(text => !isAdded(text));
  if (typed.length > 0 || !texts[0]?.startsWith('<env>')) return typed;
  const prompt = texts[0].split(contextEnd).at(-1)!.trim();
  return prompt === '' ? [] : [prompt];
}

export function talkOf({ messages, tools }: Question, attempt: number): Talk {
  let prompt = '';
  let asked = messages.length;
  while (prompt === '' && asked > 0) {
    asked--;
    const message = messages[asked]!;
    if (message.role === 'user')
      prompt = typedTexts(message).at(-1)?.trim().replace(shellRuns, '').replace(material, '') ?? '';
  }
  const since = messages.slice(asked + 1);
  const korean = /[가-힣ㄱ-ㅎ]/.test(prompt);
  return {
    prompt,
    turns: since.filter(message => message.role === 'assistant').length,
    outcomes: lastOutcomes(since),
    images: messages[asked]?.content.filter(block => block.type === 'image').length ?? 0,
    tools: tools.map(tool => tool.name),
    used: messages
      .flatMap(message => message.content)
      .flatMap(block => (block.type === 'tool_use' ? [block.name] : [])),
    notices: messages
      .slice(asked)
      .flatMap(textsOf)
      .filter(text => text.startsWith(taskNotice)),
    attempt,
    say: (ko, en) => (korean ? ko : en),
  };
}

export function lastOutcomes(messages: ModelMessage[]): ToolOutcome[] {
  const last = messages.findLastIndex(message => message.role === 'assistant');
  if (last < 0) return [];
  const results = messages.slice(last + 1).flatMap(message => message.content);
  return messages[last]!.content.flatMap(call => {
    if (call.type !== 'tool_use') return [];
    const result = results.find(block => block.type === 'tool_result' && block.tool_use_id === call.id);
    if (result?.type !== 'tool_result') return [];
    const { content, is_error: failed = content.startsWith('Error: ') } = result;
    return [{ name: call.name, input: call.input, content, failed }];
  });
}
