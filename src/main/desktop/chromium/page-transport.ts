import type { Transport } from '../../../shared/messages/desktop-api.ts';
import type { BatchPiece } from './outbox.ts';

/** What the host answers the page with, through the function that Playwright puts into it. */
export type HostFunction = (kind: string, ...args: unknown[]) => Promise<unknown>;

export type PageSetup = { binding: string; dialogPath: string; pieceLength: number };

type PageEvent = { preventDefault(): void };
type ClickEvent = PageEvent & {
  defaultPrevented: boolean;
  button: number;
  ctrlKey: boolean;
  shiftKey: boolean;
  metaKey: boolean;
  target: { closest?(selector: string): { href: string; target: string } | null };
};
type NavigateEvent = PageEvent & { navigationType: string; destination: { sameDocument: boolean } };
type KeyEvent = PageEvent & { code: string; ctrlKey: boolean; metaKey: boolean };
type PageScope = {
  [binding: string]: unknown;
  addEventListener(type: string, listener: (event: never) => void): void;
  navigation: { addEventListener(type: 'navigate', listener: (event: NavigateEvent) => void): void };
  location: { href: string };
  document: { title: string; hasFocus(): boolean };
  open(address?: string, name?: string, features?: string): unknown;
  reportError(error: unknown): void;
};

/**
 * Runs in the page before any other script: its text is sent there, so it can use nothing from outside.
 * Leaves the transport for the bridge, and keeps the page where it is.
 */
export function installTransport({ binding, dialogPath, pieceLength }: PageSetup): void {
  const scope = globalThis as unknown as PageScope;
  const host = scope[binding] as HostFunction;
  delete scope[binding];
  let files = 0;
  const listeners = new Map<string, ((...args: unknown[]) => void)[]>();

  let waiting = 0;
  let way = Promise.resolve();
  /** A long text goes in pieces: in one go it would hold up the page. What is said meanwhile comes after it. */
  const post = async (kind: string, path: string, args: unknown[]) => {
    const text = JSON.stringify(args);
    if (waiting === 0 && text.length <= pieceLength) return host(kind, path, text);
    waiting += 1;
    const turn = way;
    let done = () => {};
    way = new Promise(resolve => {
      done = resolve;
    });
    await turn;
    let at = 0;
    for (; text.length - at > pieceLength; at += pieceLength)
      await host('piece', text.slice(at, at + pieceLength));
    const answer = host(kind, path, text.slice(at));
    waiting -= 1;
    done();
    return answer;
  };

  const transport: Transport = {
    async call(path, args) {
      const answer = await post('call', path, args);
      return typeof answer === 'string' ? JSON.parse(answer) : undefined;
    },
    send(path, args) {
      void post('send', path, args);
    },
    listen(path, listener) {
      listeners.set(path, [...(listeners.get(path) ?? []), listener]);
    },
    async pathOf(file) {
      // The host can only ask about what has a name in the page.
      const name = `${binding}File${files++}`;
      Object.defineProperty(scope, name, { value: file, configurable: true });
      try {
        return String(await host('file', name));
      } finally {
        delete scope[name];
      }
    },
  };
  Object.defineProperty(scope, '__oruTransport', { value: transport, configurable: true });

  const deliver = (path: string, args: unknown[]) => {
    for (const listener of listeners.get(path) ?? []) {
      try {
        listener(...args);
      } catch (error) {
        scope.reportError(error);
      }
    }
  };
  const receive = async () => {
    let batch = '';
    for (let first = true; ; first = false) {
      const { text, more } = (await host('next', first)) as BatchPiece;
      batch += text;
      if (more) continue;
      const records = JSON.parse(batch) as [string, unknown[]][];
      batch = '';
      for (const [path, args] of records) deliver(path, args);
    }
  };
  void receive();

  const openWindow = scope.open;
  scope.open = (address = '', name, features) => {
    const { href, pathname } = new URL(address, scope.location.href);
    if (pathname.startsWith(dialogPath)) return openWindow(href, name, features);
    void host('open', href);
    return null;
  };
  const onClick = (event: ClickEvent) => {
    const link = event.defaultPrevented ? null : event.target.closest?.('a[href]');
    const elsewhere = event.button === 1 || event.ctrlKey || event.shiftKey || event.metaKey;
    if (!link || (link.target !== '_blank' && !elsewhere)) return;
    event.preventDefault();
    void host('open', link.href);
  };
  scope.addEventListener('click', onClick);
  scope.addEventListener('auxclick', onClick);
  scope.navigation.addEventListener('navigate', event => {
    if (!event.destination.sameDocument && event.navigationType !== 'reload') event.preventDefault();
  });
  // In a browser these keys load the page anew, and its work is lost.
  scope.addEventListener('keydown', (event: KeyEvent) => {
    const { code, ctrlKey, metaKey } = event;
    if (code === 'F5' || (code === 'KeyR' && (ctrlKey || metaKey))) event.preventDefault();
  });
  for (const type of ['focus', 'blur']) scope.addEventListener(type, () => void host(type));
}
