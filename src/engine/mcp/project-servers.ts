import { resolve } from 'node:path';
import type { PlatformKind } from '../../shared/paths.ts';
import { type McpManagerOptions, type McpOpener, McpServerManager } from './manager.ts';
import type { McpServerList } from './servers/server-lists.ts';

type Project = { folder: string; key: string; manager: McpServerManager; error: string | null };

export type ProjectServersDeps = {
  platform: PlatformKind;
  /** The folder's own list; null when it has none, or none that counts. */
  read: (folder: string) => McpServerList | null;
  opener: (folder: string) => McpOpener;
  manager: McpManagerOptions;
};

/** The servers that folders bring along in their own settings. */
export class ProjectServers {
  private readonly deps: ProjectServersDeps;
  private readonly projects = new Map<string, Project>();
  /** Every folder that an open session has shown or run in. */
  private readonly folders = new Map<string, string>();
  /** Also those whose folder no longer has a list, until they have ended their servers. */
  private readonly managers = new Set<McpServerManager>();

  constructor(deps: ProjectServersDeps) {
    this.deps = deps;
  }

  /** Reads a folder's own list; an unchanged one keeps its connections. */
  refresh(folder: string, force = false): void {
    const place = this.folderKey(folder);
    this.folders.set(place, folder);
    const list = this.deps.read(folder);
    const known = this.projects.get(place);
    if (!list) {
      this.drop(place);
      return;
    }
    const key = JSON.stringify(list);
    if (known?.key === key && !force) return;
    const manager = known?.manager ?? new McpServerManager(this.deps.manager);
    this.managers.add(manager);
    this.projects.set(place, { folder, key, manager, error: list.error });
    void manager.connect(list.servers, this.deps.opener(folder), !force);
  }

  refreshAll(force: boolean): void {
    for (const folder of this.folders.values()) this.refresh(folder, force);
  }

  /** Lets go of all other folders, and ends their servers. */
  keep(folders: Iterable<string>): void {
    const kept = new Set(Array.from(folders, folder => this.folderKey(folder)));
    const gone = [...this.folders.keys()].filter(place => !kept.has(place));
    for (const place of gone) {
      this.folders.delete(place);
      this.drop(place);
    }
  }

  /** Null for a folder without a list of its own. */
  of(folder: string): McpServerManager | null {
    return this.projects.get(this.folderKey(folder))?.manager ?? null;
  }

  view() {
    return [...this.projects.values()].map(({ folder, manager, error }) => ({
      folder,
      configError: error,
      servers: manager.statuses(),
      warnings: manager.warnings,
    }));
  }

  async close(graceMs?: number): Promise<void> {
    await Promise.all(Array.from(this.managers, manager => manager.closeAll(graceMs)));
  }

  private folderKey(folder: string): string {
    const path = resolve(folder);
    return this.deps.platform === 'win32' ? path.toLowerCase() : path;
  }

  private drop(place: string) {
    const known = this.projects.get(place);
    if (!known) return;
    this.projects.delete(place);
    void known.manager.closeAll().finally(() => this.managers.delete(known.manager));
    this.deps.manager.onChange();
  }
}
