import { isoNow } from '../../sessions/store.ts';
import type { Device } from '../device.ts';
import type { PresenceIdentity } from '../service/identity.ts';
import { type BusSessionEntry, clientKind } from './registrations.ts';

/** The sessions of this program as the others on this computer find them. */
export class ListedSessions {
  private readonly since = new Map<string, string>();
  /** Ids under which conversations began, and those under which they go on. */
  private readonly goesOnAs = new Map<string, string>();

  continueAs(from: string, to: string): void {
    for (const [former, now] of this.goesOnAs) if (now === from) this.goesOnAs.set(former, to);
    this.goesOnAs.set(from, to);
  }

  /** None while the device has no id: nobody could write to them. */
  entries(identities: PresenceIdentity[], { knownId: device, keys }: Device): BusSessionEntry[] {
    const listed = device === null ? [] : identities;
    const e2e = keys?.public;
    const ids = new Set(listed.map(({ id }) => id));
    for (const id of this.since.keys()) if (!ids.has(id)) this.since.delete(id);
    const now = isoNow();
    return listed.map(({ id, agent, persona, workspace }) => {
      const since = this.since.get(id) ?? now;
      this.since.set(id, since);
      // The user may have opened the earlier conversation again: then it has its id for itself.
      const former = [...this.goesOnAs].filter(([each, current]) => current === id && !ids.has(each));
      return {
        client_kind: clientKind,
        session_id: id,
        agent,
        ...(persona ? { persona } : {}),
        ...(workspace ? { workspace } : {}),
        mode: 'interactive',
        capabilities: ['inbox', 'push'],
        device_id: device!,
        ...(e2e ? { e2e } : {}),
        active_since: since,
        last_seen_at: now,
        ...(former.length > 0 ? { former_ids: former.map(([each]) => each) } : {}),
      };
    });
  }
}
