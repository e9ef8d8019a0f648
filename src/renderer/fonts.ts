import type { FontChoice } from '../shared/settings/preferences.ts';
import type { PageFacts } from './facts.ts';

/** The conversation, and everything that is written in a terminal's type. */
export type FontPlace = 'chat' | 'terminal';

const usual: { [place in FontPlace]: string } = { chat: 'var(--font)', terminal: 'var(--mono)' };

/** The chosen family, and what stands in for the characters that it does not have. */
export const fontStack = ({ family }: FontChoice, place: FontPlace): string =>
  family === '' ? usual[place] : `"${family.replace(/["\\]/g, '\\$&')}", ${usual[place]}`;

/** Shows a font at once in its whole place; open terminals follow it. */
export function applyFont(place: FontPlace, choice: FontChoice): void {
  const { style } = document.documentElement;
  style.setProperty(`--${place}-font`, fontStack(choice, place));
  style.setProperty(`--${place}-size`, `${choice.size}px`);
}

/** The window is written in the fonts that it remembers for its user. */
export function followFonts({ preferences }: PageFacts): void {
  preferences.follow(known => {
    if (!known) return;
    applyFont('chat', known.chatFont);
    applyFont('terminal', known.terminalFont);
  });
}
