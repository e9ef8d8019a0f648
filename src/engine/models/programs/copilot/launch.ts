/*
 * Builds the arguments, environment and session settings with which the Copilot CLI is launched
 * and its session opened. The environment serves the start of the process, the session settings
 * the requests that follow. Provider address, model, key and effort appear in both, and the wire
 * API is chosen by one shared function, so the two agree.
 */
import type { Environment } from '../../../../node/programs/environment.ts';
import type { PlainRecord } from '../../../../shared/checks.ts';
import type { ToolSchema, WrapperLaunch } from '../../types.ts';
import { ollamaV1Base } from '../ollama-server.ts';

/**
 * `--stdio` makes standard input and output the channel for messages, which the session reads and
 * writes.
 */
export const copilotArgs = [
  ...['--headless', '--no-auto-update'],
  ...['--log-level', 'none'],
  ...['--stdio', '--no-auto-login'],
];

/** The one way in which the server is told of an effort. */
const wireApi = (effort: string | null) => (effort ? 'responses' : 'completions');

/**
 * A given effort selects "responses", none selects "completions". `home` is the folder that the
 * caller has made for this one run.
 */
export const copilotVariables = (
  { base, model }: WrapperLaunch,
  { key, effort, home }: { key: string | null; effort: string | null; home: string },
): Environment => ({
  COPILOT_OFFLINE: 'true',
  COPILOT_PROVIDER_BASE_URL: ollamaV1Base(base),
  COPILOT_PROVIDER_API_KEY: key ?? '',
  COPILOT_PROVIDER_WIRE_API: wireApi(effort),
  COPILOT_MODEL: model,
  COPILOT_AUTO_UPDATE: 'false',
  COPILOT_MCP_TOOL_CACHE: 'false',
  COPILOT_HOME: home,
  COPILOT_DISABLE_KEYTAR: '1',
});

export type CopilotSessionPlan = {
  /**
   * Its `directory` becomes the working directory; without one, that of the engine's own process
   * is used.
   */
  launch: WrapperLaunch;
  /**
   * Chosen by the caller, not by the program, and the same in creation and in the later options.
   */
  sessionId: string;
  /**
   * A tool without parameters is declared as taking a plain object, and an empty description is
   * left out.
   */
  tools: readonly ToolSchema[];
  /**
   * Replaces the program's own system message; when empty, the mode is still "replace" but no
   * content is sent.
   */
  system: string;
  /**
   * Null leaves `apiKey` out of the provider settings.
   */
  key: string | null;
  /**
   * When set, it is sent together with the claim that the model supports reasoning effort; null
   * leaves out both.
   */
  effort: string | null;
};

/** A session that has the engine's tools and instructions, and nothing of the program's own. */
export const copilotSessionConfig = (plan: CopilotSessionPlan): PlainRecord => ({
  model: plan.launch.model,
  sessionId: plan.sessionId,
  clientName: 'oru',
  tools: plan.tools.map(({ name, description, parameters }) => ({
    name,
    ...(description ? { description } : {}),
    parameters: parameters ?? { type: 'object' },
    skipPermission: true,
  })),
  systemMessage: { mode: 'replace', ...(plan.system ? { content: plan.system } : {}) },
  availableTools: ['custom:*'],
  toolFilterPrecedence: 'excluded',
  provider: {
    type: 'openai',
    wireApi: wireApi(plan.effort),
    baseUrl: ollamaV1Base(plan.launch.base),
    ...(plan.key ? { apiKey: plan.key } : {}),
  },
  enableSessionTelemetry: false,
  enableFileChangeTracking: false,
  isExperimentalMode: false,
  skipCustomInstructions: true,
  customAgentsLocalOnly: true,
  coauthorEnabled: false,
  manageScheduleEnabled: false,
  requestPermission: true,
  workingDirectory: plan.launch.directory ?? process.cwd(),
  streaming: true,
  includeSubAgentStreamingEvents: true,
  mcpOAuthTokenStorage: 'in-memory',
  envValueMode: 'direct',
  enableConfigDiscovery: false,
  skipEmbeddingRetrieval: true,
  embeddingCacheStorage: 'in-memory',
  enableOnDemandInstructionDiscovery: false,
  enableFileHooks: false,
  enableHostGitOperations: false,
  enableSessionStore: false,
  enableSkills: false,
  infiniteSessions: { enabled: false },
  memory: { enabled: false },
  ...(plan.effort
    ? { reasoningEffort: plan.effort, modelCapabilities: { supports: { reasoningEffort: true } } }
    : {}),
});

/**
 * Sent after the session has been created. Four of these settings repeat values of
 * `copilotSessionConfig`, so a change to one belongs in both places.
 */
export const copilotSessionOptions = (sessionId: string): PlainRecord => ({
  coauthorEnabled: false,
  customAgentsLocalOnly: true,
  includedBuiltinSkills: [],
  installedPlugins: [],
  manageScheduleEnabled: false,
  sessionId,
  skipCustomInstructions: true,
});
