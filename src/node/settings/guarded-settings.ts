import { createHash } from 'node:crypto';
import { isRecord, type PlainRecord, text } from '../../shared/checks.ts';
import {
  type GoalBudget,
  goalBudget,
  searchLimit,
  traceLimit,
  turnLimit,
} from '../../shared/settings/limits.ts';
import { isStricterMode } from '../../shared/settings/modes.ts';
import { isSecretName } from '../../shared/text/secret-hints.ts';
import { getKeyPath } from './records.ts';

/** Something in a folder's own settings that starts, reaches, allows or lifts something: it counts only after a yes. */
export type GuardedEntry = {
  /** Stands for exactly this entry and gives nothing of it away. */
  id: string;
  /** Names it to the user, on one line. */
  label: string;
};

/** `path` says where it stands. An item of a list has no name there. */
export type PlacedEntry = GuardedEntry & { path: string[] };

/** Without `each` and `of` the whole value is one entry, and so it is when it is of the wrong kind for them. */
type Guard = {
  /** What needs no yes, where the user's own settings say `own`. */
  free?: (value: unknown, own: unknown) => boolean;
  /** What counts of an entry before the yes. */
  before?: (value: unknown) => unknown;
  /** What the user reads in its place. */
  told?: (value: unknown) => string;
  /** For each member or item. */
  each?: Guard;
  /** All members that anything reads. Others do not count. */
  of?: { [name: string]: Guard };
};

const entry = {};
const free = { free: () => true };
/** For a section of which every member is free: what is none of its kind leaves the defaults. */
const freeSection = { free: (value: unknown) => !isRecord(value) };
const unless = (...values: unknown[]) => ({ free: (value: unknown) => values.includes(value) });
const isOff = (value: unknown): value is PlainRecord => isRecord(value) && value.enabled === false;
/** What else it says would hold as soon as the folder's other file switches it on. */
const isOnlyOff = (value: unknown) => value === null || (isOff(value) && Object.keys(value).length === 1);

/** No folder lifts unasked what the user has limited. `read` says what a value comes to: Infinity is no limit. */
const limit = (read: (value: unknown) => number) => ({
  free: (value: unknown, own: unknown) => read(value) <= read(own),
  // A 0 would look like the lowest.
  told: (value: unknown) => (read(value) === Infinity ? '상한 없음' : read(value).toLocaleString('en')),
});
const orNone = (most: number) => (most > 0 ? most : Infinity);
const budget = (name: GoalBudget) => limit(value => orNone(goalBudget(name, value)));

/**
 * Every setting that a folder can bring: what is free can make the agent slower or dearer, within the user's limits, and
 * no more.
 */
const guards = {
  of: {
    hooks: { ...unless(null), each: { each: entry } },
    // It counts in the administrator's file only.
    allowManagedHooksOnly: free,
    mcp_servers: { each: { free: server => isRecord(server) && server.disabled === true } },
    lsp: {
      ...unless(false),
      each: { free: isOnlyOff, before: value => (isOff(value) ? { enabled: false } : undefined) },
    },
    permissions: {
      of: {
        allow: { each: entry },
        ask: free,
        deny: free,
        disableBypassPermissionsMode: unless(true, 'disable'),
      },
    },
    permissionMode: { free: isStricterMode },
    model: entry,
    maxTurns: limit(value => orNone(turnLimit(value))),
    autoCompact: { ...freeSection, of: { enabled: free, threshold: free, tokens: free } },
    thinking: { ...freeSection, of: { enabled: free, effort: free } },
    auto_permission: { of: { model: entry } },
    // It shows the model what the user has written earlier.
    auto_memory: { of: { enabled: unless(false) } },
    goal: {
      of: {
        verifierModel: entry,
        tokenBudget: budget('tokenBudget'),
        turnBudget: budget('turnBudget'),
        activeTimeMinutes: budget('activeTimeMinutes'),
        checkpointTimeoutSeconds: free,
      },
    },
    ui: {
      ...freeSection,
      of: {
        thinking: free,
        promptSuggestion: free,
        awaySummary: free,
        updateNotice: free,
        autoUpdateDownload: free,
        autoUpdateInstall: free,
      },
    },
    web_search: {
      of: {
        provider: entry,
        base_url: entry,
        api_key: entry,
        tool: entry,
        max_per_session: limit(searchLimit),
      },
    },
    telemetry: {
      ...unless(false, null),
      of: {
        enabled: unless(false),
        langfuse: {
          of: {
            host: entry,
            public_key_env: entry,
            secret_key_env: entry,
            send_prompts: unless(false),
            redact_tool_output: unless(true),
            max_output_chars: limit(traceLimit),
            identity: unless('none'),
          },
        },
      },
    },
  },
} satisfies Guard;

