import { statSync } from 'node:fs';
import { messageOf } from '../../shared/errors.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { SessionView } from '../../shared/messages/views.ts';
import { openSessionCap } from '../../shared/open-sessions.ts';
import { isSessionId } from '../../shared/session-id.ts';
import { serviceOf } from '../models/catalog/models-view.ts';
import { type DeletionDeps, SessionDeletion } from './deletion.ts';
import type { SessionListener } from './listeners.ts';
import type { SessionLockRegistry } from './locks.ts';
import { loadSessionState, newSessionState, type SessionState } from './state.ts';
import type { SessionStore } from './store.ts';
import type { TranscriptRecord } from './transcript/records.ts';
import { TranscriptValues } from './transcript/transcript-values.ts';
import { SessionPage, type SessionPageDeps } from './view/session-page.ts';

export const inUseText =
  '이 세션은 다른 oru-windows가 쓰고 있어 열지 않았습니다. 그쪽에서 이어 가거나, ' +
  '세션 목록의 "복사해 이어 가기"로 복사본에서 이어 가세요.';

const remainsText = '세션은 휴지통으로 옮겼지만, 그 내용이 적힌 다른 파일은 지우지 못했습니다';

export type SessionsDeps = SessionPageDeps &
  DeletionDeps & {
    store: SessionStore;
    locks: Pick<SessionLockRegistry, 'acquire' | 'release' | 'inUseElsewhere'>;
    detectWindow: (modelId: string) => void;
  };

/**
 * Every session of this engine. Open means: its lock is held here, it may run, and it stands among the
 * open ones in the list. Loaded means no more than that its state is in memory.
 */
export class Sessions {
  readonly deps: SessionsDeps;
  readonly openIds = new Set<string>();
  /** Sessions with a "!" line running. */
  readonly shells = new Set<string>();
  viewId: string | null = null;
  private readonly loaded = new Map<string, SessionState>();
  private readonly values: TranscriptValues;
  private readonly listeners: SessionListener[] = [];
  private readonly page: SessionPage;
  private readonly deletion = new SessionDeletion(this);

  constructor(deps: SessionsDeps) {
    this.deps = deps;
    this.values = new TranscriptValues(deps.store);
    // The log blackens whole ids.
    deps.store.onDamaged = id =>
      deps.emit({ type: 'engine.error', message: `meta.json of session ${id.slice(0, 8)} is damaged` });
    this.page = new SessionPage(deps, {
      openIds: this.openIds,
      read: id => this.readForView(id),
      folderGone,
      notShown: id => this.giveBack(id),
    });
  }

  listen(...listeners: SessionListener[]): void {
    this.listeners.push(...listeners);
  }

  /** Where a session is open or runs. */
  private get folders(): Set<string> {
    const running = [...this.loaded.values()].filter(state => state.running).map(({ meta }) => meta.id);
    const folderOf = (id: string) => {
      try {
        return [(this.loaded.get(id)?.meta ?? this.deps.store.meta(id)).cwd];
      } catch {
        return [];
      }
    };
    return new Set([...this.openIds, ...running].flatMap(folderOf));
  }

  /** Null also for one that is not open here and does nothing: another instance may have changed it since. */
  inMemory(id: string): SessionState | null {
    const state = this.loaded.get(id);
    return state && (this.openIds.has(id) || state.running || state.compacting) ? state : null;
  }

  /** Loads a session, or throws with the text that says why not. */
  load(id: string): SessionState {
    const known = this.inMemory(id);
    if (known) return known;
    if (!isSessionId(id)) throw new Error('unknown session');
    const { store } = this.deps;
    try {
      const records = store.read(id);
      return this.keep(loadSessionState(store, id, records), records);
    } catch (error) {
      this.giveBack(id);
      throw error;
    }
  }

  /** What the session may do now. One that cannot be read may do least. */
  modeOf(id: string): PermissionMode {
    try {
      return (this.inMemory(id)?.meta ?? this.deps.store.meta(id)).permission_mode;
    } catch {
      return 'plan';
    }
  }

  isStored(id: string): boolean {
    try {
      this.deps.store.meta(id);
      return true;
    } catch {
      return false;
    }
  }

  createIn(folder: string, model: string, mode: PermissionMode): SessionState {
    const kind = folderKind(folder);
    if (kind !== 'folder')
      throw new Error(`${kind === 'none' ? 'folder not found' : 'not a folder'}: ${folder}`);
    const state = newSessionState(this.deps.store, this.deps.store.create(folder, model, mode));
    this.loaded.set(state.meta.id, state);
    return state;
  }

  /** Makes the session open and viewed; false when it is held elsewhere or cannot be opened. */
  focus(id: string): boolean | 'cap' {
    const opened = this.hold(id);
    if (opened === true) this.view(id);
    return opened;
  }

  /** Makes the session open, out of sight. */
  hold(id: string): boolean | 'cap' {
    if (!isSessionId(id) || this.isBeingDeleted(id)) return false;
    if (this.openIds.has(id)) return true;
    if (this.openIds.size >= openSessionCap) return 'cap';
    if (!this.deps.locks.acquire(id)) return false;
    // Another instance may have gone on with it since it was loaded here.
    this.loaded.delete(id);
    this.openIds.add(id);
    this.tell(listener => listener.onOpened?.(id));
    return true;
  }

  /** False, without a word to the page, while something runs in the session. */
  close(id: string): boolean {
    if (!isSessionId(id)) return false;
    this.tell(listener => listener.onClosing?.(id));
    const state = this.loaded.get(id);
    if (state?.running || state?.compacting || this.shells.has(id)) return false;
    this.leave(id);
    this.deps.emit({ type: 'session.closed', sessionId: id });
    return true;
  }

