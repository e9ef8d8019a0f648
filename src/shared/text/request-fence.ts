import { safeMultiLine, safeOneLine } from './safe-text.ts';

const opening = '<dispatch-request ';
const closing = '</dispatch-request>\n\n';
/** Stands above a request that a session carries out unasked, never above one that the user sends on as material. */
export const taskWords = 'Do it as a task in this session';

const shortEscapes = new Map([
  ['"', '\\"'],
  ['\\', '\\\\'],
  ['\n', '\\n'],
  ['\t', '\\t'],
  ['\r', '\\r'],
]);

/** A text as the value of an attribute in an opening tag. */
export function quoteEnvelopeValue(text: string): string {
  const escaped = text.replace(
    /["\\\0-\x1f\x7f]/g,
    character => shortEscapes.get(character) ?? `\\x${character.charCodeAt(0).toString(16).padStart(2, '0')}`,
  );
  return `"${escaped}"`;
}

/** Foreign text that can no longer close a block of that tag: each closing tag gets a back slash. */
export function escapeClosingTag(text: string, tag: string): string {
  return text.replace(new RegExp(`(<\\s*)(/\\s*${tag})`, 'gi'), '$1\\$2');
}

export function escapeEnvelopeEnd(text: string): string {
  return escapeClosingTag(text, 'dispatch-request');
}

type FencedRequest = { title: string; body: string; isTask: boolean; after: string };

function fencedRequest(prompt: string): FencedRequest | null {
  const end = prompt.indexOf(closing);
  if (!prompt.startsWith(opening) || end === -1) return null;
  const [introduction = '', ...rest] = prompt.slice(0, end).split('\ntitle: ');
  const [title = '', ...body] = rest.join('\ntitle: ').split('\n');
  return {
    title: safeOneLine(title),
    body: safeMultiLine(body.join('\n')).trim(),
    isTask: introduction.slice(introduction.indexOf('\n')).includes(taskWords),
    after: prompt.slice(end + closing.length),
  };
}

/**
 * What a session shows for a prompt: a fenced request becomes its title and the text after the block. After one that
 * ran by itself stands only how the model has to answer; there its reader is told what was asked.
 */
export function dispatchEnvelopeText(prompt: string): string {
  const request = fencedRequest(prompt);
  if (!request) return prompt;
  const { title, body, isTask, after } = request;
  // What the user typed meanwhile may have been sent along.
  const [, ...typed] = after.split('\n\n');
  return [`받은 요청: ${title}`, ...(isTask ? [body, ...typed] : [after])].join('\n\n');
}

/** What a session is called that begins with this prompt. */
export function promptTitle(prompt: string): string {
  const request = fencedRequest(prompt);
  return request ? `받은 요청: ${request.title}` : prompt;
}

/** The prompt without what another session wrote: that asks for nothing in the user's name. */
export const ownWords = (prompt: string): string => fencedRequest(prompt)?.after ?? prompt;

/** Every turn of an orchestrator begins with it; that is how one is known. */
export const orchestratorTurnTitle = '**워크그룹 오케스트레이터 회차**';

/** Given to the session by another one or by the program itself, not typed by the user. */
export const isReceivedRequest = (prompt: string): boolean =>
  [opening, '<orchestrator-request ', orchestratorTurnTitle].some(start => prompt.startsWith(start));
