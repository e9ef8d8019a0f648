import { WorkerPool } from '../worker-pool.ts';
import type { Candidates } from './gather.ts';

/** Sorting the names of a large folder would hold up every stream of the engine. */
const workers = new WorkerPool<string>('mention-list.worker');
const limits = { limitMs: 600_000, tooSlow: 'listing the folder took too long' };

/** What the @ picker offers for a folder. */
export function listMentionCandidates(folder: string): Promise<Candidates> {
  return workers.run(folder, { session: folder, signal: new AbortController().signal, ...limits });
}
