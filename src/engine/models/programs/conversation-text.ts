import type { ContentBlock, ModelMessage } from '../types.ts';
import type { ToolAnswer } from './sessions/cli-session.ts';

const mostBytes = 4_000;

/** Tool calls and results may be of any length; of old ones, a program that begins anew needs only the gist. */
export function clipForPrompt(text: string): string {
  const bytes = Buffer.from(text);
  if (bytes.length <= mostBytes) return text;
  let end = mostBytes;
  // Not within a character.
  while ((bytes[end]! & 0xc0) === 0x80) end -= 1;
  return `${bytes.toString('utf8', 0, end)}\n… (${bytes.length - end} more bytes)`;
}

const isFilled = (text: string) => text.trim() !== '';

/** What the user has said in these messages. */
export const userTexts = (messages: readonly ModelMessage[]): string =>
  messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) => content)
    .flatMap(block => (block.type === 'text' && isFilled(block.text) ? [block.text] : []))
    .join('\n\n');

function renderMessage({ role, content }: ModelMessage): string {
  const render = (block: ContentBlock): string => {
    if (block.type === 'text') return isFilled(block.text) ? `[${role}]\n${block.text}\n\n` : '';
    if (block.type === 'tool_use') {
      return `[tool call ${block.name}] ${clipForPrompt(JSON.stringify(block.input))}\n\n`;
    }
    if (block.type !== 'tool_result') return '';
    return `[tool ${block.is_error ? 'error' : 'result'}]\n${clipForPrompt(block.content)}\n\n`;
  };
  return content.map(render).join('');
}

const hasResults = ({ content }: ModelMessage) => content.some(({ type }) => type === 'tool_result');

/** What a program is told that does not know the conversation. */
export function firstPrompt(messages: readonly ModelMessage[]): string {
  if (!messages.some(({ role }) => role === 'assistant')) return userTexts(messages);
  const before = messages.findLastIndex(message => message.role === 'assistant' || hasResults(message)) + 1;
  return [
    'This conversation continues from oru. The tool calls below already ran; do not repeat them.',
    '',
    '<earlier-conversation>',
    `${messages.slice(0, before).map(renderMessage).join('')}</earlier-conversation>`,
    '',
    userTexts(messages.slice(before)) || 'Continue from the last tool results.',
  ].join('\n');
}

/** The results of the calls that a program waits for, with what the user has said beside them. */
export function toolAnswers(messages: readonly ModelMessage[], pendingIds: readonly string[]): ToolAnswer[] {
  const results = new Map<string, ToolAnswer>();
  for (const { content } of messages) {
    for (const block of content) {
      if (block.type !== 'tool_result') continue;
      const { tool_use_id: id, content: text, is_error: isError = false } = block;
      results.set(id, { id, content: text, isError });
    }
  }
  const missing = { content: 'oru did not run this tool call', isError: true };
  const answers = pendingIds.map(id => results.get(id) ?? { id, ...missing });
  const said = userTexts(messages);
  const last = answers.at(-1);
  if (said && last) {
    const content = `${last.content}\n\n<user-message>\n${said}\n</user-message>`;
    answers[answers.length - 1] = { ...last, content };
  }
  return answers;
}
