/*
 * Draws the pending images of a message as a row of chips, followed by a note that can be shown or
 * hidden. Each call of `show` gets the full list, takes known chips from a cache and touches the
 * page only when the row differs. A remove button only reports its image to the callback; the chip
 * goes when `show` is next called without that image.
 */
import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import { imageMark, type PendingImage } from '../../images/pending-images.ts';
import { imageDataUrl, pendingImageLabel } from '../../images/texts.ts';

/** The images that go with the message, each with a button that takes it away. */
export class ImageStrip {
  private readonly element = requireElement('image-strip');
  private readonly remove: (image: PendingImage) => void;
  /** A large picture takes its time to draw. */
  private readonly chips = new WeakMap<PendingImage, { label: string; chip: HTMLElement }>();
  private readonly note = makeElement('span', 'muted', '준비되면 보냅니다');

  constructor(remove: (image: PendingImage) => void) {
    this.remove = remove;
  }

  show(images: readonly PendingImage[]): void {
    const chips = images.map(image => this.chip(image));
    // Compares the elements themselves, which works because `chip` returns the same one while the
    // label is unchanged. The note is the extra child: two images make three children, so a
    // removed last image is noticed too.
    const isShown = chips.every((chip, at) => this.element.children[at] === chip);
    if (isShown && this.element.childElementCount === chips.length + 1) return;
    this.element.hidden = images.length === 0;
    this.element.replaceChildren(...chips, this.note);
  }

  /** The message goes out by itself as soon as they are prepared. */
  hold(held: boolean): void {
    this.note.hidden = !held;
  }

  private chip(item: PendingImage): HTMLElement {
    const label = pendingImageLabel(item);
    const known = this.chips.get(item);
    // The cache goes by object identity, and a changed label builds a new chip, picture included.
    if (known?.label === label) return known.chip;
    const remove = makeButton('quiet', '×', () => this.remove(item));
    remove.title = `${imageMark(item.n)} 빼기`;
    const chip = makeElement('span', 'image-chip chip');
    chip.append(pictureOf(item), makeElement('span', '', label), remove);
    this.chips.set(item, { label, chip });
    return chip;
  }
}

function pictureOf({ name, image }: PendingImage): HTMLElement {
  if (!image) return makeElement('span', 'dot working');
  const picture = makeElement('img');
  picture.src = imageDataUrl(image);
  picture.alt = name;
  return picture;
}
