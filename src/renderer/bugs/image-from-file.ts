/*
 * Turns a picked, pasted or captured picture into the type and data that a report holds, and any
 * failure into an error whose message can be shown to the user.
 */
import type { BugImage } from '../../shared/bug-report.ts';
import { koreanImageErrorTexts, maxImageFileBytes } from '../../shared/images.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { ImagePrepError } from '../images/drawing.ts';
import { prepared } from '../images/preparer.ts';

/** A picture as a report can hold it. What is wrong with it is the error's message. */
export async function bugImageFromFile(file: Blob): Promise<BugImage> {
  try {
    // Checked before the bytes are read, so an oversized file never gets into memory.
    if (file.size > maxImageFileBytes) throw new ImagePrepError('tooBig');
    const bytes = new Uint8Array(await file.arrayBuffer());
    const { mediaType, data } = await prepared({ bytes, for: 'report-unknown' });
    return { mimeType: mediaType, data };
  } catch (error) {
    // Whatever is not an `ImagePrepError`, such as a file that cannot be read, counts as broken.
    const problem = error instanceof ImagePrepError ? error.problem : 'broken';
    throw new Error(
      problem === 'broken'
        ? catalogText('desktop.win.bug.image.unreadable')
        : catalogText('desktop.win.bug.image.unusable', { why: koreanImageErrorTexts[problem] }),
    );
  }
}
