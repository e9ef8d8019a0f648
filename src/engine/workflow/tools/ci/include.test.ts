/*
 * Checks the edits planned for an existing CI file and the two questions asked about its text:
 * whether it lacks the stage of our job, and whether it lacks workflow rules. The expected texts
 * are written out in full, since a plan must leave the other lines and their line ends as they
 * were.
 */
import { expect, test } from 'vitest';
import { planCiInclude } from './include.ts';
import { lacksWorkflowRules, workflowRules } from './rules.ts';
import { lacksJobStage } from './stages.ts';

const ours = '- local: .gitlab/ci/workflow.yml';
const job = 'test:\n  script: [make]\n';

// `content` is left out where nothing is written. Blank lines are counted exactly: `a: b` gets one
// line end to finish its line and one for the gap, while an empty file gets a single one. In the
// case with items in the first column, the entry nested under `file:` is not an item of the list,
// so ours is still added.
test.each<[string, string | null, action: string, content?: string]>([
  ['no file', null, 'create-file', `include:\n  ${ours}\n\n${workflowRules}`],
  ['an empty file', '', 'append-block', `\ninclude:\n  ${ours}\n`],
  ['jobs alone', job, 'append-block', `${job}\ninclude:\n  ${ours}\n`],
  ['jobs without a last line end', 'a: b', 'append-block', `a: b\n\ninclude:\n  ${ours}\n`],
  [
    'a list',
    `include:\n  - local: other.yml\n${job}`,
    'add',
    `include:\n  - local: other.yml\n  ${ours}\n${job}`,
  ],
  [
    'items of several lines in the first column',
    `include: # shared\n- project: a\n  file:\n    ${ours}\n  # until May\n\n# jobs\n${job}`,
    'add',
    `include: # shared\n- project: a\n  file:\n    ${ours}\n  # until May\n${ours}\n\n# jobs\n${job}`,
  ],
  [
    'a comment between the items',
    `include:\n    - a.yml\n# b\n    - b.yml`,
    'add',
    `include:\n    - a.yml\n# b\n    - b.yml\n    ${ours}`,
  ],
  [
    'other line ends',
    'include:\r\n  - a.yml\r\nb: c\r\n',
    'add',
    `include:\r\n  - a.yml\r\n  ${ours}\r\nb: c\r\n`,
  ],
  [
    'other line ends, and none behind the list',
    'include:\r\n  - a.yml',
    'add',
    `include:\r\n  - a.yml\r\n  ${ours}`,
  ],
  ['an empty list', `include:\n${job}`, 'add', `include:\n  ${ours}\n${job}`],
  ['ours', `${job}include:\n  - a.yml\n  - local: '/.gitlab/ci/workflow.yml' # oru\r\n`, 'present'],
  ['ours as a plain text', `"include":\n- .gitlab/ci/workflow.yml`, 'present'],
  ['one text', 'include: other.yml\n', 'manual'],
  ['a list on one line', 'include: [a.yml]\n', 'manual'],
  ['one record', 'include:\n  local: other.yml\n', 'manual'],
])('a CI file with %s', (_what, text, action, content) => {
  const plan = planCiInclude(text);
  expect(plan).toMatchObject({ action, content: content ?? null });
  // Planning again on the result must find our item, so a second run changes nothing.
  if (plan.content !== null) expect(planCiInclude(plan.content).action).toBe('present');
});

// True needs a readable list without `test`. A list with `!reference`, an empty key or no key at
// all gives false; `unit test` and a commented `# - test` do not count as the stage.
test.each<[string, boolean]>([
  [job, false],
  ['stages:\n  - build\n  - "test" # all of them\n', false],
  ['stages:\r\n- build\r\n- unit test\r\n', true],
  ['stages: # two\n  - build\n  # - test\n  - deploy\n', true],
  ["stages: [build, 'test']\n", false],
  ['stages: [build, deploy] # no tests\n', true],
  ['stages:\n  - !reference [.shared, stages]\n', false],
  [`stages:\n${job}`, false],
])('in %j our job has no stage: %s', (text, lacking) => {
  expect(lacksJobStage(text)).toBe(lacking);
});

// The `rules: []` in the third case belongs to the job, not to `workflow`, so rules are still
// lacking. An alias or an included workflow template counts as having them.
test.each<[string, boolean]>([
  [job, true],
  [`${job}${workflowRules}`, false],
  [`workflow: # of ours\r\n  name: CI rules\r\n${job}  rules: []\n`, true],
  ['workflow: { rules: [if: $CI_COMMIT_TAG] }\n', false],
  ['workflow: *rules\n', false],
  ['include:\n  - template: Workflows/MergeRequest-Pipelines.gitlab-ci.yml\n', false],
])('with %j jobs without rules stay out of merge requests: %s', (text, lacking) => {
  expect(lacksWorkflowRules(text)).toBe(lacking);
});
