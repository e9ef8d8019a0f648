/*
 * Runs the show tool on a pack sealed and opened from test sources, and compares pieces of its
 * text output. One test walks through the whole catalog; the tables below it hold single calls,
 * first those that answer and then those that are refused. The pack is built once and shared, so
 * the expected versions, line numbers and counts all depend on the same sources.
 */
import { expect, test } from 'vitest';
import { openedPack, packSources } from '../../../../testing/workflow-packs.ts';
import type { ToolContext, ToolInput } from '../../tools/types.ts';
import { columnTable } from './columns.ts';
import { makePackRecord } from './seal.ts';
import { workflowShowTool } from './show-tool.ts';

const pack = openedPack(makePackRecord(packSources()));
const tool = workflowShowTool(pack);
/**
 * The empty context is enough because the tool reads only its input.
 */
const run = (input: ToolInput): Promise<string> => tool.run(input, {} as ToolContext);
const digest = `t3 1.0.0+oru.3 · 보정본 digest ${pack.packDigest}`;

test('every document is listed, shown whole and found by its words', async () => {
  const list = await run({ mode: 'list', kind: 'all', seed: true });
  for (const { kind, id, path } of pack.catalog()) {
    expect(list).toContain(id);
    // The text ends with a newline, so the split leaves an empty last piece that is no line.
    const lines = Buffer.from(pack.content(path)).toString('utf8').split('\n').slice(0, -1);
    const shown = await run({ mode: 'show', kind, id });
    expect(shown).toContain(`경로: ${path} · 보정본 · ${lines.length}줄`);
    // The last line has to carry the line count as its number, which shows that nothing was cut
    // off.
    expect(shown).toContain(`${lines.length}  ${lines.at(-1)}\n`);
    // The longest line is searched in capitals to prove that letter case does not matter, and with
    // limit 0 so that no hit of this document is left out.
    const longest = lines.reduce((best, line) => (line.length > best.length ? line : best)).trim();
    const found = await run({ mode: 'search', query: longest.toUpperCase(), kind, limit: 0 });
    expect(found).toContain(`${id}:`);
  }
});

// Each text has to occur somewhere in the output, so the parts between them are left open. The
// inputs also cover looser forms: a kind in plural with capitals and spaces, a flag given as text,
// and "action" and "name" in place of "mode" and "id".
test.each<[ToolInput, string[]]>([
  [
    { mode: 'list', kind: ' Standards ' },
    [
      'ID      버전    절  크기',
      '\ncore    1.2.0*  4   ',
      `\n3개 · ${digest}\n* 버전 보정: core 1.0.0 → 1.2.0\n`,
    ],
  ],
  [{ mode: 'list', seed: 'true' }, ['AGENTS.md', 'development/guide.md']],
  [
    { action: 'show', kind: 'standard', name: 'lifecycle', section: 'every write' },
    [
      `core 1.2.0* · standard · ${digest}\n`,
      '별칭: lifecycle\n* 버전 보정: registry 1.0.0 → 1.2.0\n보정: 본문이 보정됨',
      '\n§1.3 Every write is asked for (L18-21)\n18  ### Every write is asked for\n19\n20  Before',
      '\n이 문서의 보정 7건:\n  C-3 [narrow] ',
    ],
  ],
  [
    { mode: 'show', kind: 'standard', id: 'core', lines: '8-10', original: true },
    ['문서 머리 버전: 1.0.0 (registry는 1.2.0)\nL8-10\n 8  ## Who', '(위 원본에는 적용 안 됨) 7건:'],
  ],
  [
    { mode: 'show', kind: 'standard', id: 'core', toc: true },
    ['절   줄      제목\n1    L8-21   Who does what\n1.1  '],
  ],
  [{ mode: 'show', kind: 'template', id: 'feature' }, ['feature · template · t3']],
  [{ mode: 'show', kind: 'all', id: 'feature' }, ['.gitlab/issue_templates/feature.md · seed · t3']],
  [
    { mode: 'search', query: 'blocked', limit: 1 },
    ['core:41 §2.1 Blocked work | ### Blocked work\n', '줄 중 1줄 보임'],
  ],
  [{ mode: 'search', query: 'no"where' }, [`찾은 줄 없음: "no\\"where" · ${digest}\n`]],
])('%j', async (input, texts) => {
  const output = await run(input);
  for (const text of texts) expect(output).toContain(text);
});

// "toString" stands here because every object inherits a member of that name, which a plain lookup
// of the mode would find.
test.each<[ToolInput, string]>([
  [{}, 'mode is required'],
  [{ mode: 'Show' }, 'mode must be one of list, show, search'],
  [{ mode: 'toString' }, 'mode must be one of list, show, search'],
  [
    { mode: 'list' },
    '종류를 적는다: kind = standards|skills|profiles|registry|schemas|rules|templates|label-policy|seed',
  ],
  [{ mode: 'list', kind: 'seeds' }, '모르는 종류 "seeds" (쓸 수 있는 것: '],
  [{ mode: 'show', kind: 'rule' }, 'id is required'],
  [
    { mode: 'show', kind: 'rule', id: 'issue-authoring-rules', original: true },
    '는 oru가 쓴 파일이라 보정 전 원본이 없다',
  ],
  [{ mode: 'show', kind: 'rule', id: 'issue-authoring-rules', toc: true }, 'Markdown 문서만 절이 있다'],
  [
    { mode: 'show', kind: 'standard', id: 'cor' },
    '"cor"에 맞는 문서가 없다 (종류 standard). 비슷한 것:\n  standard core',
  ],
  [{ mode: 'show', kind: 'schema', id: 'zz' }, '목록은 WorkflowShow(mode list, kind schema)'],
  [
    { mode: 'show', kind: 'standard', id: 'core', section: 'wh' },
    '맞는 절 후보가 3개다. 하나를 골라 다시 적는다:\n  1 Who',
  ],
  [{ mode: 'show', kind: 'standard', id: 'core', section: '9' }, '"9"에 맞는 절이 없다. 목차는 toc로 본다'],
  [{ mode: 'search', query: 'x', limit: 1.5 }, 'limit은 0 이상의 정수다 (0 = 모두)'],
])('%j is refused', async (input, message) => {
  // A call that is not refused yields its text instead of an error, and the comparison below then
  // fails.
  const problem = await run(input).catch(error => error);
  expect(problem).toMatchObject({ name: 'ToolError', message: expect.stringContaining(message) });
});

// "절 A" is three characters but four columns wide, so it gets one space to reach the width of
// "12345" and two more as the gap.
test('Korean letters take two columns', () => {
  expect(
    columnTable([
      ['절 A', 'x'],
      ['12345', 'y'],
    ]),
  ).toBe('절 A   x\n12345  y\n');
});
