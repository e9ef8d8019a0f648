/*
 * Settles what an initialization needs to know beforehand: the project_id, the commit to go back
 * to and the mode. Each answer comes with a check result, and on refusal the answer itself is
 * empty or null, so callers have to look at the result before using it. The functions read the
 * folder and git but write nothing. In the run the commit is settled before the mode.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import type { GateState } from '../../checks/gate/gate.ts';
import { goJsonQuote } from '../../checks/json/quote.ts';
import { blockedResult, type CheckFinding, type CheckResult, passedResult } from '../../checks/results.ts';
import { sameButLineEnds } from '../install/line-ends.ts';
import type { WorkflowGit } from '../install/types.ts';
import { isProjectId, projectIdFromPath } from '../seals/build.ts';
import { initDocuments, type PackView, type RepositoryGit } from '../setup/env.ts';
import { copiedBefore, isThere } from './earlier-run.ts';
import type { InitMode } from './record.ts';

/**
 * Merely quoted in the messages. The decision lies with isProjectId and projectIdFromPath, so a
 * change of their rule has to be repeated here.
 */
const projectIdForm = '^[a-z0-9][a-z0-9._-]*$';

export function initProjectId(
  argument: string | undefined,
  projectPath: string,
): { projectId: string; result: CheckResult } {
  // Only undefined falls back to the path; an empty string counts as a given id and is judged as
  // one.
  const { id, valid } =
    argument === undefined ? projectIdFromPath(projectPath) : { id: argument, valid: isProjectId(argument) };
  if (valid) return { projectId: id, result: passedResult('project-id') };
  const message =
    argument === undefined
      ? `GitLab 프로젝트 경로의 마지막 조각을 소문자로 바꾼 ${goJsonQuote(id)}가 ${projectIdForm}에 맞지 않는다. project_id로 준다`
      : `project_id ${goJsonQuote(id)}가 ${projectIdForm}에 맞지 않는다`;
  return { projectId: '', result: blockedResult('project-id', { code: 'project_id_invalid', message }) };
}

/** The commit to go back to; it has to hold every tracked file as it is now, but for those that are `ours`. */
export async function initIdentity(
  git: Pick<RepositoryGit, 'head' | 'changed'>,
  folder: string,
  ours: (path: string) => Promise<boolean> = async () => false,
): Promise<{ head: string; result: CheckResult }> {
  const refuse = (code: string, message: string) => ({
    head: '',
    result: blockedResult('identity', { code, message }),
  });
  let head: string;
  const changed: string[] = [];
  try {
    head = await git.head(folder);
    // An empty head stands for a repository without commits, which leaves nothing to go back to.
    if (head === '') {
      const message = '커밋이 하나도 없어 되돌릴 리비전을 정할 수 없다 — 첫 커밋을 만든 뒤 다시 실행한다';
      return refuse('head_missing', message);
    }
    // Without an `ours` from the caller, each changed file counts against the run. The call sits
    // inside the try, so an error it throws is also reported as git_failed.
    for (const path of await git.changed(folder)) if (!(await ours(path))) changed.push(path);
  } catch (error) {
    return refuse('git_failed', messageOf(error));
  }
  if (changed.length === 0) return { head, result: passedResult('identity') };
  // Names at most five paths, in sorted order, while the message gives the full count: with seven
  // changes it says 7 and lists the first five.
  const paths = changed.sort().slice(0, 5).join(', ');
  return refuse(
    'worktree_changed',
    `커밋하지 않은 추적 파일 변경이 ${changed.length}개 있다(${paths}) — 되돌릴 리비전(HEAD)이 지금 트리를 담지 못한다. 커밋하거나 되돌린 뒤 다시 실행한다`,
  );
}

/** Whether the pack's files are copied into the project, or came with the template that it was made from. */
export async function initMode(
  folder: string,
  state: GateState,
  { name, docs, inputs }: Pick<PackView, 'name' | 'docs' | 'inputs'>,
  git: Pick<WorkflowGit, 'tracked'>,
): Promise<{ mode: InitMode | null; result: CheckResult }> {
  const use = (mode: InitMode) => ({ mode, result: passedResult('mode') });
  const refuse = (finding: CheckFinding) => ({ mode: null, result: blockedResult('mode', finding) });

  // Other states leave no mode to choose, so the code below deals with these two alone.
  if (state !== 'uninitialized-target' && state !== 'bootstrap-required') {
    return refuse({ code: 'mode_none', message: `봉인 상태 ${state}에는 초기화 모드가 없다` });
  }
  // Has to come first: if copiedBefore recognises the folder, the mode stays a copy. Asked later,
  // a BOOTSTRAP.md already in place could make the same folder ambiguous or be taken for a
  // template's.
  if (await copiedBefore(folder, name, git)) return use('copy-into-existing-target');
  if (state === 'bootstrap-required') {
    const path = initDocuments.bootstrap;
    // Without BOOTSTRAP.md nothing hints at a template, so a bootstrap-required project is a plain
    // copy target. With it, neither mode fits and the run is refused.
    if (!(await isThere(folder, path))) return use('copy-into-existing-target');
    const message =
      'BOOTSTRAP.md는 있고 PROJECT-INITIALIZATION.md는 없다 — 두 모드 어느 것도 정확히 맞지 않아 멈춘다(PROJECT-INITIALIZATION.md Step 2)';
    return refuse({ code: 'mode_ambiguous', path, message });
  }
  // What remains is uninitialized-target. Both documents must match the pack's text, though line
  // ends may differ. A file that cannot be read becomes null and is refused like one that differs,
  // and the first such file ends the search.
  for (const path of [initDocuments.initialization, initDocuments.bootstrap]) {
    const found = await readFile(join(folder, path)).catch(() => null);
    if (found && sameButLineEnds(found, docs.get(path)!)) continue;
    const message = `template-derived-project인데 ${path}가 없거나 팩(${inputs.releaseVersion})의 원문과 다르다 — 템플릿 revision을 증명할 수 없어 멈춘다`;
    return refuse({ code: 'template_provenance_unproven', path, message });
  }
  return use('template-derived-project');
}
