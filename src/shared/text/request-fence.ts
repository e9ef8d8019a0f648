import { safeOneLine } from './safe-text.ts';

const opening = '<dispatch-request ';
const closing = '</dispatch-request>\n\n';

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

/** What a session shows for a prompt: a fenced request becomes its title and the text after the block. */
export function dispatchEnvelopeText(prompt: string): string {
  const end = prompt.indexOf(closing);
  if (!prompt.startsWith(opening) || end === -1) return prompt;
  const title = /\ntitle: ([^\n]*)/.exec(prompt.slice(0, end))?.[1] ?? '';
  return `받은 요청: ${safeOneLine(title)}\n\n${prompt.slice(end + closing.length)}`;
}

/** Every turn of an orchestrator begins with it; that is how one is known. */
export const orchestratorTurnTitle = '**워크그룹 오케스트레이터 회차**';

/** Given to the session by another one or by the program itself, not typed by the user. */
export const isReceivedRequest = (prompt: string): boolean =>
  [opening, '<orchestrator-request ', orchestratorTurnTitle].some(start => prompt.startsWith(start));
