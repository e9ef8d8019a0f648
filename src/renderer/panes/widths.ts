export type PaneName = 'terminal' | 'browser';

export const splitterWidth = 5;
/** What these sums leave the session column; it is drawn narrower only when all else has its least width. */
const sessionColumn = 220;
const leastChat = 360;
export const leastWidth: { [P in PaneName]: number } = { terminal: 280, browser: 320 };

/** The least widths of the panes: in a narrow window they give way, the browser first and the chat last. */
export function fitPaneWidths(windowWidth: number, terminalOpen: boolean, browserOpen: boolean) {
  const least = { ...leastWidth, chat: leastChat };
  let excess = sessionColumn + leastChat - windowWidth;
  if (terminalOpen) excess += splitterWidth + least.terminal;
  if (browserOpen) excess += splitterWidth + least.browser;
  const shrink = (pane: keyof typeof least, floor: number) => {
    const cut = Math.max(0, Math.min(excess, least[pane] - floor));
    least[pane] -= cut;
    excess -= cut;
  };
  if (browserOpen) shrink('browser', 240);
  if (terminalOpen) shrink('terminal', 200);
  shrink('chat', 280);
  return least;
}

/** The width a pane takes when asked to be so wide; null when it is to close. */
export function clampPaneWidth(proposed: number, room: number, least = leastWidth.terminal): number | null {
  if (proposed < least / 2) return null;
  return Math.round(Math.max(least, Math.min(proposed, room)));
}

/** How wide a side pane may become beside another one that is `other` pixels wide with its splitter. */
export const paneRoom = (layout: number, other: number): number =>
  layout - sessionColumn - leastChat - splitterWidth - other;
