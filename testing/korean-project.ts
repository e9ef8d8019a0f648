import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { decodeText, encodeText } from '../src/node/text-encoding.ts';
import type { TestEngine } from './engine.ts';

/** As a Mac names files: the Hangul in pieces. */
const pieces = (name: string) => name.normalize('NFD');

/**
 * Lets the agent work in a project as people in Korea have it: a folder with "~" and a digit in its name, a text whose name
 * came from a Mac, and what Excel has saved. Gives what each call said, how often the user was asked, and what is there in
 * the end.
 */
export async function workInKoreanProject(engine: TestEngine) {
  const cwd = join(engine.folder, '2023~2024 프로젝트');
  mkdirSync(join(cwd, pieces('비밀')), { recursive: true });
  writeFileSync(join(cwd, pieces('각본.txt')), '첫 장면\n');
  writeFileSync(join(cwd, '명단.csv'), encodeText('이름,값\r\n똠방각하,1\r\n', 'cp949'));
  writeFileSync(join(cwd, pieces('비밀'), 'a.txt'), '똠');

  const calls: [tool: string, input: { [key: string]: unknown }][] = [
    ['Glob', { pattern: '각*' }],
    ['Read', { file_path: '각본.txt' }],
    ['Edit', { file_path: join(cwd, '각본.txt'), old_string: '첫', new_string: '둘째' }],
    ['Write', { file_path: '각본.txt', content: '셋째 장면\n' }],
    ['Grep', { pattern: '장면', path: '각본.txt' }],
    ['Read', { file_path: '명단.csv' }],
    ['Edit', { file_path: '명단.csv', old_string: '똠방각하,1', new_string: '됬다,2' }],
    ['Grep', { pattern: '됬|똠' }],
    ['Write', { file_path: '1~3장.md', content: '' }],
    ['Read', { file_path: '비밀/a.txt' }],
  ];
  engine.models.script([...calls.map(([tool, input]) => [{ tool, input }]), [{ text: 'Done.' }]]);
  const request = { type: 'session.create', cwd, model: 'practice-1', mode: 'acceptEdits' } as const;
  const { view } = await engine.ask(request, 'session.view');
  const run = engine.run(view!.id, 'work', { cwd, mode: 'acceptEdits' });
  await Promise.race([run.done(), run.until('approval')]);
  return {
    results: run
      .all('tool_end')
      .map(({ preview }) => preview.replaceAll(cwd, '<folder>').replaceAll('\\', '/').normalize()),
    asked: run.all('approval').length,
    files: readdirSync(cwd).sort(),
    csv: decodeText(readFileSync(join(cwd, '명단.csv'))),
    isStillKorean: readFileSync(join(cwd, '명단.csv')).includes(encodeText('됬다', 'cp949')),
  };
}

/** For `TestEngine.start`. */
export const koreanProjectRules = { permissions: { deny: ['Read(./비밀/**)'] } };

export const koreanProjectOutcome = {
  results: [
    '각본.txt',
    '     1\t첫 장면',
    'Edited <folder>/각본.txt (1 replacement) at line 1',
    'Updated <folder>/각본.txt (14 bytes)',
    '<folder>/각본.txt:\n  1: 셋째 장면',
    '     1\t이름,값\n     2\t똠방각하,1\n[the file is in CP949: PowerShell reads it with -Encoding Default]',
    'Edited <folder>/명단.csv (1 replacement) at line 2',
    '명단.csv:\n  2: 됬다,2',
    'Created <folder>/1~3장.md (0 bytes)',
    'permission denied: denied by rule Read(./비밀/**)',
  ],
  asked: 0,
  files: ['1~3장.md', '명단.csv', pieces('각본.txt'), pieces('비밀')].sort(),
  csv: '이름,값\r\n됬다,2\r\n',
  isStillKorean: true,
};
