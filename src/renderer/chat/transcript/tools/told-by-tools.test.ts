/*
 * Runs the engine's tools, permission checks and hooks against practice servers and checks that
 * what a person reads of them is Korean. For the tables, carryOut executes calls in a prepared
 * folder and gives back the last tool_end event and the reasons for asking; readOf picks the text
 * that is shown, and checkKorean looks for English left in it. The tests at the end start a whole
 * TestEngine, send it a scripted plot as the prompt and read the results through readIn. The three
 * servers are shared by the tests here.
 */
import { execSync } from 'node:child_process';
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { startDispatchService } from '../../../../../practice/dispatch-service/server.ts';
import { startModelServer } from '../../../../../practice/model-server/server.ts';
import type { Answer } from '../../../../../practice/model-server/steps.ts';
import { startSearchServer } from '../../../../../practice/search/server.ts';
import { startWebSite } from '../../../../../practice/web-site/site.ts';
import { call, type Setup, shell, start, tool } from '../../../../../testing/calls.ts';
import { onComputer } from '../../../../../testing/dispatch-computer.ts';
import { TestEngine, type TestRun } from '../../../../../testing/engine.ts';
import { buildWorkers } from '../../../../../testing/workers.ts';
import { HookRunner } from '../../../../engine/hooks/runner.ts';
import { TerminalCommandProxy } from '../../../../engine/link/terminal-proxy.ts';
import type { ToolUseBlock } from '../../../../engine/models/types.ts';
import { PermissionChecker } from '../../../../engine/permissions/checker.ts';
import type { RunState } from '../../../../engine/runs/run-state.ts';
import { BackgroundTaskRegistry } from '../../../../engine/subagents/tasks.ts';
import { agentTool, taskControlTool } from '../../../../engine/subagents/tools.ts';
import { builtInTools } from '../../../../engine/tools/built-in.ts';
import { earlyEndNote } from '../../../../engine/tools/search/walk.ts';
import type { ShellRunner } from '../../../../engine/tools/types.ts';
import { withinTime } from '../../../../engine/tools/web/time-limit.ts';
import { newSearchBudget } from '../../../../engine/tools/web-search/search-config.ts';
import { webSearchToolFromConfig } from '../../../../engine/tools/web-search/search-tool.ts';
import { PipeCommandRunner } from '../../../../main/commands/pipe-runner.ts';
import { PtyCommandRunner } from '../../../../main/commands/pty-runner.ts';
import { messageOf } from '../../../../shared/errors.ts';
import type { RunEvent } from '../../../../shared/messages/run-events.ts';
import { plainResult } from './plain-results.ts';
import { askedReason, callEnd } from './plain-words.ts';

// What the engine's tools really say to the model, as a person reads it: no sentence is copied here.

const removeWorkers = buildWorkers([
  'src/engine/tools/search/search.worker.ts',
  'src/engine/tools/web/page-text.worker.ts',
]);
/**
 * fetchPage and classifier take their addresses while the test tables are being built. The servers
 * therefore have to listen before that, which a beforeAll would be too late for.
 */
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
const known =
  'plan auto mode hook git GitLab HTTP http https md ms PNG JPEG GIF WebP Read web_search relay brave tavily searxng ' +
  'duckduckgo general purpose orchestrator hop About oru What is known of CR LF UTF with BOM CP MiB';

/** Beside those, paths, addresses and the words of the call itself, nothing in English may be left. */
function checkKorean(said: string, read: string, { name, input }: ToolUseBlock): void {
  // Words that may stay: the known names, the tool's name and whatever letters the input values
  // have as text. The match cannot be null, since known itself holds letters.
  const own = new Set([known, name, ...Object.values(input)].join(' ').match(/[A-Za-z]+/g));
  // Anything with a slash in it and separate runs of eight hex digits are cut out first, and
  // single letters do not count. "없습니다: /tmp/a.md" leaves nothing to check. "file 글.md" leaves
  // file and md; md is known, so file alone is reported, unless the call itself has that word.
  const words = read.replace(/\S*\/\S*|\b[\da-f]{8}\b/g, '').match(/[A-Za-z]{2,}/g) ?? [];
  const english = words.filter(word => !own.has(word));
  // Results can run to thousands of lines, so a failure shows the last 500 characters of both
  // texts.
  const told = `${name} says: ${said.slice(-500)}\nPeople read: ${read.slice(-500)}`;
  const mend = 'Its sentence is new: plain-results.ts or plain-words.ts, beside this test, has to know it.';
  expect(english, `${told}\n${mend}`).toEqual([]);
  // An empty text, or one of digits alone, has no English either and would pass the check above.
  // One Hangul syllable is the least that must be there.
  expect(read, `${told}\n${mend}`).toMatch(/[가-힣]/);
}

