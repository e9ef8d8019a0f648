import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { afterAll, expect, test } from 'vitest';
import { startModelServer } from '../../../../../practice/model-server/server.ts';
import { startSearchServer } from '../../../../../practice/search/server.ts';
import { startWebSite } from '../../../../../practice/web-site/site.ts';
import { call, type Setup, shell, start } from '../../../../../testing/calls.ts';
import { TestEngine } from '../../../../../testing/engine.ts';
import { buildWorkers } from '../../../../../testing/workers.ts';
import type { ToolUseBlock } from '../../../../engine/models/types.ts';
import { builtInTools } from '../../../../engine/tools/built-in.ts';
import { newSearchBudget } from '../../../../engine/tools/web-search/search-config.ts';
import { webSearchToolFromConfig } from '../../../../engine/tools/web-search/search-tool.ts';
import type { RunEvent } from '../../../../shared/messages/run-events.ts';
import { plainResult } from './plain-results.ts';
import { askedReason, callEnd } from './plain-words.ts';

// What the engine's tools really say to the model, as a person reads it: no sentence is copied here.

const removeWorkers = buildWorkers();
const [site, searches, models] = await Promise.all([
  startWebSite(),
  startSearchServer(),
  startModelServer({ instant: true }),
]);
afterAll(async () => {
  removeWorkers();
  await Promise.all([site, searches, models].map(server => server.close()));
});

/** Names, which people read as they are, and what the practice servers answer. */
const known = 'plan auto mode hook git HTTP http https md ms tavily About oru What is known of';

/** Beside those, paths, addresses and the words of the call itself, nothing in English may be left. */
function checkKorean(said: string, read: string, { name, input }: ToolUseBlock): void {
  const own = new Set([known, name, ...Object.values(input)].join(' ').match(/[A-Za-z]+/g));
  const words = read.replace(/\S*\/\S*|\b[\da-f]{8}\b/g, '').match(/[A-Za-z]{2,}/g) ?? [];
  const english = words.filter(word => !own.has(word));
  const told = `${name} says: ${said.slice(-500)}\nPeople read: ${read.slice(-500)}`;
  const mend = 'Its sentence is new: plain-results.ts or plain-words.ts, beside this test, has to know it.';
  expect(english, `${told}\n${mend}`).toEqual([]);
  expect(read, `${told}\n${mend}`).toMatch(/[가-힣]/);
}

/** The call's card shows this. */
function readOf({ name }: ToolUseBlock, end: Extract<RunEvent, { kind: 'tool_end' }>): string {
  const { preview, isError, exitCode = null } = end;
  const told = isError && exitCode === null ? callEnd(preview) : null;
  return told?.text ?? plainResult(name, preview, isError);
}

type Case = Setup & { search?: object; stopped?: true };

/** Carries out the calls in a folder with some files; gives what the last one came to. */
async function carryOut(calls: ToolUseBlock[], { search, stopped, ...setup }: Case) {
  const searchTool = webSearchToolFromConfig({
    settings: search,
    keys: { env: {}, stored: async () => null },
    relay: { baseUrl: searches.url, key: async () => 'account' },
    budget: newSearchBudget(),
    transport: { fetch, sleep: async () => {}, now: () => 0, userAgent: 'test' },
  });
  // Every name leads into the inner network.
  const tools = [...builtInTools({ resolver: async () => ['10.0.0.5'] }), searchTool];
  const made = start(tools, { mode: 'bypassPermissions', answer: 'once', ...setup });
  const { path, execute, events, cards, run } = made;
  mkdirSync(path('폴더'));
  symlinkSync('/', path('밖'));
  const files = { '글.md': '하나\n둘\n둘\n', '빈.md': '', '긴.md': '글\n'.repeat(60_000), '그림.bin': '\0' };
  for (const [name, text] of Object.entries(files)) writeFileSync(path(name), text);
  if (stopped) setTimeout(() => run.abort.abort(), 100);
  for (const each of calls) await execute(each);
  const end = events.findLast(event => event.kind === 'tool_end')!;
  return { end, reasons: cards().flatMap(({ reason }) => reason ?? []) };
}

