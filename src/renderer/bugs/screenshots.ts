import { type BugImage, bugReportImagesMax } from '../../shared/bug-report.ts';
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { fromBase64 } from '../images/drawing.ts';
import { bugImageFromFile } from './image-from-file.ts';

/** Adds pictures for as long as there is room. The last problem is told once all were tried. */
export async function addImages(images: BugImage[], files: readonly Blob[]): Promise<void> {
  let problem: unknown = null;
  for (const file of files) {
    if (images.length >= bugReportImagesMax) {
      throw new Error(catalogText('desktop.win.bug.imagesMax', { max: bugReportImagesMax }));
    }
    await bugImageFromFile(file).then(
      image => images.push(image),
      error => {
        problem = error;
      },
    );
  }
  if (problem) throw problem;
}

const nextFrame = () => new Promise(done => requestAnimationFrame(done));

/** A picture of the window as it is without its dialogs. */
export async function captureWindow(capture: DesktopApi['captureWindow']): Promise<Blob> {
  const { classList } = document.body;
  classList.add('capturing');
  try {
    await nextFrame();
    await nextFrame();
    // What is drawn is not on the screen yet.
    await new Promise(done => setTimeout(done, 50));
    const picture = await capture().catch(() => null);
    if (picture === null) throw new Error(catalogText('desktop.win.bug.captureFailed'));
    return new Blob([fromBase64(picture)], { type: 'image/png' });
  } finally {
    classList.remove('capturing');
  }
}

/** The pictures of a report, each with a button that takes it out unless it is too late for that. */
export function thumbnails(
  images: readonly BugImage[],
  remove?: { disabled: boolean; action(image: BugImage): void },
): HTMLElement[] {
  return images.map((image, at) => {
    const { mimeType, data } = image;
    const picture = makeElement('img');
    picture.src = `data:${mimeType};base64,${data}`;
    picture.alt = catalogText('desktop.win.bug.shotAlt', { n: at + 1 });
    const kibibytes = Math.ceil((data.length * 3) / 4 / 1_024);
    const caption = makeElement('figcaption', 'line muted');
    caption.append(`${mimeType.replace('image/', '').toUpperCase()} · ${kibibytes} KiB`);
    if (remove) {
      const button = makeButton('quiet apart', catalogText('desktop.win.bug.remove'), () =>
        remove.action(image),
      );
      button.disabled = remove.disabled;
      caption.append(button);
    }
    const frame = makeElement('div', 'frame');
    frame.append(picture);
    const shot = makeElement('figure');
    shot.append(frame, caption);
    return shot;
  });
}
