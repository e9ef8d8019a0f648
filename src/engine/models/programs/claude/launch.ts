import { toolPrefix } from './turn-reader.ts';

/** Without tools, settings, commands, stored sessions and servers of the program's own. */
const isolation = [
  ...['--tools', ''],
  ...['--setting-sources', ''],
  '--strict-mcp-config',
  '--no-session-persistence',
  '--disable-slash-commands',
];
const streams = ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'];

const option = (name: string, value: string | null) => (value ? [name, value] : []);

export const claudeSessionArgs = (
  mcpFile: string,
  systemFile: string,
  alias: string,
  effort: string | null,
): string[] => [
  ...streams,
  '--include-partial-messages',
  ...isolation,
  ...['--mcp-config', mcpFile],
  ...['--allowedTools', toolPrefix.slice(0, -2)],
  ...['--permission-mode', 'dontAsk'],
  ...['--system-prompt-file', systemFile],
  ...option('--effort', effort),
  ...option('--model', alias),
];

export const claudeOnceArgs = (systemFile: string, alias: string, effort: string | null): string[] => [
  ...['-p', '--output-format', 'json'],
  ...isolation,
  ...['--system-prompt-file', systemFile],
  ...option('--effort', effort),
  ...option('--model', alias),
];

export const claudeModelListArgs = [...streams, ...isolation];

const on = (names: readonly string[]): { [name: string]: string } =>
  Object.fromEntries(names.map(name => [name, '1']));

/** With one of these the program does not ask for its list of models. */
const neededForModels = [
  'CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC',
  'DISABLE_TELEMETRY',
  'DISABLE_GROWTHBOOK',
];

const quietModels = on([
  'DISABLE_NON_ESSENTIAL_MODEL_CALLS',
  'DISABLE_ERROR_REPORTING',
  'DISABLE_AUTOUPDATER',
  'DISABLE_UPDATES',
  'DISABLE_INSTALLATION_CHECKS',
  'DISABLE_AUTO_COMPACT',
  'CLAUDE_CODE_DISABLE_FILE_MENTIONS',
  'CLAUDE_CODE_DISABLE_ATTACHMENTS',
  'CLAUDE_CODE_DISABLE_BACKGROUND_TASKS',
  'CLAUDE_CODE_DISABLE_BUNDLED_SKILLS',
  'CLAUDE_CODE_DISABLE_CRON',
  'CLAUDE_CODE_DISABLE_WORKFLOWS',
  'CLAUDE_CODE_DISABLE_PROACTIVITY',
  'CLAUDE_CODE_DISABLE_FILE_CHECKPOINTING',
  'CLAUDE_CODE_DISABLE_ADVISOR_TOOL',
  'CLAUDE_CODE_DISABLE_EXPLORE_PLAN_AGENTS',
  'CLAUDE_CODE_DISABLE_WEB_FETCH',
  'CLAUDE_CODE_DISABLE_TERMINAL_TITLE',
  'CLAUDE_CODE_SKIP_PROMPT_HISTORY',
]);

/** What a run is told by its environment, beside what every program may know. */
export const claudeEnvironments = {
  models: quietModels,
  once: { ...on(neededForModels), ...quietModels },
  session: {
    ...on(neededForModels),
    ...quietModels,
    // A tool takes as long as it takes: the user may have to be asked first.
    MCP_TOOL_TIMEOUT: '86400000',
    CLAUDE_CODE_MCP_TOOL_IDLE_TIMEOUT: '0',
    CLAUDE_CODE_MCP_AUTO_BACKGROUND_MS: '0',
  },
};
