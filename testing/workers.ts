import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { workerPrograms } from '../src/engine/worker-pool.ts';

/** For tests, which run from source: builds the workers' programs, and gives the function that removes them. */
export function buildWorkers(entryPoints = ['src/engine/tools/search/search.worker.ts']): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'oru-workers-'));
  buildSync({
    entryPoints,
    entryNames: '[name]',
    outdir: folder,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    logLevel: 'warning',
  });
  workerPrograms.folder = folder;
  return () => rmSync(folder, { recursive: true, force: true });
}
