import { FitAddon } from '@xterm/addon-fit';
import { type ITheme, Terminal } from '@xterm/xterm';
import { copyText } from '../../dom/copy.ts';

Terminal.strings.promptLabel = '터미널 입력';

const scrollback = 5_000;
const rulerWidth = 8;

export type TerminalView = { terminal: Terminal; fit(): void };

/** Copying and pasting as terminals of Windows do it: with or without Shift. */
function clipboardKey({ type, code, ctrlKey, altKey, metaKey }: KeyboardEvent): 'copy' | 'paste' | null {
  if (type !== 'keydown' || !ctrlKey || altKey || metaKey) return null;
  return code === 'KeyC' ? 'copy' : code === 'KeyV' ? 'paste' : null;
}

const ansiNames = ['red', 'green', 'yellow', 'blue', 'magenta', 'cyan'] as const;

/** The colours of programs; a bright one is not brighter, as all of them are light enough to be read. */
function ansiColours(token: (name: string) => string): ITheme {
  const colours: { [name: string]: string } = { brightBlack: token('--ansi-bright-black') };
  for (const name of ansiNames) {
    const bright = `bright${name[0]!.toUpperCase()}${name.slice(1)}`;
    colours[name] = colours[bright] = token(`--ansi-${name}`);
  }
  return colours;
}

export type TerminalActions = {
  /** Takes every key. */
  typed(text: string): void;
  /** Told whenever the terminal was fitted into its room. */
  fitted(columns: number, rows: number): void;
};

/** A terminal in the page's own colours and type. */
export function createTerminal(host: HTMLElement, { typed, fitted }: TerminalActions): TerminalView {
  const style = getComputedStyle(document.documentElement);
  const token = (name: string) => style.getPropertyValue(name).trim();
  const type = () => ({
    fontFamily: token('--terminal-font'),
    fontSize: Number.parseFloat(token('--terminal-size')),
  });
  const terminal = new Terminal({
    ...type(),
    cursorBlink: true,
    scrollback,
    overviewRuler: { width: rulerWidth },
    minimumContrastRatio: 4.5,
    theme: {
      background: token('--sunken'),
      foreground: token('--text'),
      ...ansiColours(token),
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
  const fit = () => {
    // Without a width there is nothing to measure.
    if (host.clientWidth === 0) return;
    fitting.fit();
    fitted(terminal.cols, terminal.rows);
  };
  const room = new ResizeObserver(fit);
  // The user's font is set on the page itself, and may change at any time.
  const fontChanges = new MutationObserver(() => {
    const { fontFamily, fontSize } = type();
    if (fontFamily === terminal.options.fontFamily && fontSize === terminal.options.fontSize) return;
    Object.assign(terminal.options, { fontFamily, fontSize });
    fit();
  });
  terminal.loadAddon({
    activate() {
      room.observe(host);
      fontChanges.observe(document.documentElement, { attributeFilter: ['style'] });
    },
    dispose() {
      room.disconnect();
      fontChanges.disconnect();
    },
  });
  return { terminal, fit };
}
