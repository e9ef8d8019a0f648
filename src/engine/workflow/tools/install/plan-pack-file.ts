import { messageOf } from '../../../../shared/errors.ts';
import { sameButLineEnds, withLineEndsOf } from './line-ends.ts';
import { RepoPathError, readRepoFile } from './paths.ts';
import { findManagedRegion, isRegionContent, wrapManagedRegion } from './region.ts';
import type { InstallPlanItem, PackProjectFile } from './types.ts';

/** Fails for a file whose marks are broken; nobody can tell what in it is the user's. */
export const readManagedRegion = (
  packName: string,
  file: Uint8Array,
): { found: boolean; inner: Uint8Array } => {
  try {
    return findManagedRegion(packName, file);
  } catch (error) {
    throw new RepoPathError('agents_region_malformed', `${messageOf(error)} — 손대지 않는다`);
  }
};

/** A plan's item for a file with which nothing is to be done. */
export const unchangedItem = (
  { path, region }: PackProjectFile,
  { bytes, mode }: ReturnType<typeof readRepoFile>,
): InstallPlanItem => ({
  path,
  action: 'same',
  ...(region && { region }),
  before: null,
  mode,
  whole: bytes,
  note: '',
});

/** A missing file is created, a region added to a file without one; what differs is left alone. */
export const planPackFile = (packName: string, dir: string, file: PackProjectFile): InstallPlanItem => {
  const { path, content, region } = file;
  const now = readRepoFile(dir, path);
  const { bytes } = now;
  const item = unchangedItem(file, now);
  const wrapped = region ? wrapManagedRegion(packName, content) : content;
  if (bytes === null) {
    return {
      ...item,
      action: 'create',
      after: wrapped,
      mode: 0o644,
      note: region ? '구역만 든 새 파일' : '',
    };
  }
  if (!region) {
    if (sameButLineEnds(bytes, content)) return item;
    return { ...item, action: 'skip', before: bytes, want: content, note: '내용이 달라 덮어쓰지 않는다' };
  }
  const { found, inner } = readManagedRegion(packName, bytes);
  if (!found) {
    const note = '기존 내용 뒤에 구역을 더한다(기존 바이트는 그대로)';
    return { ...item, action: 'append', after: withRegion(bytes, wrapped), note };
  }
  if (isRegionContent(inner, content)) return { ...item, note: '구역이 같다' };
  return { ...item, action: 'skip', before: inner, want: content, note: '구역 내용이 달라 덮어쓰지 않는다' };
};

/** One empty line between the user's text and the region. */
const withRegion = (file: Uint8Array, wrapped: Uint8Array): Uint8Array => {
  const space = file.length === 0 ? '' : file.at(-1) === 0x0a ? '\n' : '\n\n';
  const added = withLineEndsOf(file, Buffer.concat([Buffer.from(space), wrapped]));
  return Buffer.concat([file, added]);
};