/** The call's card shows this. */
function readOf({ name }: ToolUseBlock, end: Extract<RunEvent, { kind: 'tool_end' }>): string {
  const { preview, isError, exitCode = null } = end;
  // A command that ended with an exit code is left to plainResult, since its first line is its own
  // output and could look like a sentence of the engine by chance. A missing code counts as null
  // through the default above. When callEnd does not know the line, plainResult reads it too.
  const told = isError && exitCode === null ? callEnd(preview) : null;
  return told?.text ?? plainResult(name, preview, isError);
}

/**
 * carryOut takes out the fields named here and passes the rest, which is Setup, on to start.
 */
type Case = Setup & {
  search?: object;
  /** What the search services answer first. */
  refusals?: Parameters<typeof searches.fail>;
  /** What the model of auto mode answers. */
  verdicts?: Answer[];
  /**
   * Takes the place of the runner in the built-in tools; when it is left out, they are built
   * without a shell option.
   */
  runner?: ShellRunner;
  /**
   * Aborts the run 100 ms after the calls begin.
   */
  stopped?: true;
  /** Nobody can be asked. */
  unseen?: true;
  /**
   * Changes what the permission checker takes for its platform; the files stay on the machine that
   * runs the test.
   */
  onWindows?: true;
};

/** Carries out the calls in a folder with some files; gives what the last one came to. */
async function carryOut(calls: ToolUseBlock[], given: Case) {
  const { search, refusals = [], verdicts = [], runner, stopped, unseen, onWindows, ...setup } = given;
  // The servers outlive a case, so its refusals and verdicts are handed over before a call can
  // reach them, and an empty list is handed over as well.
  searches.fail(...refusals);
  models.script(verdicts, 'classifier');
  // Waiting costs no time here, as sleep returns at once and the clock stands at 0. The budget is
  // new for each run of carryOut, so one case with max_per_session does not use up the searches of
  // the next.
  const searchTool = webSearchToolFromConfig({
    settings: search,
    keys: { env: {}, stored: async () => null },
    relay: { baseUrl: searches.url, key: async () => 'account' },
    budget: newSearchBudget(),
    transport: { fetch: toPractice, sleep: async () => {}, now: () => 0, userAgent: 'test' },
  });
  // Every name leads into the inner network.
  const builtIn = builtInTools({ resolver: async () => ['10.0.0.5'], ...(runner && { shell: { runner } }) });
  const tools = [...builtIn, searchTool, ...otherTools];
  // The defaults come before setup, so a case can override them: { mode: 'plan' } replaces
  // bypassPermissions, while approvals are still answered with once.
  const made = start(tools, { mode: 'bypassPermissions', answer: 'once', ...setup });
  const { path, execute, events, run } = made;
  if (unseen) run.listener = () => {};
  if (onWindows) {
    // The new checker is built from the parts of the old one, so the rules, the mode and the rest
    // of the context stay as start made them.
    const { ruleSet, mode, ctx } = run.checker!;
    run.checker = new PermissionChecker(ruleSet, mode, { ...ctx, platform: 'win32' });
  }
  mkdirSync(path('폴더'));
  // A link to the root, so that 밖/새.md looks like a path inside the folder but leads out of it.
  symlinkSync('/', path('밖'));
  // The contents matter to the cases. 글.md has 둘 twice, so an edit of it is ambiguous without
  // replace_all; 긴.md has 60,000 lines; 그림.bin holds a NUL character, so it does not pass for
  // text.
  const files = { '글.md': '하나\n둘\n둘\n', '빈.md': '', '긴.md': '글\n'.repeat(60_000), '그림.bin': '\0' };
  for (const [name, text] of Object.entries(files)) writeFileSync(path(name), text);
  // The stopped cases use calls that do not end by themselves, so the abort has to come from a
  // timer while execute is still being awaited.
  if (stopped) setTimeout(() => run.abort.abort(), 100);
  // One after the other, because later calls build on earlier ones: a Read makes the file known to
  // the agent before a Write replaces it.
  for (const each of calls) await execute(each);
  // Earlier calls only prepare the ground, so their ends are passed over.
  const end = events.findLast(event => event.kind === 'tool_end')!;
  // A reason can come from two kinds of event: auto has it inside its verdict, approval has it
  // directly. For other events the empty object gives undefined, and the empty list makes flatMap
  // drop them.
  const reasons = events.flatMap(event => {
    const { reason } =
      (event.kind === 'auto' ? event.verdict : event.kind === 'approval' ? event : null) ?? {};
    return reason ?? [];
  });
  return { end, reasons };
}

