import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../node/replace-file.ts';

export type ReceivedPromptsDeps = {
  folderOf(sessionId: string): string;
  /** Gives it to the session's run, or to the page, which starts one. */
  deliver(sessionId: string, prompt: string): Promise<void>;
  /** A run goes on there: it takes what it was given in its own time. */
  running(sessionId: string): boolean;
  againMs?: number;
};

/** For a page that could start no run just then, or that another one has taken the place of. */
const againMs = 30_000;

/**
 * Requests that a session has taken over count as read everywhere. So each is kept beside the session until it stands
 * in its conversation, and is handed over again when the session opens next, whatever has come between.
 */
export class ReceivedPrompts {
  private readonly deps: ReceivedPromptsDeps;
  /** Also what could not be written down. */
  private readonly waiting = new Map<string, string[]>();
  private timer: NodeJS.Timeout | null = null;

  constructor(deps: ReceivedPromptsDeps) {
    this.deps = deps;
  }

  handOver(sessionId: string, prompt: string): void {
    this.keep(sessionId, [...this.keptFor(sessionId), prompt]);
    this.deliver(sessionId, prompt);
  }

  /** The session is open again. */
  handOverAgain(sessionId: string): void {
    for (const prompt of this.keptFor(sessionId)) this.deliver(sessionId, prompt);
  }

  /** The conversation has this text now. */
  recorded(sessionId: string, text: string): void {
    const before = this.waiting.get(sessionId) ?? [];
    const left = before.filter(prompt => !text.includes(prompt));
    if (left.length < before.length) this.keep(sessionId, left);
  }

  move(from: string, to: string): void {
    const prompts = this.keptFor(from);
    if (prompts.length === 0) return;
    this.keep(to, [...this.keptFor(to), ...prompts]);
    this.keep(from, []);
  }

  forget(sessionId: string): void {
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

  /** What the session has taken over and not begun. */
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

  private deliver(sessionId: string, prompt: string): void {
    this.timer ??= setInterval(() => this.lookAgain(), this.deps.againMs ?? againMs).unref();
    // A session that cannot be read now gets it when it opens next.
    this.deps.deliver(sessionId, prompt).catch(() => {});
  }
}
