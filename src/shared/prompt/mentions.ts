import { compareCodePoints } from '../text/code-points.ts';

/** Entries the @ picker lists. */
const mentionListCap = 60_000;
/** Files gathered from a folder before its list counts as partial. */
export const mentionGatherCap = 4 * mentionListCap;
/** Bytes read from an attached file. */
export const attachReadCap = 262_144;
export const attachMaxLines = 2_000;
/** Code points of a line. */
export const attachMaxLineChars = 2_000;
/** Entries listed of an attached folder. */
export const attachDirEntries = 50;

export const readRuleReason = 'denied by a Read rule';
export const notRegularFileReason = 'not a regular file';
export const notFoundReason = 'not found';

export const mentionTexts = {
  loading: '@ 파일 목록을 만드는 중…',
  none: '@ 맞는 파일이 없습니다 · Esc로 닫기',
  help: '↑↓ 고르기 · Tab/Enter 넣기 · Esc 닫기',
  notWhileRunning: '@ 파일은 실행이 끝난 뒤 보낼 때 붙습니다. 실행이 끝나면 다시 Enter를 누르세요.',
  partial: `부분 목록: 처음 ${mentionListCap}개 경로만 보이고 가장 깊은 경로는 뺐습니다`,
};

/** The distinct paths that a prompt mentions, in order. A blank in a path is written "\ ". */
export function collectAtPaths(prompt: string): string[] {
  const mentions = prompt.matchAll(/(?<!\S)@((?:\\ |\S)+)/g);
  return [...new Set(Array.from(mentions, ([, path]) => path!.replaceAll('\\ ', ' ')))];
}

/**
 * What the @ picker offers for a folder: its files and their parent folders, the shallowest first and folders
 * before files. `cut` when there were more than fit.
 */
export function mentionPickerList(files: string[]): { paths: string[]; cut: boolean } {
  const folders = parentFolders(files);
  const levels: { folders: string[]; files: string[] }[] = [];
  const level = (depth: number) => {
    while (levels.length <= depth) levels.push({ folders: [], files: [] });
    return levels[depth]!;
  };
  for (const folder of folders) level(slashCount(folder) - 1).folders.push(folder);
  for (const file of files) level(slashCount(file)).files.push(file);

  // The built-in order is several times faster, and the same as long as nothing lies outside the basic plane.
  const order = files.some(file => /[\ud800-\udfff]/.test(file)) ? compareCodePoints : undefined;
  let paths: string[] = [];
  for (const { folders, files } of levels) {
    if (paths.length > mentionListCap) break;
    paths = paths.concat(folders.sort(order), files.sort(order));
  }
  return { paths: paths.slice(0, mentionListCap), cut: paths.length > mentionListCap };
}

function parentFolders(files: string[]): Set<string> {
  const folders = new Set<string>();
  for (const file of files) {
    for (let slash = file.lastIndexOf('/'); slash > 0; slash = file.lastIndexOf('/', slash - 1)) {
      const folder = file.slice(0, slash + 1);
      // Its own parents are known too.
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  }
  return folders;
}

function slashCount(path: string): number {
  let count = 0;
  for (let at = path.indexOf('/'); at !== -1; at = path.indexOf('/', at + 1)) count += 1;
  return count;
}

const koreanReasons = new Map([
  ['outside the workspace', '작업 폴더 밖'],
  ['ignored', '.gitignore 대상'],
  ['binary', '바이너리 파일'],
  [readRuleReason, 'Read 거절 규칙에 맞음'],
  [notFoundReason, '찾을 수 없음'],
  [notRegularFileReason, '일반 파일이 아님'],
]);

/** The note for a mention that was not attached. */
export function mentionFailureText(path: string, reason: string): string {
  return `붙이지 않았습니다: @${path} — ${koreanReasons.get(reason) ?? '읽을 수 없음'} (${reason})`;
}

export function isHangul(codePoint: number): boolean {
  return /^\p{Script=Hangul}$/u.test(String.fromCodePoint(codePoint));
}

const blockHeader =
  /^<referenced-(file|directory) path=("(?:[^"\\]|\\.)*") (?:lines|entries)="(\d+)"( truncated="true")?>/;

/** The row shown for an attached file or folder, read from the first line of its block; null for other texts. */
export function referencedRowText(text: string): string | null {
  const header = blockHeader.exec(text.slice(0, 4_096));
  if (!header) return null;
  const [, kind, quotedPath, count, truncated] = header;
  const path = parseText(quotedPath!)?.replace(/[\0-\x1f\x7f-\x9f]/g, '');
  if (path === undefined) return null;
  const one = count === '1';
  let size = one ? '1 line' : `${count} lines`;
  if (kind === 'directory') size = one ? '1 entry' : `${count} entries`;
  else if (truncated) size = `first ${count} lines`;
  return `⎿ @${path} (${size})`;
}

function parseText(json: string): string | undefined {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
