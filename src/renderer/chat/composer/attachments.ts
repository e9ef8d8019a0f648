import { koreanImageErrorTexts, maxImageFileBytes } from '../../../shared/images.ts';
import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { AttachedImage, ImageErrorCode } from '../../../shared/messages/fields.ts';
import { isValidRequest, type PageRequest } from '../../../shared/messages/page-requests.ts';
import { putText } from '../../dom/copy.ts';
import { requireElement } from '../../dom/elements.ts';
import { iconElement } from '../../dom/icons.ts';
import { ImagePrepError } from '../../images/drawing.ts';
import { copiedText, holdsText, imagePathFromText } from '../../images/pasted.ts';
import { imageMark, imageNumbersIn, type PendingImage, PendingImages } from '../../images/pending-images.ts';
import { prepared } from '../../images/preparer.ts';
import { imageAttachTexts } from '../../images/texts.ts';
import { newId } from '../new-id.ts';
import { newMessage, type SentMessage } from '../session-state.ts';
import type { Composer } from './composer.ts';
import { takeDrops } from './drop-area.ts';
import { ImageStrip } from './image-strip.ts';
import { appendMention, mentionForPath, outsideFolderText } from './menus/mentions.ts';
import type { PasteTokens } from './paste-tokens.ts';

const noSuchFile = { type: 'image.attached', image: null, error: 'notFound', denied: false } as const;
const pastedName = '붙여 넣은 이미지';
/** What was copied in the box, as it stood there. */
const asWritten = 'application/x-oru-message';

export type AttachPlace = { sessionId: string; folder: string };

/** Knows for which session the box stands. It may be another one when something is ready to be put into it. */
export type BoxKeeper = {
  /** Where the message in the box goes; null while it cannot go anywhere. */
  readonly place: AttachPlace | null;
  /** The user has sent something there that waits: in the run, or for its service. */
  readonly hasWaiting: boolean;
  /** The sessions whose message goes out as soon as its images are prepared. */
  readonly held: Set<string>;
  /** Keeps for a session that the user has left meanwhile what belongs into its box. */
  keepFor(sessionId: string, message: SentMessage): void;
  /** An image that belongs into such a box does not come: a text takes the place of its mark. */
  replaceKept(image: PendingImage, text: string): void;
  /** Says in the conversation of a session what went wrong: now, or when it is shown again. */
  tell(sessionId: string, text: string): void;
};

export type AttachmentsPage = {
  images: DesktopApi['images'];
  /** Asks for an image file; the answer comes to `attached`. */
  request(request: PageRequest<'image.attach'>): void;
  composer: Composer;
  pastes: PasteTokens;
  drafts: BoxKeeper;
};

type Asked = {
  sessionId: string;
  /** Its mark stands in the message already. */
  pending?: PendingImage;
  done?: (image: PendingImage | null) => void;
  /** The text that named the image. Without such a file it is a text like any other. */
  pasted?: string;
};

/** What the user gives along with his message: images, which go with it, and files, which it names. */
export class Attachments {
  private readonly page: AttachmentsPage;
  private readonly pending = new PendingImages();
  private readonly strip: ImageStrip;
  private readonly button = requireElement<HTMLButtonElement>('attach-image');
  private readonly asked = new Map<string, Asked>();
  private readonly preparing = new Set<PendingImage>();
  /** Each looks whether what it waits for is prepared. */
  private readonly waits = new Set<() => void>();

  constructor(page: AttachmentsPage) {
    this.page = page;
    this.strip = new ImageStrip(image => this.drop(image));
    const box = requireElement('prompt');
    box.addEventListener('paste', event => this.onPaste(event));
    for (const type of ['copy', 'cut'] as const) box.addEventListener(type, event => this.onCopy(event));
    box.addEventListener('input', () => this.draw());
    takeDrops(requireElement('composer-pane'), {
      usable: () => this.place !== null,
      drop: files => void this.addFiles(files),
    });
    this.button.append(iconElement('paperclip', 18));
    this.button.addEventListener('click', () => void this.choose());
  }

  /** `held`: the message goes out as soon as its images are prepared. */
  enable(on: boolean, held: boolean): void {
    this.button.disabled = !on;
    this.strip.hold(held);
  }

  /** The images whose marks stand in the text. */
  marked(text: string): PendingImage[] {
    return this.pending.sent(text);
  }

  /** Shows what the message in the box takes along: an image whose mark is taken back comes again with Ctrl+Z. */
  draw(): void {
    this.strip.show(this.marked(this.page.composer.text));
  }

  /** Settles when none of them is being prepared any more. */
  prepared(images: readonly PendingImage[]): Promise<void> {
    return new Promise(done => {
      const look = () => {
        if (images.some(image => this.preparing.has(image))) return;
        this.waits.delete(look);
        done();
      };
      this.waits.add(look);
      look();
    });
  }

