import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdaterDeps } from './deps.ts';
import { type PreparedUpdate, prepareUpdate } from './prepare.ts';
import type { Found } from './source.ts';

const folderName = /^oru-update-[0-9a-f-]{36}$/;
const oldMs = 86_400_000;

/** The installers on this machine. None stays behind, except the one that runs. */
export class Downloads {
  /** Ready to be installed, without having been asked for. */
  staged: PreparedUpdate | null = null;
  private readonly deps: UpdaterDeps;
  private readonly folders = new Set<string>();

  constructor(deps: UpdaterDeps) {
    this.deps = deps;
  }

  async prepare({ source, latest }: Found, report: (text: string) => void): Promise<PreparedUpdate> {
    const work = join(this.deps.temp, `oru-update-${randomUUID()}`);
    this.folders.add(work);
    try {
      return await prepareUpdate(this.deps, source, latest, work, report);
    } catch (error) {
      this.remove(work);
      throw error;
    }
  }

  /** Killed runs have left theirs, and so have installers that did their work. A young one may still be needed. */
  async removeOld(): Promise<void> {
    const { temp, log } = this.deps;
    try {
      for (const name of await readdir(temp)) {
        if (!folderName.test(name)) continue;
        const folder = join(temp, name);
        if (Date.now() - (await stat(folder)).mtimeMs > oldMs) this.remove(folder);
      }
    } catch (error) {
      log('update: old downloads not removed', error);
    }
  }

  /** What is ready if it is this version. Another one is of no use any more, nor one that somebody has removed. */
  take(version: string): PreparedUpdate | null {
    const { staged } = this;
    this.staged = null;
    if (!staged || (staged.version === version && existsSync(staged.file))) return staged;
    this.remove(staged.work);
    return null;
  }

  stage(prepared: PreparedUpdate): void {
    this.take(prepared.version);
    this.staged = prepared;
  }

  /** Its installer runs from there. */
  leave({ work }: PreparedUpdate): void {
    this.folders.delete(work);
  }

  remove(folder: string): void {
    rm(folder, { recursive: true, force: true }).then(
      () => this.folders.delete(folder),
      error => this.deps.log('update: download not removed', error),
    );
  }

  /** At the application's end, when nothing may wait. */
  removeAll(): void {
    this.staged = null;
    for (const folder of this.folders) {
      try {
        rmSync(folder, { recursive: true, force: true });
      } catch (error) {
        this.deps.log('update: download not removed', error);
      }
    }
  }
}
