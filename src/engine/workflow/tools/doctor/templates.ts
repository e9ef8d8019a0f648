/*
 * Looks for at least one .md file directly in each of the two template folders. A folder that
 * cannot be read counts as empty, so it gives the same finding as one without Markdown files. Both
 * are visited before the result is built, so one run can report two findings.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type CheckResult, failedResult, passedResult } from '../../checks/results.ts';

const kinds = [
  { folder: '.gitlab/issue_templates', code: 'issue_templates_missing' },
  { folder: '.gitlab/merge_request_templates', code: 'mr_templates_missing' },
];

/** Whether the repository has templates for Issues and merge requests. */
export async function templatesCheck(dir: string): Promise<CheckResult> {
  const findings = [];
  for (const { folder, code } of kinds) {
    const names = await readdir(join(dir, folder)).catch(() => []);
    if (names.some(name => name.endsWith('.md'))) continue;
    findings.push({ code, message: `${folder}에 템플릿이 없다 — 다음: /workflow init` });
  }
  return findings.length > 0 ? failedResult('templates', ...findings) : passedResult('templates');
}