const read = (file_path: string, more = {}) => call('Read', { file_path, ...more });
const write = (file_path: string) => call('Write', { file_path, content: '새 글\n' });
const edit = (old_string: string, more = {}) =>
  call('Edit', { file_path: '글.md', old_string, new_string: '셋', ...more });
const glob = (path: string) => call('Glob', { pattern: '*.ts', path });
const grep = (pattern: string, more = {}) => call('Grep', { pattern, ...more });
const fetchPage = (path: string) => call('WebFetch', { url: site.url + path });
const search = (query: string) => call('WebSearch', { query });
const classifier = {
  id: 'practice-mini',
  baseUrl: models.url,
  protocol: 'anthropic',
  key: 'k',
  own: true,
} as const;

test.each<[what: string, calls: ToolUseBlock | ToolUseBlock[], setup?: Case]>([
  ['an empty file', read('빈.md')],
  ['a part of a file', read('글.md', { limit: 1 })],
  ['a long file', read('긴.md')],
  ['a missing file', read('없음.md')],
  ['a folder in place of a file', read('폴더')],
  ['a file that is no text', read('그림.bin')],
  ['a line past the end', read('글.md', { offset: 9 })],
  ['a new file', write('새.md')],
  ['a replaced file', [read('글.md'), write('글.md')]],
  ['a file that has changed', [read('글.md'), shell('echo 넷 >> 글.md'), write('글.md')]],
  ['a folder that is written over', write('폴더')],
  ['an edit', [read('글.md'), edit('하나')]],
  ['an edit of several places', [read('글.md'), edit('둘', { replace_all: true })]],
  ['an edit of one place of two', [read('글.md'), edit('둘')]],
  ['an edit of no place', [read('글.md'), edit('넷')]],
  ['an edit of a missing file', edit('둘', { file_path: '없음.md' })],
  ['a quiet command', shell('true')],
  ['a failed command', shell('exit 3')],
  ['a command that is slow', shell('tail -f /dev/null', { timeout_ms: 1_000 })],
  ['a command that is stopped', shell('tail -f /dev/null'), { stopped: true }],
  ['a command that is repeated', shell('echo 끝', { until: '끝' })],
  ['a command that is repeated in vain', shell('true', { until: '끝', timeout_ms: 1_000 })],
  ['a fixed wait', shell('Start-Sleep 60')],
  ['a command in a missing folder', shell('true', { directory: '없음' })],
  ['no file of that name', glob('폴더')],
  ['a missing folder', glob('없음')],
  ['no such line', grep('넷')],
  ['too many lines', grep('글', { output_mode: 'content' })],
  ['a search in a missing file', grep('넷', { path: '없음' })],
  ['a missing page', fetchPage('/missing')],
  ['a page elsewhere', fetchPage('/away')],
  ['a page that leads in a circle', fetchPage('/circle')],
  ['a page that is a picture', fetchPage('/picture')],
  ['a page that is too large', fetchPage('/huge')],
  ['a page behind no web address', call('WebFetch', { url: 'ftp://a.b' })],
  ['a page on an inner address', call('WebFetch', { url: 'http://example.com' })],
  ['what was found', search('oru')],
  ['nothing that was found', search('nothing')],
  ['a search without a key', search('oru'), { search: { provider: 'brave' } }],
  ['a search of no service', search('oru'), { search: { provider: 'x' } }],
  ['an unknown tool', call('Other')],
  ['plan mode', write('새.md'), { mode: 'plan' }],
  ['auto mode', shell('npm test'), { mode: 'auto', classifier }],
  ['a deny rule', write('새.md'), { rules: { deny: ['Write(새.md)'] } }],
  ['a confined session', write('/새.md'), { confined: true }],
  ['a confined session that writes into .git', write('.git/새'), { confined: true }],
  ['the no of the user', write('새.md'), { mode: 'default', answer: 'deny' }],
  ['the no of a hook', write('새.md'), { hooks: { PreToolUse: { decision: 'deny' } } }],
  ['a late no of a hook', write('새.md'), { hooks: { PostToolUse: { blocked: true, reason: '안 됩니다' } } }],
])('a person reads of %s in Korean', async (_what, given, setup = {}) => {
  const calls = [given].flat();
  if (setup.classifier) models.script([[{ text: 'BLOCK | 위험합니다' }]], 'classifier');
  const { end } = await carryOut(calls, setup);
  checkKorean(end.preview, readOf(calls.at(-1)!, end), calls.at(-1)!);
  expect(readOf(calls.at(-1)!, end)).not.toBe(wrongCall);
});

