/*
 * Pins that the gravest status wins wherever it stands in the list, and that exit code 1 is kept
 * for "failed", while "blocked" and "not_run" both give 2.
 */
import { expect, test } from 'vitest';
import { type CheckStatus, checkExitCode, checkResult, overallStatus } from './results.ts';

test.each<[CheckStatus[], CheckStatus, number]>([
  [[], 'not_run', 2],
  [['passed'], 'passed', 0],
  [['passed', 'not_run'], 'not_run', 2],
  [['passed', 'not_run', 'failed'], 'failed', 1],
  [['failed', 'blocked'], 'blocked', 2],
])('%j is %s and ends with %i', (statuses, overall, exitCode) => {
  const results = statuses.map(status => checkResult('some-check', status, []));
  expect([overallStatus(results), checkExitCode(results)]).toEqual([overall, exitCode]);
});
