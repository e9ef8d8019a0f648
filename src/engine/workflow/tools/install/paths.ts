import { lstatSync, readFileSync, type Stats } from 'node:fs';
import { join, posix } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';

/** Why a file of the repository is left alone; the code names it for programs, the message for the user. */
export class RepoPathError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.name = 'RepoPathError';
    this.code = code;
  }
}

export const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === 'ENOENT';

const unreadable = (error: unknown) => new RepoPathError('unreadable', `읽지 못했다: ${messageOf(error)}`);

/** Refuses paths that lead out of the repository, also through a link on the way, and what is no plain file. */
export const checkRepoPath = (dir: string, path: string): void => {
  const normal = path !== '' && posix.normalize(path) === path && !/^\/|^\.\.?(?:\/|$)|\/$|\\/.test(path);
  if (!normal) throw new RepoPathError('bad_path', '저장소 안 상대 경로가 아니다');

  const segments = path.split('/');
  for (const index of segments.keys()) {
    const prefix = segments.slice(0, index + 1).join('/');
    let entry: Stats;
    try {
      entry = lstatSync(join(dir, prefix));
    } catch (error) {
      if (isMissing(error)) return;
      throw unreadable(error);
    }
    if (entry.isSymbolicLink()) {
      throw new RepoPathError('symlink_in_path', `${prefix}가 심볼릭 링크다(링크를 따라 쓰지 않는다)`);
    }
    if (prefix === path) {
      if (!entry.isFile()) throw new RepoPathError('not_a_regular_file', '파일이 아니다(폴더 등)');
    } else if (!entry.isDirectory()) {
      throw new RepoPathError('not_a_directory', `${prefix}가 폴더가 아니다`);
    }
  }
};

/** The bytes and permission bits of a file; null and 0 when there is none. */
export const readRepoFile = (dir: string, path: string): { bytes: Uint8Array | null; mode: number } => {
  checkRepoPath(dir, path);
  const file = join(dir, path);
  try {
    return { bytes: readFileSync(file), mode: lstatSync(file).mode & 0o777 };
  } catch (error) {
    if (isMissing(error)) return { bytes: null, mode: 0 };
    throw unreadable(error);
  }
};
