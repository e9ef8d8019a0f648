import { parentPort } from 'node:worker_threads';
import { findFiles } from './find-files.ts';
import { grepFiles } from './grep-files.ts';
import type { SearchTask } from './tasks.ts';

// Otherwise Electron takes each archive of the user's for a folder, and keeps it open until it ends itself.
Object.assign(process, { noAsar: true });

parentPort!.on('message', (task: SearchTask) => parentPort!.postMessage(resultOf(task)));

function resultOf(task: SearchTask) {
  switch (task.kind) {
    case 'find':
      return findFiles(task);
    case 'grep':
      return grepFiles(task);
    case 'match':
      return new RegExp(task.expression).test(task.text);
  }
}
