import type { BrowserAction, BrowserState, OfferAnswer, Placement } from '../../shared/messages/browser.ts';
import type { WebOffer } from '../../shared/messages/run-events.ts';
import { comparablePath, isInside, type PlatformKind, resolvePath } from '../../shared/paths.ts';
import type { PressedKey, Shell, ShellView } from '../desktop/shell.ts';
import type { Log } from '../log.ts';
import {
  fileAt,
  folderOf,
  isFileAddress,
  isOfFrames,
  isOnlyShown,
  isShownAddress,
  isWebAddress,
  resolveBrowserAddress,
} from './addresses.ts';
import { answersSoon } from './answers-soon.ts';
import { Reach } from './reach.ts';
import { restyled } from './restyled.ts';

export type BrowserPaneDeps = {
  shell: Pick<Shell, 'createView' | 'openExternal' | 'openPath' | 'showInFolder' | 'home'>;
  platform: PlatformKind;
  exists(path: string): boolean;
  /** Where a path leads when all links on it are followed. */
  realPath(path: string): string;
  /** Tells the window's page what a session's page shows now. */
  state(state: BrowserState): void;
  /** Asks the window's page to show or hide its pane. */
  toggle(): void;
  log: Log;
};

/** The page of one session. */
type SessionPage = {
  sessionId: string;
  folder: string;
  view: ShellView;
  /** Where it is on its way to. */
  wanted: string | null;
  /** Local files are read only from here. */
  base: string | null;
  /** The local files that the page shown consists of. */
  readonly parts: Set<string>;
  /** The addresses of the styles among them that have changed, and that it does not show yet. */
  readonly styles: Set<string>;
  restyling: NodeJS.Timeout | undefined;
  /** When a key was last pressed in it. */
  pressed: number;
  reach: Reach;
  failure: string | null;
  attached: boolean;
};

const unusable = '열 수 없는 주소입니다';
const keptText = '쓰던 내용이 있어 페이지를 새로 고치지 않았습니다. 다 쓰고 나서 새로 고치세요';

/** A style that is on its way is missing from the page for a moment when another one changes, or itself once more. */
const betweenStylesMs = 100;
/** So long after the last key a form is still being filled in. */
const typingMs = 60_000;
/** Whether a field of the page holds text. */
const holdsText =
  "[...document.querySelectorAll(':read-write')].some(field => field.value ?? field.textContent)";

/** The pages that the user looks at beside the chat, one for each session. */
export class BrowserPaneManager {
  private readonly deps: BrowserPaneDeps;
  private readonly pages = new Map<string, SessionPage>();
  /** The addresses that each session's user was already asked about. */
  private readonly offered = new Map<string, Set<string>>();
  private partitions = 0;

  constructor(deps: BrowserPaneDeps) {
    this.deps = deps;
  }

  /** What is to become of a file for the web that the agent has written, or of a server that it has started. */
  offer(sessionId: string, { url, file }: WebOffer): OfferAnswer {
    if (!isShownAddress(url)) return 'skip';
    const page = this.pages.get(sessionId);
    if (page && (sameAddress(this.addressOf(page), url) || page.parts.has(this.partAt(url)))) {
      this.deps.log('browser', { event: 'reload', kind: file ? 'file' : 'server' });
      page.reach.endLoad();
      if (/\.css$/i.test(url)) {
        page.styles.add(url);
        this.restyle(page);
      } else this.comeAnew(page);
      return 'reload';
    }
    const known = this.offered.get(sessionId) ?? new Set<string>();
    // Nobody opens a style or a script by itself.
    if (known.has(url) || (file && !/\.html?$/i.test(url))) return 'skip';
    this.offered.set(sessionId, known.add(url));
    return 'ask';
  }

  /** The conversation goes on in another session, and its page with it. */
  tookOver(from: string, to: string): void {
    const page = this.pages.get(from);
    if (page) page.sessionId = to;
    moveKey(this.pages, from, to);
    moveKey(this.offered, from, to);
  }

  /** The session is gone. */
  close(sessionId: string): void {
    const page = this.pages.get(sessionId);
    if (page?.attached) this.place(null, null);
    this.pages.delete(sessionId);
    this.offered.delete(sessionId);
    page?.view.close();
  }

  open(sessionId: string, folder: string, address: string): void {
    if (isShownAddress(address)) this.load(this.page(sessionId, folder), address);
  }

  /** Loads what the user has typed. */
  go(sessionId: string, folder: string, typed: string): void {
    const page = this.page(sessionId, folder);
    const { shell, platform, exists } = this.deps;
    const address = resolveBrowserAddress(typed, { folder: page.folder, home: shell.home, platform, exists });
    if (address) this.load(page, address);
    else this.fail(page, unusable);
  }

