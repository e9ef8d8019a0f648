import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { breather } from '../../node/breather.ts';
import { onceFree, replaceFile } from '../../node/replace-file.ts';
import { isRecord } from '../../shared/checks.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import { isSessionId } from '../../shared/session-id.ts';
import type { ModelMessage } from '../models/types.ts';
import { pictureHead } from './transcript/pictures-apart.ts';
import type { SessionMeta, TranscriptEntry, TranscriptRecord } from './transcript/records.ts';
import { entryOf } from './transcript/transcript.ts';
import { copyWithoutNames, linesIn, mendEnd } from './transcript/transcript-file.ts';
import { parseTranscript, TranscriptDamagedError, TranscriptReader } from './transcript/transcript-reader.ts';

/** Without milliseconds: 2025-03-01T09:30:12Z. */
export function isoNow(time = new Date()): string {
  return time.toISOString().replace(/\.\d{3}Z$/, 'Z');
}

export const newRecordId = (): string => randomUUID().toUpperCase();

type Stamp = Pick<TranscriptRecord, 'uuid' | 'timestamp'>;
type ListedMeta = { version: string; meta: SessionMeta };
type MessageEntry = Extract<TranscriptEntry, { blocks: unknown }>;
type Begun = {
  record: TranscriptRecord;
  writing: Generator<void, void>;
  failure: { error: unknown } | null;
};

/**
 * The session folders and their two files. Plain and synchronous: an append is complete when it returns, so
 * records of different runs never mix inside a line. One with pictures takes steps; what comes meanwhile ends it first.
 */
