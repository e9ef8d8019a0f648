/*
 * Decides what an upgrade does to one pack file and gives back both the plan item and the entry
 * for the new record. Three states are compared: the digest in the old record, the bytes on disk
 * and the content of the new build. The tests run in a fixed order: absent, equal to the new
 * build, equal to the recorded digest. Bytes that match neither count as the user's and are
 * skipped. Nothing is written here; `planPackUpgrade` collects the items.
 */
import { messageOf } from '../../../../shared/errors.ts';
import type { RecordedFile, WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { sha256Digest } from '../../pack/digest.ts';
import { sameButLineEnds, withLineEndsOf, withoutCr } from '../install/line-ends.ts';
import { RepoPathError, readRepoFile } from '../install/paths.ts';
import { readManagedRegion, unchangedItem } from '../install/plan-pack-file.ts';
import { isRegionContent, replaceRegionContent, wrapManagedRegion } from '../install/region.ts';
import type { InstallPlanItem, PackProjectFile } from '../install/types.ts';

/** The new build's file, what it was at the last installation, and what it is now decide together. */
export const planUpgrade = (
  dir: string,
  packName: string,
  old: Pick<WorkflowProjectRecord, 'files'>,
  file: PackProjectFile,
): { item: InstallPlanItem; entry: RecordedFile } => {
  const { path, content, region } = file;
  const now = readRepoFile(dir, path);
  const { bytes } = now;
  const recorded = old.files.get(path);
  const marks = region ? { region } : {};
  const digest = sha256Digest(content);
  const fresh: RecordedFile = { digest, ...marks };
  /** The digest stays the one that the user's file was last compared with. */
  const kept: RecordedFile = { digest: recorded?.digest ?? digest, ...marks, skipped: true };
  const item = unchangedItem(file, now);
  const skip = (note: string, before: Uint8Array | null = null) => ({
    item: { ...item, action: 'skip' as const, before, want: content, note },
    entry: kept,
  });

  // An absent file has two meanings: with an entry in the record the user deleted it, without one
  // the new build brings it.
  if (bytes === null) {
    if (recorded) return skip('지운 파일 — 다시 만들지 않는다');
    const after = region ? wrapManagedRegion(packName, content) : content;
    return {
      item: { ...item, action: 'create', mode: 0o644, after, note: '새 판에 생긴 파일' },
      entry: fresh,
    };
  }
  const { found, inner } = region ? readManagedRegion(packName, bytes) : { found: true, inner: bytes };
  if (!found) return skip('구역이 없다(지운 것으로 본다) — 다시 넣지 않는다');
  // Tested before the recorded digest, so that a file which an interrupted upgrade has already
  // written counts as `same` and gets a fresh entry instead of looking edited.
  if (region ? isRegionContent(inner, content) : sameButLineEnds(inner, content)) {
    return { item, entry: fresh };
  }
  // A file without an entry cannot be shown to be untouched, so differing content there is left
  // alone too.
  if (!recorded || !isOfDigest(inner, recorded)) return skip('고친 파일 — 덮어쓰지 않는다', inner);

  const text = withLineEndsOf(bytes, content);
  const after = region ? newRegion(packName, bytes, text) : text;
  const note = region ? '구역 내용을 새 판으로(구역 밖은 그대로)' : '손대지 않은 파일 — 새 판으로';
  return { item: { ...item, action: 'update', before: inner, after, note }, entry: fresh };
};

/** Whether the bytes are those of the last installation: git may have changed line ends, a region adds its last. */
const isOfDigest = (bytes: Uint8Array, { digest, region }: RecordedFile): boolean => {
  const text = withoutCr(bytes);
  // Three forms are tried: the bytes as they are, without CR, and for a region also without the
  // final line feed. Content recorded as `old` stands in the region as `old` plus a line feed, and
  // only the third form matches its digest.
  const forms = [bytes, text, ...(region && text.at(-1) === 0x0a ? [text.subarray(0, -1)] : [])];
  return forms.some(form => sha256Digest(form) === digest);
};

/**
 * A throw from here changes no file: `planPackUpgrade` catches it, turns it into a finding and
 * refuses the whole plan.
 */
const newRegion = (packName: string, file: Uint8Array, content: Uint8Array) => {
  try {
    return replaceRegionContent(packName, file, content);
  } catch (error) {
    throw new RepoPathError('agents_region_malformed', `${messageOf(error)} — 손대지 않는다`);
  }
};
