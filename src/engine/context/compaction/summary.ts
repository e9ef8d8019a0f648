import { maxRunImages } from '../../../shared/messages/fields.ts';
import { isContextOverflow } from '../../models/failures.ts';
import { isLeftOutText, isOfTools, summedUpText, withoutSpare } from '../../models/refusals/fewer-images.ts';
import type { ContentBlock, ModelCallResult, ModelMessage, ModelRequest } from '../../models/types.ts';
import { summaryPrefix } from '../../sessions/view/view-items.ts';
import { compactorPrompt } from '../prompts.ts';
import { countInSlices, imageTokens } from '../tokens.ts';
import { evenLimit, shortenMiddle, trimLongStrings } from './shorten.ts';

const keptMessages = 2;
/** How often the text to summarize is halved when the model calls it too long. */
const halvings = 3;
/** Nothing in the last messages is cut to less, however little room there is. */
const shortestText = 500;
const cutResultNote =
  '\n[the same call would be cut again: ask for the missing part alone, in a file with offset and limit]';

export type SummaryCall = (request: ModelRequest) => Promise<ModelCallResult>;

export type SummaryOptions = {
  call: SummaryCall;
  instruction?: string;
  /** The tokens that the model can take; 0 when nobody knows. */
  room: number;
};

/** The conversation as a summary and its last messages. It fails when there is no whole summary. */
export async function summarizeMessages(
  messages: ModelMessage[],
  options: SummaryOptions,
): Promise<ModelMessage[]> {
  // A prompt without an answer is kept as it is, and may go back to the user: a summary would still tell of it.
  const open = firstOpen(messages);
  const told = messages.filter((message, index) => index < open || isOfTools(message));
  const { blocks, complete } = await callForSummary(told, options);
  const summary = blocks
    .map(block => (block.type === 'text' ? block.text : ''))
    .join('')
    .trim();
  if (!complete) throw new Error('the summary was cut off');
  if (summary === '') throw new Error('the summary came back empty');
  const tail = keptTail(messages);
  const gone = messages.slice(0, messages.length - tail.length);
  const texts = [`${summaryPrefix}\n${summary}`, ...goneImages(gone)];
  const opening: ModelMessage = {
    role: 'user',
    content: texts.map(text => ({ type: 'text', text })),
  };
  if (options.room === 0) return [opening, ...tail];
  return [opening, ...(await fitInto(tail, options.room - (await countInSlices([opening]))))];
}

async function callForSummary(
  messages: ModelMessage[],
  { call, instruction = '', room }: SummaryOptions,
): Promise<ModelCallResult> {
  const size = await countInSlices(messages);
  let text = renderForSummary(messages);
  if (room > 0 && size > room) text = renderForSummary(messages, (text.length * room) / size);
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await call(summaryRequest(text, instruction));
    } catch (error) {
      if (!isContextOverflow(error) || attempt === halvings) throw error;
      text = renderForSummary(messages, text.length / 2);
    }
  }
}

function summaryRequest(conversation: string, instruction: string): ModelRequest {
  return {
    system: instruction ? `${compactorPrompt}\nAdditional instruction: ${instruction}` : compactorPrompt,
    messages: [{ role: 'user', content: [{ type: 'text', text: conversation }] }],
    temperature: 0,
  };
}

/** The conversation as one text. Where it has more than `room` characters, its longest parts are shortened. */
function renderForSummary(messages: ModelMessage[], room = Number.POSITIVE_INFINITY): string {
  const rendered = messages
    .map(({ role, content }) => ({ role, parts: content.map(renderBlock).filter(part => part !== '') }))
    .filter(({ parts }) => parts.length > 0);
  const lengths = rendered.flatMap(({ parts }) => parts.map(part => part.length));
  const limit = evenLimit(lengths, room);
  return rendered
    .map(({ role, parts }) =>
      [`[${role}]`, ...parts.map(part => indented(shortenMiddle(part, limit)))].join('\n'),
    )
    .join('\n\n');
}

/** No line of an output or a file looks like the beginning of what somebody else has said. */
const indented = (part: string) => part.replaceAll('\n', '\n  ');

function renderBlock(block: ContentBlock): string {
  switch (block.type) {
    case 'text':
      return block.text;
    case 'tool_use':
      return `(tool call ${block.name}) ${JSON.stringify(block.input)}`;
    case 'tool_result':
      return `(tool result${block.is_error ? ', error' : ''}) ${block.content}`;
    case 'image':
      return block.source ? `[image: ${block.source}]` : '[image]';
    default:
      return '';
  }
}

/** Tells of the images that the user had attached, also before an earlier summary: no summary shows them. */
function goneImages(messages: ModelMessage[]): string[] {
  const texts = messages
    .filter(message => message.role === 'user' && !isOfTools(message))
    .flatMap(({ content }) => content)
    .flatMap(block => {
      if (block.type === 'image') return summedUpText(block);
      return block.type === 'text' && isLeftOutText(block.text) ? block.text : [];
    });
  return [...new Set(texts)].slice(-maxRunImages);
}

/** The last messages and every prompt not answered yet, without results whose calls are no longer there. */
function keptTail(messages: ModelMessage[]): ModelMessage[] {
  const tail = messages.slice(Math.min(messages.length - keptMessages, firstOpen(messages)));
  while (tail[0] && isOfTools(tail[0])) tail.shift();
  return tail;
}

/** Where begins what no model has answered. The first message may be an earlier summary, which the new one replaces. */
const firstOpen = (messages: ModelMessage[]): number =>
  Math.max(1, messages.findLastIndex(({ role }) => role === 'assistant') + 1);

/**
 * What the last messages hold may alone be more than the model's window. Then images that fill more than half the room
 * are left out, the inputs of calls are shortened and, if that is not enough, the longest texts: to half the room, or the
 * next answer would fill it again.
 */
export async function fitInto(messages: ModelMessage[], room: number): Promise<ModelMessage[]> {
  if ((await countInSlices(messages)) <= room) return messages;
  // The last one stays, however small the window: the model would only ask for it again.
  const seen = withoutSpare(messages, { mostImages: Math.max(1, room / 2 / imageTokens) });
  const lean = changeBlocks(seen, block =>
    block.type === 'tool_use' ? { ...block, input: trimLongStrings(block.input) } : block,
  );
  const size = await countInSlices(lean);
  if (size <= room) return lean;
  const lengths = lean.flatMap(({ content }) => content.map(block => longText(block).length));
  const length = lengths.reduce((sum, each) => sum + each, 0);
  const limit = Math.max(shortestText, evenLimit(lengths, (length * room) / size / 2));
  return changeBlocks(lean, block => {
    const text = shortenMiddle(longText(block), limit);
    if (block.type === 'text') return { ...block, text };
    if (block.type !== 'tool_result') return block;
    const isTold = text === block.content || text.endsWith(cutResultNote);
    return { ...block, content: isTold ? text : text + cutResultNote };
  });
}

function changeBlocks(
  messages: ModelMessage[],
  change: (block: ContentBlock) => ContentBlock,
): ModelMessage[] {
  return messages.map(message => ({ ...message, content: message.content.map(change) }));
}

function longText(block: ContentBlock): string {
  if (block.type === 'text') return block.text;
  return block.type === 'tool_result' ? block.content : '';
}
