import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import { waitingLine } from '../dialogs/waiting.ts';
import { catchFocus, redraw } from '../dom/focus.ts';
import { watchPress } from '../dom/press.ts';
import type { PageFacts } from '../facts.ts';

/** One tab of the settings. It is made once, with the element it draws into, and keeps its own last view. */
export type SettingsPanel = {
  /** The tab was chosen: asks the engine anew. The answer comes as an output. */
  refresh(): void;
  /** Hears every output that reaches the page, and draws its own. */
  onOutput?(output: PageOutput): void;
};

export type PanelPage = { oru: DesktopApi; facts: PageFacts };

/**
 * Gives what draws a panel anew, whenever something of it may have changed. Neither a click nor what is being typed
 * gets lost by it. Until the first time the panel says what it waits for.
 */
export function panelDrawer(element: HTMLElement, waitsFor: string, content: () => Node[]): () => void {
  const draw = () => {
    if (pressed()) return;
    const focused = element.contains(document.activeElement) ? document.activeElement : null;
    const setting = focused?.closest('.setting')?.querySelector('[id]')?.id;
    redraw(element, ...content());
    if (!focused) return;
    // Who leaves an emptied field comes to a button that goes with the value.
    if (setting && document.activeElement === document.body) document.getElementById(setting)?.focus();
    catchFocus();
  };
  const pressed = watchPress(element, draw);
  element.append(waitingLine(waitsFor));
  return draw;
}
