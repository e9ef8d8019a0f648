import { parseOptionalName } from '../../shared/text/names.ts';
import { type DispatchNames, type PresenceIdentity, presenceIdentity } from './service/identity.ts';

export type SessionPlace = { id: string; cwd: string; forkedFrom?: string };

export type SessionNamesDeps = {
  saveName: (sessionId: string, name: string) => void;
  savedName: (sessionId: string) => string | null;
  persona: (sessionId: string) => string;
};

/** Under which names the others see the sessions that are here. */
export class SessionNames {
  /** The user's, for sessions that have none of their own. */
  common: DispatchNames = { agent: '', workspace: '' };
  private readonly deps: SessionNamesDeps;
  private readonly own = new Map<string, string | null>();

  constructor(deps: SessionNamesDeps) {
    this.deps = deps;
  }

  identityOf({ id, cwd, forkedFrom }: SessionPlace): PresenceIdentity {
    return presenceIdentity({
      id,
      cwd,
      agent: this.ownName(id) ?? this.common.agent,
      workspace: this.common.workspace,
      persona: this.deps.persona(id),
      ...(forkedFrom ? { forkedFrom } : {}),
    });
  }

  /** An empty name hides the one that all sessions have. */
  set(sessionId: string, name: string): void {
    this.own.set(sessionId, name);
    try {
      this.deps.saveName(sessionId, name);
    } catch {
      // It holds for as long as this program lives.
    }
  }

  continueAs(from: string, to: string): void {
    const name = this.ownName(from);
    if (name === null) this.own.set(to, null);
    else this.set(to, name);
  }

  private ownName(sessionId: string): string | null {
    const known = this.own.get(sessionId);
    if (known !== undefined) return known;
    let saved: string | null = null;
    try {
      saved = parseOptionalName(this.deps.savedName(sessionId) ?? '?');
    } catch {
      // Not readable: it has none of its own.
    }
    this.own.set(sessionId, saved);
    return saved;
  }
}