const read = (file_path: string, more = {}) => call('Read', { file_path, ...more });
const write = (file_path: string) => call('Write', { file_path, content: '새 글\n' });
/**
 * What is in more comes last and wins, so edit('둘', { file_path: '없음.md' }) aims at another file,
 * and { new_string: 5 } makes the call a wrong one.
 */
const edit = (old_string: string, more = {}) =>
  call('Edit', { file_path: '글.md', old_string, new_string: '셋', ...more });
const glob = (path: string) => call('Glob', { pattern: '*.ts', path });
const grep = (pattern: string, more = {}) => call('Grep', { pattern, ...more });
const fetchPage = (path: string) => call('WebFetch', { url: site.url + path });
const search = (query: string) => call('WebSearch', { query });
/**
 * Listing needs no id, hence the default. The table of wrong calls uses the same default to ask
 * for status and stop without naming a task.
 */
const task = (action: string, task_id = '') => call('TaskControl', { action, task_id });
/**
 * fields is either JSON text or the path of a file to take along; the cases on reasons use both.
 */
const issue = (fields: string) => call('WorkflowIssue', { mode: 'create', fields });

const tasks = new BackgroundTaskRegistry();
/** Tools of other rooms, and some that go wrong. */
const otherTools = [
  taskControlTool(tasks, 'session'),
  agentTool([], async () => {
    // The loop has no way out but an error from start. The registry has to refuse at some point,
    // and its own message becomes the result, whatever the limit is.
    for (;;) tasks.start('session', '', '');
  }),
  tool('WorkflowIssue'),
  tool('Broken', () => Promise.reject(new Error('고장'))),
  tool('Stubborn', () => new Promise(() => {})),
];

/** Every search service is the practice one. */
const toPractice: typeof fetch = (address, init) =>
  fetch(String(address).replace(/^https:..[^/]+/, searches.url), init);

/** What happens to the run, or in its folder, while a call is looked at. */
const meanwhile = (happens: (run: RunState, folder: string) => void) => ({
  // Works as a hook that fires before the tool does. It returns an object without a decision, so
  // the hook itself bars nothing and just the change made by happens counts.
  PreToolUse: (run: RunState) => {
    happens(run, run.session.meta.cwd);
    return {};
  },
});
const removed = meanwhile((_run, folder) => rmSync(folder, { recursive: true }));
/**
 * 새 turns into a link only after the Write to 새/글.md has been called for, which is the situation
 * the case needs.
 */
const linked = meanwhile((_run, folder) => symlinkSync('/tmp', join(folder, '새')));
/**
 * diff.external in the folder's own git settings names a program that git diff would start. The
 * approval reason speaks of that, so the named program need not exist, but git itself must be
 * installed.
 */
const comparing = meanwhile((_run, cwd) => execSync('git init -q && git config diff.external 비교', { cwd }));
/**
 * Overrides the method on the checker of this run, so that whatever path is asked about counts as
 * closed to reading.
 */
const closed = meanwhile(({ checker }) => Object.assign(checker!, { readDenied: () => true }));
/**
 * Sets the mode before every call, so that the fourth npm test still meets auto mode after three
 * blocks and its reason can say that auto is off.
 */
const stillAuto = meanwhile(({ checker }) => Object.assign(checker!, { mode: 'auto' }));

/**
 * The hook's answer is made once by the real runner, with a script that is not there, and then
 * handed to a case as a ready result. That keeps the engine's wording out of this test.
 */
const lostHook = await new HookRunner({
  config: { PreToolUse: [{ matcher: '', command: 'sh 검사', files: ['검사'] }] },
  sessionId: 'session',
  cwd: '/',
  shell: '/bin/bash',
  newHookWaits: () => true,
}).fire('PreToolUse', {}, 'Write', new AbortController().signal);

/** A computer without the program that runs the commands. */
const noShell = {
  ...{ env: process.env, homedir: '/', killTree: async () => {}, log: () => {} },
  // Throws when it is called, in place of returning a process that fails later, so both runners
  // meet the error at the start itself.
  spawn: () => {
    throw new Error('spawn 셸 ENOENT');
  },
};
const inHost = (host: PtyCommandRunner | PipeCommandRunner): ShellRunner => ({
  interactive: false,
  // Turns the callback of a runner into the promise that the tools wait for. The fixed id is
  // enough, as these runners get a single command; how it ended stands in outcome.
  run: request =>
    new Promise(resolve => {
      host.run({ id: 'c', ...request }, (output, outcome) => resolve({ output, outcome }));
    }),
});

