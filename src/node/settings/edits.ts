/*
 * Sets or removes one nested key by changing the parsed record in place; `editSettingsFile` does
 * the reading and writing around it.
 */
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { editSettingsFile } from './files.ts';
import { isReservedName } from './records.ts';

/** Sets one key of a settings file, or removes it for null, and leaves everything else as it stands. */
export function setConfigKey(file: string, path: string[], value: unknown): void {
  const reserved = path.find(isReservedName);
  if (path.length === 0) throw new Error('empty key');
  if (reserved !== undefined) throw new Error(`"${reserved}" cannot be a settings key`);
  editSettingsFile(file, settings => {
    // An undefined value counts as a removal, like null.
    setAt(settings, path, value ?? null);
    return true;
  });
}

function setAt(settings: PlainRecord, [name, ...rest]: string[], value: unknown): void {
  if (name === undefined) return;
  if (rest.length === 0) {
    if (value === null) delete settings[name];
    else settings[name] = value;
    return;
  }
  // Own members only: `toString` would otherwise yield the inherited function.
  const before = Object.hasOwn(settings, name) ? settings[name] : undefined;
  const inner = isRecord(before) ? before : {};
  setAt(inner, rest, value);
  // Runs on the way back up, so emptied parents go from the innermost outwards, and removing a
  // missing key leaves no `{}`.
  if (value === null && Object.keys(inner).length === 0) delete settings[name];
  else settings[name] = inner;
}
