/*
 * Answers the requests of the picker's page. Each query holds the whole state, so `reply` rebuilds
 * the place from it and then cancels, shows a folder, takes the ticked files or judges the typed
 * path. `show` lists the folder and renders it; `choose` either ends with an answer or falls back
 * to `show` with a problem or a new folder.
 */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, extname, join, resolve } from 'node:path';
import { expandHome, unquotedPath } from '../../../../shared/paths.ts';
import { driveRoots } from '../../../windows/drives.ts';
import type { FileFilter } from '../../shell.ts';
import type { Dialog, DialogReply } from './dialogs.ts';
import {
  type Listed,
  type PickerKind,
  type PickerPageOptions,
  type Place,
  pickerPage,
} from './picker-page.ts';

/** Gives the chosen paths; none when cancelled. */
export function picker(kind: PickerKind, options: PickerPageOptions): Dialog<string[]> {
  const { filters = [], defaultPath = homedir() } = options;

  // An index without a filter, as when none were given, lists all files. A problem brought along
  // by the caller is shown before one from the listing.
  async function show(place: Place): Promise<DialogReply<string[]>> {
    const listed = await list(place.folder, filters[place.filter] ?? null, kind !== 'folder');
    return {
      html: pickerPage(kind, options, { ...place, problem: place.problem ?? listed.problem }, listed),
    };
  }

  // A path of the wanted kind is the answer. When files are wanted, a typed folder is opened
  // instead, and the folder already shown, which is what an untouched path field sends, asks for a
  // file.
  async function choose(place: Place, typed: string): Promise<DialogReply<string[]>> {
    const path = pathMeant(typed, place.folder);
    const isFolder = await folderAt(path);
    if (isFolder === null) return show({ ...place, typed, problem: `찾을 수 없습니다: ${path}` });
    if (isFolder === (kind === 'folder')) return { answer: [path] };
    if (kind === 'folder') return show({ ...place, typed, problem: `폴더가 아닙니다: ${path}` });
    if (path === place.folder) return show({ ...place, problem: '파일을 고르세요.' });
    return show({ ...place, folder: path });
  }

  return {
    width: 640,
    height: 520,
    dismissed: [],
    async reply(query) {
      if (query.get('do') === 'cancel') return { answer: [] };
      // The first request has no `at` and starts from the default path, or from its nearest
      // existing parent.
      const folder = query.get('at') ?? (await nearestFolder(resolve(defaultPath)));
      const place = { folder, filter: Number(query.get('filter') ?? 0) };
      if (query.get('do') !== 'choose') return show(place);
      const files = query.getAll('file');
      // Ticked files go before the path field, which is always sent along and usually still holds
      // the folder.
      if (files.length > 0) return { answer: files.map(name => join(folder, name)) };
      return choose(place, query.get('path') ?? '');
    },
  };
}

const onWindows = process.platform === 'win32';

/**
 * Relative text counts from the folder shown: `docs` typed in `/home/a` means `/home/a/docs`.
 */
function pathMeant(typed: string, folder: string): string {
  const path = expandHome(unquotedPath(typed), homedir());
  // By itself the name of a drive means the folder where this program is on it.
  return resolve(folder, onWindows && /^[a-z]:$/i.test(path) ? `${path}\\` : path);
}

async function list(folder: string, filter: FileFilter | null, withFiles: boolean): Promise<Listed> {
  // Nothing else leads from one drive to another.
  const drives = onWindows && dirname(folder) === folder ? driveRoots() : [];
  const folders: string[] = [];
  const files: string[] = [];
  try {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const { name } = entry;
      // A link is not a directory to `readdir`, so its target is looked up. A broken link gives
      // null and is listed neither as a folder nor as a file.
      const isFolder = entry.isSymbolicLink() ? await folderAt(join(folder, name)) : entry.isDirectory();
      if (isFolder) folders.push(name);
      else if (withFiles && isFolder === false && matches(name, filter)) files.push(name);
    }
  } catch (error) {
    // The drives are still given, so that the user can leave a drive that cannot be read.
    return { folders: drives, files, problem: `폴더를 열 수 없습니다: ${(error as Error).message}` };
  }
  const others = drives.filter(root => root !== folder.toUpperCase());
  return { folders: [...others, ...folders.sort(byName)], files: files.sort(byName) };
}

function matches(name: string, filter: FileFilter | null): boolean {
  if (!filter || filter.extensions.includes('*')) return true;
  // `Photo.PNG` is compared as `png`, so a filter has to name its extensions in lower case and
  // without the dot.
  return filter.extensions.includes(extname(name).slice(1).toLowerCase());
}

/** Hidden entries last: they are rarely what is looked for. */
function byName(a: string, b: string): number {
  // Numeric order puts `file2` before `file10`.
  return Number(a.startsWith('.')) - Number(b.startsWith('.')) || a.localeCompare(b, 'ko', { numeric: true });
}

/** Null when there is nothing. */
function folderAt(path: string): Promise<boolean | null> {
  return stat(path).then(
    entry => entry.isDirectory(),
    () => null,
  );
}

/**
 * Climbs until a folder is found, so a path to a file gives the folder it is in. The root is its
 * own parent and ends the climb, even if it cannot be read.
 */
async function nearestFolder(path: string): Promise<string> {
  if ((await folderAt(path)) || dirname(path) === path) return path;
  return nearestFolder(dirname(path));
}