const brave = { provider: 'brave', api_key: 'k' };
const oneTool = { tool: '도구' };
/**
 * The verdicts are given out in order: judged() scripts none, judged([]) one empty answer and
 * judged(no, no, no) three blocks. Where the user is asked after all, the answer is deny.
 */
const judged = (...verdicts: Answer[]) => ({ mode: 'auto', classifier, verdicts, answer: 'deny' }) as const;
/**
 * The verdict stands before the bar and its reason after it; ALLOW takes the same form further
 * down.
 */
const no: Answer = [{ text: 'BLOCK | 위험합니다' }];
/**
 * judged, above, reads this constant when it is called, and the first such call is in the table
 * below, after this line has run.
 */
const classifier = {
  id: 'practice-mini',
  baseUrl: models.url,
  protocol: 'anthropic',
  key: 'k',
  own: true,
} as const;

// A case is a name, one call or a list of calls, and a setup. In a list the last call is the one
// under test. Cases that replace a file read it first; the one that writes 글.md without a Read is
// there for the refusal this brings.
test.each<[what: string, calls: ToolUseBlock | ToolUseBlock[], setup?: Case]>([
  ['an empty file', read('빈.md')],
  ['a part of a file', read('글.md', { limit: 1 })],
  ['a long file', read('긴.md')],
  ['more lines than fit', read('긴.md', { limit: 60_000 })],
  ['a picture that is none', [shell('echo 글 > 글.png'), read('글.png')]],
  ['a pipe in place of a file', [shell('mkfifo 관'), read('관')]],
  ['a missing file', read('없음.md')],
  ['a folder in place of a file', read('폴더')],
  ['a file that is no text', read('그림.bin')],
  ['a line past the end', read('글.md', { offset: 9 })],
  ['a new file', write('새.md')],
  ['a new batch file', write('새.bat')],
  ['a replaced file', [read('글.md'), write('글.md')]],
  ['a replaced file of Windows', [shell("printf '하나\\r\\n' > 글.md"), read('글.md'), write('글.md')]],
  [
    'a replaced file of an old Windows',
    [shell("printf '\\260\\241\\r\\n' > 글.md"), read('글.md'), write('글.md')],
  ],
  ['a new script', write('새.ps1')],
  ['a file that the agent has not read', write('글.md')],
  ['a document in the place of a new text', [shell("printf '글\\0' > 글.hwp"), write('글.hwp')]],
  [
    'a character that the code page of a file lacks',
    [
      shell("printf '\\260\\241\\n' > 글.md"),
      read('글.md'),
      call('Write', { file_path: '글.md', content: '😀\n' }),
    ],
  ],
  ['a name that Windows keeps for itself', write('con.md'), { onWindows: true }],
  ['a file that has changed', [read('글.md'), shell('echo 넷 >> 글.md'), write('글.md')]],
  ['a folder that is written over', write('폴더')],
  ['a file below a file', write('글.md/새.md')],
  ['a folder that has become a link', write('새/글.md'), { hooks: linked }],
  ['a missing working folder', write('새.md'), { hooks: removed }],
  ['an edit', [read('글.md'), edit('하나')]],
  ['an edit of several places', [read('글.md'), edit('둘', { replace_all: true })]],
  ['an edit of one place of two', [read('글.md'), edit('둘')]],
  ['an edit of a batch file', [shell('echo a > 새.cmd'), edit('a', { file_path: '새.cmd' })]],
  ['an edit of no place', [read('글.md'), edit('넷')]],
  ['an edit of a missing file', edit('둘', { file_path: '없음.md' })],
  ['an edit of an unknown encoding', [shell("printf '\\377' > 옛.md"), edit('둘', { file_path: '옛.md' })]],
  ['a quiet command', shell('true')],
  ['a failed command', shell('exit 3')],
  ['a command that is slow', shell('tail -f /dev/null', { timeout_ms: 1_000 })],
  ['a command that is stopped', shell('tail -f /dev/null'), { stopped: true }],
  ['a command that is repeated', shell('echo 끝', { until: '끝' })],
  ['a command that is repeated in vain', shell('true', { until: '끝', timeout_ms: 1_000 })],
  ['a fixed wait', shell('Start-Sleep 60')],
  ['a command in a missing folder', shell('true', { directory: '없음' })],
  ['a command that is too long', shell('글'.repeat(30_001)), { runner: new TerminalCommandProxy(() => {}) }],
  [
    'a command without a terminal',
    shell('true'),
    { runner: inHost(new PtyCommandRunner({ ...noShell, view: () => {}, idleMs: 1 })) },
  ],
  [
    'a command without a shell',
    shell('true'),
    { runner: inHost(new PipeCommandRunner({ ...noShell, stopGraceMs: 1 })) },
  ],
  ['no file of that name', glob('폴더')],
  ['a missing folder', glob('없음')],
  ['no such line', grep('넷')],
  ['no such file to search', grep('넷', { glob: '*.ts' })],
  ['too many lines', grep('글', { output_mode: 'content' })],
  ['too many lines in too many files', grep('글', { head_limit: 1 })],
  ['a search in a large file', [shell('seq 200000 > 큰.md'), grep('넷', { path: '큰.md' })]],
  [
    'a search around large files',
    [shell('seq 200000 | tee 큰1 큰2 큰3 큰4 큰5 큰6 > /dev/null'), grep('넷')],
  ],
  ['a search beside packages', [shell('mkdir -p 앱/node_modules'), grep('둘')]],
  ['a search in a missing file', grep('넷', { path: '없음' })],
  ['a search in a closed folder', grep('둘'), { hooks: closed }],
  ['a missing page', fetchPage('/missing')],
  ['a page elsewhere', fetchPage('/away')],
  ['a page that leads in a circle', fetchPage('/circle')],
  ['a page that leads to no page', fetchPage('/letter')],
  ['a long page', fetchPage('/long')],
  ['half a page', fetchPage('/torn')],
  ['a page that a script draws', fetchPage('/drawn')],
  ['a page that cannot be reached', call('WebFetch', { url: 'http://127.0.0.1:9/' })],
  ['a page that is a picture', fetchPage('/picture')],
  ['a page that is too large', fetchPage('/huge')],
  ['a page behind no web address', call('WebFetch', { url: 'ftp://a.b' })],
  ['a page on an inner address', call('WebFetch', { url: 'http://example.com' })],
  ['what was found', search('oru')],
  ['nothing that was found', search('nothing')],
  ['a search without a key', search('oru'), { search: { provider: 'brave' } }],
  ['a search of no service', search('oru'), { search: { provider: 'x' } }],
  ['a search with wrong settings', search('oru'), { search: { tool: 5 } }],
  ['a search too many', [search('oru'), search('oru')], { search: { max_per_session: 1 } }],
  ['a search with a wrong key', search('oru'), { search: brave, refusals: [{ status: 401 }] }],
  [
    'a search that is over a limit',
    search('oru'),
    { search: brave, refusals: Array(2).fill({ status: 429 }) },
  ],
  ['a search that fails', search('oru'), { search: brave, refusals: [{ status: 500 }] }],
  [
    'a search that reaches nobody',
    search('oru'),
    { search: { provider: 'relay', base_url: 'http://127.0.0.1:9', api_key: 'k' } },
  ],
  [
    'a search with a tool that is away',
    search('oru'),
    { search: { ...oneTool, provider: 'relay', base_url: 'http://127.0.0.1:9', api_key: 'k' } },
  ],
  ['a search after a sign-out', search('oru'), { refusals: [{ status: 401 }] }],
  ['a search without tools', search('oru'), { refusals: Array(3).fill({ status: 404 }) }],
  ['a search with tools that fail', search('oru'), { refusals: Array(3).fill({ status: 500 }) }],
  ['a search without its tool', search('oru'), { search: oneTool, refusals: [{ status: 404 }] }],
  ['a search with a closed tool', search('oru'), { search: oneTool, refusals: [{ status: 403 }] }],
  [
    'a search with a tool that is signed out',
    search('oru'),
    {
      search: oneTool,
      refusals: [{ status: 401, body: { error: { message: 'litellm.AuthenticationError' } } }],
    },
  ],
  ['a subagent too many', call('Agent', { prompt: '봐 줘' })],
  ['an unknown tool', call('Other')],
  ['a tool that fails', call('Broken')],
  ['a tool that does not stop', call('Stubborn'), { stopped: true }],
  ['a call after a stop', write('새.md'), { hooks: meanwhile(({ abort }) => abort.abort()) }],
  ['plan mode', write('새.md'), { mode: 'plan' }],
  ['plan mode on another computer', read('//server/글.md'), { mode: 'plan', onWindows: true }],
  ['auto mode', shell('npm test'), judged(no)],
  ['a run that nobody sees', write('새.md'), { mode: 'default', unseen: true }],
  ['a deny rule', write('새.md'), { rules: { deny: ['Write(새.md)'] } }],
  ['a confined session', write('/새.md'), { confined: true }],
  ['a confined session that writes into .git', write('.git/새'), { confined: true }],
  ['the no of the user', write('새.md'), { mode: 'default', answer: 'deny' }],
  ['the no of a hook', write('새.md'), { hooks: { PreToolUse: { decision: 'deny' } } }],
  [
    'the no of a hook that says why',
    write('새.md'),
    { hooks: { PreToolUse: { blocked: true, reason: '안 됩니다' } } },
  ],
  ['the no of a hook without its script', write('새.md'), { hooks: { PreToolUse: lostHook } }],
  ['a late no of a hook', write('새.md'), { hooks: { PostToolUse: { blocked: true, reason: '안 됩니다' } } }],
])('a person reads of %s in Korean', async (_what, given, setup = {}) => {
  const calls = [given].flat();
  const { end } = await carryOut(calls, setup);
  checkKorean(end.preview, readOf(calls.at(-1)!, end), calls.at(-1)!);
  // The sentence for wrong calls is Korean and would pass the check above, yet it hides what
  // happened. A case that ends there has been caught by too wide a pattern.
  expect(readOf(calls.at(-1)!, end)).not.toBe(wrongCall);
});

