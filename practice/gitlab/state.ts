/** An answer that is no success; the message may be a record of lists, as GitLab has them. */
export class Refusal extends Error {
  readonly status: number;
  readonly reason: unknown;

  constructor(status: number, reason: unknown) {
    super(String(reason));
    this.status = status;
    this.reason = reason;
  }
}

/** As the interface answers it: a field that is missing or wrong is an "error", all else a "message". */
export const refusalBody = ({ status, reason }: Refusal): object =>
  status === 415 || / is missing$/.test(String(reason)) ? { error: reason } : { message: reason };

/** What somebody may do in a project or group. */
export const accessLevels = { developer: 30, maintainer: 40, owner: 50 } as const;

export const notFound = (what = '') => new Refusal(404, `404 ${what}${what && ' '}Not Found`);

export type Group = { id: number; name: string; full_path: string; parent_id: number | null; access: number };

export type Note = {
  id: number;
  body: string;
  system: boolean;
  author: { username: string };
  created_at: string;
  updated_at: string;
};

export type Issue = {
  id: number;
  iid: number;
  title: string;
  description: string;
  state: 'opened' | 'closed';
  labels: string[];
  author: { username: string };
  created_at: string;
  updated_at: string;
  notes: Note[];
};

export type Pipeline = { id: number; ref: string; sha: string; started: number; fails: boolean };

export type MergeRequest = {
  id: number;
  iid: number;
  title: string;
  description: string;
  state: 'opened' | 'closed' | 'merged';
  source_branch: string;
  target_branch: string;
  sha: string;
  merged_at: string | null;
  merge_when_pipeline_succeeds: boolean;
  created_at: string;
  updated_at: string;
};

export type Label = { id: number; name: string; color: string; description: string };

export type ProtectedBranch = {
  id: number;
  name: string;
  allow_force_push: boolean;
  push_access_levels: { access_level: number }[];
  merge_access_levels: { access_level: number }[];
};

export type Project = {
  id: number;
  name: string;
  path_with_namespace: string;
  visibility: string;
  default_branch: string;
  /** Of the signed-in user. */
  access: number;
  /** He has it through a group that was invited: GitLab does not say so. */
  invited: boolean;
  /** Pipelines run on what the merge would give. */
  merge_pipelines_enabled: boolean;
  only_allow_merge_if_pipeline_succeeds: boolean;
  only_allow_merge_if_all_discussions_are_resolved: boolean;
  autoclose_referenced_issues: boolean;
  /** Somebody has pushed: from then on GitLab protects the default branch no more by itself. */
  pushed: boolean;
  issues: Issue[];
  mergeRequests: MergeRequest[];
  pipelines: Pipeline[];
  labels: Label[];
  protectedBranches: ProtectedBranch[];
  variables: { key: string; value: string }[];
};

export type State = { lastId: number; groups: Group[]; projects: Project[] };

/** What `glab` sends with its requests, and gives to git as a password. */
export const accessToken = 'glpat-practice-0001';
export const user = {
  id: 1,
  username: 'kim',
  name: '김연습',
  state: 'active',
  namespace_id: 2,
  can_create_project: true,
  can_create_group: true,
};

export const firstState = (): State => ({
  lastId: 10,
  groups: [{ id: 3, name: 'team', full_path: 'team', parent_id: null, access: 50 }],
  projects: [],
});

/** What a request works with. */
export type World = {
  state: State;
  /** Folder of the bare repositories. */
  repositories: string;
  host: string;
  /** Where repositories are reached by HTTP; null when they are by their folder. */
  site: string | null;
  now(): number;
};

export function requireAccess({ access }: Project, least: number): void {
  if (access < least) throw new Refusal(403, '403 Forbidden');
}

export const nextId = ({ state }: World): number => {
  state.lastId += 1;
  return state.lastId;
};
export const timeOf = (world: World): string => new Date(world.now()).toISOString();

export type Query = { [name: string]: string };
export type Body = { [name: string]: unknown };
/** `place` holds the parts of the path that the route names. */
export type Request = { place: { [name: string]: string }; query: Query; body: Body };

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const wordsOf = (value: unknown): string[] =>
  textOf(value)
    .split(',')
    .map(word => word.trim())
    .filter(Boolean);

export function requireText(body: Body, ...names: string[]): void {
  const missing = names.filter(name => textOf(body[name]).trim() === '');
  if (missing.length > 0) throw new Refusal(400, missing.map(name => `${name} is missing`).join(', '));
}
