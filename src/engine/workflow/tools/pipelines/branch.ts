import { runGit } from '../../gitlab/git.ts';

/** The branch that is checked out in the folder; fails when there is none. */
export async function checkedOutBranch(folder: string, signal?: AbortSignal): Promise<string> {
  const { code, stdout } = await runGit(folder, ['rev-parse', '--abbrev-ref', 'HEAD'], { signal });
  const branch = stdout.trim();
  const hint = 'source나 ref로 가지 이름을 준다';
  if (code !== 0) throw new Error(`현재 가지를 읽지 못했다: ${hint}`);
  if (branch === '' || branch === 'HEAD') throw new Error(`분리된 HEAD다: ${hint}`);
  return branch;
}