/**
 * Has to equal the sentence in the failed table of plain-words.ts. If the two drift apart, the
 * check above proves nothing any more, and the table below fails.
 */
const wrongCall = '에이전트가 도구를 잘못 불렀습니다';

// Arguments that are missing, misspelled, of the wrong type or not allowed. The person cannot mend
// these, so one fixed sentence stands for all of them.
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
  call('Agent'),
  task('status'),
  task('stop'),
])('a person need not know what is wrong with %j', async wrong => {
  const { end } = await carryOut([wrong], {});
  // The engine's text goes along as the message, so a failure shows which sentence the patterns do
  // not know yet.
  expect(readOf(wrong, end), end.preview).toBe(wrongCall);
});

// What counts here is why a call was asked about or judged, not what it came to, so the result of
// carryOut is left aside.
test.each<[why: string, asked: ToolUseBlock | ToolUseBlock[], setup?: Case]>([
  ['git runs what lies there', write('.git/새')],
  ['it allows things', write('.oru/config.local.json')],
  ['others run it', write('package.json')],
  ['a link leads out', write('밖/새.md')],
  ['the command runs elsewhere', shell('true', { directory: '/' })],
  ['the command reads', shell('cat 글.md'), { rules: { ask: ['Read(글.md)'] } }],
  ['the address is an inner one', fetchPage('/missing')],
  ['a rule says so', write('새.md'), { rules: { ask: ['Write'] } }],
  ['a hook says so', write('새.md'), { hooks: { PreToolUse: { decision: 'ask' } } }],
  ['the call writes to GitLab', issue('{}')],
  ['the call takes a file along', issue('글.md'), { rules: { ask: ['Read(글.md)'] } }],
  ['the call takes a file of another computer along', issue('//server/글.md'), { onWindows: true }],
  ['git starts programs', shell('git diff'), { hooks: comparing }],
  ['it is too long to judge', shell(`npm ${'글'.repeat(3_000)}`), judged()],
  ['auto mode says nothing', shell('npm test'), judged([])],
  ['auto mode says no more', shell('npm test'), judged([{ text: '글' }, { cut: 'end' }])],
  ['auto mode says something else', shell('npm test'), judged([{ text: '글쎄' }])],
  [
    'auto mode has allowed it before',
    Array(2).fill(shell('touch 새.md')),
    judged([{ text: 'ALLOW | 안전합니다' }]),
  ],
  [
    'auto mode has said no too often',
    Array(4).fill(shell('npm test')),
    { ...judged(no, no, no), hooks: stillAuto },
  ],
])('a person reads the reason in Korean: %s', async (_why, asked, setup = {}) => {
  const calls = [asked].flat();
  // default mode makes the checker ask; the judged cases replace it with auto.
  const { reasons } = await carryOut(calls, { mode: 'default', ...setup });
  // A call that went through without a reason would otherwise go unnoticed. The four npm test
  // calls, for example, must bring four reasons: three from verdicts and one for auto being off.
  expect(reasons).toHaveLength(calls.length);
  // The first call can lend its words to all the reasons, since the lists in this table repeat one
  // call.
  for (const reason of reasons) checkKorean(reason, askedReason(reason), calls[0]!);
});

