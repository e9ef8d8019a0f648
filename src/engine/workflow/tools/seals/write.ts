/*
 * Reads the two seal files of a project and writes them as a pair. A write first compares the
 * folder with what the caller expects, then writes both texts to temporaries, checks the bytes
 * read back, and only then puts them in place one after the other. Each placed file is noted, so
 * that a failure can undo exactly those. The previous bytes serve twice: as proof that nothing
 * changed since the decision, and as the content to restore.
 */
import {
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  type Stats,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { type BootstrapInputs, bindingPath, checkSeals, lockPath } from '../../checks/gate/seals.ts';
import { sameButLineEnds } from '../install/line-ends.ts';
import { putInPlace, removeLeftTemporaries, writeWhole } from '../install/write.ts';
import type { SealTexts } from './build.ts';

const sealFolder = '.agent-workflow';
const temporaryPrefix = '.oru-bootstrap-';
const fileMode = 0o644;

/** What lies there, without following a link. */
const entryAt = (path: string): Stats | null => {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
};

/**
 * The entry can vanish between the look and the read; that counts as null too.
 */
const readOrNull = (path: string): Uint8Array | null => {
  try {
    return entryAt(path)?.isFile() ? readFileSync(path) : null;
  } catch {
    return null;
  }
};

/** The bytes of each seal; null where there is none, or no plain file. */
export const readSealFiles = (dir: string): { binding: Uint8Array | null; lock: Uint8Array | null } => {
  // Files behind a linked folder count as absent, in line with `writeSeal`, which refuses such a
  // folder.
  const linked = entryAt(join(dir, sealFolder))?.isSymbolicLink();
  const read = (path: string) => (linked ? null : readOrNull(join(dir, path)));
  return { binding: read(bindingPath), lock: read(lockPath) };
};

type SealFile = {
  path: string;
  file: string;
  temporary: string;
  text: string;
  /** What a replacement found before. */
  previous: Uint8Array | null;
};

/**
 * Both seals land, or the folder stays as it was. With `replace`, the previous bytes are those that the decision to
 * replace was made on.
 */
export const writeSeal = (
  dir: string,
  seal: SealTexts | null,
  inputs: BootstrapInputs,
  previousBinding: Uint8Array | null = null,
  previousLock: Uint8Array | null = null,
  replace = false,
): void => {
  if (!seal) throw new Error('봉인이 없다');
  const folder = join(dir, sealFolder);
  const entry = entryAt(folder);
  if (entry && !entry.isDirectory()) {
    throw new Error('.agent-workflow가 폴더가 아니다(심볼릭 링크를 따라 쓰지 않는다)');
  }
  // Both temporaries share this part and differ by the index at their end, 0 for the binding and 1
  // for the lock.
  const unique = `${process.pid}-${Date.now()}`;
  const files: SealFile[] = [
    { path: bindingPath, text: seal.binding, previous: previousBinding },
    { path: lockPath, text: seal.lock, previous: previousLock },
  ].map((each, index) => ({
    ...each,
    file: join(dir, each.path),
    temporary: join(folder, `${temporaryPrefix}${unique}-${index}`),
  }));
  // Both files are looked at before the folder is made or anything is written, so a refusal here
  // has nothing to undo.
  for (const file of files) refuseUnexpected(file, replace);

  if (!entry) mkdirSync(folder, { mode: 0o755 });
  removeLeftTemporaries(folder);
  const done: SealFile[] = [];
  try {
    writeChecked(files, inputs);
    for (const file of files) {
      // A rename overwrites the file that was compared before. Where none was expected,
      // `createSeal` is used instead, because it fails if one has appeared meanwhile.
      if (file.previous) renameSync(file.temporary, file.file);
      else createSeal(file);
      // Noted only after it landed: a file that could not be placed may be somebody else's and
      // must not be undone.
      done.push(file);
    }
  } catch (error) {
    const problems = done.map(file => undo(folder, file)).join('');
    // Has to come before the folder is removed, which works only when it is empty; `finally` would
    // run too late for that.
    for (const { temporary } of files) rmSync(temporary, { force: true });
    if (!entry) removeIfEmpty(folder);
    throw new Error(messageOf(error) + problems);
  } finally {
    for (const { temporary } of files) rmSync(temporary, { force: true });
  }
};

const refuseUnexpected = ({ path, file, previous }: SealFile, replace: boolean) => {
  const exists = entryAt(file) !== null;
  if (!replace) {
    if (exists) throw new Error(`${path}: 이미 있다`);
    return;
  }
  // Refuses both mismatches: a file where none was expected, and none where bytes were given. A
  // folder in the place of a seal is read as null but exists, so it is refused here as well.
  if (exists !== (previous !== null)) {
    throw new Error(`${path}: 확인 뒤 파일이 생기거나 없어졌다. 쓰지 않았다`);
  }
  const current = readOrNull(file);
  if (previous && !(current && sameButLineEnds(current, previous))) {
    throw new Error(`${path}: 확인 뒤 파일이 바뀌었다. 쓰지 않았다`);
  }
};

/** What lands is what was read back and passed the checks. */
const writeChecked = (files: SealFile[], inputs: BootstrapInputs) => {
  // The binding comes first and the lock second, as in the list that `writeSeal` builds; the check
  // below depends on that order.
  const [binding, lock] = files.map(({ temporary, text }) => {
    writeWhole(temporary, text, fileMode);
    const bytes = readFileSync(temporary);
    if (bytes.equals(Buffer.from(text))) return bytes;
    throw new Error('임시 파일을 다시 읽은 내용이 다르다. 쓰지 않았다');
  });
  const [finding] = checkSeals(inputs, binding!, lock!);
  if (finding) throw new Error(`cross-check 실패(${finding.code}) — 파일을 만들지 않았다`);
};

const createSeal = ({ path, file, temporary }: SealFile) => {
  try {
    putInPlace(temporary, file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw new Error(`${path}: 이미 있다`);
    throw error;
  }
};

/** Empty, or what the user must know about a seal that could not be put back. */
const undo = (folder: string, { file, previous }: SealFile): string => {
  // A failure becomes text instead of an exception, so the other seal is still undone and the
  // first error stays in front of the message.
  try {
    if (previous) restoreSealFile(folder, file, previous);
    else rmSync(file, { force: true });
    return '';
  } catch (error) {
    return `; 되돌리기도 실패했다(${basename(file)}): ${messageOf(error)}`;
  }
};

const restoreSealFile = (folder: string, file: string, previous: Uint8Array) => {
  // In the same folder as the seal, so that the rename stays within one file system.
  const temporary = join(folder, `${temporaryPrefix}restore-${process.pid}-${Date.now()}`);
  try {
    writeWhole(temporary, previous, fileMode);
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    // When the way over a temporary fails, the bytes are written straight into the file. If that
    // fails too, the first error is the one reported.
    try {
      writeFileSync(file, previous, { mode: fileMode });
    } catch {
      throw error;
    }
  }
};

const removeIfEmpty = (folder: string) => {
  try {
    rmdirSync(folder);
  } catch {
    // Somebody else has put something there.
  }
};
