/** An empty family means the default font of the place it is for. */
export type FontChoice = { family: string; size: number };

export const fontDefaults: { readonly [place in 'chat' | 'terminal']: Readonly<FontChoice> } = {
  chat: { family: '', size: 13 },
  terminal: { family: '', size: 12 },
};

export const fontSizes = { min: 9, max: 32 } as const;

export function clampFontSize(size: number): number {
  return Number.isFinite(size)
    ? Math.min(Math.max(Math.round(size), fontSizes.min), fontSizes.max)
    : fontSizes.min;
}

/** A name that begins with "@" is a font for writing from top to bottom. */
export const isFontFamily = (name: string): boolean => /^(?!@)[^\0-\x1f\x7f]{0,128}$/.test(name);

/** The groups of the session list. */
export const sessionGroups = ['today', 'yesterday', 'week', 'month', 'older'];

/** What the window remembers for its user; the host keeps it. */
export type Preferences = {
  terminalWidth: number | null;
  browserWidth: number | null;
  chatFont: FontChoice;
  terminalFont: FontChoice;
  openSession: string | null;
  /** The session to show once after a restart. */
  resumeSession: string | null;
  /** The groups of the session list that are folded. */
  sessionFolds: string[] | null;
};

export const uiPrefsDefaults: Readonly<Preferences> = {
  terminalWidth: null,
  browserWidth: null,
  chatFont: { ...fontDefaults.chat },
  terminalFont: { ...fontDefaults.terminal },
  openSession: null,
  resumeSession: null,
  sessionFolds: null,
};
