/*
 * Builds the text that goes in front of a session's first prompt. The environment block and the
 * instruction files come first, then, if wanted, the memory of earlier sessions, with a blank line
 * between the parts. One array of skipped names is handed down and filled while the files are
 * read, so the notice can be made only after the context has been awaited.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { autoMemoryDir } from '../../../node/memory-folder.ts';
import { gitCommit, isRefusedByGit } from '../../../node/programs/git.ts';
import { type PlatformKind, platformKind } from '../../../shared/paths.ts';
import { isSessionId } from '../../../shared/session-id.ts';
import { localDate } from '../../../shared/text/local-date.ts';
import { autoMemoryBlock } from '../memory/auto-memory.ts';
import { envBlock, platformText } from './environment.ts';
import {
  instructionFilePaths,
  projectRoot,
  readInstructionFiles,
  realPath,
  skippedInstructionsNotice,
} from './instruction-files.ts';

export type FirstMessageFacts = {
  folder: string;
  dataDir: string;
  readDenied: (path: string) => boolean;
  platform?: PlatformKind;
  architecture?: string;
  now?: Date;
};

/** The environment block and the instruction files that hold in a folder. */
async function firstMessageContext(
  {
    folder,
    dataDir,
    readDenied,
    platform = platformKind(),
    architecture = process.arch,
    now = new Date(),
  }: FirstMessageFacts,
  skipped: string[],
): Promise<string> {
  const { root, branch } = await projectRoot(folder);
  // The commit is asked for only where there is no branch, and whether git refuses the folder only
  // where both are null.
  const commit = branch === null ? await gitCommit(folder) : null;
  const environment = envBlock({
    cwd: folder,
    platform: platformText(platform, architecture),
    date: localDate(now),
    branch,
    commit,
    refused: branch === null && commit === null && (await isRefusedByGit(folder)),
  });
  // A link's real target is compared with these, so they must be real paths too. A folder that
  // cannot be resolved stands as it was given.
  const roots = await Promise.all([folder, root, dataDir].map(realPath));
  const paths = instructionFilePaths(dataDir, root, folder, platform);
  const instructions = await readInstructionFiles(paths, skipped, { roots, platform, readDenied });
  return [environment, instructions].filter(Boolean).join('\n\n');
}

/** All that goes in front of a session's first prompt, and a notice about files that do not. */
export async function makeFirstMessage(
  facts: FirstMessageFacts & { sessionId: string; autoMemory: boolean; service?: string | null },
): Promise<{ text: string; memory: string | null; notice: string | null }> {
  const { folder, dataDir, sessionId, autoMemory, service } = facts;
  const skipped: string[] = [];
  const context = await firstMessageContext(facts, skipped);
  // The user may keep files of his own beside the digests.
  const isStored = (id: string) => !isSessionId(id) || existsSync(join(dataDir, 'sessions', id));
  const memory = autoMemory
    ? await autoMemoryBlock(autoMemoryDir(dataDir, folder), sessionId, folder, service, isStored)
    : null;
  // The memory is in the text already and is also returned by itself. An empty part is dropped, so
  // it leaves no stray blank lines.
  return {
    text: [context, memory].filter(Boolean).join('\n\n'),
    memory,
    notice: skipped.length > 0 ? skippedInstructionsNotice(skipped) : null,
  };
}