  isMark = (token: string): boolean => this.pending.all.some(({ n }) => imageMark(n) === token);

  /** Takes an image out of the message, from which it goes with its mark. */
  private drop(image: PendingImage): void {
    const { composer } = this.page;
    const mark = imageMark(image.n);
    composer.focus();
    for (const _ of composer.text.split(mark).slice(1)) composer.replace(mark, '');
    // It comes again with Ctrl+Z, unless the message is on its way, which waits for it no longer.
    if (!composer.locked) return;
    this.pending.remove(image.n);
    this.ended(image);
  }

  /** A text that is `left` in the box keeps its images. */
  clear(left = ''): void {
    this.pending.clear(left);
    this.draw();
  }

  /** An earlier prompt has lost its images: its marks would stand for those of the next message. */
  unmarked(text: string): string {
    return [...imageNumbersIn(text)].reduce((rest, n) => rest.replaceAll(imageMark(n), ''), text);
  }

  /** Takes images back beside those that wait, and gives the text with the marks they have now. */
  takeBack(text: string, images: readonly PendingImage[]): string {
    const renamed = this.pending.takeBack(text, images);
    this.draw();
    return renamed;
  }

  /** Attaches an image file without naming it in the text; null when that could not be done. */
  attachNamed(path: string): Promise<PendingImage | null> {
    const place = this.page.drafts.place;
    return place ? new Promise(done => this.ask(place, path, { done })) : Promise.resolve(null);
  }

  forget(image: PendingImage): void {
    // The images of another session may have the same numbers.
    if (this.pending.all.includes(image)) this.pending.remove(image.n);
    this.draw();
  }

  attached({ requestId, name, image, error, denied }: PageOutput<'image.attached'>): void {
    const asked = this.asked.get(requestId);
    this.asked.delete(requestId);
    // The user may have taken it away meanwhile.
    if (!asked || (asked.pending && !this.preparing.has(asked.pending))) return;
    const { sessionId, pending, done, pasted } = asked;
    if (pending && pasted && error === 'notFound') {
      this.lose(pending, this.page.pastes.add(pasted));
      return;
    }
    if (denied) this.page.drafts.tell(sessionId, imageAttachTexts.denied(name));
    else if (!image) this.fail(sessionId, name, error ?? 'broken');
    if (pending) this.finish(sessionId, pending, image, name);
    else if (image && this.isAt(sessionId)) {
      done?.(this.pending.add(name, image));
      this.draw();
    } else done?.(null);
  }

  /** Nobody answers any more. */
  engineStopped(): void {
    for (const { pending, pasted = '', done } of this.asked.values()) {
      if (pending) this.lose(pending, pasted);
      done?.(null);
    }
    this.asked.clear();
  }

  private onPaste(event: ClipboardEvent): void {
    const { clipboardData } = event;
    const { place } = this;
    if (!clipboardData || !place) return;
    const pictures = [...clipboardData.files].filter(isImageFile);
    const images = pictures.length > 0 && holdsText(clipboardData) ? [] : pictures;
    const text = copiedText(clipboardData);
    event.preventDefault();
    const path = images.length > 0 ? null : imagePathFromText(text);
    if (images.length > 0) void this.addFiles(images, pastedName);
    else if (path) this.ask(place, path, { pending: this.expect(nameOf(path)), pasted: text });
    else if (text) {
      const { pastes, composer } = this.page;
      const written = clipboardData.getData(asWritten);
      const isOurs = pastes.expand(written) === text.replaceAll('\r\n', '\n');
      composer.insert(isOurs ? pastes.copy(written) : pastes.add(text));
    }
    // As if they were dropped.
    else if (pictures.length === 0) void this.addFiles([...clipboardData.files]);
  }

  /**
   * The mark of a long paste says nothing elsewhere, nor here once its message has gone out. What the user has written
   * himself is no paste when he puts it elsewhere.
   */
  private onCopy(event: ClipboardEvent): void {
    const { value, selectionStart, selectionEnd } = event.target as HTMLTextAreaElement;
    const written = value.slice(selectionStart, selectionEnd);
    if (!written) return;
    event.preventDefault();
    putText(event.clipboardData!, this.page.pastes.expand(written));
    event.clipboardData!.setData(asWritten, written);
    if (event.type === 'cut' && !this.page.composer.locked) document.execCommand('delete');
  }

  /** Where something can be added to the message now. One that is on its way is not changed. */
  private get place(): AttachPlace | null {
    return this.page.composer.locked ? null : this.page.drafts.place;
  }

