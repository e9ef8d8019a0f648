/*
 * Reads the administrator's settings file and turns whatever is wrong with it into one message, or
 * null. The checks go from the outside in: the file can be read, its text is JSON, the value is an
 * object, and its mode may be used at the start. The first failure ends the reading.
 */
import { readFileSync } from 'node:fs';
import { isRecord } from '../../shared/checks.ts';
import { messageOf } from '../../shared/errors.ts';
import { parseModeName, startModes } from '../../shared/settings/modes.ts';

/** Why the administrator's settings cannot be used; null when they can, or when there are none. */
export function readManagedSettings(file: string): string | null {
  let text: string;
  try {
    // `JSON.parse` refuses a leading byte order mark, which some editors write.
    text = readFileSync(file, 'utf8').replace(/^\uFEFF/, '');
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // No such file, or a path that leads through something that is no folder, counts as no
    // settings; other failures are reported, so an unreadable file is not taken for a missing one.
    if (code === 'ENOENT' || code === 'ENOTDIR') return null;
    return `config: cannot read managed settings ${file}: ${reasonOf(error, file)}`;
  }
  let settings: unknown;
  try {
    settings = JSON.parse(text);
  } catch {
    return `config: invalid JSON in managed settings ${file}`;
  }
  if (!isRecord(settings)) return `config: managed settings ${file} must be a JSON object`;
  // Presence decides, not the value: an explicit null is a problem, a missing key is not. Other
  // keys are not looked at.
  return Object.hasOwn(settings, 'permissionMode') ? modeProblem(settings.permissionMode) : null;
}

function reasonOf(error: unknown, file: string): string {
  const { code } = error as NodeJS.ErrnoException;
  if (code === 'EACCES' || code === 'EPERM') return `open ${file}: Access is denied.`;
  if (code === 'EISDIR') return `read ${file}: Incorrect function.`;
  return `open ${file}: ${messageOf(error)}`;
}

const layer = 'managed settings';

function modeProblem(value: unknown): string | null {
  const modes = startModes.join('|');
  if (typeof value !== 'string' || value.trim() === '') {
    // A string stands as it is, null becomes `<nil>`, and `["plan"]` is shown as JSON.
    const got = value === null ? '<nil>' : typeof value === 'object' ? JSON.stringify(value) : value;
    return `permissionMode in ${layer} must be one of ${modes}, got ${got}`;
  }
  const mode = parseModeName(value);
  // `parseModeName` knows this mode too, so it must be turned away before any known name is
  // accepted.
  if (mode === 'bypassPermissions') {
    return `permissionMode in ${layer} cannot be bypassPermissions: no settings file can start oru with every check off — start it with --yolo`;
  }
  if (mode !== null) return null;
  return `permissionMode ${JSON.stringify(value)} in ${layer} is not a permission mode (want ${modes}; case, spaces and -/_ are ignored)`;
}
