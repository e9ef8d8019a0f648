import { koreanImageErrorTexts, maxImageFileBytes } from '../../../shared/images.ts';
import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { AttachedImage, ImageErrorCode } from '../../../shared/messages/fields.ts';
import type { PageRequest } from '../../../shared/messages/page-requests.ts';
import { ImagePrepError } from '../../images/drawing.ts';
import { imagePathFromText } from '../../images/image-paths.ts';
import { imageMark, type PendingImage, PendingImages } from '../../images/pending-images.ts';
import { prepareModelImage } from '../../images/prepare.ts';
import { imageAttachTexts } from '../../images/texts.ts';
import { newRunId } from '../runs.ts';
import { ImageStrip } from './image-strip.ts';
import { appendMention, mentionForPath, outsideFolderText } from './mentions.ts';

const pastedName = '붙여 넣은 이미지';

export type AttachmentsPage = {
  images: DesktopApi['images'];
  /** The shown session and its folder; null while nothing can be attached. */
  place(): AttachPlace | null;
  /** Asks for an image file; the answer comes to `attached`. */
  request(request: PageRequest<'image.attach'>): void;
  /** Keeps an image for a session that the user has left meanwhile. */
  keepFor(sessionId: string, image: PendingImage): void;
  /** Puts a text in the place of what is selected. */
  insert(text: string): void;
  textBefore(): string;
  changeText(change: (text: string) => string): void;
  notice(text: string, className: string): void;
  /** Pastes that are a text and nothing else. */
  paste(text: string): void;
};

export type AttachPlace = { sessionId: string; folder: string };

type Asked = { sessionId: string; done: ((image: PendingImage | null) => void) | null };

/** What the user gives along with his message: images, which go with it, and files, which it names. */
export class Attachments {
  private readonly page: AttachmentsPage;
  private readonly pending = new PendingImages();
  private readonly strip: ImageStrip;
  private readonly asked = new Map<string, Asked>();

  constructor(page: AttachmentsPage) {
    this.page = page;
    this.strip = new ImageStrip(({ n }) => page.changeText(text => this.drop(imageMark(n), text)));
  }

  /** The images whose marks stand in the text. */
  marked(text: string): PendingImage[] {
    return this.pending.sent(text);
  }

  isMark = (token: string): boolean => this.pending.all.some(({ n }) => imageMark(n) === token);

  /** Takes an image away, and gives the text without its mark. */
  drop = (mark: string, text: string): string => {
    const image = this.pending.all.find(({ n }) => imageMark(n) === mark);
    if (image) this.pending.remove(image.n);
    this.strip.show(this.pending.all);
    return text.replaceAll(mark, '');
  };

  clear(): void {
    this.pending.clear();
    this.strip.show([]);
  }

  /** Takes images back beside those that wait, and gives the text with the marks they have now. */
  takeBack(text: string, images: readonly PendingImage[]): string {
    const renamed = this.pending.takeBack(text, images);
    this.strip.show(this.pending.all);
    return renamed;
  }

  /** Attaches an image file without naming it in the text; null when that could not be done. */
  attachNamed(path: string): Promise<PendingImage | null> {
    return new Promise(resolve => this.ask(path, resolve));
  }

  forget({ n }: PendingImage): void {
    this.pending.remove(n);
    this.strip.show(this.pending.all);
  }

  attached({ requestId, name, image, error, denied }: PageOutput<'image.attached'>): void {
    const asked = this.asked.get(requestId);
    this.asked.delete(requestId);
    if (!asked) return;
    const { sessionId, done } = asked;
    if (denied) this.page.notice(imageAttachTexts.denied(name), 'error');
    else if (!image) this.fail(name, error ?? 'broken');
    if (!done) {
      if (image) this.add(sessionId, name, image);
    } else if (image && this.page.place()?.sessionId === sessionId) {
      done(this.pending.add(name, image));
      this.strip.show(this.pending.all);
    } else done(null);
  }

