import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  closeSync,
  createReadStream,
  createWriteStream,
  existsSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { breather } from '../../node/breather.ts';
import { replaceFile } from '../../node/replace-file.ts';
import { isRecord } from '../../shared/checks.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import { isSessionId } from '../../shared/session-id.ts';
import type { SessionMeta, TranscriptEntry, TranscriptRecord } from './records.ts';
import {
  isDispatchNameLine,
  parseTranscript,
  TranscriptDamagedError,
  TranscriptReader,
} from './transcript.ts';

const lineFeed = 0x0a;
const tailWindow = 1_048_576;
const sliceSize = 262_144;

/** Without milliseconds: 2025-03-01T09:30:12Z. */
export function isoNow(time = new Date()): string {
  return time.toISOString().replace(/\.\d{3}Z$/, 'Z');
}

type ListedMeta = { version: string; meta: SessionMeta };

/**
 * The session folders and their two files. Plain and synchronous: an append is complete when it returns, so
 * records of different runs never mix inside a line.
 */
export class SessionStore {
  readonly dir: string;
  /** For the list, which is wanted after every run, of all the sessions there ever were. */
  private listed = new Map<string, ListedMeta>();
  /** Hears every appended record. What it throws is ignored. */
  onAppend: ((sessionId: string, record: TranscriptRecord) => void) | null = null;

  constructor(dataDir: string) {
    this.dir = join(dataDir, 'sessions');
  }

  folder(id: string): string {
    if (!isSessionId(id)) throw new Error('bad session id');
    return join(this.dir, id);
  }

  transcriptFile = (id: string): string => join(this.folder(id), 'transcript.jsonl');
  metaFile = (id: string): string => join(this.folder(id), 'meta.json');
  lockFile = (id: string): string => join(this.folder(id), 'lock');

  create(cwd: string, model: string, mode: PermissionMode, time = new Date()): SessionMeta {
    const id = randomUUID();
    const now = isoNow(time);
    mkdirSync(this.folder(id), { recursive: true });
    writeFileSync(this.transcriptFile(id), '', { flag: 'wx' });
    this.append(id, { type: 'header', format_version: 1 }, time);
    const meta: SessionMeta = {
      id,
      cwd,
      created_at: now,
      updated_at: now,
      model,
      permission_mode: mode,
      session_allowed_tools: [],
    };
    this.writeMeta(meta);
    return meta;
  }

  append(id: string, entry: TranscriptEntry, time = new Date()): void {
    const file = this.transcriptFile(id);
    if (!existsSync(file)) throw new Error(`session not found: ${id}`);
    const record = stamped(entry, time);
    const lines = [record];
    // Nothing whole was left: without its header the file could never be read again.
    if (cutTornLine(file) === 0 && entry.type !== 'header') {
      lines.unshift(stamped({ type: 'header', format_version: 1 }, time));
    }
    appendFileSync(file, lines.map(line => `${JSON.stringify(line)}\n`).join(''));
    try {
      this.onAppend?.(id, record);
    } catch {
      // The record is on disk; whoever mirrors it looks after itself.
    }
  }

  /** Empties the conversation. Folder, model, mode and origin of the session stay. */
  clear(id: string, time = new Date()): SessionMeta {
    const { title: _title, ...meta } = this.meta(id);
    const header = stamped({ type: 'header', format_version: 1 }, time);
    replaceFile(this.transcriptFile(id), `${JSON.stringify(header)}\n`);
    const cleared = { ...meta, updated_at: isoNow(time), session_allowed_tools: [] } as SessionMeta;
    this.writeMeta(cleared);
    return cleared;
  }

  read(id: string): TranscriptRecord[] {
    const file = this.transcriptFile(id);
    let text: string;
    try {
      text = readFileSync(file, 'utf8');
    } catch {
      throw new Error(`session not found: ${id}`);
    }
    return parseTranscript(text);
  }

  /** The same for a long transcript, without holding up anyone else. */
  async readInSlices(id: string): Promise<TranscriptRecord[]> {
    const reader = new TranscriptReader();
    const breathe = breather();
    try {
      for await (const line of linesIn(this.transcriptFile(id), 'utf8')) {
        reader.add(line);
        await breathe();
      }
    } catch (error) {
      throw (error as NodeJS.ErrnoException).code === 'ENOENT'
        ? new Error(`session not found: ${id}`)
        : error;
    }
    return reader.end();
  }

  meta(id: string): SessionMeta {
    const meta: unknown = JSON.parse(readFileSync(this.metaFile(id), 'utf8'));
    if (!isRecord(meta) || !isSessionId(meta.id) || typeof meta.cwd !== 'string') {
      throw new TranscriptDamagedError('meta.json is damaged');
    }
    const grants = meta.session_allowed_tools;
    meta.session_allowed_tools = Array.isArray(grants)
      ? grants.filter(grant => typeof grant === 'string')
      : [];
    if (!isSessionId(meta.forked_from)) delete meta.forked_from;
    return meta as SessionMeta;
  }

