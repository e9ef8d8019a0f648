/** Where sessions are announced, beside the dispatch server; null for an address of another kind. */
export function presenceUrl(server: string): string | null {
  const url = URL.canParse(server) ? new URL(server) : null;
  if (!url?.hostname || !/^https?:$/.test(url.protocol)) return null;
  const base = url.pathname.replace(/\/$/, '').replace(/\/mcp$/, '');
  return `${url.origin}${base}/v1/presence`;
}

const beside = (presence: string, path: string) => presence.replace(/\/presence$/, path);

export const pushUrl = (presence: string): string => beside(presence, '/push');
export const orchPushUrl = (presence: string): string => beside(presence, '/orch/push');
