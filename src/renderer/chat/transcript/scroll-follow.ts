import { keepPlace } from './place.ts';

const nearEnd = 24;
/** The second half of a double click marks the word that the first one has met. */
const doubleClickMs = 300;

/** Whether the transcript follows new output: it does while the reader is at its end. */
export class ScrollFollow {
  atBottom = true;
  private newWhileScrolled = false;
  private lastView: number | null = null;

  /** Takes the new position; true when it is the view's height that changed. */
  moved(top: number, scrollHeight: number, view: number): boolean {
    const resized = this.lastView !== null && Math.abs(view - this.lastView) > 0.5;
    this.lastView = view;
    if (resized) return true;
    this.atBottom = top + view >= scrollHeight - nearEnd;
    if (this.atBottom) this.newWhileScrolled = false;
    return false;
  }

  /** Takes note of new output; true when the view follows it. */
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

/**
 * A scrolled element that begins at its end: position 0 is the end, and all others count upwards from it. So the
 * browser itself keeps the end in view whatever grows or shrinks, and who has scrolled away keeps his place.
 */
export class FollowedView {
  private readonly view: HTMLElement;
  private readonly button: HTMLElement;
  private readonly follow = new ScrollFollow();
  private content: HTMLElement | null = null;
  private readonly size = new ResizeObserver(() => this.look());
  /** As last seen: asking for it after a change would cost a layout. */
  private position = 0;
  private scrolling = false;
  /** The row on which the mouse is held down, where it stood then, and whether the view was at its end. */
  private pressed: { row: Element; top: number; atBottom: boolean } | null = null;
  /** How far below the view the mouse is held. */
  private below = 0;
  private frame = 0;

  constructor(view: HTMLElement, button: HTMLElement, jumped: () => void) {
    this.view = view;
    this.button = button;
    view.addEventListener('scroll', () => {
      this.scrolling = true;
      if (this.pressed && view.scrollTop !== this.position) {
        this.pressed.top = this.pressed.row.getBoundingClientRect().top;
        // Whoever turns the view himself reads on where he is.
        this.pressed.atBottom = false;
      }
      this.look();
    });
    view.addEventListener('scrollend', () => {
      this.scrolling = false;
    });
    view.addEventListener('pointerdown', ({ target, button, shiftKey }) => {
      // What was marked there before would take the click for itself.
      if (button === 0 && !shiftKey && (target as Element).closest('summary'))
        document.getSelection()!.empty();
      const row = button === 0 ? (target as Element).closest('.part > *') : null;
      // The first half of a double click may have held it there.
      const atBottom = this.pressed?.atBottom || this.follow.atBottom;
      this.pressed = row && { row, top: row.getBoundingClientRect().top, atBottom };
    });
    for (const type of ['pointerup', 'pointercancel', 'blur'])
      window.addEventListener(type, ({ target }) => {
        const { pressed } = this;
        this.below = 0;
        const isButton = target instanceof Element && target.closest('button');
        setTimeout(() => pressed === this.pressed && this.release(), isButton ? 0 : doubleClickMs);
      });
    window.addEventListener('pointermove', ({ clientY, buttons }) => {
      if (!this.pressed || buttons === 0) return;
      this.below = clientY - view.getBoundingClientRect().bottom;
      this.frame ||= requestAnimationFrame(() => this.markOn());
    });
    view.addEventListener('click', event => {
      const summary = (event.target as Element).closest('summary');
      if (!summary || event.defaultPrevented) return;
      event.preventDefault();
      // Whoever marks text in the summary wants to copy it.
      const selection = document.getSelection();
      if (selection && !selection.isCollapsed && summary.contains(selection.anchorNode)) return;
      // What the reader opens or folds stays under his eyes.
      this.pressed = null;
      const details = summary.parentElement as HTMLDetailsElement;
      keepPlace(view, summary, () => {
        details.open = !details.open;
      });
    });
    this.size.observe(view);
    button.addEventListener('click', () => {
      this.jump();
      jumped();
    });
  }

  /** Puts content into the view in the place of what it showed before, and goes to its end. */
  show(content: HTMLElement): void {
    if (this.content) this.size.unobserve(this.content);
    this.content?.remove();
    this.content = content;
    this.view.prepend(content);
    this.size.observe(content);
    this.jump();
  }

  /** New output came. */
  grown(): void {
    // Almost at the end counts as there, but the browser only follows who is quite there, or on his way from it.
    if (this.follow.output() && this.position < 0 && !this.scrolling && !this.pressed) this.jump();
    this.showButton();
  }

  jump(): void {
    this.follow.jumped();
    this.view.scrollTop = 0;
    this.position = 0;
    this.showButton();
  }

  /** Whoever has only clicked reads on at the end. */
  private release(): void {
    const wasAtBottom = this.pressed?.atBottom && !this.follow.atBottom;
    this.pressed = null;
    if (wasAtBottom && document.getSelection()!.isCollapsed) this.jump();
    this.showButton();
  }

  /** Whoever marks text beyond the lower edge goes on there. In a view that begins at its end no browser does that. */
  private markOn(): void {
    this.frame = 0;
    if (!this.pressed || this.below <= 0) return;
    this.view.scrollTop += Math.min(this.below, 40);
    this.frame = requestAnimationFrame(() => this.markOn());
  }

  private look(): void {
    // Whoever marks text at the end marks what he sees: it does not move on under the mouse. The browser alone would
    // now and then miss a line that comes right after the first.
    if (this.pressed?.row.isConnected && this.view.scrollTop === this.position)
      this.view.scrollTop += this.pressed.row.getBoundingClientRect().top - this.pressed.top;
    // The end may be a part of a pixel further on, where the browser would follow nothing.
    if (this.view.scrollTop > 0) this.view.scrollTop = 0;
    const { scrollTop, scrollHeight, clientHeight } = this.view;
    this.position = scrollTop;
    this.follow.moved(scrollHeight - clientHeight + scrollTop, scrollHeight, clientHeight);
    this.showButton();
  }

  private showButton(): void {
    if (this.pressed) return;
    const text = this.follow.button();
    this.button.hidden = text === null;
    if (text && this.button.textContent !== text) this.button.textContent = text;
  }
}
