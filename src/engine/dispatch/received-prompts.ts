import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../node/replace-file.ts';
import { messageOf } from '../../shared/errors.ts';
import type { RunPart } from '../runs/parts.ts';

export type ReceivedPromptsDeps = {
  folderOf(sessionId: string): string;
  /** Gives it to the session's run, or to the page, which starts one. */
  deliver(sessionId: string, prompt: string): Promise<void>;
  /** A run goes on there: it takes what it was given in its own time. */
  running(sessionId: string): boolean;
  /** The session does nothing by itself. */
  off(sessionId: string): boolean;
  /** The server of the session's model can be reached. */
  reachable(sessionId: string): Promise<boolean>;
  /** Hears why a session could not be given a prompt. */
  report(sessionId: string, why: string): void;
  againMs?: number;
};

/** For a page that could start no run just then, or that another one has taken the place of. */
const againMs = 30_000;
/** A little longer than the page tries to send again what no service has read. */
const pageTriesMs = 660_000;

/**
 * Requests that a session has taken over count as read everywhere. So each is kept beside the session until it stands
 * in its conversation, and is handed over again when the session opens next, whatever has come between.
 */
export class ReceivedPrompts {
  private readonly deps: ReceivedPromptsDeps;
  /** Also what could not be written down. */
  private readonly waiting = new Map<string, string[]>();
  /** What stands in the conversation since a model has answered there last. */
  private readonly begun = new Map<string, string[]>();
  /** Sessions whose run has reached no service, and until when the page may send it again. */
  private readonly unsent = new Map<string, number>();
  private timer: NodeJS.Timeout | null = null;
  private ending = false;

  constructor(deps: ReceivedPromptsDeps) {
    this.deps = deps;
  }

  handOver(sessionId: string, prompt: string): void {
    this.keep(sessionId, [...this.keptFor(sessionId), prompt]);
    this.deliver(sessionId, prompt);
  }

  /** The session is open again, or free for what it has not done. */
  handOverAgain(sessionId: string): void {
    const kept = this.keptFor(sessionId);
    for (const prompt of kept) this.deliver(sessionId, prompt);
  }

  /** The conversation has this text now. Gives what of it was handed over. */
  recorded(sessionId: string, text: string): string[] {
    const before = this.waiting.get(sessionId) ?? [];
    const left = before.filter(prompt => !text.includes(prompt));
    if (left.length === before.length) return [];
    this.keep(sessionId, left);
    const begun = before.filter(prompt => !left.includes(prompt));
    this.begun.set(sessionId, [...(this.begun.get(sessionId) ?? []), ...begun]);
    return begun;
  }

  readonly part: RunPart = {
    join: run => {
      const { id } = run.session.meta;
      return {
        modelCalled: ({ answer }) => {
          if (!('error' in answer)) this.read(id);
        },
        afterResult: () => {
          if (run.unsent) this.notSent(id);
          else if (run.turn > 0) this.read(id);
          else this.begun.set(id, this.unread(id));
        },
        // The page leaves here what has waited in a run that the user has stopped for good.
        afterDone: ({ reason }) => {
          if (reason === 'interrupted' && !run.sendsNow) this.handOverAgain(id);
        },
      };
    },
  };

  private read(sessionId: string): void {
    const unread = this.unread(sessionId);
    const wasUnsent = this.unsent.has(sessionId);
    this.startAnew(sessionId);
    if (!wasUnsent) return;
    const left = this.keptFor(sessionId).filter(prompt => !unread.includes(prompt));
    this.keep(sessionId, left);
    this.handOverAgain(sessionId);
  }

  /** The page sends the run again, and with it all that stands in the conversation. */
  private notSent(sessionId: string): void {
    const begun = this.begun.get(sessionId) ?? [];
    const kept = this.keptFor(sessionId).filter(prompt => !begun.includes(prompt));
    if (begun.length > 0) this.keep(sessionId, [...begun, ...kept]);
    this.unsent.set(sessionId, Date.now() + pageTriesMs);
  }

  /** What has reached no service is handed over again once there is one. */
  sendsNoMore(sessionId: string): void {
    if (this.unsent.has(sessionId)) this.unsent.set(sessionId, 0);
  }

  /** What stands in the conversation and is still kept, since no model has read it. */
  private unread(sessionId: string): string[] {
    const kept = this.keptFor(sessionId);
    return (this.begun.get(sessionId) ?? []).filter(prompt => kept.includes(prompt));
  }

  /** Nothing of what was handed over is done any more. */
  giveUp(sessionId: string): void {
    this.startAnew(sessionId);
    this.keep(sessionId, []);
  }

  /** Nothing of what was handed over stands in the conversation any more. */
  startAnew(sessionId: string): void {
    this.begun.delete(sessionId);
    this.unsent.delete(sessionId);
  }

  move(from: string, to: string): void {
    this.startAnew(from);
    const prompts = this.keptFor(from);
    if (prompts.length === 0) return;
    this.keep(to, [...this.keptFor(to), ...prompts]);
    this.keep(from, []);
  }

  /** The program ends: what waits is kept for its next start, and begins nothing any more. */
  end(): void {
    this.ending = true;
    if (this.timer) clearInterval(this.timer);
  }

  forget(sessionId: string): void {
    this.startAnew(sessionId);
    this.waiting.delete(sessionId);
  }

  private lookAgain(): void {
    const left = [...this.waiting].filter(([, prompts]) => prompts.length > 0);
    if (left.length === 0 && this.timer) {
      clearInterval(this.timer);
      this.timer = null;
    }
    for (const [id] of left) if (!this.deps.running(id)) this.handOverAgain(id);
  }

  /** What the session has taken over and no model has read. */
  keptFor(sessionId: string): string[] {
    const known = this.waiting.get(sessionId) ?? this.stored(sessionId);
    this.waiting.set(sessionId, known);
    return known;
  }

  private stored(sessionId: string): string[] {
    try {
      const prompts: unknown = JSON.parse(readFileSync(this.file(sessionId), 'utf8'));
      return Array.isArray(prompts) ? prompts.filter(prompt => typeof prompt === 'string') : [];
    } catch {
      return [];
    }
  }

  private keep(sessionId: string, prompts: string[]): void {
    this.waiting.set(sessionId, prompts);
    const file = this.file(sessionId);
    try {
      if (prompts.length > 0) replaceFile(file, JSON.stringify(prompts));
      else rmSync(file, { force: true });
    } catch {
      // It still counts for as long as this program lives.
    }
  }

  private file(sessionId: string): string {
    return join(this.deps.folderOf(sessionId), 'received.json');
  }

  private watch(): void {
    if (this.ending) return;
    this.timer ??= setInterval(() => this.lookAgain(), this.deps.againMs ?? againMs).unref();
  }

  private deliver(sessionId: string, prompt: string): void {
    if (this.ending) return;
    this.watch();
    if (this.deps.off(sessionId)) return;
    // A session that cannot be read now gets it when it opens next.
    this.deliverNow(sessionId, prompt).catch(error => this.deps.report(sessionId, messageOf(error)));
  }

  private async deliverNow(sessionId: string, prompt: string): Promise<void> {
    const until = this.unsent.get(sessionId);
    if (until !== undefined) {
      if (Date.now() < until || !(await this.deps.reachable(sessionId))) return;
      this.startAnew(sessionId);
    }
    await this.deps.deliver(sessionId, prompt);
  }
}