test('a person reads in Korean of what takes too long to be tried here', async () => {
  const { signal } = new AbortController();
  // The promise does not settle and the signal is not aborted, so the time limit alone ends the
  // wait; messageOf then makes text of the error.
  const late = await withinTime(1, signal, () => new Promise<never>(() => {})).catch(messageOf);
  const page = fetchPage('/silent');
  // The address is put in front by hand, because the patterns for pages in callEnd expect it
  // there.
  checkKorean(late, callEnd(`${page.input.url}: ${late}`)!.text, page);
  // The note comes from the engine's own function and is hung on a file name, so no search has to
  // run until its time is up.
  const files = `글.md${earlyEndNote('폴더')}`;
  checkKorean(files, plainResult('Glob', files), glob('폴더'));
});

/**
 * The plot travels inside the prompt as JSON. An Agent call can thus carry a plot of its own in
 * its prompt, and the subagent plays that one.
 */
const played = (plot: object[]) => `practice: ${JSON.stringify(plot)}`;
/**
 * One answer for each call, so the model makes them one after the other. The test that cancels a
 * run flattens them to get all calls into a single answer.
 */
const answers = (...calls: ToolUseBlock[]) => calls.map(({ name, input }): Answer => [{ tool: name, input }]);

/** What a person reads of each call of a run. */
async function readIn(run: TestRun, calls: ToolUseBlock[]): Promise<string[]> {
  await run.done();
  // What is known of a goal stays as the model reads it.
  const ends = run.all('tool_end').filter(({ preview }) => !preview.startsWith('{"active":true'));
  // Ends and calls are paired by position. Without this check, one result too few or too many
  // would compare a text with the wrong call.
  expect(ends).toHaveLength(calls.length);
  return calls.map((each, at) => {
    const read = readOf(each, ends[at]!);
    checkKorean(ends[at]!.preview, read, each);
    return read;
  });
}

