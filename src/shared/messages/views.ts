import type { DiffPreview } from '../diff-preview.ts';
import type { SettingsLayer } from '../settings/layers.ts';
import type { StoredPicture } from '../stored-pictures.ts';
import type { ModelProtocol, PermissionMode } from './fields.ts';
import type { CompactionPlan } from './run-events.ts';

/** One row of the session list. */
export type SessionSummary = {
  id: string;
  title: string | null;
  cwd: string;
  updatedAt: string;
  forkedFrom: string | null;
  /** The session whose conversation it goes on with, summarized. */
  compactedFrom?: string;
  /** Held by another running copy of the application. */
  inUse: boolean;
  open: boolean;
  /** Position among the open sessions, from 0. */
  openOrder: number | null;
};

export type TaskLine = { type: 'task_started' | 'task_updated'; task: TaskRecord };
export type TaskRecord = {
  task_id: string;
  subagent: string;
  description?: string;
  status?: 'completed' | 'failed' | 'cancelled';
  reason?: string;
};

/** One drawn row of a stored conversation. */
export type ViewItem =
  /** Without a summary, only old results of tools were cleared. An empty one is not shown. */
  | { kind: 'compacted'; summary?: string }
  | {
      kind: 'result';
      subtype: string;
      turns: number;
      input: number;
      output: number;
      error: string | null;
    }
  | { kind: 'task'; line: TaskLine }
  | { kind: 'goal'; line: { [key: string]: unknown } }
  | { kind: 'answer'; text: string }
  | { kind: 'thinking'; text: string }
  | { kind: 'notified'; ids: string[] }
  | { kind: 'goalPrompt'; text: string }
  | { kind: 'lsp'; rows: string[] }
  | { kind: 'attached'; row: string }
  | { kind: 'shell'; command: string; output: string }
  /** Without an id when the user has it back, or will have: the conversation goes on without it. */
  | { kind: 'user'; text: string; id?: string }
  /** Below a message that the user has back: no service has read it, and none will. */
  | { kind: 'unsent' }
  | {
      kind: 'tool';
      id: string;
      name: string;
      summary: string;
      isError: boolean;
      preview: string;
      lines: number;
      exitCode?: number;
      diff?: DiffPreview;
    }
  | { kind: 'images'; shown: boolean; images: StoredPicture[] };

/** A whole session as the page draws it. */
export type SessionView = {
  id: string;
  cwd: string;
  model: string;
  /** Who answered last for that model; see `OfferedModel`. */
  service?: string;
  mode: PermissionMode;
  items: ViewItem[];
  input: number;
  output: number;
  cacheRead?: number;
  reported: number;
  contextTokens: number;
  compact: CompactionPlan;
  yoloBlocked: boolean;
  persona: string;
  /** Shown without being opened: no lock is held and nothing can run in it. */
  preview?: boolean;
};

export type ModelGroup = 'claude' | 'copilot' | 'codex' | 'other' | 'own' | 'login';

export type OfferedModel = {
  id: string;
  contextWindow: number | null;
  pricing: { in: number; out: number } | null;
  own: boolean;
  vision: boolean | null;
  group: ModelGroup;
  /** Who answers: an address of the user's own, or the group. Models of the same name are not always the same. */
  service: string;
  label: string | null;
  note: string | null;
};

/** Who has told the size of a model's context window. */
export type WindowSource =
  'table' | 'server' | 'claudeCli' | 'ollamaLoaded' | 'ollamaModelfile' | 'ollamaCloud';

type LayerOfKey = SettingsLayer | null;

/** The general settings as they hold for a folder. */
export type SettingsView = {
  cwd: string | null;
  /** A row without `value` has its default. */
  rows: { key: string[]; value?: unknown; layer: LayerOfKey }[];
  problems: string[];
  files: { layer: SettingsLayer; path: string; exists: boolean }[];
};

export type PermissionRules = { allow: string[]; ask: string[]; deny: string[] };

