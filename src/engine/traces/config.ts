/*
 * Turns the telemetry settings into a complete configuration, and derives from it the host address
 * and the identity that traces carry. Parsing starts from the defaults and lays over them only
 * what was validly given, so callers never meet a missing field. Shapes that would mislead throw
 * with the path of the setting, while scalar values of a wrong type mostly fall back to the
 * default.
 */
import { createHash } from 'node:crypto';
import type { Settings } from '../../node/settings/guarded-settings.ts';
import { isRecord } from '../../shared/checks.ts';
import { defaultTraceBytes, traceLimit } from '../../shared/settings/limits.ts';
import type { TraceOptions } from './run-trace.ts';

export type TelemetryIdentityMode = 'plain' | 'hash' | 'none';

export type TelemetryConfig = {
  enabled: boolean;
  host: string;
  /**
   * The name of a variable, not the key itself; the same holds for the secret key.
   */
  publicKeyEnv: string;
  secretKeyEnv: string;
  sendPrompts: boolean;
  redactToolOutput: boolean;
  maxOutputChars: number;
  identity: TelemetryIdentityMode;
};

export const telemetryDefaults: Readonly<TelemetryConfig> = {
  enabled: false,
  host: 'http://localhost:3000',
  publicKeyEnv: 'LANGFUSE_PUBLIC_KEY',
  secretKeyEnv: 'LANGFUSE_SECRET_KEY',
  sendPrompts: false,
  redactToolOutput: true,
  maxOutputChars: defaultTraceBytes,
  identity: 'plain',
};

const identityModes: TelemetryIdentityMode[] = ['plain', 'hash', 'none'];

/** The `telemetry` settings. Fails for a shape that could mean something else than it says. */
export function parseTelemetryConfig(value: Settings['telemetry'] | boolean): TelemetryConfig {
  // A copy, because enabled is assigned below and would otherwise change the shared defaults for
  // later callers.
  const config = { ...telemetryDefaults };
  if (value === undefined || value === null || value === false) return config;
  if (value === true) {
    throw new Error('telemetry: "telemetry": true is not a valid shape — use {"enabled": true, ...}');
  }
  if (!isRecord(value)) throw new Error(`telemetry: "telemetry" must be an object, got ${kindOf(value)}`);
  // Anything but a boolean is passed over, so "yes" leaves telemetry off.
  if (typeof value.enabled === 'boolean') config.enabled = value.enabled;
  const { langfuse } = value;
  if (langfuse === undefined || langfuse === null) return config;
  if (!isRecord(langfuse)) {
    throw new Error(`telemetry: telemetry.langfuse must be an object, got ${kindOf(langfuse)}`);
  }
  // Only the keys that were given come back, so the defaults and the enabled flag set above
  // survive the spread.
  return { ...config, ...langfuseConfig(langfuse) };
}

type Langfuse = NonNullable<NonNullable<Settings['telemetry']>['langfuse']>;

function langfuseConfig(given: Langfuse): Partial<TelemetryConfig> {
  // An empty string counts as not given, and the default stays.
  const text = (key: keyof Langfuse) =>
    typeof given[key] === 'string' && given[key] !== '' ? given[key] : undefined;
  const flag = (key: keyof Langfuse) => (typeof given[key] === 'boolean' ? given[key] : undefined);
  const { max_output_chars: most, identity } = given;
  const maxOutputChars = traceLimit(most);
  if (maxOutputChars < 0) {
    throw new Error(`telemetry: telemetry.langfuse.max_output_chars must be >= 0, got ${most}`);
  }
  const mode = identityModes.find(known => known === identity);
  // An unknown word fails here instead of falling back to plain, which would send the identity
  // more openly than a mistyped "hash" meant.
  if (typeof identity === 'string' && !mode) {
    throw new Error(
      `telemetry: telemetry.langfuse.identity must be one of plain|hash|none, got "${identity}"`,
    );
  }
  const found = {
    host: text('host'),
    publicKeyEnv: text('public_key_env'),
    secretKeyEnv: text('secret_key_env'),
    sendPrompts: flag('send_prompts'),
    redactToolOutput: flag('redact_tool_output'),
    maxOutputChars,
    identity: mode,
  };
  // Undefined entries have to go, since spreading them would overwrite the defaults with
  // undefined.
  return Object.fromEntries(Object.entries(found).filter(([, value]) => value !== undefined));
}

/**
 * For messages: typeof calls null and arrays "object", which would read "must be an object, got
 * object".
 */
function kindOf(value: unknown): string {
  if (value === null) return 'null';
  if (Array.isArray(value)) return 'array';
  return typeof value === 'boolean' ? 'bool' : typeof value;
}

/** Null for an address that spans cannot be sent to. */
export function telemetryHostUrl({ host }: TelemetryConfig): URL | null {
  // Checked first because the constructor throws on what it cannot parse.
  const url = URL.canParse(host) ? new URL(host) : null;
  return url && /^https?:$/.test(url.protocol) && url.hostname !== '' ? url : null;
}

export type TelemetryIdentity = TraceOptions['identity'];

/**
 * Picks the identity first and applies the mode afterwards. The mail address wins, then user@host
 * or the user alone, then anonymous.
 */
export function telemetryIdentity(
  mode: TelemetryIdentityMode,
  gitEmail: string | null,
  userName: string | null,
  hostName: string | null,
): TelemetryIdentity {
  const mail = gitEmail?.trim() ?? '';
  let identity: TelemetryIdentity = { userId: '', source: 'anonymous' };
  // A longer address is not cut but skipped, and the name from the system is tried next.
  if (mail !== '' && mail.length <= 320) identity = { userId: mail, source: 'git-email' };
  else if (userName) identity = { userId: hostName ? `${userName}@${hostName}` : userName, source: 'os' };
  // The source is kept, so a trace still tells where an identity would have come from.
  if (mode === 'none') return { ...identity, userId: '' };
  // An empty identity is not hashed, or all anonymous users would share one digest and look like a
  // single person.
  if (mode === 'plain' || identity.userId === '') return identity;
  // Equal identities give equal digests, so the traces of one user still belong together.
  return { ...identity, userId: createHash('sha256').update(identity.userId).digest('hex') };
}
