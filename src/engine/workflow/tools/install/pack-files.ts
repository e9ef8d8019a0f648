/*
 * Selects the pack's catalog entries of two kinds and turns them into project files sorted by
 * path. The label policy moves to its place under .gitlab and, when a project ID is given, has its
 * placeholder filled in.
 */
import type { WorkflowPack } from '../../pack/pack.ts';
import { comparePaths } from '../../pack/paths.ts';
import type { PackProjectFile } from './types.ts';

export const regionFile = 'AGENTS.md';
export const labelPolicyPath = '.gitlab/label-projection-project-policy.json';
const labelPolicySource = 'oru/label-projection-project-policy.json';

const placeholderLine = '  "project_id": "<project-id>",\n';

/** What the pack puts into projects; with a project_id the label policy names the project. */
export const packProjectFiles = (pack: WorkflowPack, projectId?: string): PackProjectFile[] => {
  const files = pack
    .catalog()
    .filter(({ kind }) => kind === 'seed' || kind === 'label-policy')
    .map(({ path: source }) => {
      const path = source === labelPolicySource ? labelPolicyPath : source;
      const packed = pack.byPath.get(source);
      if (!packed) throw new Error(`팩에 ${source}가 없다`);
      // Without an ID the policy keeps its placeholder.
      const fill = projectId !== undefined && path === labelPolicyPath;
      const content = fill ? fillLabelPolicy(packed.data, projectId) : packed.data;
      return { path, content, region: path === regionFile };
    })
    .sort((a, b) => comparePaths(a.path, b.path));
  if (files.length === 0) throw new Error('팩에 프로젝트 파일이 없다');
  return files;
};

export const fillLabelPolicy = (policy: Uint8Array, projectId: string): Uint8Array => {
  const parts = Buffer.from(policy).toString('utf8').split(placeholderLine);
  // One placeholder splits the text into two parts. None gives one part and two give three; both
  // are refused, so a changed template is noticed.
  if (parts.length !== 2) {
    throw new Error(`label policy: project_id placeholder occurs ${parts.length - 1} times`);
  }
  // These characters would break the JSON string or its line.
  if (projectId === '' || /["\\\n]/.test(projectId)) {
    throw new Error(`label policy: project_id ${JSON.stringify(projectId)}`);
  }
  // The function keeps `$` sequences in the ID from being read as replacement patterns.
  return Buffer.from(parts.join(placeholderLine.replace('<project-id>', () => projectId)));
};