/** The permission rules by where they stand; null where there is no session or folder. */
export type PermissionsView = {
  sessionId: string | null;
  cwd: string | null;
  running: boolean;
  session: PermissionRules;
  grants: string[];
  local: PermissionRules | null;
  /** Those of its allow rules that count only once the user has agreed to them. */
  unagreed: string[];
  localPath: string | null;
  user: PermissionRules;
  userPath: string;
  managed: PermissionRules;
  /** Its allow rules, and be there none, take the place of those in all other files. */
  allowIsManaged: boolean;
  /** Rules that cannot be read: with any of them no run starts. */
  bad: string[];
  /** Rules that are to forbid something, and do not. */
  idle: string[];
};

/** How often the calls of a tool were decided in one way. */
export type PermissionStatRow = {
  tool: string;
  decision: string;
  /** Empty when nobody was asked. */
  response: string;
  n: number;
};

export type HooksView = {
  folder: string | null;
  events: { event: string; hooks: { matcher: string; command: string }[] }[];
  error: string | null;
  problems: string[];
  managedOnly: boolean;
  /** The bash that runs them. */
  shell: string | null;
};

export type WebSearchView = {
  cwd: string | null;
  problem: string | null;
  provider: string;
  baseUrl: string;
  tools: string[];
  maxPerSession: number;
  layers: { [key: string]: LayerOfKey };
  summary: string;
  /** Whether a key is stored, and where the one in use was found. */
  keys: { [provider: string]: { stored: boolean; label: string } };
  envBudget: number | null;
};

export type McpServerState = 'connecting' | 'connected' | 'notSignedIn' | 'failed';

export type McpServerStatus = {
  name: string;
  transport: 'http' | 'stdio';
  detail: string;
  state: McpServerState;
  error: string | null;
  tools: string[];
  dispatch: boolean;
  builtIn: boolean;
  clientId?: string;
  reason?: 'sign_in_required' | 'token_rejected' | 'unavailable';
};

type McpServerList = { configError: string | null; servers: McpServerStatus[]; warnings: string[] };

/** The MCP servers of the user or the organisation, and those of each folder that is open. */
export type McpView = McpServerList & { managed: boolean; projects: (McpServerList & { folder: string })[] };

/** A subagent at work. */
export type LiveSubagent = {
  id: string;
  name: string;
  description: string;
  background: boolean;
  /** What it is doing now; null while it thinks. */
  tool: string | null;
  tokens: number;
  /** Milliseconds since the epoch. */
  startedAt: number;
};

/** The kinds of subagents that a folder offers. */
export type AgentsView = {
  folder: string | null;
  userDir: string;
  projectDir: string | null;
  /** Without a list of tools they have them all. */
  defs: { name: string; description: string; tools: string[] | null; file: string }[];
  error: string | null;
};

/** A session's goal, and what it proposes to begin or to end. */
export type GoalView = {
  record: {
    id: string;
    revision: number;
    objective: string;
    status: string;
    cause: string;
    /** Model calls counted for the goal. */
    turnCount: number;
    tokensUsed: number;
    /** 0 for budgets that are not set. */
    tokenBudget: number;
    turnBudget: number;
    noProgressTurns: number;
    lastReason: string;
    /** The last turn before a pause is under way. */
    windDown: boolean;
    activeTimeMs: number;
    activeTimeBudgetMs: number;
    updatedAt: string;
  } | null;
  pending: { kind: string; objective: string } | null;
  blockerKind: string;
};

/** Where the traces of runs go, and the settings that decide it. */
export type TelemetryView = {
  cwd: string | null;
  /** An organisation's account: the settings below change nothing. */
  org: boolean;
  /** A personal account sends by itself, as no settings say anything. */
  service: boolean;
  /** Where they go now, in words. */
  now: string;
  problem: string | null;
  enabled: boolean;
  host: string;
  publicKeyEnv: string;
  secretKeyEnv: string;
  sendPrompts: boolean;
  redactToolOutput: boolean;
  maxOutputChars: number;
  identity: string;
  layers: { [key: string]: LayerOfKey };
  keys: { [kind in 'public' | 'secret']: { label: string; stored: boolean } };
};

