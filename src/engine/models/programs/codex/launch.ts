/*
 * Builds what `codex app-server` is started with: configuration overrides, switched-off features,
 * a model catalogue and the tool declarations. Overrides are `key=value` pairs whose values are
 * TOML, so strings from outside go through `tomlString`. Tools need names that the program
 * accepts, and `codexDynamicTools` returns the declarations along with a map that leads back to
 * the engine's names.
 */
import { createHash } from 'node:crypto';
import type { PlainRecord } from '../../../../shared/checks.ts';
import type { ToolSchema, WrapperLaunch } from '../../types.ts';
import { ollamaV1Base } from '../ollama-server.ts';

/**
 * Name of the environment variable that holds the key. The arguments carry this name and not the
 * key itself.
 */
export const keyVariable = 'ORU_CODEX_OLLAMA_KEY';

/** All that the program would do by itself. */
const codexDisabledFeatures = [
  ...['apps', 'auto_compaction', 'browser_use', 'browser_use_external', 'browser_use_full_cdp_access'],
  ...['computer_use', 'enable_request_compression', 'fast_mode', 'goals', 'guardian_approval', 'hooks'],
  ...['image_generation', 'in_app_browser', 'mentions_v2', 'multi_agent', 'personality', 'plugin_sharing'],
  ...['plugins', 'remote_compaction_v2', 'shell_snapshot', 'shell_tool', 'skill_mcp_dependency_install'],
  ...['tool_call_mcp_elicitation', 'tool_search_always_defer_mcp_tools', 'tool_suggest', 'tui_app_server'],
  ...['unified_exec', 'workspace_dependencies'],
];

const escapes: { [character: string]: string } = {
  '"': '\\"',
  '\\': '\\\\',
  '\b': '\\b',
  '\t': '\\t',
  '\n': '\\n',
  '\f': '\\f',
  '\r': '\\r',
};

/** A basic string of TOML 1.0. */
export function tomlString(text: string): string {
  const escaped = text.replace(
    /["\\\x00-\x1f\x7f]/g,
    character => escapes[character] ?? `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  return `"${escaped}"`;
}

/**
 * With `hasKey` false the provider gets no `env_key` at all, so the program is not told to look
 * for a variable.
 */
export function codexArgs({ base, model }: WrapperLaunch, hasKey: boolean): string[] {
  const provider = [
    'name="ollama"',
    `base_url=${tomlString(ollamaV1Base(base))}`,
    'wire_api="responses"',
    ...(hasKey ? [`env_key=${tomlString(keyVariable)}`] : []),
  ];
  // Plain words such as `"disabled"` carry their own quotes because the value is read as TOML;
  // `false` and `0` stand bare to keep their types.
  const overrides = [
    'model_provider="oru"',
    `model_providers.oru={${provider.join(',')}}`,
    `model=${tomlString(model)}`,
    'web_search="disabled"',
    'check_for_update_on_startup=false',
    'tools.experimental_request_user_input.enabled=false',
    'orchestrator.skills.enabled=false',
    'orchestrator.mcp.enabled=false',
    'include_permissions_instructions=false',
    'include_apps_instructions=false',
    'include_collaboration_mode_instructions=false',
    'include_environment_context=false',
    'project_doc_max_bytes=0',
    'history.persistence="none"',
    'skills.include_instructions=false',
    'skills.bundled.enabled=false',
    'analytics.enabled=false',
  ];
  // Each override or feature becomes two arguments, the flag and then its value, so no shell
  // quoting is involved.
  return [
    'app-server',
    ...overrides.flatMap(override => ['-c', override]),
    ...codexDisabledFeatures.flatMap(feature => ['--disable', feature]),
  ];
}

export const catalogueSetting = 'model_catalog_json';

/** The program takes an effort only for a model that its catalogue says can think. */
export const codexEffortArgs = (catalogueFile: string, effort: string): string[] =>
  [
    `${catalogueSetting}=${tomlString(catalogueFile)}`,
    `model_reasoning_effort=${tomlString(effort)}`,
  ].flatMap(override => ['-c', override]);

/**
 * Text of a catalogue with a single entry. `slug` must equal the `model` given to `codexArgs`, for
 * that is how the entry belongs to the model in use; `effort` becomes its default level.
 */
export function codexModelCatalog(model: string, effort: string): string {
  const entry = {
    slug: model,
    display_name: model,
    description: '',
    default_reasoning_level: effort,
    supported_reasoning_levels: ['none', 'minimal', 'low', 'medium', 'high'].map(level => ({
      effort: level,
      description: level,
    })),
    supports_reasoning_summaries: true,
    default_reasoning_summary: 'none',
    reasoning_summary_format: 'experimental',
    context_window: 272_000,
    max_context_window: 272_000,
    auto_compact_token_limit: null,
    truncation_policy: { mode: 'tokens', limit: 10_000 },
    supports_parallel_tool_calls: false,
    shell_type: 'shell_command',
    apply_patch_tool_type: 'freeform',
    web_search_tool_type: 'text_and_image',
    supports_search_tool: false,
    experimental_supported_tools: [],
    input_modalities: ['text', 'image'],
    supports_image_detail_original: true,
    prefer_websockets: false,
    support_verbosity: false,
    default_verbosity: null,
    visibility: 'list',
    minimal_client_version: '0.124.0',
    supported_in_api: true,
    availability_nux: null,
    upgrade: null,
    priority: 0,
    base_instructions: '',
    model_messages: null,
    available_in_plans: [],
    service_tiers: [],
    additional_speed_tiers: [],
  };
  return JSON.stringify({ models: [entry] });
}

export type CodexTools = {
  declared: PlainRecord[];
  /** From the program's names to the engine's. */
  names: Map<string, string>;
};

/**
 * Keeps the order of the tools. That order matters for clashes: the first tool gets the plain name
 * and a later one the marked name.
 */
export function codexDynamicTools(tools: readonly ToolSchema[]): CodexTools {
  const names = new Map<string, string>();
  const declared = tools.map(({ name, description, parameters }) => {
    const plain = codexToolName(name, names);
    // Has to happen before the next tool is named, as `codexToolName` finds clashes in this map.
    names.set(plain, name);
    return {
      type: 'function',
      name: plain,
      description,
      inputSchema: parameters ?? { type: 'object' },
    };
  });
  return { declared, names };
}

/**
 * Counted in characters, with the prefix and the mark included.
 */
const longestName = 128;

/** The program keeps some names for itself. */
function codexToolName(name: string, taken: ReadonlyMap<string, string>): string {
  // Anything but ASCII letters, digits, `_` and `-` becomes `_`, so `a.b` and `a_b` both end as
  // `a_b`. With the `u` flag a character outside the basic plane gives one underscore and not two.
  const plain = name.replace(/[^A-Za-z0-9_-]/gu, '_');
  // `mcp__x` becomes `oru_mcp__x`, and an empty name becomes `oru_`.
  const free = plain === '' || plain === 'mcp' || plain.startsWith('mcp__') ? `oru_${plain}` : plain;
  if (!taken.has(free) && free.length <= longestName) return free;
  // The hash is taken from the engine's name and not from the cleaned one, so names that clash
  // after cleaning still get different marks, and the same name gets the same mark in another run.
  const mark = createHash('sha256').update(name).digest('hex').slice(0, 8);
  // Nine characters are set aside for `_` and eight hex digits: at most 119 + 9 = 128.
  return `${free.slice(0, longestName - 9)}_${mark}`;
}
