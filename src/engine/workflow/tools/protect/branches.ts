/*
 * Works out which branches need protection and puts that plan, and the state before it, into a
 * form for people. planBranches compares the wanted names with what GitLab reports and changes
 * nothing itself. Its two lists serve different moments: protect is what still has to be done,
 * kept is what must hold when it is read back.
 */
import { failedResult } from '../../checks/results.ts';
import type { ProjectSettings, ProtectedBranch } from '../../gitlab/projects.ts';
import { glabFailureResult } from '../results.ts';
import type { ProtectEnv } from '../setup/env.ts';
import { endAction, step } from '../steps.ts';

/** What GitLab says about the project's branches and merge checks. */
export type Protection = { settings: ProjectSettings; protectedOnes: ProtectedBranch[] };

export type BranchPlan = {
  /** Those that get the protection. */
  protect: string[];
  /** Those that must have it in the end. */
  kept: string[];
};

const validator = 'protect-plan';

/** For the given branches, or else for the default branch and develop. */
export async function planBranches(
  gl: Pick<ProtectEnv['gl'], 'branchExists'>,
  { settings: { defaultBranch }, protectedOnes }: Protection,
  given: readonly string[],
): Promise<BranchPlan> {
  const exists = (branch: string) =>
    step(
      () => gl.branchExists(branch),
      error => glabFailureResult(validator, error),
    );
  // The code after each call relies on this not returning, as endAction ends the whole action.
  const refuse = (code: string, message: string) => endAction(failedResult(validator, { code, message }));

  // A set, so a branch that was given twice is planned once.
  const names = new Set(given.length > 0 ? given : [defaultBranch]);
  // develop is added only when the caller named no branches, the default branch is known and is a
  // different one, and develop exists.
  if (
    given.length === 0 &&
    defaultBranch !== '' &&
    defaultBranch !== 'develop' &&
    (await exists('develop'))
  ) {
    names.add('develop');
  }
  const plan: BranchPlan = { protect: [], kept: [] };
  // Sorting gives the preview and the later changes the same fixed order, whatever order the names
  // came in.
  for (const name of [...names].sort()) {
    if (name === '') refuse('default_branch_unknown', '기본 브랜치를 읽지 못했다');
    const found = protectedOnes.find(branch => branch.name === name);
    if (!found && !(await exists(name))) {
      // A branch that was asked for by name must exist; one that was merely assumed is left out of
      // the plan.
      if (given.length > 0) refuse('branch_missing', `${name} 브랜치가 없다 — 만들지 않는다`);
      continue;
    }
    plan.kept.push(name);
    // A protected main that allows force push lands in both lists; one that forbids it lands in
    // kept only.
    if (!found || found.forcePush) plan.protect.push(name);
  }
  return plan;
}

/** For a person who wants the old state back. */
export const undoRecord = ({ settings, protectedOnes }: Protection) => ({
  protected_branches: protectedOnes.map(({ name, forcePush, pushLevels, mergeLevels }) => ({
    name,
    force_push: forcePush,
    push_levels: pushLevels,
    merge_levels: mergeLevels,
  })),
  pipeline_must_succeed: settings.pipelineMustSucceed,
  discussions_must_resolve: settings.discussionsMustResolve,
});

/** Lines, each with its end. */
export function protectPlanText({
  protect,
  settings,
}: {
  protect: readonly string[];
  settings: readonly string[];
}): string {
  const branches =
    protect.length > 0
      ? protect.map(name => `${name} — push·merge Maintainers, force push 끔`)
      : ['바꿀 것이 없다(이미 보호돼 있고 force push가 꺼져 있다)'];
  const checks = settings.length > 0 ? `${settings.join(', ')} 켬` : '바꿀 것이 없다';
  return `보호 계획:\n${branches.map(line => `  브랜치: ${line}\n`).join('')}  합치기 조건: ${checks}\n`;
}
