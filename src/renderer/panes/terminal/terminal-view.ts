import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import { copyText } from '../../dom/copy.ts';

const scrollback = 5_000;
const rulerWidth = 8;

export type TerminalView = { terminal: Terminal; fit(): void };

/** Copying and pasting as terminals of Windows do it: with or without Shift. */
function clipboardKey({ type, code, ctrlKey, altKey, metaKey }: KeyboardEvent): 'copy' | 'paste' | null {
  if (type !== 'keydown' || !ctrlKey || altKey || metaKey) return null;
  return code === 'KeyC' ? 'copy' : code === 'KeyV' ? 'paste' : null;
}

/** A terminal in the page's own colours and type. Every key goes to `typed`. */
export function createTerminal(host: HTMLElement, typed: (text: string) => void): TerminalView {
  const style = getComputedStyle(document.documentElement);
  const token = (name: string) => style.getPropertyValue(name).trim();
  const terminal = new Terminal({
    fontFamily: token('--terminal-font'),
    fontSize: Number.parseFloat(token('--terminal-size')),
    cursorBlink: true,
    scrollback,
    overviewRuler: { width: rulerWidth },
    theme: {
      background: token('--sunken'),
      foreground: token('--text'),
      overviewRulerBorder: token('--sunken'),
      scrollbarSliderBackground: '#a7aebb40',
      scrollbarSliderHoverBackground: '#a7aebb73',
      scrollbarSliderActiveBackground: '#a7aebba6',
    },
  });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  terminal.open(host);
  terminal.onData(typed);
  terminal.attachCustomKeyEventHandler(event => {
    const key = clipboardKey(event);
    if (key === 'copy' && terminal.hasSelection()) {
      event.preventDefault();
      copyText(terminal.getSelection());
      terminal.clearSelection();
      return false;
    }
    // The browser pastes, if the terminal does not take the key.
    return key !== 'paste';
  });
  return {
    terminal,
    // Without a width there is nothing to measure.
    fit: () => host.clientWidth > 0 && fitting.fit(),
  };
}
