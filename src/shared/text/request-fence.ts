import { safeMultiLine, safeOneLine } from './safe-text.ts';

/** Around what another session asks for, and what another orchestrator does. */
const tags = ['dispatch-request', 'orchestrator-request'];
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

type FencedRequest = { heading: string; title: string; body: string; isTask: boolean; after: string };

function fencedRequest(prompt: string): FencedRequest | null {
  const tag = tags.find(name => prompt.startsWith(`<${name} `));
  const closing = `</${tag}>\n\n`;
  const end = prompt.indexOf(closing);
  if (!tag || end === -1) return null;
  const [introduction = '', ...rest] = prompt.slice(0, end).split('\ntitle: ');
  const [title = '', ...body] = rest.join('\ntitle: ').split('\n');
  return {
    heading: headingFor(introduction),
    title: safeOneLine(title),
    body: safeMultiLine(body.join('\n')).trim(),
    isTask: tag !== tags[0] || introduction.slice(introduction.indexOf('\n')).includes(taskWords),
    after: prompt.slice(end + closing.length),
  };
}

/** Several members may write the same. One that has no name for people, but an id, is not named. */
function headingFor(introduction: string): string {
  const [tag = ''] = introduction.split('\n', 1);
  const [, member, product] = / from="([\w.-]+)" workgroup=| from_product="([\w.-]+)"/.exec(tag) ?? [];
  const name = member ?? product;
  return `${tag.includes(' kind="reply"') ? '받은 답' : '받은 요청'}${name ? ` (${name})` : ''}`;
}

/** Every turn of an orchestrator begins with it; that is how one is known. */
export const orchestratorTurnTitle = '**워크그룹 오케스트레이터 회차**';
/** The last words of the instruction for such a turn, whole or short. */
export const orchestratorTurnEnd = '변화 없음 연속 <n>회`';
const shownTurnTitle = orchestratorTurnTitle.replaceAll('*', '');

/** Whoever has set the turns going knows what they are for: he is told who works, and what came along. */
function turnText(prompt: string): string | null {
  const end = prompt.indexOf(orchestratorTurnEnd);
  if (!prompt.startsWith(orchestratorTurnTitle) || end === -1) return null;
  const [members = ''] = /(?<=\n\n)담당:\n.*?(?=\n\n)/s.exec(prompt.slice(0, end)) ?? [];
  const after = prompt.slice(end + orchestratorTurnEnd.length).trim();
  return [shownTurnTitle, members, dispatchEnvelopeText(after)].filter(part => part !== '').join('\n\n');
}

/**
 * What a session shows for a prompt: a fenced request becomes its title and the text after the block. After one that
 * ran by itself stands only how the model has to answer; there its reader is told what was asked.
 */
export function dispatchEnvelopeText(prompt: string): string {
  const request = fencedRequest(prompt);
  if (!request) return turnText(prompt) ?? prompt;
  const { heading, title, body, isTask, after } = request;
  // What came next, or what the user typed meanwhile, may have been sent along.
  const [, ...others] = after.split('\n\n');
  const more = others.length > 0 ? [dispatchEnvelopeText(others.join('\n\n'))] : [];
  return [`${heading}: ${title}`, ...(isTask ? [body, ...more] : [after])].join('\n\n');
}

/** What a session is called that begins with this prompt. */
export function promptTitle(prompt: string): string {
  if (prompt.startsWith(orchestratorTurnTitle)) return shownTurnTitle;
  const request = fencedRequest(prompt);
  return request ? `받은 요청: ${request.title}` : prompt;
}

const requestStart = new RegExp(`^<(?:${tags.join('|')}) `, 'm');

/**
 * The prompt without what other sessions wrote: that asks for nothing in the user's name. A request may also stand
 * behind what the user has typed, when both have waited for the same run.
 */
export function ownWords(prompt: string): string {
  const start = prompt.search(requestStart);
  const request = start === -1 ? null : fencedRequest(prompt.slice(start));
  if (!request) return prompt;
  const [first = '', ...others] = request.after.split('\n\n');
  const rest = others.length > 0 ? `\n\n${ownWords(others.join('\n\n'))}` : '';
  return prompt.slice(0, start) + first + rest;
}

/** Given to the session by another one or by the program itself, not typed by the user. */
export const isReceivedRequest = (prompt: string): boolean =>
  [...tags.map(tag => `<${tag} `), orchestratorTurnTitle].some(start => prompt.startsWith(start));

/** The same, without a request that the user sends on with words of his own. */
export const isReceivedTask = (prompt: string): boolean =>
  isReceivedRequest(prompt) && fencedRequest(prompt)?.isTask !== false;
