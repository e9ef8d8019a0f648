import { bootstrapInputs } from '../../checks/gate/inputs.ts';
import type { BootstrapInputs } from '../../checks/gate/seals.ts';
import { parseStrictJson } from '../../checks/json/parse.ts';
import { JsonObject } from '../../checks/json/value.ts';
import { type CompiledSchema, compileSchema } from '../../checks/schema/index.ts';
import type { GitLabClient } from '../../gitlab/client.ts';
import { changedFiles, gitOutput, runGit } from '../../gitlab/git.ts';
import { runGlab } from '../../gitlab/glab.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { defaultGitLabClientFactory } from '../client.ts';
import { workflowGit } from '../install/git.ts';
import { packProjectFiles } from '../install/pack-files.ts';
import type { PackProjectFile, PackSource, WorkflowGit } from '../install/types.ts';

/** The GitLab client as an action sees it; tests put their own record in its place. */
type GitLab<Method extends keyof GitLabClient> = Pick<GitLabClient, Method>;

/** The pack as the init and upgrade actions read it. */
export type PackView = {
  name: string;
  version: string;
  inputs: BootstrapInputs;
  /** The documents that an initialization follows, by path. */
  docs: ReadonlyMap<string, Uint8Array>;
  source: PackSource;
  /** What projects receive; the label policy does not name the project yet. */
  files: () => PackProjectFile[];
  /** Of the initialization record. */
  schema: CompiledSchema;
};

export type RepositoryGit = WorkflowGit & {
  /** The commit that is checked out; empty when there is none. */
  head: (folder: string) => Promise<string>;
  /** The tracked files that differ from it. */
  changed: (folder: string) => Promise<string[]>;
};

export type InitEnv = {
  git: RepositoryGit;
  gl: { project: () => ReturnType<GitLabClient['projectInfo']>; currentUser: () => Promise<string> };
  /** Whether glab can be run. */
  glabFound: () => Promise<boolean>;
  issues: GitLab<'create' | 'read' | 'update' | 'note' | 'notes'> & {
    /** The number of an open Issue that has exactly this title; 0 when there is none. */
    findOpen: (title: string) => Promise<number>;
  };
  /** A tracked file as it was last committed; null when it cannot be had. */
  committed: (folder: string, path: string) => Promise<string | null>;
  now: () => Date;
  /** Fails when the pack lacks something. */
  pack: () => PackView;
};

/** For the labels and doctor actions; the ci action takes `inputs` alone. */
export type SetupEnv = {
  gl: GitLab<keyof GitLabClient>;
  /** The pack's registry of labels. */
  taxonomy: () => JsonObject;
  inputs: () => BootstrapInputs;
};

export type ProtectEnv = {
  gl: GitLab<'projectSettings' | 'protectedBranches' | 'branchExists' | 'protect' | 'updateMergeChecks'>;
  inputs: () => BootstrapInputs;
};

export type BootstrapEnv = {
  inputs: () => BootstrapInputs;
  pack: { name: string; version: string; distributionDigest: string };
  now?: () => Date;
};

export type UpgradeEnv = { git: RepositoryGit; pack: () => PackView; now: () => Date };

export const initDocuments = {
  initialization: 'PROJECT-INITIALIZATION.md',
  bootstrap: 'BOOTSTRAP.md',
  issueTemplate: '.gitlab/issue_templates/project-initialization.md',
} as const;
const recordSchema = '.agent-workflow/schemas/target-project-initialization.schema.json';
const taxonomyPath = '.agent-workflow/registry/taxonomy.yaml';

export function makePackView(pack: WorkflowPack): PackView {
  const inputs = bootstrapInputs(pack);
  return {
    name: pack.name,
    version: pack.version,
    inputs,
    docs: new Map(Object.values(initDocuments).map(path => [path, pack.content(path)])),
    source: {
      name: pack.name,
      version: pack.version,
      pack_digest: pack.packDigest,
      corrections_digest: pack.correctionsDigest,
      distribution_digest: pack.distributionDigest,
      source_revision: inputs.sourceRevision,
    },
    files: () => packProjectFiles(pack),
    schema: compileSchema(parseStrictJson(pack.original(recordSchema))),
  };
}

export const repositoryGit: RepositoryGit = {
  ...workflowGit,
  head: folder => gitOutput(folder, ['rev-parse', '--verify', '-q', 'HEAD']).catch(() => ''),
  changed: changedFiles,
};

export function makeInitEnv(
  folder: string,
  signal: AbortSignal | undefined,
  pack: WorkflowPack,
  client = defaultGitLabClientFactory(folder, signal),
): InitEnv {
  return {
    git: repositoryGit,
    gl: { project: () => client.projectInfo(), currentUser: () => client.currentUser() },
    glabFound: async () => !(await runGlab(folder, signal)(['--version'])).failed,
    issues: {
      create: (title, body, labels) => client.create(title, body, labels),
      read: iid => client.read(iid),
      update: (iid, changes) => client.update(iid, changes),
      note: (iid, body) => client.note(iid, body),
      notes: iid => client.notes(iid),
      findOpen: title => findOpenIssue(client, title),
    },
    committed: async (folder, path) => {
      // "show" would run programs for a commit, which can stand in the place of a file.
      const { code, stdout } = await runGit(folder, ['cat-file', 'blob', `HEAD:${path}`]);
      return code === 0 ? stdout : null;
    },
    now: () => new Date(),
    pack: () => makePackView(pack),
  };
}

async function findOpenIssue(client: GitLabClient, title: string): Promise<number> {
  const query = new URLSearchParams({ state: 'opened', search: title, in: 'title', per_page: '100' });
  const found = await client.api([`${client.project()}/issues?${query}`]);
  const same = (Array.isArray(found) ? found : []).find(issue => issue?.title === title);
  return Number.isInteger(same?.iid) ? same.iid : 0;
}

export const makeLabelsEnv = (
  folder: string,
  signal: AbortSignal | undefined,
  pack: WorkflowPack,
): SetupEnv => ({
  gl: defaultGitLabClientFactory(folder, signal),
  taxonomy: () => {
    const taxonomy = parseStrictJson(pack.original(taxonomyPath));
    if (taxonomy instanceof JsonObject) return taxonomy;
    throw new Error(`${taxonomyPath}: not a JSON object`);
  },
  inputs: () => bootstrapInputs(pack),
});

export const makeDoctorEnv = makeLabelsEnv;

export const makeProtectEnv = (
  folder: string,
  signal: AbortSignal | undefined,
  pack: WorkflowPack,
): ProtectEnv => ({ gl: defaultGitLabClientFactory(folder, signal), inputs: () => bootstrapInputs(pack) });

export const makeBootstrapEnv = (pack: WorkflowPack): BootstrapEnv => ({
  inputs: () => bootstrapInputs(pack),
  pack: { name: pack.name, version: pack.version, distributionDigest: pack.distributionDigest },
});

/** The folder is no part of it: the git operations are told theirs. */
export const makeUpgradeEnv = (_folder: string, pack: WorkflowPack): UpgradeEnv => ({
  git: repositoryGit,
  pack: () => makePackView(pack),
  now: () => new Date(),
});
