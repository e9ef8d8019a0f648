import type { UpdatePhase } from '../../../shared/messages/update.ts';
import { catalogText } from '../../../shared/texts/catalogue.ts';
import { waitingLine } from '../../dialogs/waiting.ts';
import { makeElement } from '../../dom/elements.ts';

/** What the updater is at, as a line that shows whether to wait for it. */
export function phaseLine(phase: UpdatePhase): HTMLElement {
  const text = updateStateText(phase);
  if (phase.kind === 'failed') return makeElement('p', 'error-line', text);
  return isBusy(phase) || phase.kind === 'idle' ? waitingLine(text) : makeElement('p', '', text);
}

/** Nothing can be asked of it now. */
export const isBusy = ({ kind }: UpdatePhase): boolean => kind === 'working' || kind === 'checking';

function updateStateText(phase: UpdatePhase): string {
  switch (phase.kind) {
    case 'idle':
    case 'checking':
      return catalogText('common.update.checking');
    case 'upToDate':
      return catalogText('common.update.upToDate');
    case 'available':
      return catalogText('common.update.available', { v: phase.latest });
    default:
      return phase.text;
  }
}

/** What to know before installing; nothing when there is nothing to install. */
export function installHints({ kind }: UpdatePhase, running: boolean): HTMLElement[] {
  const hints = [
    kind === 'available' && catalogText('desktop.update.installHint'),
    running && (kind === 'available' || kind === 'move') && catalogText('desktop.update.runningBlock'),
  ];
  return hints.filter(text => text !== false).map(text => makeElement('p', 'muted', text));
}
