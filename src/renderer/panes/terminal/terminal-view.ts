import { FitAddon } from '@xterm/addon-fit';
import { type ITheme, Terminal } from '@xterm/xterm';
import { OutputLimits } from '../../../shared/text/output-limits.ts';
import { copyText } from '../../dom/copy.ts';

Terminal.strings.promptLabel = '터미널 입력';

const scrollback = 5_000;
const rulerWidth = 8;

export type TerminalView = {
  terminal: Terminal;
  /** Takes the room there is, unless it keeps its size, and tells how much it is. */
  fit(): void;
  /** `drawn` is called when all up to here stands on the screen. */
  write(output: string, drawn?: () => void): void;
  /** Empties it for other output, once all that came before is drawn. */
  clear(cleared?: () => void): void;
};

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
  /** Takes every key, and what the terminal itself answers to programs. */
  typed(text: string): void;
  /** Told how much there is room for, whenever that may have changed. */
  fitted(columns: number, rows: number): void;
  /** The terminal does not follow its room: what does not fit is scrolled. */
  keepsSize?: boolean;
  windowsBuild: number | null;
};

const leastTold = 65_536;

/** Tells the host how much was drawn, so that programs wait for the page. */
export function drawnCounter(tell: (length: number) => void): (length: number) => void {
  let drawn = 0;
  return length => {
    drawn += length;
    if (drawn < leastTold) return;
    tell(drawn);
    drawn = 0;
  };
}

/** A terminal in the page's own colours and type. */
export function createTerminal(host: HTMLElement, actions: TerminalActions): TerminalView {
  const { typed, fitted, keepsSize, windowsBuild } = actions;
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
    // Else lines are lost when the terminal grows: that console draws its screen anew.
    windowsPty: windowsBuild === null ? {} : { backend: 'conpty', buildNumber: windowsBuild },
    linkHandler: {
      // The terminal lets only web addresses through, and the shell opens them in the system's browser.
      activate: (_event, url) => void window.open(url, '_blank', 'noopener'),
      hover: (_event, url) => {
        host.title = url;
      },
      leave: () => {
        host.title = '';
      },
    },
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
  keepSyllable(terminal.textarea!);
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
    if (!keepsSize) fitting.fit();
    const { cols, rows } = (keepsSize && fitting.proposeDimensions()) || terminal;
    fitted(cols, rows);
  };
  if (keepsSize) showAllOf(terminal, host);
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
  let limits = new OutputLimits();
  return {
    terminal,
    fit,
    write: (output, drawn) => terminal.write(limits.take(output, terminal), drawn),
    clear: cleared => {
      limits = new OutputLimits();
      terminal.write('\x1bc', cleared);
    },
  };
}

/**
 * The terminal empties its field when the focus goes, and would lose the syllable that is being written there: it reads
 * that only once the browser has ended it. So it hears of the focus after that.
 */
function keepSyllable(field: HTMLTextAreaElement) {
  let composing = false;
  let left = false;
  let reading = 0;
  field.addEventListener('compositionstart', () => {
    clearTimeout(reading);
    composing = true;
  });
  field.addEventListener('compositionend', () => {
    // The terminal reads in a timeout, too, which it has set before this one.
    reading = window.setTimeout(() => {
      composing = false;
      if (left) field.dispatchEvent(new FocusEvent('blur'));
    });
  });
  field.addEventListener('focus', () => {
    left = false;
  });
  const hold = (event: Event) => {
    left = composing;
    if (composing) event.stopPropagation();
  };
  field.parentElement!.addEventListener('blur', hold, true);
}

/** For a terminal that may be larger than its room. */
function showAllOf(terminal: Terminal, host: HTMLElement) {
  terminal.onCursorMove(() => followCursor(terminal, host));
  // Its bar is to be seen wherever one has scrolled to.
  const placeBar = () => {
    host.style.setProperty('--beyond', `${host.scrollWidth - host.clientWidth - host.scrollLeft}px`);
  };
  host.addEventListener('scroll', placeBar);
  terminal.onRender(placeBar);
}

/** Scrolls to the line in which something happens; for who types, to the letter. */
function followCursor(terminal: Terminal, host: HTMLElement) {
  const { cursorX, cursorY } = terminal.buffer.active;
  const screen = host.querySelector('.xterm-screen')!;
  const height = screen.clientHeight / terminal.rows;
  const width = screen.clientWidth / terminal.cols;
  // A little further, for the room around the text.
  host.scrollTop = (cursorY + 2) * height - host.clientHeight;
  if (host.contains(document.activeElement)) host.scrollLeft = (cursorX + 4) * width - host.clientWidth;
}
