/*
 * Lets the agent work through a prepared Korean project in a test engine and compares the whole
 * outcome with the expected one.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { TestEngine } from '../../../../testing/engine.ts';
import {
  koreanProjectOutcome,
  koreanProjectRules,
  workInKoreanProject,
} from '../../../../testing/korean-project.ts';
import { buildWorkers } from '../../../../testing/workers.ts';

afterAll(buildWorkers());

test('the agent works in a project as people in Korea have it', async () => {
  // The hook appends its input to a file outside the project, which the test reads afterwards.
  const hooks = { PreToolUse: [{ matcher: 'Edit', command: 'cat >> ../../seen' }] };
  const engine = await TestEngine.start({}, { ...koreanProjectRules, hooks });
  try {
    expect(await workInKoreanProject(engine)).toEqual(koreanProjectOutcome);
    // A guard judges the file that is really changed.
    expect(readFileSync(join(engine.base, 'seen'), 'utf8')).toContain('각본.txt'.normalize('NFD'));
  } finally {
    // Closed even when an expectation fails.
    await engine.close();
  }
});
