/*
 * Merges untrusted input into the current preferences, one field at a time, and builds a new
 * record from known keys only, so unknown keys are dropped. A bad value never fails the whole:
 * widths, sessions and folds fall back to the current value, fonts to their default.
 */
import {
  type Check,
  isRecord,
  matching,
  number,
  oneOf,
  orNull,
  type PlainRecord,
  wholeNumber,
} from '../../shared/checks.ts';
import {
  clampFontSize,
  type FontChoice,
  fontDefaults,
  isFontFamily,
  type Preferences,
  sessionGroups,
} from '../../shared/settings/preferences.ts';

const isTerminalWidth = orNull(wholeNumber(280, 4_000));
const isBrowserWidth = orNull(wholeNumber(320, 4_000));
const isSession = orNull(matching(/^[A-Za-z0-9-]{1,64}$/));
const isGroup = oneOf(...sessionGroups);

/** The current preferences with everything of the input that can be taken. Nothing else ever gets into the file. */
export function normalizePreferences(current: Preferences, input: unknown): Preferences {
  const given: PlainRecord = isRecord(input) ? input : {};
  // A missing key arrives as undefined, fails its check and so keeps the current value; one call
  // can therefore change a single field.
  const take = <T>(value: unknown, check: Check<T>, before: T): T => (check(value) ? value : before);
  // Only a missing font keeps the choice before, as a copy; null or any other unusable value goes
  // to `fontOf`.
  const font = (value: unknown, defaults: FontChoice, before: FontChoice) =>
    value === undefined ? { ...before } : fontOf(value, defaults);
  return {
    terminalWidth: take(given.terminalWidth, isTerminalWidth, current.terminalWidth),
    browserWidth: take(given.browserWidth, isBrowserWidth, current.browserWidth),
    chatFont: font(given.chatFont, fontDefaults.chat, current.chatFont),
    terminalFont: font(given.terminalFont, fontDefaults.terminal, current.terminalFont),
    openSession: take(given.openSession, isSession, current.openSession),
    resumeSession: take(given.resumeSession, isSession, current.resumeSession),
    sessionFolds: foldsOf(given.sessionFolds, current.sessionFolds),
  };
}

/** What cannot be used gives way to the default, not to the choice before: the user sees that it did not work. */
function fontOf(value: unknown, defaults: FontChoice): FontChoice {
  if (!isRecord(value)) return { ...defaults };
  const { family, size } = value;
  // The trimmed name is what gets stored, so it is checked again below.
  const name = typeof family === 'string' && isFontFamily(family) ? family.trim() : '';
  return {
    family: isFontFamily(name) ? name : defaults.family,
    size: number(size) ? clampFontSize(size) : defaults.size,
  };
}

/**
 * Null is a value of its own and is kept. In a list, unknown groups and repeats are dropped, so
 * `[7]` becomes an empty list, while a bare 7 changes nothing.
 */
function foldsOf(value: unknown, before: string[] | null): string[] | null {
  if (value === null) return null;
  return Array.isArray(value) ? [...new Set(value.filter(isGroup))] : before;
}
