// Packs the documents of workflow-pack/ into the one file from which the engine reads them.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { cacheFolder, root } from './prepare.mjs';

/** `bundle` makes a program of a source file and gives its place. */
export async function packWorkflow(bundle, folder) {
  const program = await bundle('src/engine/workflow/pack/seal.ts', cacheFolder('workflow-pack'));
  const { makePackRecord, readPackSources } = (await import(pathToFileURL(program).href)).default;
  const record = makePackRecord(readPackSources(join(root, 'workflow-pack')));
  writeFileSync(join(folder, 'workflow-pack.json'), JSON.stringify(record));
}
