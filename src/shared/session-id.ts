const pattern = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** Also what makes the id safe as the name of the session's folder. */
export function isSessionId(id: unknown): id is string {
  return typeof id === 'string' && pattern.test(id);
}