  nav(sessionId: string, action: BrowserAction): void {
    const page = this.pages.get(sessionId);
    if (!page) return;
    const { view } = page;
    if (action === 'stop') {
      view.stop();
      page.wanted = null;
      page.reach.endLoad();
      void this.unlessStuck(page, () => this.report(page));
    } else if (action === 'reload') {
      void this.unlessStuck(page, () => {
        page.reach.trust();
        page.reach.open(view.state.address);
        view.reload();
        this.report(page);
      });
    } else if (action === 'back' ? view.state.canBack : view.state.canForward) {
      void this.unlessStuck(page, () => view[action]());
    }
  }

  /** An agent does more than read: what it knows may now stand in any page of this machine. */
  agentActs(): void {
    for (const { reach } of this.pages.values()) reach.agentActs();
  }

  /** Shows the session's page there and no other one. */
  place(sessionId: string | null, placement: Placement | null): void {
    const target = placement ? this.pages.get(sessionId ?? '') : undefined;
    for (const page of this.pages.values()) {
      if (page === target || !page.attached) continue;
      page.attached = false;
      page.view.place(null);
      this.deps.log('browser', { event: 'hide' });
    }
    if (!target || !placement) return;
    const { x, y, width, height } = placement;
    target.view.place({
      x: Math.round(x),
      y: Math.round(y),
      width: Math.max(0, Math.round(width)),
      height: Math.max(0, Math.round(height)),
    });
    if (!target.attached) this.deps.log('browser', { event: 'show' });
    target.attached = true;
  }

  /** Opens the session's page with the system. A local file is never run. */
  async external(sessionId: string): Promise<void> {
    const { url } = this.state(sessionId);
    if (url === null) return;
    const { shell, platform, log } = this.deps;
    const file = fileAt(url, platform);
    try {
      if (file !== null && !isOnlyShown(file, platform)) shell.showInFolder(file);
      else if (file !== null) {
        const error = await shell.openPath(file);
        if (error) log('page not opened', error);
      } else if (isWebAddress(url)) await shell.openExternal(url);
    } catch (error) {
      log('page not opened', error);
    }
  }

  state(sessionId: string): BrowserState {
    const page = this.pages.get(sessionId);
    if (!page) {
      const none = { url: null, address: '', title: '', failure: null };
      return { sessionId, ...none, loading: false, canBack: false, canForward: false };
    }
    const { title, loading, canBack, canForward } = page.view.state;
    const url = this.addressOf(page);
    const address = url === null ? '' : (fileAt(url, this.deps.platform) ?? url);
    const failure = [page.failure, refusedText(page.reach)].filter(Boolean).join(' · ') || null;
    return { sessionId, url, address, title, loading, canBack, canForward, failure };
  }

  closeAll(): void {
    const open = [...this.pages.values()];
    this.pages.clear();
    for (const { view } of open) view.close();
  }

  private load(page: SessionPage, address: string): void {
    const { platform, log } = this.deps;
    const file = fileAt(address, platform);
    if (!URL.canParse(address) || (isFileAddress(address) && file === null)) {
      this.fail(page, unusable);
      return;
    }
    const inside = file === null ? null : this.liesIn(page.folder, file);
    page.failure = null;
    if (file !== null) page.base = inside ? page.folder : folderOf(file, platform);
    log('browser', { event: 'open', scheme: new URL(address).protocol.slice(0, -1), inside });
    page.wanted = address;
    const begin = () => {
      page.failure = null;
      page.reach.open(address);
      page.view.load(address);
      this.report(page);
    };
    // What was kept from a page, it would still send while it makes way.
    if (page.reach.held) void this.afterEnd(page, begin);
    else void this.unlessStuck(page, begin);
    this.report(page);
  }

  private comeAnew(page: SessionPage): void {
    const isTyping = performance.now() < page.pressed + typingMs;
    const anew = (filled: unknown) => (isTyping && filled ? this.fail(page, keptText) : page.view.reload());
    void this.unlessStuck(page, anew, holdsText);
  }

  /** A new colour takes nothing away that the user has done in the page, where it can be shown in place. */
  private restyle(page: SessionPage): void {
    clearTimeout(page.restyling);
    page.restyling = setTimeout(() => {
      const [style] = page.styles;
      if (!style) return;
      page.styles.delete(style);
      const show = (answer: unknown) => {
        if (answer === 'untouched') page.view.reload();
        else if (!answer) this.comeAnew(page);
      };
      void this.unlessStuck(page, show, restyled(style));
      this.restyle(page);
    }, betweenStylesMs);
  }

  /**
   * Does it at once, unless the page is busy without end: it would hold up whatever comes after it. `question` is a
   * script whose answer the action gets.
   */
  private async unlessStuck(
    page: SessionPage,
    action: (answer?: unknown) => void,
    question?: string,
  ): Promise<void> {
    const answered = await answersSoon(page.view, question);
    if (!answered) return this.afterEnd(page, action);
    if (this.isOpen(page)) action(answered.answer);
  }

  private async afterEnd(page: SessionPage, action: () => void): Promise<void> {
    if (this.isOpen(page)) await page.view.end();
    if (this.isOpen(page)) action();
  }

  private isOpen(page: SessionPage): boolean {
    return this.pages.get(page.sessionId) === page;
  }

