import { parentPort } from 'node:worker_threads';
import { gatherCandidates } from './gather.ts';

parentPort!.on('message', async (folder: string) => parentPort!.postMessage(await gatherCandidates(folder)));
