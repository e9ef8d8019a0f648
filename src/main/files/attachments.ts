/*
 * Answers the page's two questions about attachments: which files the user picks in a dialog, and
 * which of the given paths are folders.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';

/**
 * Paths beyond this number get no entry: 250 paths give 200 answers, in the order of the paths.
 */
const maxKinds = 200;

/** What the page needs to attach files, which it cannot see itself. */
export function attachmentAnswers({
  shell,
}: Pick<HostDeps, 'shell'>): PageAnswers<'images.pick' | 'images.kinds'> {
  return {
    'images.pick': folder =>
      shell.pickFiles({
        title:
          '메시지에 붙일 파일을 고르세요. 이미지는 이미지로, 그 밖의 파일은 @경로로 붙습니다 (작업 폴더 안만)',
        buttonLabel: '붙이기',
        ...(typeof folder === 'string' && folder !== '' ? { defaultPath: folder } : {}),
        multiple: true,
      }),
    'images.kinds': paths => Promise.all(paths.slice(0, maxKinds).map(isFolder)),
  };
}

/**
 * Null when the path is no absolute string or cannot be looked up. `stat` follows links, so a link
 * to a folder gives true.
 */
async function isFolder(path: unknown): Promise<boolean | null> {
  if (typeof path !== 'string' || !isAbsolute(path)) return null;
  return stat(path).then(
    found => found.isDirectory(),
    () => null,
  );
}
