/*
 * Writes the texts of the initialization Issue and its result comment, and handles the Issue
 * itself. The body is filled from the record, put into a new or still open Issue and read back;
 * the comment follows at the end of the run. lacksResult recognises that comment by the same
 * heading and state line that postInitComment writes, so the two depend on each other. An unfilled
 * template throws, whereas failed calls in createInitIssue become results.
 */
import { messageOf } from '../../../../shared/errors.ts';
import type { BootstrapGateReport } from '../../checks/gate/gate.ts';
import { blockedResult, type CheckResult, failedResult, passedResult } from '../../checks/results.ts';
import { issueBodyDigest } from '../body-digest.ts';
import type { InitEnv } from '../setup/env.ts';
import { type InitializationRecord, sealedState } from './record.ts';

const verification =
  'oru workflow init: before Bootstrap the Target Project Initialization validator (port of ' +
  'validate_target_project_initialization.py) and the target-project-initialization schema; after Bootstrap the ' +
  'DC-6/DC-7 schemas and cross-checks of BOOTSTRAP.md read back; the result is a comment on this Issue';

export function fillInitIssueTemplate(template: string, record: InitializationRecord): string {
  const { target, selection } = record;
  // The keys are the names between the braces in the template, and some differ from the record's
  // own, such as initialization_mode for mode. A new place in the template needs a key here, or
  // filling it throws.
  const values = {
    target_repository: target.repository_identity,
    target_initial_revision: target.initial_revision,
    template_id: record.template.template_id,
    template_revision: record.template.revision,
    initialization_mode: record.mode,
    platform: selection.platform,
    execution_variant: selection.execution_variant,
    consumers: selection.consumers.join(', '),
    runtime: String(selection.runtime),
    development: String(selection.development),
    tools: String(selection.tools),
    authorization: record.authorization,
    rollback_revision: record.rollback_revision,
    verification,
  };
  let body = template;
  // The value is given through a function because replaceAll reads patterns such as $& in a plain
  // replacement string and would alter a value that contains them.
  for (const [name, value] of Object.entries(values)) body = body.replaceAll(`{{${name}}}`, () => value);
  // Finds the first place still open, even one that spans lines or is never closed: '{{mode}}
  // gitlab' yields '{{mode}}', and 'a {{b' yields '{{b'. Without a match exec gives null, and rest
  // stays undefined.
  const [rest] = /\{\{(?:.*?\}\}|.*$)/s.exec(body) ?? [];
  if (rest !== undefined) throw new Error(`초기화 Issue 틀에 채우지 못한 자리 ${rest}가 있다`);
  return body;
}

const validator = 'initialization-issue';

/**
 * The Issue, read back. One that an earlier run has left open gets the new body, so that there is never a second one.
 * The number is 0 when there is none.
 */
export async function createInitIssue(
  issues: Pick<InitEnv['issues'], 'findOpen' | 'create' | 'update' | 'read'>,
  title: string,
  body: string,
): Promise<{ number: number; reused: boolean; result: CheckResult }> {
  let number = 0;
  let reused = false;
  try {
    // Assigned before the update, so that a failing update still returns the number of the Issue
    // it was meant for. If the search or the creation fails, the number is still 0.
    number = await issues.findOpen(title);
    reused = number > 0;
    if (reused) await issues.update(number, { body });
    else number = (await issues.create(title, body, [])).iid;
  } catch (error) {
    const finding = { code: 'issue_create_failed', message: messageOf(error) };
    return { number, reused, result: blockedResult(validator, finding) };
  }
  // Holds unless the reading itself throws; then the error's text takes its place. Both cases end
  // in the same code.
  let problem = '다시 읽은 제목·본문이 쓴 것과 다르다';
  try {
    const read = await issues.read(number);
    if (read.title === title && issueBodyDigest(read.body) === issueBodyDigest(body)) {
      return { number, reused, result: passedResult(validator) };
    }
  } catch (error) {
    problem = messageOf(error);
  }
  const message = `#${number}: ${problem} — 파일은 쓰지 않았다`;
  return { number, reused, result: failedResult(validator, { code: 'issue_readback_mismatch', message }) };
}

const resultTitle = '## Initialization result (oru workflow init)';
const stateLine = (state: InitializationRecord['state']) => `- state: \`${state}\``;

/** Whether the run that sealed the project was ended before it could say so on its open Issue. */
export async function lacksResult(issues: Pick<InitEnv['issues'], 'read' | 'notes'>, issue: number) {
  // An Issue that is closed, or that cannot be read, counts as lacking nothing, so trouble with
  // GitLab does not stop a run on a sealed project here.
  try {
    if ((await issues.read(issue)).state !== 'opened') return false;
    const notes = await issues.notes(issue);
    // Both tests are needed: the comment of a failed run has the same heading but another state,
    // and must not pass for the report of the seal.
    return !notes.some(
      ({ body }) => body.startsWith(resultTitle) && body.includes(stateLine(sealedState.state)),
    );
  } catch {
    return false;
  }
}

export const postInitComment = (
  record: Pick<InitializationRecord, 'state' | 'mode' | 'rollback_revision'>,
  gate: Pick<BootstrapGateReport, 'state' | 'project_id'>,
  results: readonly CheckResult[],
): string => {
  const project = gate.project_id ? ` — project_id \`${gate.project_id}\`` : '';
  // The heading has to stay first, because lacksResult looks for it with startsWith.
  const lines = [
    resultTitle,
    '',
    stateLine(record.state),
    `- mode: \`${record.mode}\``,
    `- rollback revision: \`${record.rollback_revision}\``,
    `- Bootstrap Gate (AGENTS.md §3.1): \`${gate.state}\`${project}`,
    '',
    '| check | status |',
    '|---|---|',
    ...results.map(result => `| ${result.validator} | ${result.status} |`),
    '',
    'Operational Qualification, Release and Deployment are not implied. A human closes this Issue.',
  ];
  return lines.map(line => `${line}\n`).join('');
};
