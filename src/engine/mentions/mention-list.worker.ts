import { parentPort } from 'node:worker_threads';
import { gatherCandidates } from './gather.ts';

// As in searches: the archives of the user are files, and nothing keeps them open.
Object.assign(process, { noAsar: true });

parentPort!.on('message', async (folder: string) => parentPort!.postMessage(await gatherCandidates(folder)));
