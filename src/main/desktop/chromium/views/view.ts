import type { BrowserContext, CDPSession, Page, Request, Route } from 'playwright-core';
import { messageOf } from '../../../../shared/errors.ts';
import type { Placement } from '../../../../shared/messages/browser.ts';
import type { ShellView, ViewHost, ViewState } from '../../shell.ts';
import type { SurfaceInput, SurfaceOrder } from './view-surface.ts';

export type ViewDeps = {
  /** A context of its own in a Chromium without a window. */
  newContext(): Promise<BrowserContext>;
  /** Draws over the window. */
  order(order: SurfaceOrder): void;
};

type OpenPage = { page: Page; session: CDPSession; frame: string };

/** The key of an input method, as the other shell tells it. */
const composed = { key: 'Process', code: '', modifiers: 0 };
const nothing: ViewState = { address: '', title: '', loading: false, canBack: false, canForward: false };

/** A page out of sight, whose picture is drawn over the window. */
export class ChromiumView implements ShellView {
  state = nothing;
  private readonly host: ViewHost;
  private readonly deps: ViewDeps;
  private context: Promise<BrowserContext> | null = null;
  /** None before something is loaded, and none after the page's program has ended. */
  private open: Promise<OpenPage> | null = null;
  private current: OpenPage | null = null;
  private placement: Placement | null = null;
  private showing: Promise<unknown> = Promise.resolve();
  /** Names the row of pictures that the window draws. */
  private pictures = 0;

  constructor(host: ViewHost, deps: ViewDeps) {
    this.host = host;
    this.deps = deps;
  }

  load(address: string): void {
    if (!this.open) {
      // Chromium itself may have to start first.
      this.state = { ...this.state, loading: true };
      this.host.changed();
      this.open = this.newPage();
      this.open.catch(error => {
        this.open = null;
        this.state = { ...this.state, loading: false };
        this.host.failed(messageOf(error));
      });
    }
    this.tell(({ session }) => session.send('Page.navigate', { url: address }));
  }

  back(): void {
    this.step(-1);
  }

  forward(): void {
    this.step(1);
  }

  reload(): void {
    if (this.open) this.tell(({ session }) => session.send('Page.reload'));
    else this.load(this.state.address);
  }

  stop(): void {
    this.tell(({ session }) => session.send('Page.stopLoading'));
  }

  async answers(script: string): Promise<unknown> {
    const answer = await this.current?.session.send('Runtime.evaluate', { expression: script });
    return answer?.result.value;
  }

  async end(): Promise<void> {
    this.current?.session.send('Page.crash').catch(() => {});
    this.lose();
  }

  place(placement: Placement | null): void {
    const before = this.placement;
    this.placement = placement;
    if (placement) this.deps.order({ kind: 'place', ...placement });
    else if (before) this.deps.order({ kind: 'hide' });
    // A page that is only being made is shown once it is there.
    if (this.current) this.inTurn(page => this.show(page, before, placement));
  }

  /** What the user does to the picture. */
  input([command, parameters]: SurfaceInput): void {
    // Only so many pictures are on their way at a time.
    if (command === 'drawn') {
      this.tell(({ session }) => session.send('Page.screencastFrameAck', { sessionId: this.pictures }));
    } else if (!this.takes(command, parameters)) {
      this.tell(({ session }) => session.send(`Input.${command}` as 'Input.insertText', parameters as never));
    }
  }

  close(): void {
    this.place(null);
    this.current = null;
    this.open = null;
    this.context?.then(context => context.close()).catch(() => {});
  }

  /** What becomes of it is told by events; a page that has gone in the meantime needs nothing any more. */
  private tell(action: (page: OpenPage) => Promise<unknown>): void {
    this.open?.then(action).catch(() => {});
  }

  /** A size that is given while another one is on its way, as it is until a page has made way for the next, is lost. */
  private inTurn(action: (page: OpenPage) => Promise<unknown>): void {
    const before = this.showing;
    this.showing = before.then(() => this.open?.then(action)).catch(() => {});
  }

  private async newContext(): Promise<BrowserContext> {
    const context = await this.deps.newContext();
    // None, that is: everything a page asks for is refused.
    await context.grantPermissions([]);
    // It goes past the only way out.
    await context.addInitScript(
      'delete globalThis.RTCPeerConnection; delete globalThis.webkitRTCPeerConnection',
    );
    await context.route('**/*', route => this.answer(route));
    context.on('page', page => {
      // The others are windows that pages have opened. What they should show is told when they ask for it.
      if (this.current) page.close().catch(() => {});
    });
    context.on('close', () => {
      this.context = null;
    });
    return context;
  }

