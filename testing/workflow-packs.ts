import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { loadWorkflowPack, type WorkflowPackRecord } from '../src/engine/workflow/pack/load.ts';
import type { WorkflowPack } from '../src/engine/workflow/pack/pack.ts';
import { makePackRecord, type PackSources, readPackSources } from '../src/engine/workflow/pack/seal.ts';

const folder = join(dirname(dirname(fileURLToPath(import.meta.url))), 'workflow-pack');

/** The documents that the application ships; a test may change its copy before it packs them. */
export const packSources = (): PackSources => readPackSources(folder);

export const replaceText = (
  files: Map<string, Uint8Array>,
  path: string,
  old: string,
  text: string,
): void => {
  const before = Buffer.from(files.get(path)!).toString('utf8');
  if (!before.includes(old)) throw new Error(`${path} does not hold ${old}`);
  files.set(path, Buffer.from(before.replace(old, () => text)));
};

/** The next build's pack, +oru.4: of what projects receive, one file has changed, one is new and one is gone. */
export function nextPackRecord(): WorkflowPackRecord {
  const sources = packSources();
  const { documents, corrections } = sources;
  replaceText(documents, '.gitlab/merge_request_templates/default.md', '## Why', '## Why now');
  documents.set('development/decisions.md', Buffer.from('# Decisions\n\nThe newest stands first.\n'));
  documents.delete('development/guide.md');
  replaceText(corrections, 'corrections.json', '"revision": 3', '"revision": 4');
  return makePackRecord(sources);
}

export const openedPack = ({ blob, meta, a, b }: WorkflowPackRecord): WorkflowPack =>
  loadWorkflowPack(Buffer.from(blob, 'base64'), meta, Buffer.from(a, 'base64'), Uint8Array.from(b));

/** Puts a pack where an engine looks for it: beside its program. */
export const writePackFile = (programFolder: string, record: WorkflowPackRecord): string => {
  const file = join(programFolder, 'workflow-pack.json');
  writeFileSync(file, JSON.stringify(record));
  return file;
};
