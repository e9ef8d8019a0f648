import { isRecord } from '../../../shared/checks.ts';
import { loopIntervalText, loopPromptSummary, shortestMs } from './loop-spec.ts';

export type LoopItem = {
  /** As the user knows it; never given twice. */
  n: number;
  session: string;
  prompt: string;
  everyMs: number;
  endsAt: number;
  nextAt: number;
  /** The user knows that it waits. */
  told?: boolean;
};

const mostLoops = 10;
const lifetimeMs = 604_800_000;
/** The engine knows what a turn is about. */
export const orchestratorPrompt = '/workgroup tick';

export const loopTexts = {
  limit: `루프는 ${mostLoops}개까지입니다. /loop stop으로 먼저 끝내세요.`,
  none: '이 세션에 루프가 없습니다',
  ambiguous: '루프가 여러 개입니다: /loop stop <번호> 또는 /loop stop all',
  unknown: (n: number) => `번호 ${n}인 루프가 없습니다`,
};

/** What repeats in which session, and when it is due. */
export class LoopScheduler {
  private items: LoopItem[] = [];
  private last = 0;

  /** A new loop is due at once. */
  add(session: string, prompt: string, everyMs: number, now: number): LoopItem {
    return this.append({ session, prompt, everyMs, endsAt: now + lifetimeMs, nextAt: now });
  }

  /** Another loop would be one too many. */
  isFull(now: number): boolean {
    this.expire(now);
    return this.items.length >= mostLoops;
  }

  list(session: string): LoopItem[] {
    return this.items.filter(item => item.session === session);
  }

  get sessions(): string[] {
    return [...new Set(this.items.map(({ session }) => session))];
  }

  /** How many were stopped, or why none was. */
  stop(session: string, which: number | 'all' | null): number | string {
    const own = this.list(session);
    if (own.length === 0) return loopTexts.none;
    if (which === null && own.length > 1) return loopTexts.ambiguous;
    const stopped = typeof which === 'number' ? own.filter(({ n }) => n === which) : own;
    if (stopped.length === 0) return loopTexts.unknown(which as number);
    this.items = this.items.filter(item => !stopped.includes(item));
    return stopped.length;
  }

  /** The session leads nobody any more. Tells whether it took turns. */
  stopOrchestrator(session: string): boolean {
    const before = this.items.length;
    this.items = this.items.filter(item => item.session !== session || !isOrchestrator(item));
    return this.items.length < before;
  }

  /** One loop that is due. What it has missed is not made up for. */
  due(session: string, now: number): LoopItem | null {
    return this.take(session, now, () => true);
  }

  /** In a session out of sight only prompts can run: commands are carried out by the page that shows it. */
  dueHidden(session: string, now: number): LoopItem | null {
    return this.take(session, now, item => isOrchestrator(item) || !/^\s*[/!]/.test(item.prompt));
  }

  /** The sessions that lead others, turn by turn. */
  orchestrators(now: number): string[] {
    this.expire(now);
    return [...new Set(this.items.filter(isOrchestrator).map(({ session }) => session))].sort();
  }

  /** A loop that has waited for more than its interval, once for each time it is due. */
  heldBack(session: string, now: number): LoopItem | null {
    this.expire(now);
    const held = this.list(session).find(({ told, nextAt, everyMs }) => !told && now - nextAt > everyMs);
    if (held) held.told = true;
    return held ?? null;
  }

  forget(session: string): void {
    this.items = this.items.filter(item => item.session !== session);
  }

  move(from: string, to: string): void {
    for (const item of this.list(from)) item.session = to;
  }

  snapshot(now: number): LoopItem[] {
    this.expire(now);
    return this.items.map(item => ({ ...item }));
  }

  /** Takes loops of before a restart; they still end when they would have. Gives how many. */
  restore(entries: readonly unknown[], now: number): number {
    const sound = entries
      .filter(isLoop)
      .filter(({ endsAt, everyMs }) => endsAt > now && everyMs >= shortestMs);
    const taken = sound.slice(0, mostLoops - this.items.length);
    for (const { session, prompt, everyMs, endsAt, nextAt } of taken) {
      const next = Math.min(Math.max(nextAt, now), now + everyMs);
      this.append({ session, prompt, everyMs, endsAt, nextAt: next });
    }
    return taken.length;
  }

  lines(session: string, now: number): { n: number; text: string }[] {
    return this.list(session).map(({ n, everyMs, nextAt, prompt }) => {
      const minutes = Math.max(0, Math.round((nextAt - now) / 60_000));
      return {
        n,
        text: `${n}. 매 ${loopIntervalText(everyMs)} · 다음 ${minutes}분 뒤 · ${loopPromptSummary(prompt)}`,
      };
    });
  }

  private append(loop: Omit<LoopItem, 'n'>): LoopItem {
    this.last += 1;
    const item = { n: this.last, ...loop };
    this.items.push(item);
    return item;
  }

  private expire(now: number): void {
    this.items = this.items.filter(({ endsAt }) => endsAt > now);
  }

  private take(session: string, now: number, fits: (item: LoopItem) => boolean): LoopItem | null {
    this.expire(now);
    const item = this.list(session).find(each => each.nextAt <= now && fits(each));
    if (!item) return null;
    item.nextAt = now + item.everyMs;
    item.told = false;
    return item;
  }
}

export const isOrchestrator = ({ prompt }: LoopItem) => prompt.trim() === orchestratorPrompt;

const isLoop = (value: unknown): value is LoopItem =>
  isRecord(value) &&
  typeof value.session === 'string' &&
  typeof value.prompt === 'string' &&
  [value.everyMs, value.endsAt, value.nextAt].every(Number.isFinite);
