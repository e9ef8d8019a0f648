import type { BrowserContext } from 'playwright-core';
import type { ShellView, ViewHost } from '../../shell.ts';
import { ChromiumView } from './view.ts';
import type { SurfaceInput, SurfaceOrder } from './view-surface.ts';
import { openWayOut } from './way-out.ts';

/**
 * The pages of the web that are shown in the window. They live in a Chromium of their own, which nobody sees: in the
 * window's Chromium each would stand on the screen in a window of its own.
 */
export class Views {
  private readonly launch: () => Promise<BrowserContext>;
  private readonly order: (order: SurfaceOrder) => void;
  private launched: Promise<BrowserContext> | null = null;
  private shown: ChromiumView | null = null;

  constructor(launch: () => Promise<BrowserContext>, order: (order: SurfaceOrder) => void) {
    this.launch = launch;
    this.order = order;
  }

  open(host: ViewHost): ShellView {
    const view = new ChromiumView(host, {
      newContext: () => this.newContext(host),
      order: order => {
        if (order.kind === 'place') this.shown = view;
        // A last picture may come when another page already stands there.
        if (this.shown === view) this.order(order);
      },
    });
    return view;
  }

  /** What the user does to the page in the window. */
  input(input: SurfaceInput): void {
    this.shown?.input(input);
  }

  async close(): Promise<void> {
    const context = await this.launched?.catch(() => null);
    await context?.close().catch(() => {});
  }

  private async newContext({ mayRead }: ViewHost): Promise<BrowserContext> {
    if (!this.launched) {
      this.launched = this.launch();
      const forget = () => {
        this.launched = null;
      };
      this.launched.then(context => context.on('close', forget), forget);
    }
    const context = await this.launched;
    const { proxy, close } = await openWayOut(mayRead);
    try {
      const own = await context.browser()!.newContext({ acceptDownloads: false, proxy });
      own.on('close', close);
      return own;
    } catch (error) {
      close();
      throw error;
    }
  }
}