  /** A link in the folder that leads out of it does not count. */
  private liesIn(folder: string, file: string): boolean {
    const { platform, realPath } = this.deps;
    return isInside(folder, file, platform) && isInside(realPath(folder), realPath(file), platform);
  }

  /** The local file at that address as `parts` names it; empty for every other address. */
  private partAt(address: string): string {
    const { platform } = this.deps;
    const file = fileAt(address, platform);
    return file === null ? '' : comparablePath(file, platform);
  }

  private addressOf({ wanted, view }: SessionPage): string | null {
    const address = wanted ?? view.state.address;
    return address === '' || address === 'about:blank' ? null : address;
  }

  private fail(page: SessionPage, failure: string | null): void {
    page.failure = failure;
    this.report(page);
  }

  private report(page: SessionPage): void {
    if (this.isOpen(page)) this.deps.state(this.state(page.sessionId));
  }

  private page(sessionId: string, folder: string): SessionPage {
    const known = this.pages.get(sessionId);
    if (known) return known;
    const page: SessionPage = {
      sessionId,
      folder: resolvePath(folder, '.', this.deps.platform),
      view: this.newView(() => page),
      wanted: null,
      base: null,
      parts: new Set(),
      styles: new Set(),
      restyling: undefined,
      pressed: Number.NEGATIVE_INFINITY,
      reach: new Reach(() => this.report(page)),
      failure: null,
      attached: false,
    };
    this.pages.set(sessionId, page);
    return page;
  }

  private newView(page: () => SessionPage): ShellView {
    const { platform, log, shell, toggle } = this.deps;
    const mayHave = (address: string, isLink: boolean) => {
      const { base, reach } = page();
      if (!isFileAddress(address)) return reach.allows(address, isLink);
      const file = fileAt(address, platform);
      return base !== null && file !== null && this.liesIn(base, file) && reach.allows(address);
    };
    this.partitions += 1;
    return shell.createView({
      partition: `oru-browser-${this.partitions}`,
      mayRead: (address, isPage) => {
        if (!mayHave(address, false)) return false;
        const { parts, styles } = page();
        if (isPage) {
          parts.clear();
          styles.clear();
        }
        if (isFileAddress(address)) parts.add(this.partAt(address));
        return true;
      },
      mayNavigate: (address, inFrame) =>
        (isShownAddress(address) && mayHave(address, !inFrame)) || (inFrame && isOfFrames(address)),
      takesKey: pressed => {
        page().pressed = performance.now();
        const taken = isToggle(pressed);
        if (taken) toggle();
        return taken;
      },
      openWindow: address => {
        const { view } = page();
        // What the host loads is not held to the web engine's own rule: no page of the web leads to local files.
        const allowed = isWebAddress(address) || isFileAddress(view.state.address);
        // Not through `load`, which would let the page choose the folder that it reads from.
        if (isShownAddress(address) && allowed && mayHave(address, true)) view.load(address);
      },
      changed: () => {
        if (!this.isOpen(page())) return;
        if (!page().view.state.loading) {
          page().wanted = null;
          page().reach.loaded();
        }
        this.report(page());
      },
      navigated: () => {
        const { reach, view } = page();
        page().wanted = null;
        // It may have been kept whole, and have asked for nothing.
        reach.arrived(view.state.address);
        if (!view.state.loading) reach.loaded();
        this.fail(page(), null);
      },
      downloadRefused: () => this.fail(page(), '내려받기는 하지 않습니다. 기본 브라우저로 여세요'),
      failed: (description, code) => {
        log('browser', { event: 'failed', code: code ?? description });
        // A connection that breaks has no description.
        this.fail(page(), `페이지를 열지 못했습니다 (${description || (code ?? '')})`);
      },
      gone: reason => this.fail(page(), `페이지가 멈췄습니다 (${reason}). 새로 고치면 다시 엽니다`),
    });
  }
}

/** Ctrl+Shift+B, by its place when another alphabet is typed. */
function isToggle({ key, code, ctrl, shift, alt }: PressedKey): boolean {
  const letter = /^[a-z]$/i.test(key) ? key.toUpperCase() : code.replace(/^Key/, '');
  return letter === 'B' && ctrl && shift && !alt;
}

function moveKey<T>(map: Map<string, T>, from: string, to: string): void {
  const value = map.get(from);
  if (value === undefined) return;
  map.delete(from);
  map.set(to, value);
}

const namedHosts = 3;

function refusedText({ refused }: Reach): string | null {
  if (refused.size === 0) return null;
  const hosts = [...refused.keys()];
  const more = hosts.length > namedHosts ? ` 외 ${hosts.length - namedHosts}곳` : '';
  return `에이전트가 작업한 뒤로 이 페이지가 처음 연결하려는 곳을 막았습니다: ${hosts.slice(0, namedHosts).join(', ')}${more}. 믿을 수 있으면 새로 고치세요`;
}

function sameAddress(a: string | null, b: string): boolean {
  const normalised = (address: string) => (URL.canParse(address) ? new URL(address).href : address);
  return a !== null && normalised(a) === normalised(b);
}