type Read<G> = G extends { of: infer Members }
  ? { [Name in keyof Members]?: Read<Members[Name]> } | null
  : unknown;
/** All that is read of the settings. A file may hold anything there: `?.` finds no member in what has none. */
export type Settings = NonNullable<Read<typeof guards>>;

/**
 * The settings without the entries that do not count, where the user's own are `own`. What loses all its members goes
 * with them.
 */
export function siftSettings(
  settings: PlainRecord,
  counts: (entry: PlacedEntry) => boolean,
  own: PlainRecord = {},
): PlainRecord {
  return (sift(settings, guards, [], counts, own) ?? {}) as PlainRecord;
}

/** Everything in the settings that needs a yes. */
export function guardedEntries(settings: PlainRecord, own?: PlainRecord): PlacedEntry[] {
  const found: PlacedEntry[] = [];
  siftSettings(settings, entry => found.push(entry) > 0, own);
  return found;
}

function sift(
  value: unknown,
  { free, before, told, each, of }: Guard,
  path: string[],
  counts: (entry: PlacedEntry) => boolean,
  own: PlainRecord,
): unknown {
  if (free?.(value, getKeyPath(path, own))) return value;
  if (each && Array.isArray(value)) {
    // Where it stands in the list makes no difference.
    const items = value.map(item => sift(item, each, [...path, ''], counts, own));
    const kept = items.filter(item => item !== undefined);
    return kept.length > 0 || items.length === 0 ? kept : undefined;
  }
  if ((each || of) && isRecord(value)) {
    const members = Object.entries(value).map(([name, inner]) => {
      const guard = of && Object.hasOwn(of, name) ? of[name] : each;
      return [name, guard && sift(inner, guard, [...path, name], counts, own)] as const;
    });
    const kept = members.filter(([, inner]) => inner !== undefined);
    return kept.length > 0 || members.length === 0 ? Object.fromEntries(kept) : undefined;
  }
  const id = createHash('sha256')
    .update(JSON.stringify([path, value]))
    .digest('hex');
  const guarded = {
    id,
    path,
    // Settings are read all the time, and this is wanted only for a question.
    get label() {
      return labelOf(path, told ? told(value) : value);
    },
  };
  return counts(guarded) ? value : before?.(value);
}

const titles: { [section: string]: string } = {
  hooks: 'hook',
  mcp_servers: 'MCP 서버',
  lsp: '언어 서버',
  'permissions.allow': '허용 규칙',
};
/** As much as fits into a question. */
const longestLabel = 1_200;
const longestInChat = 200;

function labelOf(path: string[], value: unknown): string {
  const [section = '', ...names] = path.filter(Boolean);
  const dotted = path.filter(Boolean).join('.');
  const { name, matcher } = isRecord(value) ? value : {};
  const title = titles[section]
    ? [titles[section], ...names, ...[name, matcher].filter(text(1))].join(' ')
    : (titles[dotted] ?? dotted);
  return bothEnds(onOneLine(`${title}: ${contentOf(dotted, value)}`), longestLabel);
}

/** Both count: what a command is, and what it comes to. */
function bothEnds(line: string, longest: number): string {
  if (line.length <= longest) return line;
  const half = longest / 2;
  return `${line.slice(0, half)} …(${line.length - 2 * half}자 더)… ${line.slice(-half)}`;
}

/** A command as it would be typed, an address, or what else stands there. */
function contentOf(name: string, value: unknown): string {
  if (typeof value === 'string') return isSecretName(name) ? '…' : value;
  if (isRecord(value)) {
    const { command, args, url, env } = value;
    const words = [command, ...(Array.isArray(args) ? args : []), url].filter(text(1));
    // Some make a program start another.
    const variables = Object.entries(isRecord(env) ? env : {}).map(([variable, given]) =>
      isSecretName(variable) ? `[${variable}]` : `[${variable}=${given}]`,
    );
    if (words.length > 0) return [...words, ...variables].join(' ');
  }
  return JSON.stringify(value, (key, inner) =>
    typeof inner === 'string' && isSecretName(key) ? '…' : inner,
  );
}

const namedEntries = 3;

/** Says of a folder what stays out of use there. */
export function unagreedText(folder: string, entries: GuardedEntry[]): string {
  const named = entries.slice(0, namedEntries).map(({ label }) => bothEnds(label, longestInChat));
  const rest = entries.length > named.length ? ` 외 ${entries.length - named.length}개` : '';
  return `${onOneLine(folder)}의 .oru/ 설정 가운데 동의하지 않은 것은 쓰지 않습니다: ${named.join(' · ')}${rest}`;
}

/** A text from a folder must not add lines of its own to a question. */
export const onOneLine = (words: string): string => words.replace(/[\s\p{C}]+/gu, ' ').trim();
