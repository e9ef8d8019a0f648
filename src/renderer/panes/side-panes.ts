import { requireElement } from '../dom/elements.ts';
import type { PageFacts } from '../facts.ts';
import { attachSplitter } from './splitter.ts';
import { fitPaneWidths, leastWidth, type PaneName, paneRoom, splitterWidth } from './widths.ts';

export type SidePaneActions = {
  /** The user goes on in the pane. `opens`: it was closed. */
  enter(pane: PaneName, opens: boolean): void;
  /** The user closed a pane. */
  leave(): void;
  /** The user has given the pane this width. */
  widened(pane: PaneName, width: number): void;
};

const paneNames: PaneName[] = ['terminal', 'browser'];

/** The panes beside the chat: which are open, how wide they are, and which of them has the window for itself. */
export class SidePanes {
  private readonly layout = requireElement('layout');
  private readonly actions: SidePaneActions;
  private maximised: PaneName | null = null;
  /** What the user has settled on. A narrow window draws them smaller. */
  private readonly widths = { terminal: 420, browser: 480 };

  constructor({ shown }: PageFacts, actions: SidePaneActions) {
    this.actions = actions;
    for (const pane of paneNames) this.connect(pane);
    window.addEventListener('resize', () => {
      this.drawWidths();
      this.fit();
    });
    this.fit();
    let session = shown.value.id;
    shown.follow(({ id }) => {
      // Whoever goes to another session wants to see it.
      if (id !== null && id !== session) this.release();
      session = id;
    });
  }

  isOpen(pane: PaneName): boolean {
    return !this.layout.classList.contains(`no-${pane}`);
  }

  /** Brings the pane into sight; the focus stays where it is. */
  open(pane: PaneName): void {
    if (this.maximised !== pane) this.maximise(null);
    this.setOpen(pane, true);
  }

  close(pane: PaneName): void {
    if (this.maximised === pane) this.maximise(null);
    this.drawWidths();
    this.setOpen(pane, false);
    this.actions.leave();
  }

  /** Shows the chat beside the panes again. */
  release(): void {
    this.maximise(null);
  }

  setWidth(pane: PaneName, width: number): void {
    this.widths[pane] = width;
    this.drawWidth(pane, width);
  }

  private drawWidths() {
    for (const pane of paneNames) this.drawWidth(pane, this.widths[pane]);
  }

  private drawWidth(pane: PaneName, width: number) {
    this.layout.style.setProperty(`--${pane}-width`, `${width}px`);
    requireElement(`${pane}-splitter`).ariaValueNow = String(Math.round(width));
  }

  private connect(pane: PaneName) {
    const element = requireElement(`${pane}-pane`);
    const other = pane === 'terminal' ? 'browser' : 'terminal';
    requireElement(`${pane}-toggle`).addEventListener('click', () => {
      const hidden = this.maximised === other;
      if (this.isOpen(pane) && !hidden) this.close(pane);
      else this.enter(pane);
    });
    requireElement(`${pane}-max`).addEventListener('click', () => {
      const wanted = this.maximised === pane ? null : pane;
      this.enter(pane);
      this.maximise(wanted);
    });
    attachSplitter({
      splitter: requireElement(`${pane}-splitter`),
      right: () => element.getBoundingClientRect().right,
      min: leastWidth[pane],
      room: () => paneRoom(this.layout.clientWidth, this.span(other)),
      width: () => {
        // As they are drawn, which is less than they want in a narrow window: else one would grow with the other.
        for (const name of paneNames) if (this.isOpen(name)) this.drawWidth(name, this.drawnWidth(name));
        return this.drawnWidth(pane);
      },
      setWidth: width => this.drawWidth(pane, width),
      close: () => this.close(pane),
      saved: width => {
        // A window without room for it draws the pane as before: nothing was chosen.
        if (this.drawnWidth(pane) !== width) {
          this.drawWidths();
          return;
        }
        this.widths[pane] = width;
        this.actions.widened(pane, width);
      },
    });
  }

  private enter(pane: PaneName) {
    const opens = !this.isOpen(pane);
    this.open(pane);
    this.actions.enter(pane, opens);
  }

  private drawnWidth(pane: PaneName): number {
    return requireElement(`${pane}-pane`).offsetWidth;
  }

  private span(pane: PaneName): number {
    return this.isOpen(pane) ? this.drawnWidth(pane) + splitterWidth : 0;
  }

  private setOpen(pane: PaneName, open: boolean) {
    this.layout.classList.toggle(`no-${pane}`, !open);
    requireElement(`${pane}-toggle`).ariaPressed = String(open);
    this.fit();
  }

  private maximise(pane: PaneName | null) {
    this.maximised = pane;
    for (const name of paneNames) {
      const on = name === pane;
      this.layout.classList.toggle(`max-${name}`, on);
      const button = requireElement(`${name}-max`);
      button.title = on ? '되돌리기' : '최대화';
      button.ariaLabel = `${name === 'terminal' ? '터미널' : '브라우저'} ${button.title}`;
      button.ariaPressed = String(on);
    }
  }

  private fit() {
    const least = fitPaneWidths(window.innerWidth, this.isOpen('terminal'), this.isOpen('browser'));
    for (const [pane, width] of Object.entries(least)) {
      this.layout.style.setProperty(`--${pane}-min`, `${width}px`);
    }
  }
}
