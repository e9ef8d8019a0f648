import { firstCodePoints, lastCodePoints } from '../../../shared/text/code-points.ts';
import { makeElement } from '../../dom/elements.ts';

const shownWhole = { lines: 20, characters: 1_500 };
const beginning = { lines: 6, characters: 400 };
const end = { lines: 6, characters: 300 };

/**
 * Where a long prompt is folded, or null when it is short enough. The question stands before what was pasted or after
 * it, so that both ends are shown.
 */
export function promptParts(text: string): { head: string; rest: string; tail: string } | null {
  const lines = text.split('\n');
  if (lines.length <= shownWhole.lines && text.length <= shownWhole.characters) return null;
  const head = firstCodePoints(lines.slice(0, beginning.lines).join('\n'), beginning.characters);
  const tail = lastCodePoints(lines.slice(-end.lines).join('\n'), end.characters);
  // The fold stands on lines of its own.
  const rest = text.slice(head.length, text.length - tail.length).replace(/^\n|\n$/g, '');
  return { head, rest, tail };
}

/** The words of a user. A pasted log must not bury the conversation. */
export function promptBubble(text: string): HTMLElement {
  const bubble = makeElement('div', 'msg user');
  const parts = promptParts(text);
  if (!parts) {
    bubble.textContent = text;
    return bubble;
  }
  const { head, rest, tail } = parts;
  const lines = rest.split('\n').length;
  const fold = makeElement('details', 'prompt-rest fold');
  const more = lines > 1 ? `… +${lines}줄` : `… +${rest.length}자`;
  fold.append(makeElement('summary', '', more), makeElement('div', '', rest));
  bubble.append(head, fold, tail);
  return bubble;
}
