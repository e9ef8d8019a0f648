/*
 * Checks the separate parts of an initialization, mostly through tables of cases: the record's
 * rules, the Issue text, the connection, the project_id and the agent id. One valid record serves
 * as the base for the record and Issue tests, and git and GitLab are replaced by small fakes. The
 * agent cases read a settings file from a project folder made for the test.
 */
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { testProject } from '../../../../../testing/project.ts';
import { GlabError } from '../../gitlab/errors.ts';
import { folderAgentId } from '../new-project/env.ts';
import type { InitEnv } from '../setup/env.ts';
import { initAgentId } from './agent.ts';
import { connectionChecks } from './connection.ts';
import { fillInitIssueTemplate } from './issue.ts';
import { initProjectId } from './mode.ts';
import { buildInitializationRecord, sealedState } from './record.ts';
import { checkInitializationRecordText } from './validate-record.ts';

/**
 * A record that passes as it stands: state planned, bootstrap not-run and an authorization that is
 * not empty. Each case below can therefore break one thing and know which code to expect.
 */
const record = buildInitializationRecord({
  mode: 'copy-into-existing-target',
  target: { repository_identity: 'team/app', initial_revision: 'abc' },
  template: { template_id: 't', revision: 'r', qualification_state: 'passed' },
  selection: {
    platform: 'gitlab',
    execution_variant: 'T3',
    consumers: ['cli', 'oru'],
    runtime: true,
    development: true,
    tools: false,
  },
  authorization: 'yes',
});

// Changes replace whole top-level members, not single fields: { target: {} } loses both the
// identity and the revision. The last two rows show that bootstrap and state move together: seals
// present with execution not-run are refused, and so is a complete bootstrap while the state still
// says planned.
test.each<[object, string | null]>([
  [{}, null],
  [sealedState, null],
  [{ mode: 'other' }, 'mode_invalid'],
  [{ copy: 'x' }, 'copy_object_required'],
  [{ copy: null }, 'template_git_copy_forbidden'],
  [{ target: {} }, 'target_identity_invalid'],
  [{ authorization: '' }, 'authorization_or_rollback_missing'],
  [{ mode: 'template-derived-project' }, 'derived_mode_semantics_invalid'],
  [{ release: 'done' }, 'release_deployment_conflation'],
  [{ bootstrap: { ...sealedState.bootstrap, execution: 'not-run' } }, 'prebootstrap_binding_forbidden'],
  [{ bootstrap: sealedState.bootstrap }, 'bootstrap_complete_state_required'],
])('a record with %j breaks %s', async (changes, error) => {
  const expected = error === null ? { state: 'passed' } : { state: 'validation_failed', error };
  expect(await checkInitializationRecordText(JSON.stringify({ ...record, ...changes }))).toEqual(expected);
});

test('the Issue names the first place that nothing fills', () => {
  expect(fillInitIssueTemplate('{{target_repository}}: {{consumers}}', record)).toBe('team/app: cli, oru');
  // The value is called initialization_mode, so {{mode}} matches nothing and remains, while
  // {{platform}} has become gitlab by the time the error is thrown.
  expect(() => fillInitIssueTemplate('{{mode}} {{platform}}', record)).toThrow('자리 {{mode}}가 있다');
});

/**
 * Gives a function whose promise rejects, which is how a failed GitLab call arrives. The parameter
 * type comes from the constructor, so a code that GlabError does not know will not compile.
 */
const fails = (code: ConstructorParameters<typeof GlabError>[0]) => async () => {
  throw new GlabError(code, '이유');
};

// Each row states just what differs from a working connection; the defaults are filled in below.
// Access 20 is refused at gitlab-access, but access null gets past that check, since the failure
// expected there is the later one at gitlab-user.
test.each<[string, { top?: string; glab?: boolean } & Partial<InitEnv['gl']>, string]>([
  ['a folder within a repository', { top: '/' }, 'git-repository not_repository_root'],
  ['no glab', { glab: false }, 'glab glab_not_found'],
  [
    'an unknown project',
    { project: fails('gitlab_issue_not_found') },
    'gitlab-project project_not_accessible',
  ],
  ['a reporter', { project: async () => ({ path: 'a/b', access: 20 }) }, 'gitlab-access insufficient_access'],
  [
    'an unreachable GitLab, which does not tell the role of members of an invited group,',
    { project: async () => ({ path: 'a/b', access: null }), currentUser: fails('gitlab_unreachable') },
    'gitlab-user gitlab_unreachable',
  ],
])('%s is no connection', async (_, { top = tmpdir(), glab = true, ...gl }, expected) => {
  const git = { topLevel: async () => top, remotes: async () => ['origin'] } as unknown as InitEnv['git'];
  // The row's members are spread last, so they override the defaults of project and currentUser.
  const { steps, connection } = await connectionChecks(tmpdir(), {
    git,
    gl: { project: async () => ({ path: 'a/b', access: 30 }), currentUser: async () => 'kim', ...gl },
    glabFound: async () => glab,
  });
  // The failed check has to be the last step listed, so nothing may be reported after it.
  const last = steps.at(-1)!;
  expect(last.ok ? 'passed' : `${last.check} ${last.code}`).toBe(expected);
  expect(connection).toBeNull();
});

// The last part of a path is put in lower case, so My.App gives my.app, but a given id is taken as
// typed and Other is refused. A leading underscore fails, unless an argument makes the path
// irrelevant.
test.each<[string | undefined, string, string]>([
  [undefined, 'team/My.App', 'my.app'],
  ['other', 'team/_app', 'other'],
  [undefined, 'team/_app', ''],
  ['Other', 'team/app', ''],
])('the project_id of %s and %s is "%s"', (argument, path, id) => {
  expect(initProjectId(argument, path).projectId).toBe(id);
});

// The first file begins with a byte order mark, which must not stop it from being parsed.
test.each<[string, string]>([
  ['\ufeff{"workflow": {"agent_id": "AB12"}}', 'AB12'],
  ['{"workflow": {"agent_id": "ab12"}}', 'agent_id_invalid'],
  ['{"workflow": {}}', 'agent_id_missing'],
])('the settings %j name the agent %s', async (settings, expected) => {
  const { cwd } = testProject({ '.oru/config.local.json': settings });
  const { id, result } = await initAgentId(undefined, cwd, 'kim');
  // The id is empty on failure, so the expression falls through to the code of the first finding.
  expect(id || result.findings[0]?.code).toBe(expected);
  // The reader used for new projects has to find the same id in the same folder.
  if (id) expect(folderAgentId(cwd)).toBe(id);
});
