import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { PlainRecord } from '../../../../shared/checks.ts';
import { recordIn } from '../../../../shared/loose-json.ts';
import { bindingPath, lockPath } from '../../checks/gate/seals.ts';
import { gitOutput } from '../../gitlab/git.ts';
import { InitializationRecordError, isPresent } from './record-rules.ts';

const requiredFiles = ['AGENTS.md', 'PROJECT-INITIALIZATION.md', 'BOOTSTRAP.md'];
const otherVariants = ['AGENTS-T1.md', 'AGENTS-T2.md', 'AGENTS-T3.md'];
const templateFolder = '.agent-workflow/development';
const outputFolders = ['product', 'dist'];

export type TreeRules = {
  /** The project is past its beginning: "product" and "dist" are its own, and it may have removed what it began with. */
  atWork?: boolean;
};

const isFile = async (folder: string, path: string) =>
  stat(join(folder, path)).then(
    entry => entry.isFile(),
    () => false,
  );

/** Whether the project holds what the record says. Fails with an `InitializationRecordError`. */
export async function checkTargetTree(record: PlainRecord, folder: string, rules?: TreeRules): Promise<void> {
  const root = await stat(folder).catch(() => null);
  if (!root?.isDirectory()) throw new InitializationRecordError(`root_missing:${folder}`);
  for (const path of rules?.atWork ? [] : requiredFiles) {
    if (!(await isFile(folder, path))) {
      throw new InitializationRecordError(`required_target_path_missing:${path}`);
    }
  }
  const forbidden = await forbiddenInTree(folder, rules);
  if (forbidden !== null) throw new InitializationRecordError(forbidden);

  const bootstrap = recordIn(record, 'bootstrap');
  if ((await isFile(folder, bindingPath)) !== isPresent(bootstrap.project_binding_present)) {
    throw new InitializationRecordError('project_binding_readback_mismatch');
  }
  if ((await isFile(folder, lockPath)) !== isPresent(bootstrap.resolved_lock_present)) {
    throw new InitializationRecordError('resolved_lock_readback_mismatch');
  }
}

/**
 * The code of the first file that belongs to the template and not into a project; null when there is none. What git
 * ignores is no part of the project.
 */
export async function forbiddenInTree(folder: string, { atWork }: TreeRules = {}): Promise<string | null> {
  const folders = atWork ? [templateFolder] : [templateFolder, ...outputFolders];
  const listing = ['ls-files', '-z', '--cached', '--others', '--exclude-standard', '--'];
  const listed = await gitOutput(folder, [...listing, ...otherVariants, ...folders]);
  const paths = [...new Set(listed.split('\0').filter(Boolean))].sort();
  if (paths.some(path => otherVariants.includes(path))) return 'source_agent_variant_leak';
  return paths.length > 0 ? `forbidden_target_path:${paths[0]}` : null;
}
