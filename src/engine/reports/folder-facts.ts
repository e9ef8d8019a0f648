import { autoMemoryDir } from '../../node/memory-folder.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { listInstructionFiles } from '../context/first-message/instruction-files.ts';
import { isOf, readDigests } from '../context/memory/index-file.ts';

/** What the sessions of a folder are told of it. */
export type FolderFacts = {
  instructions: { path: string; bytes: number }[];
  memoryDir: string;
  /** Earlier sessions that are remembered. */
  digests: number;
};

export async function folderFacts(
  folder: string,
  { dataDir, platform }: { dataDir: string; platform: PlatformKind },
): Promise<FolderFacts> {
  const memoryDir = autoMemoryDir(dataDir, folder);
  const [instructions, digests] = await Promise.all([
    listInstructionFiles(folder, dataDir, platform).catch(() => []),
    readDigests(memoryDir),
  ]);
  return { instructions, memoryDir, digests: digests.filter(isOf(folder)).length };
}
