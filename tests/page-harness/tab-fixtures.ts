/*
 * Builds the views that the settings tabs for models, web search and telemetry are fed with. Each
 * builder fills in a complete view, lays the given changes over it and wraps the result as a page
 * output, with an error beside the view. A test therefore names just what differs from a plain
 * setup. Rows, groups and programs are parts to hand to modelsTab among its changes. Changes reach
 * one level deep: a nested object replaces the default one whole, except for the layers of
 * telemetry.
 */
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import type {
  ModelAddressGroup,
  ModelsTabView,
  ModelTableRow,
  TelemetryView,
  WebSearchView,
} from '../../src/shared/messages/views.ts';
import { telemetryKeys } from '../../src/shared/settings/telemetry-keys.ts';

/** The folder of the fixtures' sessions. */
export const folder = '/home/kim/work/web-shop';

/**
 * The changes come last and win, even over the id. With { vision: true } a row differs from the
 * default in that field alone, and what was not looked up or set stays null.
 */
export const row = (id: string, changes: Partial<ModelTableRow> = {}): ModelTableRow => ({
  id,
  provider: 'openai',
  protocol: 'openai',
  baseUrl: 'https://models.web-shop.example/v1',
  contextWindow: 128_000,
  detected: null,
  foundVision: null,
  autoCompactTokens: null,
  vision: null,
  pricing: null,
  ...changes,
});

/**
 * The address is given to the group only. Rows made with row() keep their own default baseUrl, so
 * a test in which the two must agree has to set both.
 */
export const group = (
  baseUrl: string,
  rows: ModelTableRow[],
  changes: Partial<ModelAddressGroup> = {},
): ModelAddressGroup => ({
  baseUrl,
  protocol: 'openai',
  keyLabel: '자격 증명 관리자',
  keyVariable: null,
  storedKey: true,
  rows,
  ...changes,
});

/**
 * Covers the three cases of a preset: a known address that needs a key, no address of its own but
 * a key, and a local address without a key.
 */
const presets = [
  {
    name: 'anthropic',
    label: 'anthropic — https://api.example.com',
    defaultUrl: 'https://api.example.com',
    needsKey: true,
  },
  {
    name: 'openai-compatible',
    label: 'openai-compatible (custom base_url)',
    defaultUrl: null,
    needsKey: true,
  },
  {
    name: 'ollama',
    label: 'ollama — http://127.0.0.1:11434 (no key)',
    defaultUrl: 'http://127.0.0.1:11434',
    needsKey: false,
  },
];

/**
 * The state of a program that was found and has no problem. It is spread first, so keys written
 * after it win: codex puts in its own path, and copilot replaces the null problem with a message.
 */
const looked = { on: true, loading: false, path: '/home/kim/.local/bin/claude', problem: null };

/** The coding programs of somebody who uses one, and has trouble with another. */
export const programs: Pick<ModelsTabView, 'claude' | 'wrappers'> = {
  claude: {
    ...looked,
    needsLogin: false,
    rows: [
      { id: 'claude-cli', label: null, note: null },
      { id: 'claude-cli/practice', label: 'Practice 4.1', note: '일상 작업에 맞는 모델' },
    ],
  },
  wrappers: [
    {
      ...{ name: 'codex', title: 'Codex', account: 'OpenAI', cli: 'codex' },
      ...{ ...looked, path: '/home/kim/.local/bin/codex', server: 'http://127.0.0.1:11434' },
      rows: ['codex/practice-coder:30b'],
    },
    {
      ...{ name: 'copilot', title: 'Copilot', account: 'GitHub', cli: 'copilot' },
      ...{ ...looked, server: 'http://127.0.0.1:11434', rows: [] },
      problem:
        'copilot 래퍼: Ollama 서버에 연결할 수 없습니다. 서버가 켜져 있는지 확인한 뒤 [다시 확인]을 눌러 주세요.',
    },
  ],
};

/**
 * Without arguments this is a signed-in account with one model and no groups or coding programs.
 * The error and the notice travel beside the view, so they can be tested with any content of the
 * tab.
 */
export function modelsTab(
  changes: Partial<ModelsTabView> = {},
  error: string | null = null,
  notice: string | null = null,
): PageOutput<'modelsTab.view'> {
  const view: ModelsTabView = {
    account: 'personal',
    accountName: null,
    signIn: [{ id: 'practice-1', remote: null, contextWindow: 200_000, vision: true }],
    groups: [],
    problems: [],
    presets,
    file: '/home/kim/.config/oru/settings.json',
    selected: null,
    claude: null,
    wrappers: [],
    ...changes,
  };
  return { type: 'modelsTab.view', view, error, notice };
}

export function webSearch(
  changes: Partial<WebSearchView> = {},
  error: string | null = null,
): PageOutput<'webSearch.view'> {
  // One object serves all three keys. To store a single key, pass a complete keys object in the
  // changes instead of altering this one.
  const key = { stored: false, label: '없음' };
  // The default has no provider and no layer that sets anything. Passing layers replaces all four
  // entries, so name those that stay null as well.
  const view: WebSearchView = {
    cwd: folder,
    problem: null,
    provider: '',
    baseUrl: '',
    tools: [],
    maxPerSession: 0,
    layers: { provider: null, base_url: null, tool: null, max_per_session: null },
    summary: '로그인 서버의 검색 중계 (tavily → searxng → duckduckgo)',
    keys: { brave: key, tavily: key, relay: key },
    envBudget: null,
    ...changes,
  };
  return { type: 'webSearch.view', view, error };
}

export function telemetry(
  changes: Partial<TelemetryView> = {},
  error: string | null = null,
): PageOutput<'telemetry.view'> {
  const key = { stored: false, label: '없음' };
  // By default nothing is sent: telemetry is off and neither key is stored.
  const view: TelemetryView = {
    cwd: folder,
    org: false,
    service: false,
    now: '보내지 않음',
    problem: null,
    enabled: false,
    host: 'http://localhost:3000',
    publicKeyEnv: 'LANGFUSE_PUBLIC_KEY',
    secretKeyEnv: 'LANGFUSE_SECRET_KEY',
    sendPrompts: false,
    redactToolOutput: true,
    maxOutputChars: 2_000,
    identity: 'plain',
    keys: { public: key, secret: key },
    ...changes,
    layers: { ...Object.fromEntries(telemetryKeys.map(name => [name, null])), ...changes.layers },
  };
  // The layers were merged after the changes on purpose: each name in telemetryKeys starts as null
  // and the given layers go on top, so a test may name one layer and still get a full set.
  return { type: 'telemetry.view', view, error };
}
