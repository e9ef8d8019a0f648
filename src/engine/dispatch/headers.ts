import { AsyncLocalStorage } from 'node:async_hooks';

type Scope = { sessionId: string | null; isOwn: boolean };

/** Tells the dispatch servers which session a request comes from, however many work at the same time. */
export class DispatchHeaders {
  private readonly scopes = new AsyncLocalStorage<Scope>();
  private viewed: string | null = null;

  /** The session that speaks when no operation does. */
  set(sessionId: string | null): void {
    this.viewed = sessionId;
  }

  /** Everything the operation starts, now or later, belongs to it. */
  scope<T>(operation: () => T, isOwn = false): T {
    return this.scopes.run({ sessionId: null, isOwn }, operation);
  }

  /** The application asks for itself or for the user, and not for a model. */
  get isOwn(): boolean {
    return this.scopes.getStore()?.isOwn === true;
  }

  bind(sessionId: string): void {
    const scope = this.scopes.getStore();
    if (scope) scope.sessionId = sessionId;
  }

  /** The session that the operation belongs to. */
  get sessionId(): string | null {
    return this.scopes.getStore()?.sessionId ?? this.viewed;
  }

  current(): { [name: string]: string } {
    const { sessionId } = this;
    return sessionId === null
      ? {}
      : { 'X-Dispatch-Client-Kind': 'oru-windows', 'X-Dispatch-Session-Id': sessionId };
  }
}
