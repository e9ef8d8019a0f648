/*
 * Joins the window's page to one pane manager: the page's `browser.` messages become calls on it,
 * and its state and toggle requests go back through `sendToWindow`. An offered server must first
 * accept a connection in `isServed`, or the answer is "skip"; an offered file goes straight to the
 * manager. A session or placement that fails its check becomes null, which hides the pane shown.
 */
import { existsSync, realpathSync } from 'node:fs';
import { type Check, record, text } from '../../shared/checks.ts';
import type { Placement } from '../../shared/messages/browser.ts';
import { platformKind } from '../../shared/paths.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import { BrowserPaneManager } from './browser-pane-manager.ts';
import { isServed } from './served.ts';

/**
 * `Number.isFinite` is false for a string such as "5", so only real numbers reach the range: 0 and
 * 100000 pass, -1 and NaN do not.
 */
const pixels: Check<number> = (value): value is number =>
  Number.isFinite(value) && Number(value) >= 0 && Number(value) <= 100_000;
const isPlacement: Check<Placement> = record({ x: pixels, y: pixels, width: pixels, height: pixels });
const isSession = text(1, 200);

/** The pages beside the chat, and what the window's page may do with them. */
export function browserRoom({ shell, log, sendToWindow }: HostDeps): {
  answers: PageAnswers<`browser.${string}`>;
  agentActs(): void;
  closeAll(): void;
} {
  const pages = new BrowserPaneManager({
    shell,
    log,
    platform: platformKind(),
    exists: existsSync,
    realPath,
    state: state => sendToWindow('browser.onState', state),
    toggle: () => sendToWindow('browser.onToggle'),
  });
  return {
    answers: {
      'browser.offer': async (sessionId, offer) =>
        offer.file || (await isServed(offer.url)) ? pages.offer(sessionId, offer) : 'skip',
      'browser.tookOver': (from, to) => pages.tookOver(from, to),
      'browser.close': sessionId => pages.close(sessionId),
      'browser.open': (sessionId, folder, address) => pages.open(sessionId, folder, address),
      'browser.go': (sessionId, folder, typed) => pages.go(sessionId, folder, typed),
      'browser.nav': (sessionId, action) => pages.nav(sessionId, action),
      'browser.place': (sessionId, placement) =>
        pages.place(isSession(sessionId) ? sessionId : null, isPlacement(placement) ? placement : null),
      'browser.external': sessionId => void pages.external(sessionId),
      'browser.get': async sessionId => pages.state(sessionId),
    },
    agentActs: () => pages.agentActs(),
    closeAll: () => pages.closeAll(),
  };
}

/**
 * Gives the path back as it came when the lookup throws, as for a missing file, so the manager's
 * folder check compares paths instead of failing.
 */
function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    // There is nothing to read.
    return path;
  }
}
