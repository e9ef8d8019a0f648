import { existsSync, lstatSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { exclusiveCreate } from './install/write.ts';

export const undoFolder = '.git/oru';

/**
 * Keeps how things were before a setup action, for the person who wants them back. Nothing in the program reads it.
 * Earlier records stay, under numbered names: the first one tells how the project was before all of this. Gives the
 * record's path in the repository.
 */
export function writeUndoRecord(dir: string, name: string, record: object): string {
  const git = lstatSync(join(dir, '.git'), { throwIfNoEntry: false });
  if (git?.isFile()) {
    throw new Error('연결된 작업 트리(git worktree)라 .git이 파일이다 — 원래 저장소 폴더에서 실행한다');
  }
  if (!git?.isDirectory()) throw new Error('저장소의 .git 디렉터리를 찾을 수 없다');
  if (lstatSync(join(dir, undoFolder), { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw new Error(`${undoFolder}가 심볼릭 링크라 쓰지 않는다`);
  }
  const place = (suffix: string) => join(dir, undoFolder, `${name}${suffix}.json`);
  if (existsSync(place(''))) {
    let number = 1;
    while (existsSync(place(`.${number}`))) number += 1;
    renameSync(place(''), place(`.${number}`));
  }
  exclusiveCreate(place(''), Buffer.from(`${JSON.stringify(record, null, 2)}\n`), 0o644);
  return `${undoFolder}/${name}.json`;
}
