import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { fromBase64, ImagePrepError } from './drawing.ts';
import { prepareBugReportImage, prepareModelImage } from './prepare.ts';

/** The page is the only program with an image decoder, so it prepares images for the engine as well. */
export function answerImagePrep({ onPrep, prepped }: DesktopApi['images']): void {
  onPrep(async (id, data, bug) => {
    try {
      const bytes = fromBase64(data);
      prepped(id, await (bug ? prepareBugReportImage(bytes) : prepareModelImage(bytes)), null);
    } catch (error) {
      prepped(id, null, error instanceof ImagePrepError ? error.problem : 'broken');
    }
  });
}
