import { koreanImageErrorTexts, maxImageFileBytes } from '../../../shared/images.ts';
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { AttachedImage, ImageErrorCode } from '../../../shared/messages/fields.ts';
import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import { ImagePrepError } from '../../images/drawing.ts';
import { imagePathFromText } from '../../images/image-paths.ts';
import { imageMark, type PendingImage, PendingImages, removeImageMark } from '../../images/pending-images.ts';
import { prepareModelImage } from '../../images/prepare.ts';
import { imageAttachTexts, imageDataUrl, pendingImageLabel } from '../../images/texts.ts';

const pastedName = '붙여 넣은 이미지';

export type AttachmentsPage = {
  /** False while there is nothing to attach to. */
  usable(): boolean;
  /** Asks for an image file; the answer comes to `attached`. */
  attachPath(path: string): string;
  insert(text: string): void;
  changeText(change: (text: string) => string): void;
  notice(text: string, className: string): void;
};

/** The images that go with the message in the prompt box. */
export class Attachments {
  private readonly page: AttachmentsPage;
  private readonly pending = new PendingImages();
  private readonly strip = requireElement('image-strip');
  private readonly asked = new Set<string>();

  constructor(page: AttachmentsPage) {
    this.page = page;
    const box = requireElement('prompt');
    box.addEventListener('paste', event => this.onPaste(event));
    const area = requireElement('composer-pane');
    document.addEventListener('dragover', event => {
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      const inside = area.contains(event.target as Node) && page.usable();
      event.dataTransfer.dropEffect = inside ? 'copy' : 'none';
      area.classList.toggle('drop-target', inside);
    });
    document.addEventListener('dragleave', event => {
      if (!event.relatedTarget) area.classList.remove('drop-target');
    });
    document.addEventListener('drop', event => {
      const files = event.dataTransfer?.files;
      if (!files?.length) return;
      event.preventDefault();
      area.classList.remove('drop-target');
      if (!area.contains(event.target as Node) || !page.usable()) return;
      for (const file of files) void this.addFile(file, file.name);
    });
  }

  /** The images whose marks stand in the text. */
  marked(text: string): PendingImage[] {
    return this.pending.sent(text);
  }

  clear(): void {
    this.pending.clear();
    this.draw();
  }

  /** Takes images back beside those that wait, and gives the text with the marks they have now. */
  takeBack(text: string, images: readonly PendingImage[]): string {
    const renamed = this.pending.takeBack(text, images);
    this.draw();
    return renamed;
  }

  attached({ requestId, name, image, error, denied }: PageOutput<'image.attached'>): void {
    if (!this.asked.delete(requestId)) return;
    if (denied) this.page.notice(imageAttachTexts.denied(name), 'error');
    else if (image) this.add(name, image);
    else this.fail(name, error ?? 'broken');
  }

  private onPaste(event: ClipboardEvent) {
    const { clipboardData } = event;
    if (!clipboardData || !this.page.usable()) return;
    const images = [...clipboardData.files].filter(isImageFile);
    const path = images.length > 0 ? null : imagePathFromText(clipboardData.getData('text/plain'));
    if (images.length === 0 && !path) return;
    event.preventDefault();
    for (const file of images) void this.addFile(file, pastedName);
    if (path) this.asked.add(this.page.attachPath(path));
  }

  private async addFile(file: File, name: string) {
    if (!isImageFile(file)) this.fail(name, 'notImage');
    else if (file.size > maxImageFileBytes) this.fail(name, 'tooBig');
    else {
      try {
        this.add(name, await prepareModelImage(new Uint8Array(await file.arrayBuffer())));
      } catch (error) {
        this.fail(name, error instanceof ImagePrepError ? error.problem : 'broken');
      }
    }
  }

  private add(name: string, image: AttachedImage) {
    this.page.insert(imageMark(this.pending.add(name, image).n));
    this.draw();
  }

  private fail(name: string, problem: ImageErrorCode) {
    this.page.notice(imageAttachTexts.failed(name, koreanImageErrorTexts[problem]), 'error');
  }

  private draw() {
    const items = this.pending.all;
    this.strip.hidden = items.length === 0;
    this.strip.replaceChildren(
      ...items.map(item => {
        const picture = makeElement('img');
        picture.src = imageDataUrl(item.image);
        picture.alt = item.name;
        const remove = makeButton('quiet', '×', () => {
          this.pending.remove(item.n);
          this.page.changeText(text => removeImageMark(text, item.n));
          this.draw();
        });
        remove.title = `${imageMark(item.n)} 빼기`;
        const chip = makeElement('span', 'image-chip chip');
        chip.append(picture, makeElement('span', '', pendingImageLabel(item)), remove);
        return chip;
      }),
    );
  }
}

const isImageFile = ({ type, name }: File) =>
  type.startsWith('image/') || /\.(?:png|jpe?g|gif|webp)$/i.test(name);