  private async newPage(): Promise<OpenPage> {
    this.context ??= this.newContext();
    const page = await (await this.context).newPage();
    const session = await page.context().newCDPSession(page);
    await session.send('Page.enable');
    const { frameTree } = await session.send('Page.getFrameTree');
    const open = { page, session, frame: frameTree.frame.id };
    this.current = open;
    this.watch(open);
    await this.show(open, null, this.placement);
    return open;
  }

  private async answer(route: Route): Promise<void> {
    const request = route.request();
    const address = request.url();
    let isPage = false;
    if (request.isNavigationRequest()) {
      const frame = frameOf(request);
      if (!frame) {
        this.host.openWindow(address);
        return route.fulfill({ body: '' });
      }
      // "aborted" leaves the page where it is.
      isPage = frame.parentFrame() === null;
      if (!this.host.mayNavigate(address, !isPage)) return route.abort('aborted');
    }
    if (!this.host.mayRead(address, isPage)) return route.abort('blockedbyclient');
    await route.continue();
  }

  private watch({ page, session, frame }: OpenPage): void {
    const { host } = this;
    const loading = (on: boolean) => async (event: { frameId: string }) => {
      if (event.frameId !== frame) return;
      this.state = { ...this.state, loading: on };
      await this.refresh();
      host.changed();
      // While one page makes way for another, a picture can get lost.
      const { placement } = this;
      if (!on && placement) this.inTurn(page => this.beginPictures(page, placement));
    };
    session.on('Page.frameStartedLoading', loading(true));
    session.on('Page.frameStoppedLoading', loading(false));
    session.on('Page.navigatedWithinDocument', async ({ frameId }) => {
      if (frameId !== frame) return;
      await this.refresh();
      host.changed();
    });
    session.on('Page.frameNavigated', async ({ frame: { parentId, unreachableUrl } }) => {
      if (parentId || unreachableUrl) return;
      await this.refresh();
      host.navigated();
    });
    page.on('requestfailed', request => {
      const reason = request.failure()?.errorText.replace(/^net::/, '') ?? '';
      const own = request.isNavigationRequest() && frameOf(request) === page.mainFrame();
      if (own && reason !== 'ERR_ABORTED') host.failed(reason);
    });
    page.on('download', host.downloadRefused);
    page.on('crash', () => page.close().catch(() => {}));
    page.on('close', () => {
      if (this.current?.page === page) this.lose();
    });
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      this.pictures = sessionId;
      this.deps.order({ kind: 'draw', picture: data });
    });
  }

  /** What comes next gets a new page. */
  private lose(): void {
    const { address, title } = this.state;
    this.current = null;
    this.open = null;
    this.state = { ...nothing, address, title };
    this.host.gone('crashed');
  }

  private async refresh(): Promise<void> {
    const history = await this.current?.session.send('Page.getNavigationHistory').catch(() => null);
    if (!history) return;
    const { currentIndex, entries } = history;
    const { url: address = '', title = '' } = entries[currentIndex] ?? {};
    // Every page begins with an empty one.
    const canBack = currentIndex > 1;
    this.state = { ...this.state, address, title, canBack, canForward: currentIndex < entries.length - 1 };
  }

  private step(by: number): void {
    this.tell(async ({ session }) => {
      const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
      const entry = entries[currentIndex + by];
      if (entry) await session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
    });
  }

  /** Whether it is a key that the host keeps from the page. */
  private takes(command: string, parameters: SurfaceInput[1]): boolean {
    if (command === 'dispatchMouseEvent' || parameters.type === 'keyUp') return false;
    // What is composed or pasted comes without its keys.
    const { key, code, modifiers } = { ...composed, ...parameters };
    const held = (bit: number) => (modifiers & bit) !== 0;
    return this.host.takesKey({ key, code, alt: held(1), ctrl: held(2), shift: held(8) });
  }

  private async beginPictures(page: OpenPage, placement: Placement): Promise<void> {
    await page.session.send('Page.stopScreencast');
    await this.show(page, null, placement);
  }

  /** Brings the picture in line with the place that it is drawn at. */
  private async show(
    { page, session }: OpenPage,
    before: Placement | null,
    placement: Placement | null,
  ): Promise<void> {
    if (!placement) {
      if (before) await session.send('Page.stopScreencast');
      return;
    }
    const { width, height } = placement;
    if (before?.width !== width || before.height !== height) {
      await page.setViewportSize({ width: Math.max(1, width), height: Math.max(1, height) });
    }
    if (!before) await session.send('Page.startScreencast', { format: 'jpeg', quality: 90 });
  }
}

/** Null for the request of a window that is only being made. */
function frameOf(request: Request) {
  try {
    return request.frame();
  } catch {
    return null;
  }
}
