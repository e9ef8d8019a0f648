/*
 * Turns each posted page task into text on a worker thread.
 */
import { parentPort } from 'node:worker_threads';
import { type PageTask, pageText } from './page-text.ts';

parentPort!.on('message', (task: PageTask) => parentPort!.postMessage(pageText(task)));
