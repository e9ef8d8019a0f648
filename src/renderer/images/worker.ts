import { ImagePrepError } from './drawing.ts';
import { prepareImage } from './prepare.ts';
import type { PrepAnswer, PrepOrder } from './preparer.ts';

// A photo takes as long as several keys: so this is a program of its own beside the page.
addEventListener('message', async ({ data }: MessageEvent<PrepOrder>) => {
  const answer = (result: Omit<PrepAnswer, 'id'>) => postMessage({ id: data.id, ...result });
  try {
    answer({ image: await prepareImage(data) });
  } catch (error) {
    answer({ problem: error instanceof ImagePrepError ? error.problem : 'broken' });
  }
});
