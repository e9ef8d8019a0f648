import { copyFileSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type Checked, isRecord, listOf, type PlainRecord, record, text } from '../../shared/checks.ts';
import { comparablePath, isInside } from '../../shared/paths.ts';
import { pause } from '../replace-file.ts';
import {
  editSettingsFile,
  isSettingsBroken,
  McpConfigError,
  settingsInForce,
  writeSettingsRecord,
} from './files.ts';
import type { GuardedEntry } from './guarded-settings.ts';
import { agreementsFile, trustedFoldersFile } from './paths.ts';
import { isTooWide, isTrusted, readTrusted, realPath } from './trusted-folders.ts';

/** Which entries of the folder's own settings the user has agreed to, and which he was told of, by their ids. */
type FolderAgreement = { path: string; agreed: string[]; told: string[]; ran: RanHook[] };

const isRanHook = record({ event: text(), matcher: text(), command: text(), files: listOf(text()) });
/** One that ran in the folder, and the files that its command named then. */
export type RanHook = Checked<typeof isRanHook>;

type Agreements = {
  /** What was trusted, and where sessions worked, before there was this file. */
  before: { trusted: string[]; sessions: string[] };
  /** Each once it was looked at, or said yes to. */
  folders: FolderAgreement[];
};

const editTries = 6;

/**
 * The ids of those that count in the folder. All that stand in one that was trusted before there were agreements are
 * agreed to at the first look.
 */
export function agreedIn(dataDir: string, folder: string, entries: GuardedEntry[]): Set<string> {
  const all = read(dataDir);
  const path = realPath(folder);
  const known = all.folders.find(isAt(path));
  if (known) return new Set(known.agreed);
  // A drive that is away now may be there tomorrow.
  if (!existsSync(folder) || !wasTrusted(all.before, folder)) return new Set();
  try {
    agreeTo(dataDir, folder, entries);
  } catch {
    // The next look is the first one, then.
  }
  return new Set(entries.map(({ id }) => id));
}

/** The user has seen these entries of the folder's settings and said yes, or has had them written. */
export function agreeTo(dataDir: string, folder: string, entries: GuardedEntry[]): void {
  note(dataDir, folder, 'agreed', entries);
}

/** True when one of them is news to the user, who is told of them now. */
export function isNews(dataDir: string, folder: string, entries: GuardedEntry[]): boolean {
  const told = new Set(read(dataDir).folders.find(isAt(realPath(folder)))?.told);
  if (entries.every(({ id }) => told.has(id))) return false;
  try {
    note(dataDir, folder, 'told', entries);
  } catch {
    // Twice is better than never.
  }
  return true;
}

/** The hooks of the folder that its last run began with. */
export const lastRan = (dataDir: string, folder: string): RanHook[] =>
  read(dataDir).folders.find(isAt(realPath(folder)))?.ran ?? [];

export function noteRan(dataDir: string, folder: string, hooks: RanHook[]): void {
  if (isDeepStrictEqual(lastRan(dataDir, folder), hooks)) return;
  edit(dataDir, all => {
    folderIn(all, realPath(folder)).ran = hooks;
  });
}

/** Null takes back what was agreed to anywhere. A folder within it that is `trusted` by itself stays so. */
export function takeBack(dataDir: string, folder: string | null, trusted: string[]): void {
  const stays = trusted.filter(
    entry => folder !== null && isInside(folder, entry) && !isInside(entry, folder),
  );
  const isMeant = (path: string) =>
    folder === null || (isInside(folder, path) && !stays.some(entry => isInside(entry, path)));
  edit(dataDir, ({ before, folders }) => {
    before.trusted = before.trusted.filter(path => !isMeant(path));
    before.sessions = before.sessions.filter(path => !isMeant(path));
    // They stay known: the next look is not the first one. That all of it is out of use now is news.
    for (const known of folders)
      if (isMeant(known.path)) Object.assign(known, { agreed: [], told: [], ran: [] });
  });
}

