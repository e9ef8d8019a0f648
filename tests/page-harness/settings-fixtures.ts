/*
 * Builds the engine's messages about settings, permissions and MCP servers, with plain defaults
 * for whatever a test does not care about. Each builder spreads the given changes last, so they
 * replace whole fields and are not merged into them.
 */
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import type { McpServerStatus, PermissionsView, SettingsView } from '../../src/shared/messages/views.ts';
import { settingsRows } from '../../src/shared/settings/rows.ts';

export const folder = '/home/kim/work/web-shop';
export const longPath =
  '/home/kim/고객/한빛물류/2026-상반기/warehouse-management-services/inventory-forecast-adapters';

/**
 * Hides the built-in `Set` within this module.
 */
type Set = Pick<SettingsView['rows'][number], 'value' | 'layer'>;

/** The settings as the engine tells them; `set` holds, by their key, those that a file sets. */
export function settings(
  set: { [key: string]: Set } = {},
  changes: Partial<SettingsView> = {},
  error: string | null = null,
): PageOutput<'settings.view'> {
  // The list follows `settingsRows`, so a key in `set` that is not among them has no effect. Keys
  // are joined with dots, as in 'auto_memory.enabled'; a row that is not set has the layer null
  // and no value.
  const rows = settingsRows.map(({ key }) => ({ key, layer: null, ...set[key.join('.')] }));
  const files = [
    { layer: 'user' as const, path: '/home/kim/.config/oru/settings.json', exists: false },
    { layer: 'project' as const, path: `${folder}/.oru/config.json`, exists: true },
  ];
  return { type: 'settings.view', view: { cwd: folder, rows, problems: [], files, ...changes }, error };
}

export function permissions(
  changes: Partial<PermissionsView> = {},
  error: string | null = null,
): PageOutput<'permissions.view'> {
  // One object stands for several fields, so lists are to be replaced through `changes` and not
  // filled in place. A replacement needs all three lists.
  const none = { allow: [], ask: [], deny: [] };
  const view = {
    sessionId: 'a',
    cwd: folder,
    running: false,
    session: none,
    grants: [],
    local: none,
    unagreed: [],
    localPath: `${folder}/.oru/config.local.json`,
    user: none,
    userPath: '/home/kim/.config/oru/settings.json',
    managed: none,
    allowIsManaged: false,
    bad: [],
    idle: [],
    ...changes,
  };
  return { type: 'permissions.view', view, error };
}

/**
 * Connected and without tools unless told otherwise; the address in `detail` is made from the
 * name.
 */
export const server = (name: string, changes: Partial<McpServerStatus> = {}): McpServerStatus => ({
  name,
  transport: 'http',
  detail: `HTTP · https://${name}.example.com/mcp`,
  state: 'connected',
  error: null,
  tools: [],
  dispatch: false,
  builtIn: false,
  ...changes,
});

export const servers = (
  list: McpServerStatus[],
  message: string | null = null,
  managed = false,
): PageOutput<'mcp.view'> => ({
  type: 'mcp.view',
  state: { configError: null, managed, servers: list, warnings: [], projects: [] },
  message,
});
