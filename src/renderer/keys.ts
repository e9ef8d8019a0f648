import { isComposing } from './dom/elements.ts';

/** The keys that work anywhere in the window. What each does is said where the rooms are joined. */
export const pageKeys = {
  details: 'Ctrl+O',
  settings: 'Ctrl+,',
  browser: 'Ctrl+Shift+B',
  webOffer: 'Ctrl+Shift+O',
  goal: 'Ctrl+Shift+G',
  compact: 'Ctrl+Shift+K',
  clear: 'Ctrl+Shift+L',
  status: 'Ctrl+Alt+I',
  inbox: 'Ctrl+Shift+M',
  dispatchSessions: 'Ctrl+Shift+D',
  bugReport: 'Ctrl+Shift+U',
} as const;

/** What each key does. One that gives false has done nothing and leaves the key to the page. */
export type KeyActions = { [K in keyof typeof pageKeys]: () => unknown };

type Pressed = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>;

/** A key as it is written in the table. Letters go by their place when another alphabet is typed. */
export function keyName({ key, code, ctrlKey, altKey, shiftKey, metaKey }: Pressed): string {
  const letter = /^[a-z]$/i.test(key) ? key : /^Key([A-Z])$/.exec(code)?.[1];
  const held = [ctrlKey && 'Ctrl', altKey && 'Alt', shiftKey && 'Shift', metaKey && 'Meta'];
  return [...held.filter(Boolean), letter?.toUpperCase() ?? key].join('+');
}

/** While nobody is signed in only copying, pasting and the developer tools keep their keys. */
export const isLockedShortcut = (pressed: Pressed): boolean =>
  /^Ctrl\+Shift\+(?![CVI]$)[A-Z]$/.test(keyName(pressed));

/** What stands above the page. All of it but the last closes by itself with Escape. */
const above = 'dialog[open], [role=menu], select:open, [role=alertdialog]';
/** What is wrong with a dialog is reported while it is there. */
const aboveAll = 'select:open, [role=alertdialog]';
const aboveDispatch = above.replace('dialog[open]', 'dialog[open]:not(#dispatch-dialog)');
/** Some keys also work in dialogs: only this keeps them out. */
const barriers: { [K in keyof typeof pageKeys]?: string } = {
  bugReport: aboveAll,
  inbox: aboveDispatch,
  dispatchSessions: aboveDispatch,
};

/**
 * Listens to the keys of the whole window. Escape belongs to the menu, then to the dialog, then to the field it is
 * typed in: each of them prevents the key's default. What none of them took goes to the first of `escapes` that has a
 * use for it. A key typed into a terminal is the terminal's, except for those with Ctrl and Shift or Alt.
 */
export function listenToKeys(actions: KeyActions, escapes: (() => boolean)[]): void {
  const names = Object.keys(pageKeys) as (keyof typeof pageKeys)[];
  const layout = document.getElementById('layout')!;
  const inTerminal = ({ target }: Event) => (target as Element).closest('.xterm') !== null;
  const take = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  /** When Escape has last closed or refused something; `before`: with an earlier press than the one at hand. */
  let closed = Number.NEGATIVE_INFINITY;
  let before = closed;

  const onKey = (event: KeyboardEvent) => {
    if (isComposing(event)) return;
    if (event.key === 'Escape') [before, closed] = [closed, event.timeStamp];
    if (layout.classList.contains('login-locked')) {
      if (isLockedShortcut(event)) take(event);
      return;
    }
    const pressed = keyName(event);
    const name = names.find(key => pageKeys[key] === pressed);
    if (!name || document.querySelector(barriers[name] ?? above)) return;
    // Who clears a terminal must not lose his conversation.
    if (inTerminal(event) && (/^Ctrl\+[A-Z]$/.test(pressed) || name === 'clear')) return;
    if (actions[name]() !== false) take(event);
  };
  const onEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return;
    // Held down or pressed twice, it would go on to what nobody has seen yet.
    if (event.repeat || inTerminal(event) || document.querySelector(above)) return;
    if (event.timeStamp - before > 500 && escapes.some(takes => takes())) event.preventDefault();
    else closed = before;
  };
  document.addEventListener('keydown', onKey, true);
  document.addEventListener('keydown', onEscape);
}
