const nearEnd = 24;

/** Whether the transcript follows new output: it does while the reader is at its end. */
export class ScrollFollow {
  atBottom = true;
  private newWhileScrolled = false;
  private lastTop: number | null = null;
  private lastView: number | null = null;

  /** Takes the new position; true when the view's height changed and not the position. */
  moved(top: number, scrollHeight: number, view: number): boolean {
    const resized = this.lastView !== null && Math.abs(view - this.lastView) > 0.5;
    const scrolled = this.lastTop === null || Math.abs(top - this.lastTop) > 0.5;
    this.lastTop = top;
    this.lastView = view;
    if (resized) return true;
    if (scrolled) {
      this.atBottom = top + view >= scrollHeight - nearEnd;
      if (this.atBottom) this.newWhileScrolled = false;
    }
    return false;
  }

  resized(view: number): void {
    this.lastView = view;
  }

  /** Tells whether to scroll to the end for new output. */
  output(): boolean {
    if (!this.atBottom) this.newWhileScrolled = true;
    return this.atBottom;
  }

  jumped(): void {
    this.atBottom = true;
    this.newWhileScrolled = false;
  }

  /** The text of the button that leads to the end, or null to hide it. */
  button(): string | null {
    if (this.atBottom) return null;
    return this.newWhileScrolled ? '↓ 새 출력 · 최신으로' : '↓ 최신으로';
  }
}

/** Keeps the end of a scrolled element in view while it grows. */
export class FollowedView {
  private readonly view: HTMLElement;
  private readonly button: HTMLElement;
  private readonly follow = new ScrollFollow();
  private content: HTMLElement | null = null;
  private readonly contentSize = new ResizeObserver(() => this.stayAtEnd());

  constructor(view: HTMLElement, button: HTMLElement, jumped: () => void) {
    this.view = view;
    this.button = button;
    view.addEventListener('scroll', () => {
      const { scrollTop, scrollHeight, clientHeight } = view;
      if (this.follow.moved(scrollTop, scrollHeight, clientHeight)) this.stayAtEnd();
      this.showButton();
    });
    new ResizeObserver(() => {
      this.follow.resized(view.clientHeight);
      this.stayAtEnd();
    }).observe(view);
    button.addEventListener('click', () => {
      this.jump();
      jumped();
    });
  }

  /** Puts content into the view in the place of what it showed before, and goes to its end. */
  show(content: HTMLElement): void {
    this.contentSize.disconnect();
    this.content?.remove();
    this.content = content;
    this.view.prepend(content);
    this.contentSize.observe(content);
    this.jump();
  }

  grown(): void {
    if (this.follow.output()) this.toEnd();
    this.showButton();
  }

  jump(): void {
    this.follow.jumped();
    this.toEnd();
    this.showButton();
  }

  private stayAtEnd(): void {
    if (this.follow.atBottom) this.toEnd();
  }

  private toEnd(): void {
    this.view.scrollTop = this.view.scrollHeight;
  }

  private showButton(): void {
    const text = this.follow.button();
    this.button.hidden = text === null;
    if (text && this.button.textContent !== text) this.button.textContent = text;
  }
}
