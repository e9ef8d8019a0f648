import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { ImagePrepError } from './drawing.ts';
import { prepared } from './preparer.ts';

/** The page is the only program with an image decoder, so it prepares images for the engine as well. */
export function answerImagePrep({ onPrep, prepped }: DesktopApi['images']): void {
  onPrep(async (id, data, bug) => {
    try {
      prepped(id, await prepared({ bytes: data, for: bug ? 'report' : 'model' }), null);
    } catch (error) {
      prepped(id, null, error instanceof ImagePrepError ? error.problem : 'broken');
    }
  });
}
