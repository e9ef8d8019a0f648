/*
 * Prepares the settings screen for display, one scene for each entry of `settingsScenes`. The
 * messages are built once when the module loads, and a scene sends them to the page it is given
 * after opening the right tab. Their contents are chosen to strain the layout: long paths and
 * commands, errors, and entries in different states.
 */
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import { account, showSessions } from './fixtures.ts';
import type { PageUnderTest } from './harness.ts';
import { folder, longPath, permissions, server, servers, settings } from './settings-fixtures.ts';

/**
 * Used both as a permission rule and as the command of a hook, so that both tabs have to fit a
 * very long line.
 */
const command =
  'PowerShell(node scripts/build.mjs --production --out ./dist/new-very-long-folder-name --define "process.env.NODE_ENV=production":*)';

const signedIn = account('signedIn', {
  displayName: '김하늘',
  familyName: '김',
  username: 'haneul',
  email: 'haneul.kim@example.com',
  defaultModel: 'practice-1',
  modelCount: 12,
});

/**
 * Goes to the page in every scene, whichever tab is open. The values come from three layers, user,
 * project and managed, and the rows not named here stay unset.
 */
const general = settings(
  {
    'autoCompact.threshold': { value: 0.42, layer: 'user' },
    'auto_permission.model': {
      value: 'company/a-model-with-a-very-long-name-that-nobody-would-type-2026-03-01',
      layer: 'user',
    },
    'auto_memory.enabled': { value: false, layer: 'project' },
    maxTurns: { value: 120, layer: 'user' },
    bypassPermissionsAccepted: { value: true, layer: 'managed' },
  },
  {
    problems: [`프로젝트 로컬 설정이 JSON 객체가 아니라 쓰지 않았습니다: ${longPath}/.oru/config.local.json`],
  },
);

/**
 * The rule 'npm test' stands in `bad` and again in the error, and the rule in `idle` is also among
 * the denied ones, so the tab has to show the same rule in two roles.
 */
const rules = permissions(
  {
    running: true,
    grants: ['PowerShell(git status:*)'],
    local: {
      allow: ['PowerShell(npm test:*)', command],
      ask: ['Edit(migrations/**)'],
      deny: ['Read(.env)', 'Write(계획.txt, 메모.txt)'],
    },
    localPath: `${longPath}/.oru/config.local.json`,
    managed: { allow: [], ask: [], deny: ['WebFetch(domain:paste.example)'] },
    bad: ['npm test'],
    idle: ['Write(계획.txt, 메모.txt)'],
  },
  '잘못된 권한 규칙입니다: "npm test" (도구 이름, 또는 도구(대상) 꼴)',
);
const count = (tool: string, decision: string, response: string, n: number) => ({
  tool,
  decision,
  response,
  n,
});
/**
 * Only the rows with the decision 'ask' have a response; for the others it is empty.
 */
const counts = [
  count('PowerShell', 'allow', '', 812),
  count('PowerShell', 'ask', 'once', 301),
  count('PowerShell', 'ask', 'denied', 18),
  count('mcp__company_issue_tracker__search_issues_in_all_projects', 'deny', '', 9),
];

/**
 * Five servers that differ in what there is to show: one with three tools, one connecting, one not
 * signed in, one failed with its error, and one built in.
 */
const mcp = servers([
  server('issues', { tools: ['search', 'create', 'comment'].map(name => `mcp__issues__${name}`) }),
  server('files', {
    transport: 'stdio',
    detail: `stdio · npx -y files-server ${longPath}`,
    state: 'connecting',
  }),
  server('wiki', { state: 'notSignedIn', clientId: 'wiki', tools: [] }),
  server('old', { state: 'failed', error: 'connect ECONNREFUSED 127.0.0.1:9000' }),
  server('oru-dispatch', { builtIn: true, dispatch: true, tools: ['mcp__dispatch__send'] }),
]);
// `servers` takes no projects, so they are put into the finished message here, while the module
// loads and before a scene can send it.
mcp.state.projects = [
  { folder: longPath, configError: null, servers: [server('local')], warnings: ['mcp_servers[1]: no name'] },
];

/**
 * One event has two hooks and the other has one; an empty matcher stands beside one that names
 * tools.
 */
const hooks: PageOutput = {
  type: 'hooks.view',
  view: {
    folder,
    events: [
      {
        event: 'PreToolUse',
        hooks: [
          { matcher: '', command: './check.sh' },
          { matcher: 'Edit|Write', command },
        ],
      },
      { event: 'Stop', hooks: [{ matcher: '', command: 'notify-send 끝' }] },
    ],
    error: null,
    problems: [],
    managedOnly: false,
    shell: '/usr/bin/bash',
  },
};

/**
 * The first agent has null for its tools and no file, the second a list and a long path, so both
 * forms are drawn.
 */
const agents: PageOutput = {
  type: 'agents.view',
  view: {
    folder,
    userDir: '/home/kim/.config/oru/agents',
    projectDir: `${folder}/.oru/agents`,
    defs: [
      { name: 'general-purpose', description: '무엇이든 찾고 고칩니다.', tools: null, file: '' },
      {
        name: 'reviewer',
        description: '바뀐 코드를 읽고 잘못된 곳을 찾습니다.',
        tools: ['Read', 'Grep', 'Glob'],
        file: `${longPath}/.oru/agents/reviewer.md`,
      },
    ],
    error: null,
  },
};

const workflow: PageOutput = {
  type: 'workflow.statusText',
  requestId: 'wfst1',
  text: '이 빌드에는 워크플로우 팩이 없습니다.',
};

/** The settings at a tab, with what the engine says of it. */
const at =
  (tab: string, ...outputs: PageOutput[]) =>
  async (oru: PageUnderTest) => {
    // The order matters: the session and the account are there before the settings are opened, and
    // the outputs follow only when the tab has been chosen. Nothing happens until the returned
    // function is called with a page.
    await showSessions(oru, 'a');
    await oru.account(signedIn);
    await oru.page.click('#settings-open');
    await oru.page.getByRole('tab', { name: tab }).click();
    await oru.say(general, ...outputs);
  };

/**
 * The scene for permissions gives the same counts for the session and for all 57 sessions.
 */
export const settingsScenes = {
  settings: at('일반'),
  settingsPermissions: at('권한', rules, {
    type: 'permissions.counts',
    sessionId: 'a',
    session: counts,
    all: { counts, sessions: 57 },
  }),
  settingsMcp: at('MCP', mcp),
  // Runs the scene of the MCP tab with an empty list and then goes one step further, opening the
  // form for a new server.
  settingsAdd: async (oru: PageUnderTest) => {
    await at('MCP', servers([]))(oru);
    await oru.page.getByText('서버 추가').click();
  },
  settingsAgents: at('에이전트', agents),
  settingsHooks: at('Hooks', hooks),
  settingsWorkflow: at('워크플로우', workflow),
};