/**
 * Closing is tied to the running test and happens even when it fails, so this has to be called
 * from inside a test. The session bypasses permissions so that its calls need no approval.
 */
async function startEngine(deps = {}) {
  const engine = await TestEngine.start(deps);
  onTestFinished(() => engine.close());
  return { engine, id: await engine.newSession('bypassPermissions') };
}

// The steps build on each other: the task lists show what earlier calls have left behind, first
// with tasks still running, then after a cancel, then in another session. Moving a step changes
// the counts that ended waits for.
test('a person reads of subagents in Korean', async () => {
  const { engine, id } = await startEngine();
  const agent = (plot: object[], more = {}) =>
    call('Agent', {
      ...{ subagent_name: 'general-purpose', description: '찾기', prompt: played(plot) },
      ...more,
    });
  // Here the run waits for the subagent and gets its answer as the result. Plain agent calls go to
  // the background, and these are the ones counted as tasks below.
  const awaited = (plot: object[]) => agent(plot, { run_in_background: false });
  const readAll = async (calls: ToolUseBlock[], session = id) => {
    const read = await readIn(engine.run(session, played(answers(...calls))), calls);
    expect(read).not.toContain(wrongCall);
  };
  const tasksIn = (type: string) =>
    engine.outputs.flatMap(output =>
      output.type === 'task.line' && output.line.type === type ? [output.line.task.task_id] : [],
    );
  // The outputs pile up over all sessions of this engine, so the count is a running total and not
  // the number of tasks since the last wait.
  const ended = (count: number) => engine.until(() => tasksIn('task_updated').length === count);

  const endless = Array(30).fill(answers(glob('.'))[0]);
  const refused = { status: 400, message: '안 됩니다' };
  // Text and a tool call in one answer, so the subagent has already said something when it is
  // refused or cancelled afterwards.
  const half = (after: ToolUseBlock) => [{ text: '반쯤 했습니다' }, ...answers(after)[0]!];
  // Four plots that come to an end without help: an empty answer, a refusal by the model server,
  // thirty Glob calls in a row and a text cut off at max_tokens. Each is played both awaited and
  // in the background.
  const ending = [[[]], [refused], endless, [[{ text: '반쯤' }, { stop: 'max_tokens' }]]];
  const halfway = [half(glob('.')), refused];
  // Two plots that outlast the test, one held up before its first answer and one in a command
  // without an end. They have to be cancelled.
  const lasting = [[{ wait: 60_000 }], [half(shell('tail -f /dev/null'))]];
  await readAll([
    ...[task('list'), task('status', 'none'), task('cancel', 'none'), agent([], { subagent_name: 'Other' })],
    ...[...ending.map(awaited), ...ending.map(plot => agent(plot)), ...lasting.map(plot => agent(plot))],
  ]);
  // Four tasks are over now and the two of lasting still run, so the lists that follow show both
  // kinds.
  await ended(ending.length);
  const { view: copy } = await engine.ask({ type: 'session.fork', sessionId: id }, 'session.view');
  await readAll([task('list')], copy!.id);
  // Cancels all tasks that were started, also those that are over, so the answers for a running
  // and for a finished task are both read.
  await readAll([task('list'), ...tasksIn('task_started').map(started => task('cancel', started))]);
  await ended(ending.length + lasting.length);
  await readAll([task('list')]);
  const other = await engine.newSession('bypassPermissions');
  await readAll([awaited(halfway), agent(halfway)], other);
  // One more and not two, because the awaited call does not count: 4 + 2 + 1 = 7.
  await ended(ending.length + lasting.length + 1);
  await readAll([task('list')], other);

  const calls = lasting.map(awaited);
  // Both calls stand in one answer so that the subagents run side by side. In separate answers the
  // second would have to wait for the first, which does not end.
  const run = engine.run(id, played([answers(...calls).flat()]));
  // The cancel has to hit a tool at work, so it waits until a live subagent is seen in PowerShell.
  await engine.until(() => {
    const last = engine.outputs.at(-1)!;
    return last.type === 'subagents.live' && last.live.some(({ tool }) => tool === 'PowerShell');
  });
  engine.controller.handle({ type: 'run.cancel', runId: run.id });
  await readIn(run, calls);
});

