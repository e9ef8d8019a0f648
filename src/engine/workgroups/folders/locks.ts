import type { SessionLockRegistry } from '../../sessions/locks.ts';
import { makeWorkgroupHome, memberLockFile, orchestratorLockFile } from './lock-files.ts';

export const orchestratorWaitText =
  '워크그룹: 같은 폴더에서 다른 oru(또는 다른 세션)가 오케스트레이터 회차를 돌리고 있어 이 세션의 회차는 그것이 끝날 때까지 기다립니다 (/loop stop으로 이 쪽을 끝낼 수 있습니다)';

export const memberBusyText = (dir: string): string =>
  `${dir}에 이미 다른 oru 담당이 돌고 있어 두 번 띄우지 않습니다 (그 oru나 그 오케스트레이터의 /workgroup end로 끝낸 뒤 /workgroup add)`;

/** Locks that sessions of this program hold; the registry keeps other programs out. */
class OwnedLocks {
  readonly home: string;
  private readonly registry: SessionLockRegistry;
  private readonly owner = new Map<string, string>();

  constructor(home: string, registry: SessionLockRegistry) {
    this.home = home;
    this.registry = registry;
  }

  ownerOf(path: string): string | undefined {
    return this.owner.get(path);
  }

  /** True also where no lock can be had at all. */
  take(path: string, sessionId: string): boolean {
    const owner = this.owner.get(path);
    if (owner !== undefined) return owner === sessionId;
    if (!makeWorkgroupHome(this.home)) return true;
    if (!this.registry.acquire(path)) return false;
    this.owner.set(path, sessionId);
    return true;
  }

  releaseWhere(isOver: (sessionId: string) => boolean): void {
    for (const [path, sessionId] of this.owner) {
      if (!isOver(sessionId)) continue;
      this.owner.delete(path);
      this.registry.release(path);
    }
  }

  move(from: string, to: string): void {
    for (const [path, sessionId] of this.owner) if (sessionId === from) this.owner.set(path, to);
  }

  inUseElsewhere(path: string): boolean {
    return this.registry.inUseElsewhere(path);
  }
}

/** Of several orchestrators in one folder, one takes turns. */
export class OrchestratorLocks {
  private readonly locks: OwnedLocks;
  private active: ReadonlySet<string> = new Set();
  private readonly told = new Set<string>();

  constructor(home: string, registry: SessionLockRegistry) {
    this.locks = new OwnedLocks(home, registry);
  }

  /** The sessions whose loop goes on; the others let go of their folders. */
  sync(sessionIds: readonly string[]): void {
    this.active = new Set(sessionIds);
    this.locks.releaseWhere(id => !this.active.has(id));
    for (const id of this.told) if (!this.active.has(id)) this.told.delete(id);
  }

  /** Its loop may outlive it, and goes on when the session is opened again. */
  close(sessionId: string): void {
    this.locks.releaseWhere(id => id === sessionId);
    this.told.delete(sessionId);
  }

  /** The session goes on under another id. */
  move(from: string, to: string): void {
    if (!this.active.has(from)) return;
    this.active = new Set([...this.active].map(id => (id === from ? to : id)));
    if (this.told.delete(from)) this.told.add(to);
    this.locks.move(from, to);
  }

  /** Null for a turn that may go on; else it waits, with a word on why the first time. */
  enter(sessionId: string, folder: string): string | null {
    // A turn that the user asks for himself needs no permission.
    if (!this.active.has(sessionId)) return null;
    if (this.locks.take(orchestratorLockFile(this.locks.home, folder), sessionId)) {
      this.told.delete(sessionId);
      return null;
    }
    const text = this.told.has(sessionId) ? '' : orchestratorWaitText;
    this.told.add(sessionId);
    return text;
  }
}

/** Nobody works in a folder beside another member, of whichever program. */
export class MemberLocks {
  private readonly locks: OwnedLocks;

  constructor(home: string, registry: SessionLockRegistry) {
    this.locks = new OwnedLocks(home, registry);
  }

  busy(folder: string, except = ''): boolean {
    const path = memberLockFile(this.locks.home, folder);
    const owner = this.locks.ownerOf(path);
    return owner === undefined ? this.locks.inUseElsewhere(path) : owner !== except;
  }

  hold(sessionId: string, folder: string): boolean {
    return this.locks.take(memberLockFile(this.locks.home, folder), sessionId);
  }

  release(sessionId: string): void {
    this.locks.releaseWhere(id => id === sessionId);
  }

  move(from: string, to: string): void {
    this.locks.move(from, to);
  }
}
