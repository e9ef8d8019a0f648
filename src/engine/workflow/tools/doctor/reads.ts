import type { ProjectDetails } from '../../gitlab/projects.ts';
import { tokenVariable } from '../ci/job.ts';
import type { SetupEnv } from '../setup/env.ts';
import { readFirstIssue } from './first-issue.ts';

/** What a read has given, or why it has not. */
export type Read<T> = { value: T } | { error: unknown };

const kept = <T>(work: Promise<T>): Promise<Read<T>> =>
  work.then(
    value => ({ value }),
    (error: unknown) => ({ error }),
  );

export const installBaseVariable = 'ORU_INSTALL_BASE_URL';

export type DoctorClient = Pick<
  SetupEnv['gl'],
  | 'projectDetails'
  | 'currentUser'
  | 'protectedBranches'
  | 'branchExists'
  | 'labels'
  | 'fileExists'
  | 'hookCount'
  | 'hasVariable'
  | 'latestIid'
  | 'read'
>;

/** GitLab may name the default branch of a project also before anybody has pushed one. */
export async function readDetails(gl: DoctorClient): Promise<ProjectDetails> {
  const details = await gl.projectDetails();
  const { defaultBranch } = details;
  const isEmpty = defaultBranch !== '' && !(await gl.branchExists(defaultBranch).catch(() => true));
  return isEmpty ? { ...details, defaultBranch: '' } : details;
}

/** Everything that GitLab is asked about a project, at once. `initialization` is the number of that Issue, or 0. */
export async function readProject(
  gl: DoctorClient,
  { defaultBranch }: ProjectDetails,
  initialization: number,
) {
  const [user, protectedBranches, develop, labels, ciFile, hooks, variable, token, firstIssue] =
    await Promise.all([
      kept(gl.currentUser()),
      kept(gl.protectedBranches()),
      kept(defaultBranch === 'develop' ? Promise.resolve(false) : gl.branchExists('develop')),
      kept(gl.labels()),
      kept(defaultBranch === '' ? Promise.resolve(false) : gl.fileExists('.gitlab-ci.yml', defaultBranch)),
      kept(gl.hookCount()),
      kept(gl.hasVariable(installBaseVariable)),
      kept(gl.hasVariable(tokenVariable)),
      kept(readFirstIssue(gl, initialization)),
    ]);
  return { user, protectedBranches, develop, labels, ciFile, hooks, variable, token, firstIssue };
}

export type ProjectReads = Awaited<ReturnType<typeof readProject>>;
