import { readFileSync, statSync } from 'node:fs';
import { type PlatformKind, resolvePath } from '../../../../shared/paths.ts';

export type GitSetting = {
  /** In lower case and without what stands between section and name: "diff.textconv". */
  name: string;
  value: string;
};

export type GitPlaces = {
  platform: PlatformKind;
  home: string;
  /** Whether a path leads to another machine, told without looking there. */
  isElsewhere: (path: string) => boolean;
};

const blank = /(?:[ \t\r\n]|[#;][^\n]*)*/y;
const header = /\[([\w.-]*)(?:[ \t\r]+"(?:[^"\\\n]|\\[^\n])*")?\]/y;
const setting =
  /([a-z][\w-]*)[ \t]*(?:=((?:"(?:[^"\\\n]|\\.)*"|\\.|[^"\\\n#;])*)(?:[#;][^\n]*)?)?(?=\n|$)/isy;

/** Read as git reads them; null where git would complain. */
function parseGitSettings(text: string): GitSetting[] | null {
  const source = text.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
  const found: GitSetting[] = [];
  let section = '';
  let at = 0;
  const next = (part: RegExp) => {
    part.lastIndex = at;
    const match = part.exec(source);
    if (match) at = part.lastIndex;
    return match;
  };
  for (;;) {
    next(blank);
    if (at === source.length) return found;
    const [, named] = next(header) ?? [];
    if (named !== undefined) {
      section = named.split('.', 1)[0]!;
      continue;
    }
    const [, name, value = ''] = next(setting) ?? [];
    if (name === undefined) return null;
    found.push({ name: `${section}.${name}`.toLowerCase(), value: plainValue(value) });
  }
}

const escapes: { [letter: string]: string } = { t: '\t', n: '\n', b: '\b' };

function plainValue(written: string): string {
  // Blanks at the end do not count, but they do in front of a line that goes on.
  const line = written
    .replace(/(?<![ \t\r])[ \t\r]+$/, '')
    .replaceAll('\\\n', '')
    .replace(/^[ \t\r]+/, '');
  return line.replace(/\\(.)|"/g, (_, letter = '') => escapes[letter] ?? letter);
}

/** No honest settings are longer, with all they include. */
const longest = 1_000_000;

/**
 * What settings files say, with all they include, whatever the condition. Null when that cannot be told: a file is
 * broken, is no plain file or lies on another machine.
 */
export function readGitSettings(files: string[], places: GitPlaces): GitSetting[] | null {
  const { platform, home, isElsewhere } = places;
  const waiting = [...files];
  const seen = new Set<string>();
  const found: GitSetting[] = [];
  let length = 0;
  for (let file = waiting.pop(); file !== undefined; file = waiting.pop()) {
    if (seen.has(file)) continue;
    seen.add(file);
    const text = isElsewhere(file) ? null : readPlainFile(file);
    length += text?.length ?? 0;
    const settings = text === null || length > longest ? null : parseGitSettings(text);
    if (!settings) return null;
    found.push(...settings);
    for (const { name, value } of settings) {
      if (name !== 'include.path' && name !== 'includeif.path') continue;
      // "~kim/" and "%(prefix)/" are places that only git knows, and some signs may count as a blank.
      if (/^(?:~[^\\/]|%\()|[\t\r]/.test(value)) return null;
      const folder = file.replace(platform === 'win32' ? /[^\\/]*$/ : /[^/]*$/, '');
      waiting.push(value.startsWith('~') ? home + value.slice(1) : pathFrom(folder, value, platform));
    }
  }
  return found;
}

/** Left to the system to resolve where ".." behind a link is not the folder that the text says. */
export function pathFrom(folder: string, path: string, platform: PlatformKind): string {
  if (platform === 'win32') return resolvePath(folder, path, platform);
  return path.startsWith('/') ? path : `${folder}/${path}`;
}

/** Empty for a missing file. Anything but a plain file might never end. */
export function readPlainFile(file: string): string | null {
  try {
    const status = statSync(file, { throwIfNoEntry: false });
    if (!status) return '';
    return status.isFile() && status.size <= longest ? readFileSync(file, 'utf8') : null;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOTDIR' ? '' : null;
  }
}