export class SessionStore {
  readonly dir: string;
  /** For the list, which is wanted after every run, of all the sessions there ever were. */
  private listed = new Map<string, ListedMeta>();
  /** The size of each transcript after the last record written here: up to there it is known to be whole. */
  private readonly whole = new Map<string, number>();
  /** The records that are being written in steps, by their sessions. */
  private readonly begun = new Map<string, Begun>();
  /** They hear every appended record. What they throw is ignored. */
  readonly onAppend: ((sessionId: string, record: TranscriptRecord) => void)[] = [];
  /** Hears of every session that the list begins to leave out because its meta cannot be read. */
  onDamaged: ((sessionId: string) => void) | null = null;
  /** What the last list had to leave out: the whole folder, or files in it. */
  unread: string[] = [];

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
    const meta = newMeta({ cwd, model, permission_mode: mode }, time);
    try {
      this.begin(meta.id, time);
      this.writeMeta(meta);
    } catch (error) {
      this.discard(meta.id);
      throw error;
    }
    return meta;
  }

  /** A new session that goes on with the conversation of the given one, of which these messages are left. */
  async createWith(
    like: SessionMeta,
    messages: ModelMessage[],
    signal: AbortSignal,
    time = new Date(),
  ): Promise<SessionMeta> {
    const { id: compacted_from, session_allowed_tools } = like;
    const meta: SessionMeta = {
      ...newMeta(like, time),
      compacted_from,
      session_allowed_tools: [...session_allowed_tools],
    };
    if (like.requests_wait) meta.requests_wait = true;
    const breathe = breather();
    return this.fill(meta, async () => {
      this.begin(meta.id, time);
      for (const message of messages) {
        this.append(meta.id, entryOf(message));
        await breathe();
        signal.throwIfAborted();
      }
    });
  }

  /** Gives the uuid of the record. */
  append(id: string, entry: TranscriptEntry, time = new Date()): string {
    this.finishBegun(id);
    const record = stamped(entry, time);
    finish(this.write(id, record, [`${JSON.stringify(record)}\n`]));
    this.tell(id, record);
    return record.uuid;
  }

  /** The same for a message with pictures: others have their turn between one and the next. */
  async appendInSteps(id: string, entry: MessageEntry, time = new Date()): Promise<string> {
    this.finishBegun(id);
    const record = stamped(entry, time);
    const begun: Begun = { record, writing: this.write(id, record, piecesOf(record)), failure: null };
    this.begun.set(id, begun);
    const breathe = breather();
    try {
      while (!begun.writing.next().done) await breathe();
    } catch (error) {
      this.begun.delete(id);
      throw error;
    }
    if (begun.failure) throw begun.failure.error;
    if (this.begun.get(id) === begun) {
      this.begun.delete(id);
      this.tell(id, record);
    }
    return record.uuid;
  }

  /** What comes next stands behind a whole record. If that fails, it is told to whom the record belongs. */
  private finishBegun(id: string): void {
    const begun = this.begun.get(id);
    if (!begun) return;
    this.begun.delete(id);
    try {
      finish(begun.writing);
    } catch (error) {
      begun.failure = { error };
      return;
    }
    this.tell(id, begun.record);
  }

  /** Writes the line of a record, one of its pieces with each step. */
  private *write(id: string, record: TranscriptRecord, pieces: Iterable<string>): Generator<void, void> {
    const file = this.transcriptFile(id);
    const found = statSync(file, { throwIfNoEntry: false });
    if (!found) throw new Error(`session not found: ${id}`);
    let size = found.size === this.whole.get(id) ? found.size : mendEnd(file);
    // Nothing whole was left: without its header the file could never be read again.
    let before = '';
    if (size === 0 && record.type !== 'header') {
      const header = stamped({ type: 'header', format_version: 1 }, new Date(record.timestamp));
      before = `${JSON.stringify(header)}\n`;
    }
    const handle = onceFree(() => openSync(file, 'a'));
    try {
      for (const piece of pieces) {
        const bytes = Buffer.from(before + piece);
        before = '';
        appendFileSync(handle, bytes);
        size += bytes.length;
        yield;
      }
    } finally {
      closeSync(handle);
    }
    this.whole.set(id, size);
  }

  private tell(id: string, record: TranscriptRecord): void {
    for (const hear of this.onAppend) {
      try {
        hear(id, record);
      } catch {
        // The record is on disk; whoever mirrors it looks after itself.
      }
    }
  }

  /** Empties the conversation, and what its subagents have said. Folder, model, mode and origin of the session stay. */
  clear(id: string, time = new Date()): SessionMeta {
    const known = this.meta(id);
    const { title: _title, compacted_from: _from, only_for: _told, refused_images: _out, ...meta } = known;
    const header = stamped({ type: 'header', format_version: 1 }, time);
    replaceFile(this.transcriptFile(id), `${JSON.stringify(header)}\n`);
    remove(join(this.folder(id), 'subagents'));
    const cleared = { ...meta, updated_at: isoNow(time), session_allowed_tools: [] } as SessionMeta;
    this.writeMeta(cleared);
    return cleared;
  }

  read(id: string): TranscriptRecord[] {
    const file = this.transcriptFile(id);
    let bytes: Buffer;
    try {
      bytes = onceFree(() => readFileSync(file));
    } catch {
      throw new Error(`session not found: ${id}`);
    }
    return parseTranscript(bytes);
  }

  /**
   * The same for a long transcript, without holding up anyone else. To be shown, it needs no more than the starts of its
   * pictures.
   */
  async readInSlices(id: string, pictures: 'whole' | 'starts' = 'whole'): Promise<TranscriptRecord[]> {
    const reader = new TranscriptReader(pictures === 'whole' ? undefined : pictureHead);
    const breathe = breather();
    const file = this.transcriptFile(id);
    try {
      for await (const line of linesIn(file)) {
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

  meta(id: string, waits = true): SessionMeta {
    const read = () => readFileSync(this.metaFile(id), 'utf8');
    const meta: unknown = JSON.parse(waits ? onceFree(read) : read());
    if (!isRecord(meta) || !isSessionId(meta.id) || typeof meta.cwd !== 'string') {
      throw new TranscriptDamagedError('meta.json is damaged');
    }
    const grants = meta.session_allowed_tools;
    meta.session_allowed_tools = Array.isArray(grants)
      ? grants.filter(grant => typeof grant === 'string')
      : [];
    // The version before has listed all private services, maybe since this one was here. Nobody knows which of several
    // was the last.
    const { private_services: listed } = meta;
    if (Array.isArray(listed) && listed.length > 0) meta.only_for = listed.join(', ');
    delete meta.private_services;
    for (const origin of ['forked_from', 'compacted_from']) {
      if (!isSessionId(meta[origin])) delete meta[origin];
    }
    return meta as SessionMeta;
  }

  /** A copy with everything but the dispatch name and the grants. A long one holds up nobody. */
  async fork(id: string, time = new Date()): Promise<SessionMeta> {
    const meta: SessionMeta = { ...newMeta(this.meta(id), time), forked_from: id };
    // A damaged one is refused before anything is made.
    await this.readInSlices(id);
    return this.fill(meta, () => this.copyConversation(id, meta.id));
  }

  /** The session as it was, also its subagents, under an id of its own. */
  async setAside(id: string): Promise<SessionMeta> {
    const meta: SessionMeta = { ...this.meta(id), id: randomUUID(), session_allowed_tools: [] };
    return this.fill(meta, async () => {
      await this.copyConversation(id, meta.id);
      const subagents = join(this.folder(id), 'subagents');
      if (existsSync(subagents)) {
        await cp(subagents, join(this.folder(meta.id), 'subagents'), { recursive: true });
      }
    });
  }

  private copyConversation(from: string, to: string): Promise<void> {
    mkdirSync(this.folder(to), { recursive: true });
    return copyWithoutNames(this.transcriptFile(from), this.transcriptFile(to));
  }

  writeMeta(meta: SessionMeta): void {
    const sorted = Object.fromEntries(Object.entries(meta).sort(([a], [b]) => (a < b ? -1 : 1)));
    replaceFile(this.metaFile(meta.id), JSON.stringify(sorted));
    this.listed.delete(meta.id);
  }

  /**
   * Newest first, to be read only. Sessions whose meta cannot be read are left out. It waits in vain for one of them at
   * most, and for none that the last list had to leave out.
   */
  list(): SessionMeta[] {
    const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;
    let names: string[];
    try {
      names = readdirSync(this.dir);
    } catch (error) {
      this.unread = codeOf(error) === 'ENOENT' ? [] : [this.dir];
      return [];
    }
    const unread: string[] = [];
    let waits = true;
    const before = this.listed;
    this.listed = new Map();
    const metas = names.filter(isSessionId).flatMap(id => {
      const file = this.metaFile(id);
      const isNews = !this.unread.includes(file);
      try {
        return [this.listedMeta(id, before.get(id), waits && isNews)];
      } catch (error) {
        // Without a meta file it was never whole.
        if (codeOf(error) === 'ENOENT') return [];
        unread.push(file);
        if (!isNews) return [];
        // What could be read and is damaged took no time.
        if (codeOf(error)) waits = false;
        this.onDamaged?.(id);
        return [];
      }
    });
    this.unread = unread;
    const isNewer = (a: SessionMeta, b: SessionMeta) =>
      a.updated_at === b.updated_at ? a.id > b.id : a.updated_at > b.updated_at;
    return metas.sort((a, b) => (isNewer(a, b) ? -1 : 1));
  }

  private begin(id: string, time: Date): void {
    mkdirSync(this.folder(id), { recursive: true });
    writeFileSync(this.transcriptFile(id), '', { flag: 'wx' });
    this.append(id, { type: 'header', format_version: 1 }, time);
  }

  /** The meta file comes last: so no list shows a session that is not whole yet, or never will be. */
  private async fill(meta: SessionMeta, write: () => Promise<void>): Promise<SessionMeta> {
    try {
      await write();
      this.writeMeta(meta);
      return meta;
    } catch (error) {
      this.discard(meta.id);
      throw error;
    }
  }

  discard(id: string): void {
    // Without a meta file nobody sees what is left of it.
    remove(this.folder(id));
  }

  /** Read again only when the file is another one: other instances write these files too. */
  private listedMeta(id: string, known: ListedMeta | undefined, waits: boolean): SessionMeta {
    const { mtimeMs, size, ino } = statSync(this.metaFile(id));
    const version = `${mtimeMs}-${size}-${ino}`;
    const listed = known?.version === version ? known : { version, meta: this.meta(id, waits) };
    this.listed.set(id, listed);
    return listed.meta;
  }

  /** Changes whenever the transcript does. */
  transcriptVersion(id: string): string {
    const { mtimeMs, size } = statSync(this.transcriptFile(id));
    return `${mtimeMs}-${size}`;
  }
}

/** As far as it can be removed. */
function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  } catch {}
}

