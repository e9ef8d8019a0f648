import { readSettingsFile, settingsInForce, writeSettingsRecord } from '../../../node/settings/files.ts';
import type { LayeredConfig } from '../../../node/settings/layers.ts';
import type { McpAddForm } from '../../../shared/messages/page-requests.ts';
import { type McpServerConfig, makeMcpServerConfig, parseMcpServers, serializeMcpServer } from './config.ts';

/** A list as one source has it; with an error it is empty. */
export type McpServerList = { servers: McpServerConfig[]; error: string | null };

function read(get: () => unknown): McpServerList {
  try {
    return { servers: parseMcpServers(get()), error: null };
  } catch (error) {
    return { servers: [], error: (error as Error).message };
  }
}

export const readUserMcpServers = (file: string): McpServerList =>
  read(() => settingsInForce(file)?.mcp_servers);

export function writeUserMcpServers(file: string, servers: McpServerConfig[]): void {
  const settings = readSettingsFile(file);
  if (servers.length > 0) settings.mcp_servers = servers.map(serializeMcpServer);
  else delete settings.mcp_servers;
  writeSettingsRecord(file, settings);
}

/** The administrator's list, which stands in place of all others; null when there is none. */
export function managedMcpServers({ managed }: LayeredConfig['layers']): McpServerList | null {
  return managed && 'mcp_servers' in managed ? read(() => managed.mcp_servers) : null;
}

/** A folder's own list, from one of its two files. */
export function projectMcpServers({ project, local }: LayeredConfig['layers']): McpServerList | null {
  const layer = [local, project].find(settings => settings && 'mcp_servers' in settings);
  if (!layer) return null;
  const { servers, error } = read(() => layer.mcp_servers);
  return { servers: servers.filter(({ disabled }) => !disabled), error };
}

/** The server that the settings' form describes, or what is wrong with it. */
export function mcpServerFromForm(form: McpAddForm, existing: McpServerConfig[]): McpServerConfig | string {
  const name = form.name.trim();
  const address = form.address.trim();
  const { isHttp, signIn, dispatch } = form;
  const server = makeMcpServerConfig(
    name,
    isHttp
      ? { url: address, auth: signIn ? 'org' : '', dispatch }
      : { command: address, args: splitArguments(form.arguments) },
  );
  const { error } = read(() => [...existing, server].map(serializeMcpServer));
  if (error !== null) return error;
  const web = URL.canParse(address) ? new URL(address) : null;
  const fits = web && /^https?:$/.test(web.protocol) && web.hostname !== '';
  return isHttp && !fits ? '주소는 http:// 또는 https://로 시작해야 합니다' : server;
}

/** Blanks separate, quotes group. */
export function splitArguments(text: string): string[] {
  const found = text.matchAll(/(?:[^\s"']+|"[^"]*"?|'[^']*'?)+/g);
  return Array.from(found, ([argument]) =>
    argument.replace(/"([^"]*)"?|'([^']*)'?/g, (_whole, double, single) => double ?? single),
  );
}
