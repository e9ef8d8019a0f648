import {
  type LaunchSpec,
  locateOnPath,
  plainLaunchSpec,
  windowsLaunchSpec,
} from '../../node/programs/launch-spec.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import { LspService } from './service.ts';
import type { LspServerConfig } from './settings.ts';

export type FolderDiagnosticsDeps = {
  platform: PlatformKind;
  env: NodeJS.ProcessEnv;
  emit: (runId: string, event: RunEvent) => void;
  post: (output: EngineOutput) => void;
  /** True once a paired device has taken part: from then on there are no language servers. */
  guarded?: () => boolean;
};

/** The language servers of each folder, and the runs that hear from them. */
export class FolderDiagnostics {
  private readonly deps: FolderDiagnosticsDeps;
  private readonly services = new Map<string, { key: string; service: LspService | null }>();
  /** Those that go on, by their sessions. */
  private readonly runs = new Map<string, { id: string; folder: string }>();
  /** Also those that no folder uses any more, until they have ended their servers. */
  private readonly open = new Set<LspService>();
  /** Programs that are not there: the user hears of each once, not in every folder. */
  private readonly missing = new Set<string>();

  constructor(deps: FolderDiagnosticsDeps) {
    this.deps = deps;
  }

  /** The folder's service for these `lsp` settings; this run hears from it until it ends. */
  take(folder: string, settings: unknown, runId: string, session = ''): LspService | null {
    if (this.deps.guarded?.()) return null;
    const key = JSON.stringify(settings ?? null);
    let known = this.services.get(folder);
    if (known?.key !== key) {
      void this.end(known?.service);
      known = { key, service: this.make(folder, settings) };
      this.services.set(folder, known);
    }
    if (known.service) this.runs.set(session, { id: runId, folder });
    return known.service;
  }

  /** The languages whose servers run for a folder, and those that were switched off there. */
  languages(folder: string): { running: string[]; failed: string[] } {
    const service = this.services.get(folder)?.service;
    return { running: service?.running ?? [], failed: service?.failedLanguages ?? [] };
  }

  release(session: string): void {
    this.runs.delete(session);
  }

  /** The conversation goes on in another session. */
  moved(from: string, to: string): void {
    for (const service of this.open) service.moved(from, to);
  }

  readonly sessions: SessionListener = { onClosed: (_id, inUse) => this.keep(inUse) };

  /** Ends the servers of all other folders, unless a run goes on there. */
  private keep(folders: Set<string>): void {
    const busy = new Set(Array.from(this.runs.values(), ({ folder }) => folder));
    for (const [folder, { service }] of this.services) {
      if (folders.has(folder) || busy.has(folder)) continue;
      this.services.delete(folder);
      void this.end(service);
    }
  }

  async close(): Promise<void> {
    this.services.clear();
    this.runs.clear();
    await Promise.all(Array.from(this.open, service => this.end(service)));
  }

  private async end(service: LspService | null | undefined): Promise<void> {
    if (!service) return;
    await service.close();
    this.open.delete(service);
  }

  private make(folder: string, settings: unknown): LspService | null {
    const service = LspService.make(settings, {
      cwd: folder,
      windows: this.deps.platform === 'win32',
      launch: config => this.launch(config, folder),
    });
    if (!service) return null;
    this.open.add(service);
    service.onUpdate = (_path, row, sessions) => {
      for (const session of sessions) {
        const run = this.runs.get(session);
        if (run) this.deps.emit(run.id, { kind: 'lsp', text: row, warning: false });
      }
    };
    service.onWarning = (text, missing, session) => {
      if (missing !== null && this.missing.has(missing)) return;
      if (missing !== null) this.missing.add(missing);
      const run = this.runs.get(session);
      if (run) this.deps.emit(run.id, { kind: 'lsp', text, warning: true });
      else this.deps.post({ type: 'lsp.notice', cwd: folder, text });
    };
    return service;
  }

  private launch(config: LspServerConfig, folder: string): LaunchSpec | null {
    const { platform, env } = this.deps;
    if (platform === 'win32') return windowsLaunchSpec(config, env, folder);
    const launch = plainLaunchSpec(config, folder);
    return locateOnPath(config.command, launch.env, folder) ? launch : null;
  }
}
