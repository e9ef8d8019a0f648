/*
 * Compares the seal files found in a project with the texts that would replace them, and gives the
 * differing fields in a form that can be shown to a user. For each file a fixed list of slash
 * paths is looked up in the old and the new document, and a path whose two displays are equal is
 * dropped. Old values must fit a known form before they are shown, while new ones are shown as
 * they are. Bytes that do not parse become null here, never an exception.
 */
import { parseStrictJson } from '../../checks/json/parse.ts';
import { pyText } from '../../checks/json/python.ts';
import { JsonObject, type JsonValue } from '../../checks/json/value.ts';
import type { SealTexts } from './build.ts';

/** One field that a replacement of the seals changes, in words for the user. */
export type SealChange = {
  field: string;
  before: string;
  after: string;
};

const fields = {
  'project.yaml': ['project_id', 'sources/0/selector/value', 'consumers'],
  'lock.yaml': [
    'project_id',
    'binding_digest',
    'sources/0/release_version',
    'sources/0/source_revision',
    'sources/0/manifest_digest',
    'lock_digest',
  ],
};

const missing = '(없음)';
/**
 * Without anchors, so that it serves both for a single name and for each item of a list below.
 */
const name = '[a-z0-9][a-z0-9._-]*';
const digestForm = /^sha256:[0-9a-f]{64}$/;
/** Anything else in an old file could be whatever somebody wrote there; it is not repeated. */
const knownForms = [
  /^\[\]$/,
  new RegExp(`^\\[${name}(?:, ${name})*\\]$`),
  new RegExp(`^${name}$`),
  digestForm,
  /^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/,
];

export const sealChanges = (
  oldBinding: Uint8Array | null,
  oldLock: Uint8Array | null,
  seal: SealTexts,
): SealChange[] => [
  ...changesOf('project.yaml', oldBinding, seal.binding),
  ...changesOf('lock.yaml', oldLock, seal.lock),
];

const changesOf = (file: keyof typeof fields, old: Uint8Array | null, text: string): SealChange[] => {
  // `before` is null for an absent file and for an unreadable one alike, so `old` itself is asked
  // again below to tell the two apart.
  const [before, after] = [old && parseObject(old), parseObject(Buffer.from(text))];
  return fields[file].flatMap(path => {
    const change = {
      field: `${file} ${path}`,
      before: old ? oldDisplay(before, path) : missing,
      after: display(valueAt(after, path)),
    };
    // Parsed values are compared by their display, so a difference in layout or line ends alone
    // gives no change.
    return change.before === change.after ? [] : [change];
  });
};

const oldDisplay = (document: JsonObject | null, path: string): string => {
  if (!document) return '(읽지 못함)';
  const value = valueAt(document, path);
  const shown = display(value);
  // An absent value goes past the forms, because its display fits none of them.
  return value === null || knownForms.some(form => form.test(shown)) ? shown : '(형식 밖 값)';
};

const display = (value: JsonValue): string => {
  if (value === null) return missing;
  return Array.isArray(value) ? `[${value.map(pyText).join(', ')}]` : pyText(value);
};

const valueAt = (document: JsonValue, path: string): JsonValue =>
  path.split('/').reduce<JsonValue>((value, key) => {
    // For `sources/0/selector/value` the key `0` picks the first source; an index past the end
    // gives null, which every later step keeps.
    if (Array.isArray(value)) return value[Number(key)] ?? null;
    return value instanceof JsonObject ? value.value(key) : null;
  }, document);

const parseObject = (bytes: Uint8Array): JsonObject | null => {
  try {
    const value = parseStrictJson(bytes);
    return value instanceof JsonObject ? value : null;
  } catch {
    return null;
  }
};

/** Of a lock that is about to be replaced; empty when it names none. */
export const previousLockDigest = (lock: Uint8Array | null): string => {
  // A lock that is absent, unreadable or has a digest of another form ends as the empty string.
  const digest = lock && parseObject(lock)?.value('lock_digest');
  return typeof digest === 'string' && digestForm.test(digest) ? digest : '';
};
