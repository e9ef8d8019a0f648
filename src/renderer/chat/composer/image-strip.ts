import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import { imageMark, type PendingImage } from '../../images/pending-images.ts';
import { imageDataUrl, pendingImageLabel } from '../../images/texts.ts';

/** The images that go with the message, each with a button that takes it away. */
export class ImageStrip {
  private readonly element = requireElement('image-strip');
  private readonly remove: (image: PendingImage) => void;
  /** A large picture takes its time to draw. */
  private readonly chips = new WeakMap<PendingImage, HTMLElement>();

  constructor(remove: (image: PendingImage) => void) {
    this.remove = remove;
  }

  show(images: readonly PendingImage[]): void {
    this.element.hidden = images.length === 0;
    this.element.replaceChildren(...images.map(image => this.chips.get(image) ?? this.chip(image)));
  }

  private chip(item: PendingImage): HTMLElement {
    const picture = makeElement('img');
    picture.src = imageDataUrl(item.image);
    picture.alt = item.name;
    const remove = makeButton('quiet', '×', () => this.remove(item));
    remove.title = `${imageMark(item.n)} 빼기`;
    const chip = makeElement('span', 'image-chip chip');
    chip.append(picture, makeElement('span', '', pendingImageLabel(item)), remove);
    this.chips.set(item, chip);
    return chip;
  }
}