test('a person reads of goals and pictures in Korean', async () => {
  // Stands in for the real conversion of images, so the file below needs no more than the start of
  // a GIF.
  const picture = { mediaType: 'image/png', data: 'AAAA', width: 2, height: 3 } as const;
  const { engine, id } = await startEngine({ prepareImage: async () => picture });
  writeFileSync(join(engine.folder, '그림.gif'), 'GIF89a\x02\0\x03\0');
  const propose = (objective: string) => call('propose_goal', { objective });
  const end = (...evidenceRefs: string[]) =>
    call('update_goal', { status: 'complete', reason: '다 썼다', evidenceRefs });
  const goal = propose('문서를 다 쓴다');
  // get_goal comes before a goal exists, so its result is not the active one that readIn leaves
  // out, and all five ends are counted. The second propose_goal meets the goal that the first has
  // just made.
  const early = [read('그림.gif'), call('get_goal'), end(), goal, goal];
  expect(await readIn(engine.run(id, played(answers(...early))), early)).not.toContain(wrongCall);

  const sessionId = await engine.newSession('bypassPermissions');
  const { prompt } = await engine.ask({ type: 'goal.set', sessionId, objective: '문서' }, 'goal.started');
  /** Cites what the agent has just read. */
  const proven = () => {
    // The uuid exists only once the run is under way, so this step is a function that looks into
    // the latest request. It relies on get_goal being the call just before it, with its result as
    // the first block of the last message.
    const { content } = engine.models.requests.at(-1)!.body.messages.at(-1).content[0];
    return answers(end(JSON.parse(content).evidence[0].uuid))[0]!;
  };
  // Two scripts are needed before the run starts: the verifier, which finds the goal met, and the
  // model that works on it.
  engine.models.script([[{ text: '{"decision":"met","reason":"다 됐다"}' }]], 'verifier');
  engine.models.script([...answers(goal, propose(''), end(), call('get_goal')), proven, [{ text: '끝' }]]);
  // get_goal is missing from the list on purpose: its result now begins with an active goal, and
  // readIn drops it. The other four keep their order.
  const later = await readIn(engine.run(sessionId, prompt), [goal, propose(''), end(), end()]);
  // The empty objective and the end without evidence are wrong calls; the proposed goal and the
  // proven end must say something of their own.
  expect(later.map(text => text === wrongCall)).toEqual([false, true, true, false]);
});

test('a person reads of messages to a workgroup in Korean', async () => {
  const dispatch = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => dispatch.close());
  const [lead, member] = [await onComputer(dispatch), await onComputer(dispatch)];
  // Both must be online before the group is made, since wgCreate needs the session id of the
  // member. The message is then addressed to the name it came online with, tester.
  const [id, sessionId] = [await lead.online('orchestrator'), await member.online('tester')];
  await lead.call({ call: 'wgCreate', members: [{ clientKind: 'oru-windows', sessionId }] });
  const send = call('WorkgroupSend', { to: 'tester', title: '시험', body: '돌려 주세요' });
  await readIn(lead.engine.run(id, played(answers(send))), [send]);
});