  /** Images go with the message, other files are named in it. `unnamed` is for those that only the clipboard has. */
  private async addFiles(files: readonly File[], unnamed?: string): Promise<void> {
    const { place } = this;
    if (!place) return;
    // Before anything else is waited for: the message must not go without them.
    const images = new Map(
      files.filter(isImageFile).map(file => [file, this.expect(unnamed ?? nameOf(file.name))]),
    );
    const paths = await Promise.all(files.map(file => this.page.images.pathOf(file)));
    const others: string[] = [];
    for (const [at, file] of files.entries()) {
      const path = paths[at]!;
      const pending = images.get(file);
      if (path && pending) {
        images.delete(file);
        this.ask(place, path, { pending });
      } else if (path) others.push(path);
      else if (!pending) this.fail(place.sessionId, file.name, 'notImage');
    }
    await this.nameFiles(place, others);
    for (const [file, pending] of images) await this.prepare(place.sessionId, file, pending);
  }

  /** Lets the user choose files of the session's folder. */
  private async choose(): Promise<void> {
    const { place } = this;
    if (!place) return;
    const paths = await this.page.images.pick(place.folder);
    // He may have gone elsewhere meanwhile.
    if (this.place?.sessionId !== place.sessionId) return;
    const images = paths.filter(path => /\.(?:png|jpe?g|gif|webp)$/i.test(path));
    for (const path of images) this.ask(place, path, { pending: this.expect(nameOf(path)) });
    await this.nameFiles(
      place,
      paths.filter(path => !images.includes(path)),
    );
  }

  private isAt(sessionId: string): boolean {
    return this.page.drafts.place?.sessionId === sessionId;
  }

  private ask({ sessionId, folder }: AttachPlace, path: string, then: Omit<Asked, 'sessionId'>): void {
    const requestId = newId();
    this.asked.set(requestId, { sessionId, ...then });
    const request = { type: 'image.attach', requestId, sessionId, cwd: folder, path } as const;
    if (isValidRequest(request)) this.page.request(request);
    // No file has such a name, and nobody would answer.
    else this.attached({ ...noSuchFile, requestId, name: path.slice(-100) });
  }

  private async nameFiles({ sessionId, folder }: AttachPlace, paths: string[]): Promise<void> {
    if (paths.length === 0) return;
    const kinds = await this.page.images.kinds(paths);
    const mentions = paths.map((path, at) => {
      const isFolder = kinds[at] ?? null;
      return isFolder === null ? null : mentionForPath(path, isFolder, folder);
    });
    const named = mentions.filter(mention => mention !== null).join('');
    if (named && this.isAt(sessionId))
      this.page.composer.insert(appendMention(named, this.page.composer.textBefore));
    else if (named) this.page.drafts.keepFor(sessionId, newMessage({ text: named }));
    const left = paths.filter((_, at) => mentions[at] === null).map(nameOf);
    if (left.length > 0) this.page.drafts.tell(sessionId, outsideFolderText(left));
  }

  private async prepare(sessionId: string, file: File, pending: PendingImage): Promise<void> {
    let image: AttachedImage | null = null;
    if (!this.preparing.has(pending)) return;
    try {
      if (file.size > maxImageFileBytes) throw new ImagePrepError('tooBig');
      const bytes = new Uint8Array(await file.arrayBuffer());
      image = await prepared({ bytes, for: 'model' });
    } catch (error) {
      if (!this.preparing.has(pending)) return;
      this.fail(sessionId, pending.name, error instanceof ImagePrepError ? error.problem : 'broken');
    }
    this.finish(sessionId, pending, image);
  }

  /** Its mark stands in the text from now on, whatever is written until it is prepared. */
  private expect(name: string): PendingImage {
    const pending = this.pending.add(name, null);
    this.preparing.add(pending);
    this.page.composer.insert(imageMark(pending.n));
    this.draw();
    return pending;
  }

  private finish(
    sessionId: string,
    pending: PendingImage,
    image: AttachedImage | null,
    name = pending.name,
  ): void {
    if (image) {
      Object.assign(pending, { image, name });
      this.ended(pending);
      return;
    }
    // The user decides whether the message goes without it.
    this.page.drafts.held.delete(sessionId);
    this.lose(pending, '');
  }

  /** A text stands where it was to come. */
  private lose(pending: PendingImage, text: string): void {
    if (this.pending.all.includes(pending)) {
      this.page.composer.replace(imageMark(pending.n), text);
      this.pending.remove(pending.n);
    } else this.page.drafts.replaceKept(pending, text);
    this.ended(pending);
  }

  private ended(image: PendingImage): void {
    this.preparing.delete(image);
    this.draw();
    for (const look of this.waits) look();
  }

  private fail(sessionId: string, name: string, problem: ImageErrorCode): void {
    this.page.drafts.tell(sessionId, imageAttachTexts.failed(name, koreanImageErrorTexts[problem]));
  }
}

const nameOf = (path: string) => path.split(/[\\/]/).at(-1)!;

const isImageFile = ({ type, name }: File) =>
  type.startsWith('image/') || /\.(?:png|jpe?g|gif|webp)$/i.test(name);