const wrongCall = '에이전트가 도구를 잘못 불렀습니다';

test.each([
  call('Read'),
  read('글.md', { limit: [] }),
  call('Read', { _raw_arguments: '{' }),
  call('Read', { File_path: '글.md' }),
  call('Write', { file_path: '글.md' }),
  edit(''),
  edit('셋'),
  edit('둘', { new_string: 5 }),
  edit('둘', { replace_all: 'perhaps' }),
  shell('true', { until: '(' }),
  grep('('),
  grep('둘', { output_mode: 'all' }),
  search(''),
])('a person need not know what is wrong with %j', async wrong => {
  const { end } = await carryOut([wrong], {});
  expect(readOf(wrong, end), end.preview).toBe(wrongCall);
});

test.each<[why: string, asked: ToolUseBlock, setup?: Case]>([
  ['git runs what lies there', write('.git/새')],
  ['it allows things', write('.oru/config.local.json')],
  ['others run it', write('package.json')],
  ['a link leads out', write('밖/새.md')],
  ['the command runs elsewhere', shell('true', { directory: '/' })],
  ['the command reads', shell('cat 글.md'), { rules: { ask: ['Read(글.md)'] } }],
  ['the address is an inner one', fetchPage('/missing')],
  ['a rule says so', write('새.md'), { rules: { ask: ['Write'] } }],
  ['a hook says so', write('새.md'), { hooks: { PreToolUse: { decision: 'ask' } } }],
  ['it is too long to judge', shell(`npm ${'글'.repeat(3_000)}`), { mode: 'auto' }],
])('a person reads in Korean that he is asked since %s', async (_why, asked, setup = {}) => {
  const { reasons } = await carryOut([asked], { mode: 'default', ...setup });
  expect(reasons).toHaveLength(1);
  checkKorean(reasons[0]!, askedReason(reasons[0]!), asked);
});

test('a person reads of subagents and goals in Korean', async () => {
  const engine = await TestEngine.start();
  try {
    const agent = (subagent_name: string, more = {}) =>
      call('Agent', { subagent_name, prompt: '봐 줘', ...more });
    const task = (action: string, task_id: string) => call('TaskControl', { action, task_id });
    const goal = call('propose_goal', { objective: '문서를 다 쓴다' });
    const end = { status: 'complete', reason: '다 썼다', evidenceRefs: [] };
    const calls = [
      ...[task('list', ''), agent('Other'), agent('general-purpose'), task('status', 'none')],
      ...[task('cancel', 'none'), call('get_goal'), call('update_goal', end), goal, goal],
    ];
    const steps = calls.map(({ name, input }) => ({ tool: name, input }));
    const run = engine.run(
      await engine.newSession('bypassPermissions'),
      `practice: ${JSON.stringify(steps)}`,
    );
    await run.done();
    const ends = run.all('tool_end');
    expect(ends).toHaveLength(calls.length);
    for (const [at, each] of calls.entries()) {
      const { preview } = ends[at]!;
      checkKorean(preview, readOf(each, ends[at]!), each);
      expect(readOf(each, ends[at]!), preview).not.toBe(wrongCall);
    }
  } finally {
    await engine.close();
  }
});
