import { listBehind } from './include.ts';
import { jobStage } from './job.ts';

/** The top-level key, and what stands behind it on its line. */
const stagesKey = /^\ufeff?(["']?)stages\1[ \t]*:(.*)$/s;

/** Whether the file names its stages without that of our job: GitLab would then refuse every pipeline of the project. */
export function lacksJobStage(ciFile: string): boolean {
  const names = stagesIn(ciFile).map(stage => plain(stage).replace(/^(["'])(.*)\1$/, '$2'));
  // Behind a reference or an alias may stand any name.
  return names.length > 0 && names.every(name => /^[^!*&{[]/.test(name) && name !== jobStage);
}

/** As they are written; none when the file leaves them to GitLab. */
function stagesIn(ciFile: string): string[] {
  const lines = ciFile.split('\n');
  const at = lines.findIndex(line => stagesKey.test(line));
  if (at < 0) return [];
  const behind = plain(stagesKey.exec(lines[at]!)![2]!);
  if (behind !== '') return /^\[(.*)\]$/.exec(behind)?.[1]?.split(',') ?? [];
  return listBehind(lines, at)?.items.map(line => line.replace(/^\s*-/, '')) ?? [];
}

const plain = (text: string) => text.replace(/(?:^|\s)#.*$/s, '').trim();