  /** A copy with everything but the dispatch name and the grants. A long one holds up nobody. */
  async fork(id: string, time = new Date()): Promise<SessionMeta> {
    const source = this.meta(id);
    // A damaged one is refused before anything is made.
    await this.readInSlices(id);

    const newId = randomUUID();
    const now = isoNow(time);
    mkdirSync(this.folder(newId), { recursive: true });
    try {
      await copyWithoutNames(this.transcriptFile(id), this.transcriptFile(newId));
    } catch (error) {
      // Without a meta file no list would ever show what is left of it.
      await rm(this.folder(newId), { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
      throw error;
    }
    const meta: SessionMeta = {
      id: newId,
      cwd: source.cwd,
      model: source.model,
      permission_mode: source.permission_mode,
      created_at: now,
      updated_at: now,
      session_allowed_tools: [],
      forked_from: id,
      ...(source.title === undefined ? {} : { title: source.title }),
    };
    this.writeMeta(meta);
    return meta;
  }

  writeMeta(meta: SessionMeta): void {
    const sorted = Object.fromEntries(Object.entries(meta).sort(([a], [b]) => (a < b ? -1 : 1)));
    replaceFile(this.metaFile(meta.id), JSON.stringify(sorted));
    this.listed.delete(meta.id);
  }

  /** Newest first, to be read only. Sessions whose meta cannot be read are left out. */
  list(): SessionMeta[] {
    let names: string[];
    try {
      names = readdirSync(this.dir);
    } catch {
      return [];
    }
    const before = this.listed;
    this.listed = new Map();
    const metas = names.filter(isSessionId).flatMap(id => {
      try {
        return [this.listedMeta(id, before.get(id))];
      } catch {
        return [];
      }
    });
    const isNewer = (a: SessionMeta, b: SessionMeta) =>
      a.updated_at === b.updated_at ? a.id > b.id : a.updated_at > b.updated_at;
    return metas.sort((a, b) => (isNewer(a, b) ? -1 : 1));
  }

  /** Read again only when the file is another one: other instances write these files too. */
  private listedMeta(id: string, known: ListedMeta | undefined): SessionMeta {
    const { mtimeMs, size, ino } = statSync(this.metaFile(id));
    const version = `${mtimeMs}-${size}-${ino}`;
    const listed = known?.version === version ? known : { version, meta: this.meta(id) };
    this.listed.set(id, listed);
    return listed.meta;
  }

  /** Changes whenever the transcript does. */
  transcriptVersion(id: string): string {
    const { mtimeMs, size } = statSync(this.transcriptFile(id));
    return `${mtimeMs}-${size}`;
  }
}

function stamped(entry: TranscriptEntry, time: Date): TranscriptRecord {
  return { ...entry, uuid: randomUUID().toUpperCase(), timestamp: isoNow(time) };
}

/** The lines of a file, each with its line feed; a torn last one has none. */
async function* linesIn(file: string, encoding: 'utf8' | 'latin1'): AsyncGenerator<string> {
  const stream = createReadStream(file, { encoding, highWaterMark: sliceSize });
  let rest = '';
  for await (const chunk of stream as AsyncIterable<string>) {
    const lines = chunk.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop()!;
    for (const line of lines) yield `${line}\n`;
  }
  yield rest;
}

async function copyWithoutNames(from: string, to: string): Promise<void> {
  async function* kept() {
    const breathe = breather();
    // One character for each byte: so every line stays as it was, also one torn within a character.
    for await (const line of linesIn(from, 'latin1')) {
      if (!line.includes('"dispatch_name"') || !isDispatchNameLine(line)) yield line;
      await breathe();
    }
  }
  await pipeline(
    kept(),
    createWriteStream(to, { flags: 'wx', encoding: 'latin1', highWaterMark: sliceSize }),
  );
}

/** A crash can leave half a line at the end; nothing may be written behind it. Gives the size that stays. */
function cutTornLine(file: string): number {
  const handle = openSync(file, 'r+');
  try {
    const { size } = fstatSync(handle);
    if (size === 0 || readBytes(handle, size - 1, 1)[0] === lineFeed) return size;
    let end = size;
    let keep = 0;
    while (end > 0 && keep === 0) {
      const start = Math.max(0, end - tailWindow);
      keep = start + readBytes(handle, start, end - start).lastIndexOf(lineFeed) + 1;
      if (keep === start) keep = 0;
      end = start;
    }
    ftruncateSync(handle, keep);
    return keep;
  } finally {
    closeSync(handle);
  }
}

function readBytes(handle: number, position: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  return bytes.subarray(0, readSync(handle, bytes, 0, length, position));
}
