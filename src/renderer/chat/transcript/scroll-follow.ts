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

  /** The page itself scrolled there: the event that follows is not the reader's. */
  placed(top: number): void {
    this.lastTop = top;
  }

  resized(view: number): void {
    this.lastView = view;
  }

  /** Takes note of new output; true when the view follows it. */
  output(): boolean {
    if (!this.atBottom) this.newWhileScrolled = true;
    return this.atBottom;
  }

  /** The content has a new shape, and the reader is at its end only if he sees it from where he is. */
  reshaped(top: number, scrollHeight: number, view: number): void {
    this.atBottom = top + view >= scrollHeight - nearEnd;
    if (this.atBottom) this.newWhileScrolled = false;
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
  /** The user is opening or folding something, and it must not move away from under his eyes. */
  private held = false;
  private readonly contentSize = new ResizeObserver(() => this.contentChanged());

  constructor(view: HTMLElement, button: HTMLElement, jumped: () => void) {
    this.view = view;
    this.button = button;
    view.addEventListener('scroll', () => {
      const { scrollTop, scrollHeight, clientHeight } = view;
      if (this.follow.moved(scrollTop, scrollHeight, clientHeight)) this.stayAtEnd();
      this.showButton();
    });
    view.addEventListener('click', event => {
      this.held = (event.target as Element).closest('summary') !== null && !event.defaultPrevented;
    });
    const release = () => {
      if (this.held) this.reshaped();
      this.held = false;
    };
    view.addEventListener('toggle', release, true);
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

  /** New output came. Once it is laid out its size tells whether to scroll; asking now would cost a layout. */
  grown(): void {
    this.follow.output();
    this.showButton();
  }

  jump(): void {
    this.follow.jumped();
    this.toEnd();
    this.showButton();
  }

  private contentChanged(): void {
    if (this.follow.atBottom) this.stayAtEnd();
    else this.reshaped();
  }

  private reshaped(): void {
    const { scrollTop, scrollHeight, clientHeight } = this.view;
    this.follow.reshaped(scrollTop, scrollHeight, clientHeight);
    this.showButton();
  }

  private stayAtEnd(): void {
    if (this.follow.atBottom && !this.held) this.toEnd();
  }

  private toEnd(): void {
    this.view.scrollTop = this.view.scrollHeight;
    this.follow.placed(this.view.scrollTop);
  }

  private showButton(): void {
    const text = this.follow.button();
    this.button.hidden = text === null;
    if (text && this.button.textContent !== text) this.button.textContent = text;
  }
}