  /** Another instance may go on with it now, so what is in memory here is of no more use. */
  letGo(id: string): void {
    const wasOpen = this.openIds.delete(id);
    this.loaded.delete(id);
    if (wasOpen) this.unlock(id);
  }

  /** Other instances may have the session, unless it is open here or something still writes into it. */
  unlock(id: string): void {
    const busy = this.openIds.has(id) || this.loaded.get(id)?.running || this.deps.hasTasks(id);
    if (!busy) this.deps.locks.release(id);
  }

  isBeingDeleted(id: string): boolean {
    return this.deletion.isGoing(id);
  }

  delete(id: string): Promise<void> {
    return this.deletion.delete(id);
  }

  /** False when the session, which nobody uses, had to stay in the list. */
  async moveToTrash(id: string): Promise<boolean> {
    return (await this.deletion.move(id)) === null;
  }

  /** Drops what is in memory of a session, so that its next use starts from the disk. */
  forget(id: string): void {
    this.loaded.delete(id);
    this.values.forget(id);
    this.tell(listener => listener.onForgotten?.(id));
  }

  /** Never fails: the session is gone, whatever else may be left of it. */
  async deleted(id: string, folder: string): Promise<void> {
    this.forget(id);
    for (const listener of this.listeners) {
      try {
        await listener.onDeleted?.(id, folder);
      } catch (error) {
        this.sendFailure(`${remainsText}: ${messageOf(error)}`);
      }
    }
  }

  copied(id: string, copyId: string): void {
    this.tell(listener => listener.onCopied?.(id, copyId));
  }

  update(id: string, model?: string, mode?: PermissionMode): void {
    // Its owner would not hear of it, and write back what it had.
    if (this.deps.locks.inUseElsewhere(id)) return;
    let state: SessionState;
    try {
      state = this.load(id);
    } catch {
      return;
    }
    if (state.running) return;
    const { meta } = state;
    if (model !== undefined) {
      meta.model = model;
      const { models } = this.deps.settings(meta.cwd).settings;
      // Who has answered is forgotten only when another service is to answer now.
      if (!models.some(each => each.id === model && serviceOf(each) === meta.model_service))
        delete meta.model_service;
      this.deps.detectWindow(model);
    }
    const barred = mode === 'bypassPermissions' && this.deps.settings(meta.cwd).settings.bypassDisabled;
    if (mode !== undefined && !barred) {
      const before = meta.permission_mode;
      meta.permission_mode = mode;
      if (mode === 'auto' && before !== 'auto') state.auto.reset();
      this.tell(listener => listener.onModeChanged?.(state, before));
    }
    this.saveMeta(state);
  }

  /** A meta file that cannot be written now is written with the next change. */
  saveMeta(state: SessionState): void {
    try {
      state.store.writeMeta(state.meta);
    } catch {}
  }

  sendList(): void {
    this.page.sendList();
  }

  sendView(id: string, preview = false, notice?: string): Promise<void> {
    return this.page.sendView(id, preview, notice);
  }

  /** An open session as the page draws it. */
  viewOf(id: string): Promise<SessionView> {
    return this.page.viewOf(id);
  }

  /** In small steps, and nothing of it stays here unless the session is open. */
  private async readForView(id: string): Promise<{ state: SessionState; records: TranscriptRecord[] }> {
    if (!isSessionId(id)) throw new Error('unknown session');
    const { store } = this.deps;
    // Only who goes on with a session needs its pictures.
    const isKept = () => this.openIds.has(id) && !this.inMemory(id);
    let pictures: 'whole' | 'starts';
    let records: TranscriptRecord[];
    do {
      pictures = isKept() ? 'whole' : 'starts';
      records = await store.readInSlices(id, pictures);
    } while (pictures === 'starts' && isKept());
    let state = this.inMemory(id);
    if (!state) {
      state = loadSessionState(store, id, records);
      if (this.openIds.has(id)) this.keep(state, records);
    }
    const { cwd } = state.meta;
    this.tell(listener => listener.onShown?.(cwd, this.folders));
    return { state, records };
  }

  /** A value worked out from the transcript, kept until the transcript changes. */
  fromTranscript<T>(id: string, key: string, derive: (records: TranscriptRecord[]) => T): T {
    return this.values.get(id, key, derive);
  }

  sendFailure(error: string): void {
    this.page.fail(error);
  }

  private keep(state: SessionState, records: TranscriptRecord[]): SessionState {
    const { id } = state.meta;
    this.loaded.set(id, state);
    if (this.openIds.has(id)) this.tell(listener => listener.onRead?.(state, records));
    return state;
  }

  /** A session that is open but cannot be read would hold its lock, and its place among the open ones, for nothing. */
  private giveBack(id: string): void {
    if (!this.openIds.has(id) || this.loaded.has(id)) return;
    this.leave(id);
    this.sendList();
  }

  private leave(id: string): void {
    this.letGo(id);
    this.tell(listener => listener.onClosed?.(id, this.folders));
    if (this.viewId === id) this.view(null);
  }

  private tell(say: (listener: SessionListener) => void): void {
    for (const listener of this.listeners) say(listener);
  }

  /** Puts an open session in front, or none. */
  view(id: string | null): void {
    this.viewId = id;
    this.tell(listener => listener.onViewed?.(id));
  }
}

/** Why nothing may run in a session whose folder is gone; null while it is there. */
export const folderGone = (folder: string): string | null =>
  folderKind(folder) === 'folder'
    ? null
    : `작업 폴더가 없습니다. 폴더를 되돌려 놓을 때까지 이 세션에서는 아무것도 실행하지 않습니다: ${folder}`;

export function folderKind(path: string): 'folder' | 'other' | 'none' {
  try {
    return statSync(path).isDirectory() ? 'folder' : 'other';
  } catch {
    return 'none';
  }
}
