/**
 * Passes a notice on when its key is new to the session. It remembers 200 keys for each session:
 * one that newer keys have pushed out is said again.
 */
const mostTold = 200;

/** Says something in a session, once for each key. */
export function toldOnce(notice: (sessionId: string, text: string, passing: boolean) => void) {
  const told = new Map<string, Set<string>>();
  return (sessionId: string, key: string, text: string, passing = false): void => {
    const known = told.get(sessionId) ?? new Set();
    told.set(sessionId, known);
    if (known.has(key)) return;
    known.add(key);
    const [oldest] = known;
    if (known.size > mostTold) known.delete(oldest!);
    notice(sessionId, text, passing);
  };
}
