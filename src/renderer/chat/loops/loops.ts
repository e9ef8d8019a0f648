import { isRecord } from '../../../shared/checks.ts';
import { isValidRequest } from '../../../shared/messages/page-requests.ts';
import type { Continuation } from '../../dialogs/conversation/continuation.ts';
import { showAlert } from '../../dom/alert.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { ChatBase } from '../sessions.ts';
import { showLoopList } from './loop-list.ts';
import { isOrchestrator, LoopScheduler, loopTexts, orchestratorPrompt } from './loop-scheduler.ts';
import {
  loopIntervalText,
  loopPromptSummary,
  loopUsageText,
  parseLoopArgs,
  parseLoopSpec,
} from './loop-spec.ts';

export type LoopsPage = ChatBase & {
  conversation: Continuation;
  /** What keeps a loop of the shown session from running now. */
  heldBy(): string | null;
  /** A prompt waits there for its model's server. */
  waitsIn(sessionId: string): boolean;
  /** Drops the round that waits there, unless it is of one of these loops. */
  dropRound(sessionId: string, prompts: readonly string[]): void;
  /** Submits a text as if it had been typed. */
  submit(text: string): void;
};

const tickMs = 5_000;
const storageKey = 'oru.loop.restart';
const keptMs = 1_800_000;
const insideText = '루프 안에서는 /loop를 쓸 수 없습니다';
const noSession = '루프: 열린 세션이 없습니다';
const tooLong = '되풀이할 글이 너무 깁니다. 16,000자까지 쓸 수 있습니다.';

/** Repeats prompts and commands of the user, each in its session. */
export class Loops {
  readonly outputs: OutputHandlers<'workgroup.ended'> = {
    'workgroup.ended': ({ sessionId }) => {
      if (!this.scheduler.stopOrchestrator(sessionId)) return;
      this.dropRound(sessionId);
      this.report();
      const transcript = this.page.sessions.byId(sessionId)?.transcript;
      transcript?.notice('워크그룹: 오케스트레이터 루프도 끝냈습니다');
    },
  };
  private readonly page: LoopsPage;
  private readonly scheduler = new LoopScheduler();
  private readonly clock: number;
  /** The loop whose text is being submitted. */
  private inside: number | null = null;
  private kept = false;
  private reported = '';
  /** The application has shown a session since it started. */
  private begun = false;

  constructor(page: LoopsPage) {
    this.page = page;
    this.restore();
    this.clock = window.setInterval(() => this.tick(), tickMs);
    window.addEventListener('pagehide', () => this.save());
    let updating = false;
    page.facts.update.follow(view => {
      const before = updating;
      updating = view?.phase.kind === 'working';
      if (updating) this.keep();
      else if (before) this.goOnHere();
    });
  }

  /** The user restarts the application: his loops go on after it. */
  keep(): void {
    this.kept = true;
    // A page that ends with the whole application may not be heard any more.
    this.save();
  }

  /** The application does not start again after all: its next start is an ordinary one. */
  private goOnHere(): void {
    this.kept = false;
    localStorage.removeItem(storageKey);
  }

  move(from: string, to: string): void {
    this.scheduler.move(from, to);
  }

  forget(sessionId: string): void {
    this.scheduler.forget(sessionId);
  }

  /** Nobody is there any more to answer what repeats. */
  engineStopped(): void {
    clearInterval(this.clock);
  }

  /** Answers a command. The answer to one that repeats must not stand in the user's way. */
  say(text: string): void {
    if (this.inside === null) showAlert(text);
    else this.notice(`루프 ${this.inside}: ${text}`);
  }

  /** Why /loop cannot be carried out; null when it can. */
  refusal(args: string): string | null {
    const sessionId = this.page.sessions.openId;
    if (this.inside !== null) return insideText;
    if (!sessionId) return noSession;
    const order = parseLoopArgs(args);
    if (order.kind === 'error') return order.text;
    if (order.kind !== 'start') return null;
    if (/^\/loop(\s|$)/i.test(order.prompt)) return insideText;
    // Out of sight the engine would have to take it.
    if (!isValidRequest({ type: 'loop.deliver', sessionId, text: order.prompt })) return tooLong;
    return this.scheduler.isFull(Date.now()) ? loopTexts.limit : null;
  }

  /** Carries out /loop, and gives the answer. */
  command(args: string): string | null {
    const refusal = this.refusal(args);
    const session = this.page.sessions.openId;
    const order = parseLoopArgs(args);
    if (refusal !== null || !session || order.kind === 'error') return refusal;
    switch (order.kind) {
      case 'list':
        return this.list(session, args.trim() !== '');
      case 'stop': {
        const stopped = this.stop(session, order.which);
        return typeof stopped === 'string' ? stopped : `루프 ${stopped}개를 끝냈습니다`;
      }
      case 'start': {
        const loop = this.scheduler.add(session, order.prompt, order.everyMs, Date.now());
        queueMicrotask(() => this.tick());
        const every = loopIntervalText(order.everyMs);
        return `루프 ${loop.n}: 매 ${every} · 7일 뒤 또는 oru를 끝낼 때 끝 · ${loopPromptSummary(order.prompt)}`;
      }
    }
  }

