import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { cutUtf8 } from '../../../node/cut-utf8.ts';
import { autoMemoryDir } from '../../../node/memory-folder.ts';
import { onceFree, replaceFile } from '../../../node/replace-file.ts';
import { localTime } from '../../../shared/text/local-date.ts';
import type { SessionListener } from '../../sessions/listeners.ts';
import type { SessionState } from '../../sessions/state.ts';
import {
  indexOf,
  isOf,
  maxIndexBytes,
  memoryIndexFile,
  readDigests,
  rebuildMemoryIndex,
} from './index-file.ts';
import { SessionDigest } from './session-digest.ts';
import { TranscriptFollower } from './transcript-follower.ts';

const blockEntries = 20;

/** Stands in `only_for` where no service may hear more of a session: its memory stays as it was. */
export const nobody = 'no service';

/**
 * Writes what a later session in the same folder should know of this one. False when the session has hardly begun;
 * failures of the disk go to the caller.
 */
export async function writeAutoMemory(
  sessionId: string,
  folder: string,
  digest: SessionDigest,
  memoryDir: string,
  onlyFor?: string,
): Promise<boolean> {
  const text = digest.text(sessionId, folder, onlyFor);
  if (text === null) return false;
  // Read ahead, so that the index below has little left to read.
  await readDigests(memoryDir);
  mkdirSync(memoryDir, { recursive: true });
  replaceFile(join(memoryDir, `${sessionId}.md`), text);
  rebuildMemoryIndex(memoryDir);
  return true;
}

/** Nothing more is told of a session that has been deleted. */
async function dropAutoMemory(sessionId: string, memoryDir: string): Promise<void> {
  const file = join(memoryDir, `${sessionId}.md`);
  if (!existsSync(file)) return;
  // Here, too, the index below then has little left to read.
  await readDigests(memoryDir);
  onceFree(() => rmSync(file, { force: true }));
  rebuildMemoryIndex(memoryDir);
}

/** Keeps the memory of sessions up to date, each from what it has said since the last time. */
export class AutoMemory {
  private readonly dataDir: string;
  private readonly digests = new TranscriptFollower(() => new SessionDigest());

  constructor(dataDir: string) {
    this.dataDir = dataDir;
  }

  readonly sessions: SessionListener = {
    onForgotten: id => this.digests.forget(id),
    onDeleted: (id, folder) => dropAutoMemory(id, autoMemoryDir(this.dataDir, folder)),
  };

  readonly write = async ({ meta, store }: SessionState): Promise<void> => {
    const { id, cwd, only_for } = meta;
    if (only_for === nobody) return;
    const digest = await this.digests.gathered(id, store.transcriptFile(id));
    await writeAutoMemory(id, cwd, digest, autoMemoryDir(this.dataDir, cwd), only_for);
  };
}

/** Up to the id of its session. */
const entryStart = /^- \[[^\]]*\]\(([^)]*)\.md\)/;

/**
 * What the first message of a session tells of earlier ones in the same folder; null when there are none. Other
 * folders may share the memory: theirs is left out, and sessions that are not stored: older versions have deleted them,
 * or they have yet to be copied here. So is what only another `service` may hear. Where there is such a digest, the model
 * does not hear where they lie: it may read there unasked.
 */
export async function autoMemoryBlock(
  memoryDir: string,
  sessionId: string | null,
  folder: string,
  service: string | null = null,
  isStored: (sessionId: string) => boolean = () => true,
): Promise<string | null> {
  if (!existsSync(memoryIndexFile(memoryDir))) return null;
  const digests = await readDigests(memoryDir);
  const open = digests.filter(({ onlyFor }) => onlyFor === null || onlyFor === service);
  const place = open.length === digests.length ? memoryDir : null;
  const earlier = open.filter(isOf(folder)).filter(({ sessionId: id }) => id !== sessionId && isStored(id));
  // In the file, the others may have taken all the room.
  const lines = indexOf(earlier).split('\n');
  const isEntry = (line: string) => line.startsWith('- [');
  const entries = lines.filter(isEntry);
  if (entries.length === 0) return null;

  const taken = entries.slice(0, blockEntries).map(inLocalTime);
  let text = `${[...lines.slice(0, lines.findIndex(isEntry)), ...taken].join('\n')}\n`;
  const older = earlier.length - taken.length;
  if (older > 0) {
    const where = place === null ? '' : ' — their digests are in the folder above, with times in UTC';
    text += `\n… ${older} older session(s) not loaded${where}\n`;
  }
  return [
    '== auto memory (previous sessions in this project) ==',
    ...(place === null ? [] : [`Digest files: ${place}`]),
    '',
    cutUtf8(Buffer.from(text), maxIndexBytes),
  ].join('\n');
}

/** The index has its times in UTC, and the model is told the date of the user's calendar. */
const inLocalTime = (entry: string) =>
  entry.replace(/^- \[([\d-]+) (\d\d:\d\d)\]/, (_, day, time) => `- [${localTime(`${day}T${time}Z`)}]`);

/** Such a text names a session that was deleted since, here or in another window. */
export const namesDeleted = (block: string, memoryDir: string): boolean =>
  block.split('\n').some(line => {
    const id = entryStart.exec(line)?.[1];
    return id !== undefined && !existsSync(join(memoryDir, `${id}.md`));
  });