type LikeMeta = Pick<SessionMeta, 'cwd' | 'model' | 'permission_mode'> & Partial<SessionMeta>;

function newMeta(like: LikeMeta, time: Date): SessionMeta {
  const { confined, cwd, model, model_service, only_for, permission_mode, refused_images, title } = like;
  const now = isoNow(time);
  return {
    id: randomUUID(),
    cwd,
    created_at: now,
    updated_at: now,
    model,
    permission_mode,
    session_allowed_tools: [],
    // What goes on in another session may do no more there.
    ...(confined ? { confined } : {}),
    // The same words stand in it.
    ...(model_service ? { model_service } : {}),
    ...(only_for ? { only_for } : {}),
    ...(refused_images ? { refused_images } : {}),
    ...(title === undefined ? {} : { title }),
  };
}

function finish(writing: Generator<void, void>): void {
  while (!writing.next().done);
}

/** The line of a message, each of its blocks by itself. */
function* piecesOf(record: MessageEntry): Generator<string> {
  const line = JSON.stringify({ ...record, blocks: [] });
  const place = line.indexOf('"blocks":[') + '"blocks":['.length;
  yield line.slice(0, place);
  for (const [at, block] of record.blocks.entries()) yield (at > 0 ? ',' : '') + JSON.stringify(block);
  yield `${line.slice(place)}\n`;
}

function stamped<T extends TranscriptEntry>(entry: T, time: Date): T & Stamp {
  return { ...entry, uuid: ('uuid' in entry && entry.uuid) || newRecordId(), timestamp: isoNow(time) };
}