/** What fills the model's context, and what the session has cost. */
export type ContextReport = {
  model: string | null;
  window: number | null;
  windowSource: WindowSource | null;
  contextTokens: number;
  instructions: { count: number; bytes: number };
  memory: { enabled: boolean; count: number };
  plan: CompactionPlan;
  input: number;
  output: number;
  /** USD; null for a model without prices. */
  cost: number | null;
  /** The cost is what the model's own program has reported. */
  reported: boolean;
  own: boolean;
};

/** The state of a session, and of everything a run in it would need. */
export type StatusReport = {
  sessionId: string | null;
  cwd: string | null;
  model: string | null;
  modelSource: string | null;
  modelProblem: string | null;
  vision: boolean | null;
  /** The settings that decide with which permission mode a session begins. */
  startModeLayer: LayerOfKey;
  contextTokens: number;
  window: number | null;
  mcp: { total: number; connected: number; failures: string[] };
  agents: { count: number; problem: string | null };
  settingsProblems: string[];
  hooksProblem: string | null;
  instructions: { path: string; bytes: number }[];
  memory: { enabled: boolean; digests: number; dir: string; index: string } | null;
  dataDir: string;
  dataDirWritable: boolean;
  permissions: PermissionStatRow[];
  lsp: string | null;
  lspProblem: string | null;
  telemetry: TelemetryState | null;
  /** Absent in a build without the workflow's documents. */
  workflowPack?: { version: string; files: number } | { problem: string };
};

/** What became of the traces since the start. */
export type TelemetryState = {
  route: '' | 'oru-api' | 'Langfuse';
  problem: string | null;
  sent: number;
  dropped: number;
  /** HH:MM:SS, local time. */
  lastFailure: string | null;
};

/** A model that a provider's address offers. */
export type ProbedModel = { id: string; contextWindow: number | null; vision: boolean | null };

type Price = { in: number; out: number };

/** One row of the user's own model table. */
export type ModelTableRow = {
  id: string;
  provider: string;
  protocol: ModelProtocol;
  baseUrl: string;
  contextWindow: number | null;
  /** What its server says, where the table says nothing. */
  detected: { size: number; source: WindowSource } | null;
  foundVision: boolean | null;
  autoCompactTokens: number | null;
  vision: boolean | null;
  pricing: Price | null;
};

/** The rows that share a provider's address, and with it a key. */
export type ModelAddressGroup = {
  baseUrl: string;
  protocol: ModelProtocol;
  /** Where the key comes from, in words. */
  keyLabel: string;
  keyVariable: string | null;
  storedKey: boolean;
  rows: ModelTableRow[];
};

/** Where the models come from that the user can choose. */
export type ModelsTabView = {
  account: 'personal' | 'organization' | 'signedOut';
  accountName: string | null;
  signIn: { id: string; remote: string | null; contextWindow: number | null; vision: boolean | null }[];
  groups: ModelAddressGroup[];
  problems: string[];
  presets: { name: string; label: string; defaultUrl: string | null; needsKey: boolean }[];
  file: string;
  selected: string | null;
  /** The coding programs of this computer, for who may use their own. */
  claude: ClaudeWrapperView | null;
  wrappers: WrapperView[];
};

type ProgramView = {
  on: boolean;
  /** It is being looked at. */
  loading: boolean;
  path: string | null;
  problem: string | null;
};

/** The program that runs the models of its own account. */
export type ClaudeWrapperView = ProgramView & {
  /** A sign-in command can be typed into a shell for the user. */
  needsLogin: boolean;
  rows: { id: string; label: string | null; note: string | null }[];
};

/** A program that runs the models of an Ollama server. */
export type WrapperView = ProgramView & {
  name: 'codex' | 'copilot';
  title: string;
  account: string;
  cli: string;
  server: string;
  rows: string[];
};
