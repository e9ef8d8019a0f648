import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import { isSessionId } from '../../shared/session-id.ts';

const notSaved = '저장된 세션이 아닙니다';
const notMoved =
  '휴지통으로 옮기지 못했습니다. 이 드라이브에서 휴지통을 쓰지 않도록 설정되어 있거나, 다른 프로그램이 세션 파일을 쓰고 있을 수 있습니다. 세션은 그대로 있습니다.';

/** Moves a saved session to the recycle bin. Null on success, else the text for the user. */
export async function trashSessionFolder(
  dataDir: string,
  id: string,
  moveToTrash: (path: string) => Promise<void>,
  onFailure: (detail: string) => void,
): Promise<string | null> {
  if (!isSessionId(id)) return notSaved;
  const folder = join(dataDir, 'sessions', id);
  if (!(await isSavedSession(folder))) return notSaved;
  try {
    await moveToTrash(folder);
    return null;
  } catch (error) {
    const detail = messageOf(error);
    onFailure(detail.replaceAll(folder, '<session>'));
    return notMoved;
  }
}

/** A link does not count: what it points to is not ours to move. */
async function isSavedSession(folder: string): Promise<boolean> {
  try {
    return (await lstat(folder)).isDirectory() && (await lstat(join(folder, 'meta.json'))).isFile();
  } catch {
    return false;
  }
}
