/** An empty family means the default font of the place it is for. */
export type FontChoice = { family: string; size: number };

export const fontDefaults: { readonly [place in 'chat' | 'terminal']: Readonly<FontChoice> } = {
  chat: { family: '', size: 13 },
  terminal: { family: '', size: 12 },
};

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
