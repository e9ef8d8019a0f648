import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../node/replace-file.ts';
import { isRecord } from '../../shared/checks.ts';
import { textOf } from '../../shared/loose-json.ts';
import type { BackgroundMember } from './plan/members.ts';

export type StartedMember = { member: BackgroundMember; sessionId: string };

/** The members of each orchestrator, so that they are there again when it is. */
export class MemberStore {
  private readonly folder: string;

  constructor(dataDir: string) {
    this.folder = join(dataDir, 'workgroup');
  }

  load(orchestrator: string): StartedMember[] {
    let text: string;
    try {
      text = readFileSync(this.file(orchestrator), 'utf8');
    } catch {
      return [];
    }
    const stored: unknown = JSON.parse(text);
    return (Array.isArray(stored) ? stored : []).filter(isRecord).flatMap(entry => {
      const [role, dir, name, sessionId] = [entry.role, entry.dir, entry.name, entry.sessionId].map(textOf);
      if (!role || !dir || !name || !sessionId) return [];
      return [{ member: { role, dir, name, model: textOf(entry.model) }, sessionId }];
    });
  }

  save(orchestrator: string, members: readonly StartedMember[]): void {
    if (members.length === 0) {
      this.remove(orchestrator);
      return;
    }
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    const rows = members.map(({ member: { role, dir, name, model }, sessionId }) => ({
      role,
      dir,
      name,
      model,
      sessionId,
    }));
    replaceFile(this.file(orchestrator), JSON.stringify(rows));
  }

  remove(orchestrator: string): void {
    rmSync(this.file(orchestrator), { force: true });
  }

  /** A session goes on under another id: it may lead, and it may be a member of one that is not here now. */
  rotate(from: string, to: string): void {
    if (existsSync(this.file(from))) renameSync(this.file(from), this.file(to));
    for (const orchestrator of this.orchestrators()) {
      const members = this.load(orchestrator);
      const moved = members.filter(({ sessionId }) => sessionId === from);
      if (moved.length === 0) continue;
      for (const each of moved) each.sessionId = to;
      this.save(orchestrator, members);
    }
  }

  private orchestrators(): string[] {
    if (!existsSync(this.folder)) return [];
    return readdirSync(this.folder).flatMap(name => /^members-(.+)\.json$/.exec(name)?.[1] ?? []);
  }

  private file(orchestrator: string): string {
    return join(this.folder, `members-${orchestrator}.json`);
  }
}
