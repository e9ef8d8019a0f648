import type { ProjectDetails } from '../../gitlab/projects.ts';
import type { SetupEnv } from '../setup/env.ts';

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
>;

/** Everything that GitLab is asked about a project, at once. */
export async function readProject(gl: DoctorClient, { defaultBranch }: ProjectDetails) {
  const [user, protectedBranches, develop, labels, ciFile, hooks, variable] = await Promise.all([
    kept(gl.currentUser()),
    kept(gl.protectedBranches()),
    kept(defaultBranch === 'develop' ? Promise.resolve(false) : gl.branchExists('develop')),
    kept(gl.labels()),
    kept(defaultBranch === '' ? Promise.resolve(false) : gl.fileExists('.gitlab-ci.yml', defaultBranch)),
    kept(gl.hookCount()),
    kept(gl.hasVariable(installBaseVariable)),
  ]);
  return { user, protectedBranches, develop, labels, ciFile, hooks, variable };
}

export type ProjectReads = Awaited<ReturnType<typeof readProject>>;
