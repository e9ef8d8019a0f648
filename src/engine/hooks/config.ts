/*
 * Turns the raw `hooks` value of the settings into a table from event to hook entries. Each
 * event's list goes through `parseEntry`, and every fault leaves through one throwing helper, so a
 * caller gets either the whole table or an error that begins with "hooks: ". An event with an
 * empty list gets no key at all.
 */
import { isRecord } from '../../shared/checks.ts';
import { type HookEntry, type HookEvent, type HooksConfig, hookEvents } from '../settings/engine-settings.ts';

/** The events whose hooks may be limited to some tools. */
export const toolEvents: ReadonlySet<HookEvent> = new Set(['PreToolUse', 'PostToolUse']);

/** The checked `hooks` of the settings; the first fault fails with a text for the user. */
export function parseHooksConfig(value: unknown): HooksConfig {
  if (value === undefined || value === null) return {};
  if (!isRecord(value)) fail('"hooks" must be an object keyed by event name');
  const config: HooksConfig = {};
  // Sorted, so that the fault named first does not hang on the order of the keys: of the unknown
  // "Zed" and "Abc", "Abc" is reported.
  for (const name of Object.keys(value).sort()) {
    const event = hookEvents.find(known => known === name);
    if (!event) fail(`unknown event "${name}" (want one of ${hookEvents.join(', ')})`);
    const entries = value[name];
    if (!Array.isArray(entries)) fail(`hooks.${name} must be a list of hook objects`);
    if (entries.length > 0) config[event] = entries.map((entry, index) => parseEntry(event, entry, index));
  }
  return config;
}

function parseEntry(event: HookEvent, entry: unknown, index: number): HookEntry {
  const place = `hooks.${event}[${index}]`;
  if (!isRecord(entry)) fail(`${place} must be an object`);
  const { command, matcher } = entry;
  if (typeof command !== 'string' || command === '') {
    fail(`${place} has no command${Array.isArray(entry.hooks) ? nestedFormHelp : ''}`);
  }
  // A missing matcher, or one that is no string, becomes '', a pattern that fits every name. For
  // events outside `toolEvents` the text is kept without a check.
  const tools = typeof matcher === 'string' ? matcher : '';
  if (toolEvents.has(event)) {
    try {
      new RegExp(tools);
    } catch (error) {
      fail(`${place} matcher: ${(error as Error).message}`);
    }
  }
  return { matcher: tools, command };
}

const nestedFormHelp =
  ' — the Claude Code form ({"matcher": ..., "hooks": [{"type": "command", "command": ...}]}) is not read; ' +
  'write each hook as {"matcher": "PowerShell", "command": "..."}';

function fail(problem: string): never {
  throw new Error(`hooks: ${problem}`);
}