  private stop(session: string, which: number | 'all' | null): number | string {
    const stopped = this.scheduler.stop(session, which);
    this.dropRound(session);
    return stopped;
  }

  /** What a loop has begun and no service has read ends with it. */
  private dropRound(session: string): void {
    this.page.dropRound(
      session,
      this.scheduler.list(session).map(({ prompt }) => prompt),
    );
  }

  /** Carries out /workgroup loop, and gives the answer. */
  workgroupCommand(interval: string): string | null {
    const session = this.page.sessions.openId;
    if (!session) return noSession;
    const known = this.scheduler.list(session).find(({ prompt }) => prompt === orchestratorPrompt);
    if (known) {
      const every = loopIntervalText(known.everyMs);
      return `워크그룹: 오케스트레이터 루프가 이미 돕니다 (loop #${known.n}, ${every}마다) · 끝내려면 /loop stop ${known.n}`;
    }
    const isInterval = !/\s/.test(interval) && parseLoopSpec(`${interval} x`).everyMs !== null;
    return interval === '' || isInterval
      ? this.command(`${interval} ${orchestratorPrompt}`)
      : '워크그룹: 사용법 /workgroup loop [간격] (예: 10m, 기본 10분)';
  }

  /** Of several orchestrators in one folder one takes turns: the engine sees to that. */
  private report(): void {
    const sessionIds = this.scheduler.orchestrators(Date.now());
    const told = sessionIds.join();
    if (told === this.reported) return;
    this.reported = told;
    this.page.request({ type: 'loops.report', sessionIds });
  }

  private list(session: string, asText: boolean): string | null {
    const lines = this.scheduler.lines(session, Date.now());
    if (asText) {
      return lines.length > 0
        ? ['루프', ...lines.map(({ text }) => text)].join('\n')
        : '이 세션에 루프가 없습니다';
    }
    if (lines.length === 0) return loopUsageText;
    showLoopList(
      () => this.scheduler.lines(session, Date.now()),
      which => this.stop(session, which),
    );
    return null;
  }

  private tick(): void {
    const shown = this.page.sessions.shown.sessionId;
    // Until then the engine holds no session, and a run that is due would be lost.
    this.begun ||= shown !== null;
    if (!this.begun) return;
    this.report();
    const now = Date.now();
    const elsewhere = [shown, this.page.conversation.busy.value];
    if (shown) this.runShown(shown, now);
    for (const sessionId of this.scheduler.sessions) {
      const due = elsewhere.includes(sessionId) ? null : this.scheduler.dueHidden(sessionId, now);
      if (due && !this.page.waitsIn(sessionId))
        this.page.request({ type: 'loop.deliver', sessionId, text: due.prompt });
    }
    this.save();
  }

  private runShown(session: string, now: number): void {
    const reason = this.page.heldBy();
    if (reason) {
      const held = this.scheduler.heldBack(session, now);
      if (held) {
        const since = new Date(held.nextAt).toTimeString().slice(0, 5);
        this.notice(`↻ loop #${held.n} has waited since ${since}: ${reason} — it runs when that ends`);
      }
      return;
    }
    const due = this.scheduler.due(session, now);
    // Its last prompt may be what waits: the same again would only pile up behind it.
    if (!due || this.page.waitsIn(session)) return;
    // The engine knows whether the user has stopped them.
    if (isOrchestrator(due)) {
      this.page.request({ type: 'loop.deliver', sessionId: session, text: due.prompt });
      return;
    }
    this.inside = due.n;
    try {
      this.page.submit(due.prompt);
    } finally {
      this.inside = null;
    }
  }

  private notice(text: string): void {
    this.page.sessions.shown.transcript.notice(text);
  }

  private save(): void {
    if (!this.kept) return;
    const at = Date.now();
    const loops = this.scheduler.snapshot(at);
    const open = this.page.facts.sessions.value?.filter(session => session.open).map(({ id }) => id);
    if (loops.length > 0) localStorage.setItem(storageKey, JSON.stringify({ at, loops, open }));
    else localStorage.removeItem(storageKey);
  }

  /** In a session that is not open no loop runs. */
  private reopen(open: unknown[]): void {
    const { facts, request } = this.page;
    const sessionIds = this.scheduler.sessions.filter(id => open.includes(id));
    facts.engine.follow(state => {
      if (state === 'ready' && sessionIds.length > 0) request({ type: 'loops.reopen', sessionIds });
    });
  }

  private restore(): void {
    const text = localStorage.getItem(storageKey);
    localStorage.removeItem(storageKey);
    let record: unknown;
    try {
      record = JSON.parse(text ?? 'null');
    } catch {
      return;
    }
    if (!isRecord(record) || !Array.isArray(record.loops) || !(Date.now() - Number(record.at) < keptMs))
      return;
    const count = this.scheduler.restore(record.loops, Date.now());
    if (count === 0) return;
    showAlert(`↻ 루프 ${count}개를 다시 시작한 뒤에도 이어 갑니다`);
    this.reopen(Array.isArray(record.open) ? record.open : []);
  }
}
