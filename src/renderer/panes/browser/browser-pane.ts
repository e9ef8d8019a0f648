import type { BrowserState } from '../../../shared/messages/browser.ts';
import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { WebOffer } from '../../../shared/messages/run-events.ts';
import { requireElement } from '../../dom/elements.ts';
import { catchFocus } from '../../dom/focus.ts';
import { iconElement } from '../../dom/icons.ts';
import type { PageFacts, ShownSession } from '../../facts.ts';
import { AddressField } from './address-field.ts';
import { isCovered } from './covered.ts';
import { offerBanner } from './offer-banner.ts';

export type BrowserPaneActions = {
  isOpen(): boolean;
  /** Brings the pane into sight. */
  open(): void;
  /** Opens or closes the pane for the user. */
  toggle(): void;
};

/** The pane for what the agent builds: its bar, and the room over which the host draws the session's page. */
export class BrowserPane {
  private readonly api: DesktopApi['browser'];
  private readonly actions: BrowserPaneActions;
  private readonly pane = requireElement('browser-pane');
  private readonly area = requireElement('browser-view');
  private readonly toggleButton = requireElement('browser-toggle');
  private readonly reload = requireElement<HTMLButtonElement>('browser-reload');
  private readonly address: AddressField;
  /** What the agent has offered and nobody has answered, by session. */
  private readonly offers = new Map<string, { folder: string; offer: WebOffer }>();
  private shown: ShownSession = { id: null, preview: false, folder: null };
  private state: BrowserState | null = null;
  private frame = 0;
  private placed = '';

  constructor(api: DesktopApi['browser'], facts: PageFacts, actions: BrowserPaneActions) {
    this.api = api;
    this.actions = actions;
    this.address = new AddressField(typed => {
      const { id, folder } = this.shown;
      if (id && folder) api.go(id, folder, typed);
    });
    const onClick = (id: string, action: (sessionId: string) => void) =>
      requireElement(id).addEventListener('click', () => this.shown.id && action(this.shown.id));
    onClick('browser-back', id => api.nav(id, 'back'));
    onClick('browser-forward', id => api.nav(id, 'forward'));
    onClick('browser-reload', id => api.nav(id, this.state?.loading ? 'stop' : 'reload'));
    onClick('browser-external', id => api.external(id));
    api.onState(state => {
      if (state.sessionId === this.shown.id) this.draw(state);
    });
    api.onToggle(actions.toggle);
    this.followRoom();
    this.draw(null);
    facts.shown.follow(shown => this.setSession(shown));
  }

  /** Puts the user where he says what he wants to see. */
  enter(): void {
    this.address.focus();
  }

  /** The agent has made a page or started a server. */
  async offer(sessionId: string, folder: string, offer: WebOffer): Promise<void> {
    if ((await this.api.offer(sessionId, offer)) !== 'ask') return;
    this.offers.set(sessionId, { folder, offer });
    this.drawOffer();
  }

  /** Opens what the shown session was offered; false when that is nothing. */
  openOffer(): boolean {
    const { id } = this.shown;
    const pending = id && this.offers.get(id);
    if (!pending) return false;
    this.dropOffer();
    this.api.open(id, pending.folder, pending.offer.url);
    this.actions.open();
    return true;
  }

  /** The conversation goes on in another session, with its page and what was offered there. */
  tookOver(from: string, to: string): void {
    this.api.tookOver(from, to);
    const pending = this.offers.get(from);
    this.offers.delete(from);
    if (pending) this.offers.set(to, pending);
    // It is shown a moment later, and the page stays in sight.
    if (this.shown.id === from) this.shown = { ...this.shown, id: to };
  }

  private setSession(shown: ShownSession) {
    const before = this.shown.id;
    this.shown = shown;
    const { id } = shown;
    if (id === before) return;
    this.address.reset();
    this.draw(null);
    this.drawOffer();
    if (!id) return;
    this.api.get(id).then(state => {
      // Another session may be shown by now, or the host has told something newer.
      if (id === this.shown.id && !this.state) this.draw(state);
    });
  }

  private draw(state: BrowserState | null) {
    this.state = state;
    const { url = null, address = '', title = '', loading = false, failure = null } = state ?? {};
    requireElement('browser-empty').hidden = url !== null;
    const usable = { back: state?.canBack, forward: state?.canForward, reload: url, external: url };
    for (const [name, use] of Object.entries(usable)) {
      requireElement<HTMLButtonElement>(`browser-${name}`).disabled = !use;
    }
    const label = loading ? '멈추기' : '새로 고침';
    if (this.reload.title !== label) {
      this.reload.title = label;
      this.reload.ariaLabel = label;
      this.reload.replaceChildren(iconElement(loading ? 'xmark' : 'reload', 16));
    }
    this.address.show(address, loading);
    this.pane.title = title;
    this.pane.ariaLabel = title || '브라우저';
    const line = requireElement('browser-failure');
    line.textContent = failure;
    line.hidden = !failure;
    this.relayout();
  }

  private drawOffer() {
    const banner = requireElement('web-banner');
    const pending = this.offers.get(this.shown.id ?? '');
    banner.hidden = !pending;
    if (!pending) return;
    offerBanner(banner, pending.offer, { open: () => this.openOffer(), refuse: () => this.dropOffer() });
  }

  private dropOffer() {
    this.offers.delete(this.shown.id ?? '');
    this.drawOffer();
    // The button that was pressed is gone.
    catchFocus();
  }

  /** Whatever may move the room, or cover it, brings the host's page in line with it. */
  private followRoom() {
    const relayout = () => this.relayout();
    new ResizeObserver(relayout).observe(this.area);
    window.addEventListener('resize', relayout);
    const changes = new MutationObserver(relayout);
    // The classes of the layout, and what opens: dialogs and menus that are there, and those that are made.
    changes.observe(requireElement('layout'), { attributeFilter: ['class', 'style'] });
    changes.observe(document.body, { childList: true });
    changes.observe(document.documentElement, { subtree: true, attributeFilter: ['open'] });
    // Nothing else tells that the list of a select has opened or closed.
    for (const type of ['click', 'keyup']) document.addEventListener(type, relayout, true);
  }

  private relayout() {
    cancelAnimationFrame(this.frame);
    this.frame = requestAnimationFrame(() => this.place());
  }

  private place() {
    const open = this.actions.isOpen();
    this.toggleButton.title = `브라우저 칸 ${open ? '닫기' : '열기'} (Ctrl+Shift+B)`;
    const { left: x, top: y, width, height } = this.area.getBoundingClientRect();
    const seen = this.area.checkVisibility({ visibilityProperty: true }) && width > 0 && height > 0;
    const visible = open && seen && this.state?.url && !isCovered(this.area);
    const place = visible ? ([this.shown.id, { x, y, width, height }] as const) : ([null, null] as const);
    // Every key that is pressed in the window leads here.
    const placed = JSON.stringify(place);
    if (placed === this.placed) return;
    this.placed = placed;
    const [id, placement] = place;
    this.api.place(id, placement);
  }
}
