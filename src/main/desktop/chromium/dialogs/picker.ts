import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, extname, join, resolve } from 'node:path';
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

  async function show(place: Place): Promise<DialogReply<string[]>> {
    const listed = await list(place.folder, filters[place.filter] ?? null, kind !== 'folder');
    return {
      html: pickerPage(kind, options, { ...place, problem: place.problem ?? listed.problem }, listed),
    };
  }

  async function choose(place: Place, typed: string): Promise<DialogReply<string[]>> {
    const path = resolve(place.folder, typed.replace(/^~(?=$|[\\/])/, homedir()));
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
      const folder = query.get('at') ?? (await nearestFolder(resolve(defaultPath)));
      const place = { folder, filter: Number(query.get('filter') ?? 0) };
      if (query.get('do') !== 'choose') return show(place);
      const files = query.getAll('file');
      if (files.length > 0) return { answer: files.map(name => join(folder, name)) };
      return choose(place, query.get('path') ?? '');
    },
  };
}

async function list(folder: string, filter: FileFilter | null, withFiles: boolean): Promise<Listed> {
  const folders: string[] = [];
  const files: string[] = [];
  try {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const { name } = entry;
      const isFolder = entry.isSymbolicLink() ? await folderAt(join(folder, name)) : entry.isDirectory();
      if (isFolder) folders.push(name);
      else if (withFiles && isFolder === false && matches(name, filter)) files.push(name);
    }
  } catch (error) {
    return { folders, files, problem: `폴더를 열 수 없습니다: ${(error as Error).message}` };
  }
  return { folders: folders.sort(byName), files: files.sort(byName) };
}

function matches(name: string, filter: FileFilter | null): boolean {
  if (!filter || filter.extensions.includes('*')) return true;
  return filter.extensions.includes(extname(name).slice(1).toLowerCase());
}

/** Hidden entries last: they are rarely what is looked for. */
function byName(a: string, b: string): number {
  return Number(a.startsWith('.')) - Number(b.startsWith('.')) || a.localeCompare(b, 'ko', { numeric: true });
}

/** Null when there is nothing. */
function folderAt(path: string): Promise<boolean | null> {
  return stat(path).then(
    entry => entry.isDirectory(),
    () => null,
  );
}

async function nearestFolder(path: string): Promise<string> {
  if ((await folderAt(path)) || dirname(path) === path) return path;
  return nearestFolder(dirname(path));
}
