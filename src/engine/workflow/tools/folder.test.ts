/*
 * Tests which folders a workflow tool may be pointed at and where the session's agent ID is taken
 * from. Both tests are tables of cases that run on projects made by testProject.
 */
import { symlinkSync } from 'node:fs';
import { expect, test } from 'vitest';
import { testProject } from '../../../../testing/project.ts';
import { resolveWorkflowDir, sessionAgentId } from './folder.ts';

test('a workflow folder lies in the session folder, also through links', () => {
  // The name "..app" starts with two dots but is an ordinary folder inside, so a check of the
  // prefix alone would wrongly refuse it.
  const { cwd, path } = testProject({ 'app/a.txt': '', '..app/a.txt': '' });
  // The junction type matters on Windows only, where it avoids the special right that symbolic
  // links can need; other platforms ignore it.
  symlinkSync(path('app'), path('inside'), 'junction');
  symlinkSync(testProject().cwd, path('away'), 'junction');
  const folders = [
    ['', cwd],
    [' ./app ', path('app')],
    ['..app', path('..app')],
    ['inside', path('inside')],
    ['..', 'dir ".." is outside the session folder'],
    ['away', 'dir "away" is outside the session folder'],
    ['away/none', 'dir "away/none" is outside the session folder'],
    ['app/a.txt', 'dir "app/a.txt" is not a folder'],
    ['none', 'dir "none" is not a folder'],
  ] as const;
  for (const [dir, expected] of folders) {
    // An expected text that starts with "dir" is part of an error message, which toThrow matches
    // as a substring; the others are the resolved path.
    if (expected.startsWith('dir')) expect(() => resolveWorkflowDir(cwd, dir)).toThrow(expected);
    else expect(resolveWorkflowDir(cwd, dir)).toBe(expected);
  }
});

const naming = (id: unknown) => JSON.stringify({ workflow: { agent_id: id } });

// The rows fix the precedence: the local file wins, a local file without an ID falls through to
// the shared one, and a malformed local ID is an error even though the shared one is valid. The
// third row also starts with a byte order mark, which must not hinder parsing.
test.each<[local: string | null, shared: string | null, expected: string | null]>([
  [null, null, null],
  [naming('AB12'), naming('CD34'), 'AB12 .oru/config.local.json (workflow.agent_id)'],
  ['\ufeff{"workflow": {}}', naming('CD34'), 'CD34 .oru/config.json (workflow.agent_id)'],
  [
    naming('ab12'),
    naming('CD34'),
    '.oru/config.local.json의 workflow.agent_id가 대문자·숫자 네 글자가 아니다',
  ],
  ['{}', '[]', '.oru/config.json 파일이 JSON 객체가 아니다'],
])('the settings %s and %s name %s', async (local, shared, expected) => {
  const files = { '.oru/config.local.json': local, '.oru/config.json': shared };
  const present = Object.entries(files).filter((file): file is [string, string] => file[1] !== null);
  const agent = await sessionAgentId(testProject(Object.fromEntries(present)).cwd).catch(error => error);
  const shown = agent instanceof Error ? agent.message : agent && `${agent.id} ${agent.src}`;
  // Backslashes are turned around because the reported path carries the platform's separator.
  expect(shown?.replaceAll('\\', '/') ?? null).toBe(expected);
});
