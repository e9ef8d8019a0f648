/*
 * Turns a path from the prompt into an image.attached answer that holds either the image with a
 * label of its source, a denial, or an error. The path is made absolute first, then checked, and
 * only then loaded. Load failures are returned in the answer instead of thrown.
 */
import { join, relative } from 'node:path';
import { ImageFailure } from '../../shared/errors.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import { isInside, resolvePath } from '../../shared/paths.ts';
import { realPathOf, storedPath } from '../places/paths.ts';
import { loadImageFile } from '../tools/files/images.ts';
import type { PrepareImage } from '../tools/types.ts';

/** An image file that the user names for a prompt, made fit for the model. */
export async function attachImage(
  { requestId, path }: PageRequest<'image.attach'>,
  { folder, home, denied, prepareImage }: AttachImageContext,
): Promise<PageOutput<'image.attached'>> {
  // Cuts off two characters, the tilde and its separator: "~/a.png" becomes a.png under home. A
  // name such as "~kim/a.png" is left as it is.
  const named = /^~[\\/]/.test(path) ? join(home, path.slice(2)) : path;
  const file = storedPath(resolvePath(folder, named));
  const answer = {
    type: 'image.attached',
    requestId,
    name: file.split(/[\\/]/).at(-1) ?? '',
    image: null,
    error: null,
    denied: false,
  } as const;
  // Both names are checked, so a link with a permitted name is still denied when its target is.
  // Without a real path the name itself is checked twice.
  const real = realPathOf(file) ?? file;
  if (denied(file) || denied(real)) return { ...answer, denied: true };
  try {
    const image = await loadImageFile(file, prepareImage);
    // Inside the folder the label is the relative path with forward slashes; elsewhere it is just
    // the file name, so the full path is not in it.
    const source = isInside(folder, file)
      ? JSON.stringify(relative(folder, file).replaceAll('\\', '/'))
      : `${JSON.stringify(answer.name)}, outside the working folder`;
    return { ...answer, image: { ...image, source } };
  } catch (error) {
    return { ...answer, error: error instanceof ImageFailure ? error.problem : 'unreadable' };
  }
}

export type AttachImageContext = {
  folder: string;
  home: string;
  denied: (path: string) => boolean;
  prepareImage: PrepareImage | null;
};
