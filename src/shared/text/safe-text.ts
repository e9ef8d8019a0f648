/** Controls and direction marks: unseen, they could hide or reorder what the user reads. */
const unsafe = /[\0-\x1f\x7f-\x9f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** Writes unsafe characters as their code, such as \u202e. */
export function escapeUnsafe(text: string): string {
  return text.replace(unsafe, character => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

/** A text from elsewhere on one line, unshortened. */
export function safeOneLine(text: string): string {
  return escapeUnsafe(text.replaceAll('\n', ' ⏎ ').replaceAll('\t', ' '));
}

/** A text from elsewhere with its lines, unshortened. */
export const safeMultiLine = (text: string): string =>
  text.replace(/\r\n?/g, '\n').replaceAll('\t', '    ').split('\n').map(escapeUnsafe).join('\n');
