/** Takes an exclusive lock on a file for this process. */
export type LockBackend = {
  /** "busy" when another process holds the lock; null when it could not be taken for another reason. */
  acquire(path: string): unknown | 'busy' | null;
  release(handle: unknown): void;
  heldElsewhere(path: string): boolean;
};

/** The locks that this engine holds, by key. Without a backend every lock succeeds. */
export class SessionLockRegistry {
  private readonly pathOf: (key: string) => string;
  private readonly backend: LockBackend | null;
  private readonly held = new Map<string, unknown>();

  constructor(pathOf: (key: string) => string, backend: LockBackend | null) {
    this.pathOf = pathOf;
    this.backend = backend;
  }

  /** False only when another process holds it: any other failure counts as no lock at all. */
  acquire(key: string): boolean {
    if (!this.backend || this.held.has(key)) return true;
    const handle = this.backend.acquire(this.pathOf(key));
    if (handle === 'busy') return false;
    if (handle !== null) this.held.set(key, handle);
    return true;
  }

  release(key: string): void {
    if (!this.held.has(key)) return;
    const handle = this.held.get(key);
    this.held.delete(key);
    this.backend?.release(handle);
  }

  inUseElsewhere(key: string): boolean {
    if (!this.backend || this.held.has(key)) return false;
    try {
      return this.backend.heldElsewhere(this.pathOf(key));
    } catch {
      return false;
    }
  }
}
