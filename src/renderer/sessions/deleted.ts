import type { PageFacts } from '../facts.ts';

/**
 * For sessions that the user has had deleted, which may still be refused: `gone` hears of each once it is listed no more.
 * Returns how to name them.
 */
export function followDeleted(
  { sessions }: PageFacts,
  gone: (sessionId: string) => void,
): (sessionId: string) => void {
  const going = new Set<string>();
  sessions.follow(list => {
    for (const id of going) {
      if (!list || list.some(session => session.id === id)) continue;
      going.delete(id);
      gone(id);
    }
  });
  return sessionId => void going.add(sessionId);
}