/** Where something was agreed to that no trusted folder covers, such as the home folder. */
export function agreedElsewhere(dataDir: string, trusted: string[]): string[] {
  return read(dataDir)
    .folders.filter(({ path, agreed }) => agreed.length > 0 && !trusted.some(entry => isInside(entry, path)))
    .map(({ path }) => path);
}

function note(dataDir: string, folder: string, list: 'agreed' | 'told', entries: GuardedEntry[]): void {
  edit(dataDir, all => {
    const known = folderIn(all, realPath(folder));
    known[list] = [...new Set([...known[list], ...entries.map(({ id }) => id)])];
  });
}

function folderIn({ folders }: Agreements, path: string): FolderAgreement {
  const known = folders.find(isAt(path)) ?? { path, agreed: [], told: [], ran: [] };
  if (!folders.includes(known)) folders.push(known);
  return known;
}

const isAt = (path: string) => (known: FolderAgreement) =>
  comparablePath(known.path) === comparablePath(path);

/** A place too wide to be trusted for good was asked about whenever a session began there. */
function wasTrusted({ trusted, sessions }: Agreements['before'], folder: string): boolean {
  const places = [folder, realPath(folder)].map(place => comparablePath(place));
  const isOneOf = (paths: string[]) => paths.some(path => places.includes(comparablePath(path)));
  return (
    isOneOf(trusted) || (isOneOf(sessions) && (isTrusted(trusted, folder) || isTooWide(folder, homedir())))
  );
}

/** Nobody has agreed to anything while the file cannot be read, and never could. */
function read(dataDir: string): Agreements {
  try {
    const stored = settingsInForce(agreementsFile(dataDir));
    return stored ? parse(stored) : edit(dataDir, () => {});
  } catch {
    return parse({});
  }
}

function edit(dataDir: string, change: (all: Agreements) => void): Agreements {
  const file = agreementsFile(dataDir);
  for (let attempt = 1; ; attempt += 1) {
    try {
      let all = parse({});
      // Only a missing file has never been: an empty one has lost what it said.
      const isFirst = !existsSync(file);
      editSettingsFile(file, record => {
        all = parse(isFirst ? { before: foundBefore(dataDir) } : record);
        change(all);
        Object.assign(record, all);
        return true;
      });
      return all;
    } catch (error) {
      if (attempt === editTries || !(error instanceof McpConfigError)) throw error;
      // Mostly another program has written, or is writing.
      if (attempt < editTries - 1) pause(5 * attempt);
      else if (isSettingsBroken(error)) startOver(file);
    }
  }
}

/** Keeps the broken file for whoever can mend it, and goes on with what this program still knows. */
function startOver(file: string): void {
  let held: PlainRecord | null = null;
  try {
    held = settingsInForce(file);
  } catch {
    // It was broken from the beginning.
  }
  copyFileSync(file, `${file}.broken`);
  writeSettingsRecord(file, held ?? {});
}

function parse({ before, folders }: PlainRecord): Agreements {
  const texts = (value: unknown) => (Array.isArray(value) ? value.filter(text(1)) : []);
  const { trusted, sessions } = isRecord(before) ? before : {};
  return {
    before: { trusted: texts(trusted), sessions: texts(sessions) },
    folders: (Array.isArray(folders) ? folders : []).flatMap(known =>
      isRecord(known) && typeof known.path === 'string'
        ? [
            {
              path: known.path,
              agreed: texts(known.agreed),
              told: texts(known.told),
              ran: Array.isArray(known.ran) ? known.ran.filter(isRanHook) : [],
            },
          ]
        : [],
    ),
  };
}

function foundBefore(dataDir: string): Agreements['before'] {
  const sessions = join(dataDir, 'sessions');
  const folderOf = (id: string) => {
    try {
      const { cwd } = JSON.parse(readFileSync(join(sessions, id, 'meta.json'), 'utf8')) as PlainRecord;
      return typeof cwd === 'string' ? [cwd] : [];
    } catch {
      return [];
    }
  };
  const ids = existsSync(sessions) ? readdirSync(sessions) : [];
  return { trusted: readTrusted(trustedFoldersFile(dataDir)), sessions: [...new Set(ids.flatMap(folderOf))] };
}
