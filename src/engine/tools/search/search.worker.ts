import { parentPort } from 'node:worker_threads';
import { findFiles } from './find-files.ts';
import { grepFiles } from './grep-files.ts';
import type { SearchTask } from './tasks.ts';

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
