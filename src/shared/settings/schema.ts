import {
  boolean,
  type Check,
  filledText,
  listOf,
  matching,
  number,
  oneOf,
  text,
  wholeNumber,
} from '../checks.ts';
import { webSearchProviders } from '../messages/fields.ts';
import { effortLevels } from './effort.ts';
import { startModes } from './modes.ts';
import { type TelemetryKey, telemetryKeyPath, telemetryKeys } from './telemetry-keys.ts';

type Checks = { [dottedKey: string]: Check<unknown> };

const share = (value: unknown): value is number => number(value) && value > 0 && value <= 1;
/** Fewer are a slip: a number field reads "10만" as 10, and each message would begin with a summary. */
export const leastTokens = 1_000;
const isBudget = wholeNumber(leastTokens, 10_000_000_000);
const modelName = filledText(255);
/** An address on the web, with a host and without blanks. */
export const isHttpUrl = matching(/^https?:\/\/[^/\s]+\S*$/i, 2_047);
const envName = matching(/^[A-Za-z_][A-Za-z0-9_]{0,127}$/);

/** What the settings screens may write. Everything else in a settings file has its own operation. */
const generalSettings: Checks = {
  permissionMode: oneOf(...startModes),
  'autoCompact.enabled': boolean,
  'autoCompact.threshold': share,
  'autoCompact.tokens': wholeNumber(leastTokens, 100_000_000),
  'auto_permission.model': modelName,
  'auto_memory.enabled': boolean,
  bypassPermissionsAccepted: boolean,
  'goal.tokenBudget': (value): value is number => value === 0 || isBudget(value),
  'goal.verifierModel': modelName,
  maxTurns: wholeNumber(1, 100_000_000),
  model: text(1, 255),
  'remote.enabled': boolean,
  session_remote: boolean,
  'thinking.enabled': boolean,
  'thinking.effort': oneOf(...effortLevels),
  'ui.thinking': oneOf('collapsed', 'expanded'),
  'ui.autoUpdateDownload': boolean,
  'ui.autoUpdateInstall': boolean,
  'ui.updateNotice': boolean,
  'ui.promptSuggestion': boolean,
  'ui.awaySummary': boolean,
};

const webSearchSettings: Checks = {
  'web_search.provider': oneOf(...webSearchProviders),
  'web_search.base_url': isHttpUrl,
  'web_search.tool': listOf(matching(/^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/), 20, 1),
  'web_search.max_per_session': wholeNumber(1, 100_000),
};

const telemetryChecks: { [key in TelemetryKey]: Check<unknown> } = {
  enabled: boolean,
  host: filledText(2_047),
  public_key_env: envName,
  secret_key_env: envName,
  send_prompts: boolean,
  redact_tool_output: boolean,
  max_output_chars: wholeNumber(0, 10_000_000),
  identity: oneOf('plain', 'hash', 'none'),
};
const telemetrySettings: Checks = Object.fromEntries(
  telemetryKeys.map(key => [telemetryKeyPath(key).join('.'), telemetryChecks[key]]),
);

/** Null removes a key, so every key that may be written takes it. */
function accepts(settings: Checks, key: string, value: unknown): boolean {
  return Object.hasOwn(settings, key) && (value === null || settings[key]!(value));
}

/** Whether a settings screen may store `value` under the key path `key`; null removes the key. */
export function isValidSetting(key: string[], value: unknown): boolean {
  // A dot inside a part would name one key here and another in the file.
  if (!Array.isArray(key) || key.some(part => typeof part !== 'string' || part.includes('.'))) return false;
  const dotted = key.join('.');
  return (
    accepts(generalSettings, dotted, value) ||
    isValidWebSearchSetting(dotted, value) ||
    isValidTelemetrySetting(dotted, value)
  );
}

const isValidWebSearchSetting = (key: string, value: unknown) => accepts(webSearchSettings, key, value);

const isValidTelemetrySetting = (key: string, value: unknown) => accepts(telemetrySettings, key, value);
