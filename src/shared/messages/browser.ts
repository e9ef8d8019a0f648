/** What the browser pane shows of a session. */
export type BrowserState = {
  sessionId: string;
  /** Null while there is no page. */
  url: string | null;
  /** For the address field: the path of a local file, else the address itself. */
  address: string;
  title: string;
  loading: boolean;
  canBack: boolean;
  canForward: boolean;
  /** What the user must know about the page, or why there is none. */
  failure: string | null;
};

/** Where in the window a page is shown, in pixels. */
export type Placement = { x: number; y: number; width: number; height: number };

/** What the host says of a page that the agent offers: it shows it already, nobody is to be asked, or the user is. */
export type OfferAnswer = 'reload' | 'skip' | 'ask';

export const browserActions = ['back', 'forward', 'reload', 'stop'] as const;
export type BrowserAction = (typeof browserActions)[number];
