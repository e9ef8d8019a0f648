import { isComposing, requireElement } from '../../dom/elements.ts';

/** Shows where the pane is, and takes where the user wants to go. */
export class AddressField {
  private readonly field = requireElement<HTMLInputElement>('browser-address');
  private address = '';
  /** The user is typing: what he has written stays. */
  private edited = false;
  /** The user has sent what stands there, and nothing has come of it yet. */
  private sent = false;

  constructor(go: (typed: string) => void) {
    const { field } = this;
    new ResizeObserver(() => this.showName()).observe(field);
    field.addEventListener('input', () => {
      this.edited = true;
    });
    field.addEventListener('focus', () => field.select());
    field.addEventListener('keydown', event => {
      if (event.key !== 'Escape' || isComposing(event)) return;
      event.preventDefault();
      this.reset();
      field.blur();
    });
    requireElement('browser-bar').addEventListener('submit', event => {
      event.preventDefault();
      const typed = field.value.trim();
      if (!typed) return;
      this.edited = false;
      this.sent = true;
      go(typed);
      field.blur();
    });
  }

  focus(): void {
    this.field.focus();
  }

  show(address: string, loading: boolean): void {
    // What cannot be opened stays, to be mended.
    if (this.sent && !loading && address === this.address) return;
    this.sent = false;
    this.address = address;
    if (!this.edited || document.activeElement !== this.field) this.reset();
  }

  /** Forgets what was typed. */
  reset(): void {
    this.edited = false;
    this.sent = false;
    this.field.value = this.address;
    this.field.title = this.address;
    this.showName();
  }

  /** Of a path that is too long the name at its end says most. */
  private showName() {
    if (!/^https?:/i.test(this.address)) this.field.scrollLeft = this.field.scrollWidth;
  }
}