  /** Nobody answers any more. */
  engineStopped(): void {
    for (const { done } of this.asked.values()) done?.(null);
    this.asked.clear();
  }

  onPaste(event: ClipboardEvent): void {
    const { clipboardData } = event;
    if (!clipboardData || !this.page.place()) return;
    const images = [...clipboardData.files].filter(isImageFile);
    const text = clipboardData.getData('text/plain');
    if (images.length === 0 && text === '') return;
    event.preventDefault();
    const path = images.length > 0 ? null : imagePathFromText(text);
    if (images.length > 0) void this.addFiles(images, pastedName);
    else if (path) this.ask(path);
    else this.page.paste(text);
  }

  /** Images go with the message, other files are named in it. `unnamed` is for those that only the clipboard has. */
  async addFiles(files: readonly File[], unnamed?: string): Promise<void> {
    const paths = await Promise.all(files.map(file => this.page.images.pathOf(file)));
    const others: string[] = [];
    for (const [at, file] of files.entries()) {
      const path = paths[at]!;
      if (path) isImageFile(file) ? this.ask(path) : others.push(path);
      else if (isImageFile(file)) await this.addContent(file, unnamed ?? file.name);
      else this.fail(file.name, 'notImage');
    }
    await this.nameFiles(others);
  }

  /** Lets the user choose files of the session's folder. */
  async choose(): Promise<void> {
    const place = this.page.place();
    if (!place) return;
    const paths = await this.page.images.pick(place.folder);
    // He may have gone elsewhere meanwhile.
    if (this.page.place()?.sessionId !== place.sessionId) return;
    const images = paths.filter(path => /\.(?:png|jpe?g|gif|webp)$/i.test(path));
    for (const path of images) this.ask(path);
    await this.nameFiles(paths.filter(path => !images.includes(path)));
  }

  private ask(path: string, done: Asked['done'] = null): void {
    const place = this.page.place();
    if (!place) {
      done?.(null);
      return;
    }
    const { sessionId, folder } = place;
    const requestId = newRunId();
    this.asked.set(requestId, { sessionId, done });
    this.page.request({ type: 'image.attach', requestId, sessionId, cwd: folder, path });
  }

  private async nameFiles(paths: string[]): Promise<void> {
    if (paths.length === 0) return;
    const kinds = await this.page.images.kinds(paths);
    const folder = this.page.place()?.folder;
    if (folder === undefined) return;
    const mentions = paths.map((path, at) => {
      const isFolder = kinds[at] ?? null;
      return isFolder === null ? null : mentionForPath(path, isFolder, folder);
    });
    const named = mentions.filter(mention => mention !== null).join('');
    if (named) this.page.insert(appendMention(named, this.page.textBefore()));
    const left = paths.filter((_, at) => mentions[at] === null).map(path => path.split(/[\\/]/).at(-1)!);
    if (left.length > 0) this.page.notice(outsideFolderText(left), 'error');
  }

  private async addContent(file: File, name: string): Promise<void> {
    if (file.size > maxImageFileBytes) return this.fail(name, 'tooBig');
    const { sessionId } = this.page.place()!;
    try {
      this.add(sessionId, name, await prepareModelImage(new Uint8Array(await file.arrayBuffer())));
    } catch (error) {
      this.fail(name, error instanceof ImagePrepError ? error.problem : 'broken');
    }
  }

  private add(sessionId: string, name: string, image: AttachedImage): void {
    if (this.page.place()?.sessionId !== sessionId) {
      this.page.keepFor(sessionId, { n: 1, name, image });
      return;
    }
    this.page.insert(imageMark(this.pending.add(name, image).n));
    this.strip.show(this.pending.all);
  }

  private fail(name: string, problem: ImageErrorCode): void {
    this.page.notice(imageAttachTexts.failed(name, koreanImageErrorTexts[problem]), 'error');
  }
}

const isImageFile = ({ type, name }: File) =>
  type.startsWith('image/') || /\.(?:png|jpe?g|gif|webp)$/i.test(name);
