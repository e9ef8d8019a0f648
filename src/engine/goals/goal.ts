import type { PlainRecord } from '../../shared/checks.ts';
import { messageOf } from '../../shared/errors.ts';
import type { GoalView } from '../../shared/messages/views.ts';
import type { GoalOptions } from '../settings/engine-settings.ts';
import { budgetsFrom, GoalMeter, isTimeSpent, type RunMeters, spentBudget } from './budget.ts';
import { Citable } from './citable.ts';
import type { Records } from './evidence.ts';
import { GoalJudge } from './judge.ts';
import { goalContinuePrompt, goalHandOffPrompt, goalStartPrompt } from './prompts.ts';
import { type ProposedEnd, proposedEnd, proposedObjective } from './proposals.ts';
import {
  type BlockerKind,
  entryOf,
  type GoalCause,
  type GoalProposal,
  type GoalRecord,
  type GoalReplay,
  newGoalRecord,
  proposedGoal,
} from './record.ts';
import { GoalError, type GoalVerdict, type VerifierAsk } from './verifier.ts';

/** In a row, with no work between them. */
const mostIdleVerdicts = 3;
const mostFailedCheckpoints = 3;
const mostBlockerRepeats = 3;

export type GoalDeps = {
  records: () => Records;
  /** Gives the uuid of the record. */
  append: (entry: PlainRecord) => string;
  /** Hears every line that was written, with the goal as it is then. */
  observe: (entry: PlainRecord, view: GoalView) => void;
};

/** The goal of one session: at most one at a time, kept in the session's own transcript. */
export class GoalController {
  private readonly deps: GoalDeps;
  private readonly judge: GoalJudge;
  private readonly meter = new GoalMeter();
  private options: GoalOptions;
  private rec: GoalRecord | null = null;
  private pending: GoalProposal | null = null;
  private blockerKind: BlockerKind = '';
  private citable: Citable;
  private lastBlockerReason = '';
  private blockerRepeat = 0;
  /** The model was not told of the goal yet. */
  private untold = false;
  /** The user did not see the proposal yet. */
  private unseen: boolean;

  /** `replay` has heard what the transcript tells of the session's goal. */
  constructor(deps: GoalDeps, options: GoalOptions, replay: GoalReplay) {
    this.deps = deps;
    this.options = options;
    this.rec = replay.record;
    this.pending = replay.pending;
    this.blockerKind = replay.blockerKind;
    this.judge = new GoalJudge(deps.records);
    this.citable = new Citable(deps.records, replay.start, replay);
    this.unseen = this.pending !== null;
  }

  get record(): Readonly<GoalRecord> | null {
    return this.rec;
  }

  get isActive(): boolean {
    return this.rec?.status === 'active';
  }

  get hasProposal(): boolean {
    return this.pending !== null;
  }

  /** The objective that waits for the user's yes. */
  get proposal(): string | null {
    return this.pending?.kind === 'set' ? this.pending.objective : null;
  }

  /** The same for whoever shows it to the user; once is enough. */
  takeProposal(): string | null {
    const { proposal, unseen } = this;
    this.unseen = false;
    return unseen ? proposal : null;
  }

  /** The goal waits for just this prompt: an answer of the user, or its own that could not be sent before. */
  waitsFor(prompt: string): boolean {
    const { rec } = this;
    if (rec?.status !== 'paused') return false;
    return rec.cause === 'awaiting_user' || (rec.cause === 'unavailable' && prompt === goalStartPrompt(rec));
  }

  /** The run works on it, and has told the model so. */
  get isWorkedOn(): boolean {
    return this.isActive && !this.untold && this.meter.isRunning;
  }

  view(): GoalView {
    const { rec, pending, blockerKind } = this;
    const activeTimeMs = (rec?.activeTimeMs ?? 0) + (this.isWorkedOn ? this.meter.uncountedMs : 0);
    return {
      record: rec && { ...rec, activeTimeMs },
      pending: pending && { kind: pending.kind, objective: pending.objective },
      blockerKind,
    };
  }

  configure(options: GoalOptions): void {
    this.options = options;
  }

  set(objective: string): GoalRecord {
    const rec = newGoalRecord(objective);
    if (this.rec?.status === 'active' || this.rec?.status === 'paused') rec.cause = 'replace';
    Object.assign(rec, budgetsFrom(this.options));
    this.rec = rec;
    this.blockerRepeat = 0;
    this.lastBlockerReason = '';
    this.blockerKind = '';
    this.untold = true;
    // An end that was proposed for the goal before says nothing about this one.
    if (this.pending?.kind !== 'set' || this.pending.objective === objective) this.pending = null;
    this.citable = new Citable(this.deps.records, this.persist('set'));
    return rec;
  }

  pause(cause: GoalCause): boolean {
    if (this.rec?.status !== 'active') return false;
    this.change('pause', { status: 'paused', cause, windDown: false });
    return true;
  }

  /** Null for a goal that cannot go on: none, one that is active, or one that is blocked. */
  resume(): GoalRecord | null {
    const { rec } = this;
    if (!rec || !['paused', 'complete', 'impossible'].includes(rec.status)) return null;
    this.untold = true;
    this.change('resume', { status: 'active', cause: 'resume', noProgressTurns: 0, windDown: false });
    return rec;
  }

  clear(): void {
    if (!this.rec) return;
    this.rec.cause = 'clear';
    const entry = this.entry('clear');
    this.rec = null;
    this.pending = null;
    this.emit(entry);
  }

  approve(): GoalRecord | null {
    const objective = this.proposal;
    if (objective === null) return null;
    this.pending = null;
    const rec = this.set(objective);
    this.persist('approve');
    return rec;
  }

  reject(): void {
    if (!this.pending) return;
    this.pending = null;
    this.persist('reject');
  }

  /** The prompt that tells a model of the goal was given to it, or to whoever starts a run with it. */
  takeStartPrompt(): string | null {
    if (!this.untold || !this.rec || !this.isActive) return null;
    this.untold = false;
    return goalStartPrompt(this.rec);
  }

  startRun(ask: VerifierAsk | null): void {
    this.judge.ask = ask;
    this.meter.start({ turns: 0, tokens: 0 });
  }

  /** The goal came while the run was at work on something else; what it did until now is not the goal's. */
  takeUp(run: RunMeters): string | null {
    const prompt = this.takeStartPrompt();
    if (prompt !== null) this.meter.start(run);
    return prompt;
  }

  /** A run that ends before its goal does pauses it, and has still cost what it cost. */
  endRun(run: RunMeters, failure: GoalCause | null): void {
    if (this.isWorkedOn) this.meter.count(this.rec!, run);
    if (failure) this.pause(failure);
    this.judge.ask = null;
    this.meter.stop();
  }

  /**
   * Looks at the goal after an answer without tool calls. Null when the run may end. `segmentTools` are the calls
   * since the goal was last looked at, without those of the goal's own tools.
   */
  async nextTurn(run: RunMeters, segmentTools: number, signal: AbortSignal): Promise<string | null> {
    const { rec } = this;
    if (!rec || !this.isActive) return null;
    this.meter.count(rec, run);
    if (rec.windDown) {
      this.change('stop', { status: 'paused', windDown: false });
      return null;
    }
    if (isTimeSpent(rec)) return this.windDown(rec, 'active_time_budget');
    if (this.pending && this.pending.kind !== 'set')
      return this.judgeProposal(rec, this.pending, segmentTools, signal);
    const verdict = await this.judged(rec, signal, () => this.judge.isReached(rec));
    if (!verdict) return null;
    rec.noProgressTurns = verdict.decision === 'not_met' && segmentTools === 0 ? rec.noProgressTurns + 1 : 0;
    this.persistVerdict(verdict);
    if (verdict.decision === 'met') return this.end('complete', { status: 'complete', cause: 'met' });
    if (verdict.decision === 'impossible') {
      return this.end('impossible', { status: 'impossible', cause: 'impossible' });
    }
    if (verdict.decision === 'waiting')
      return this.end('pause', { status: 'paused', cause: 'awaiting_user' });
    const spent = spentBudget(rec);
    if (spent) return this.windDown(rec, spent);
    if (rec.noProgressTurns >= mostIdleVerdicts) {
      return this.end('pause', { status: 'paused', cause: 'no_progress' });
    }
    if (this.citable.isCheckpointDue(rec)) await this.runCheckpoint(rec);
    return this.isActive && this.rec === rec ? goalContinuePrompt(rec, verdict.reason) : null;
  }

  /** A new goal for the user to approve. */
  propose(given: string): void {
    const objective = proposedObjective(given, this.pending, this.rec);
    this.pending = proposedGoal(objective);
    this.unseen = true;
    this.persist('proposal', { objective });
  }

  /** An end of the goal for the verifier to judge. */
  async update(end: ProposedEnd): Promise<void> {
    const { rec } = this;
    const none = new GoalError('update_goal: no active goal');
    if (!this.isActive) throw none;
    const pending = await proposedEnd(end, () => this.citable.all());
    // The user may have set another goal while the transcript was read.
    if (this.rec !== rec || !this.isActive) throw none;
    this.pending = pending;
    const { kind, reason, blockerKind } = pending;
    this.persist('terminal_proposal', {
      status: kind,
      reason,
      ...(blockerKind ? { blocker_kind: blockerKind } : {}),
    });
  }

  /** What the model may know of its goal. */
  async stateJson(): Promise<string> {
    const { rec, citable } = this;
    if (!rec) return '{"active":false}';
    const evidence = (await citable.catalogue()).map(({ uuid, proofKind: proof, preview }) => ({
      uuid,
      proof,
      preview,
    }));
    return JSON.stringify({
      active: rec.status === 'active',
      status: rec.status,
      cause: rec.cause,
      objective: rec.objective,
      turnCount: rec.turnCount,
      tokensUsed: rec.tokensUsed,
      lastReason: rec.lastReason,
      noProgress: rec.noProgressTurns,
      ...(citable.claims.length > 0 ? { checkpointClaims: citable.claims.length } : {}),
      evidence,
    });
  }

  private windDown(rec: GoalRecord, cause: GoalCause): string {
    this.change('wind_down', { windDown: true, cause });
    return goalHandOffPrompt(rec);
  }

  private end(action: string, changes: Partial<GoalRecord>): null {
    this.change(action, changes);
    return null;
  }

  /** Null when there is no verdict to act on: the goal is paused, or it is no longer the one that was judged. */
  private async judged(
    rec: GoalRecord,
    signal: AbortSignal,
    verify: () => Promise<GoalVerdict>,
  ): Promise<GoalVerdict | null> {
    try {
      const verdict = await verify();
      if (this.rec !== rec || !this.isActive) return null;
      rec.lastReason = verdict.reason;
      return verdict;
    } catch (error) {
      if (this.rec !== rec) return null;
      rec.lastReason = messageOf(error);
      this.pause(signal.aborted ? 'interrupt' : 'verifier_failed');
      return null;
    }
  }

  private async judgeProposal(
    rec: GoalRecord,
    proposal: GoalProposal,
    segmentTools: number,
    signal: AbortSignal,
  ): Promise<string | null> {
    this.pending = null;
    const verdict = await this.judged(rec, signal, () =>
      this.judge.isProven(rec, proposal, this.citable.claims),
    );
    if (!verdict) return null;
    const { decision, reason } = verdict;
    // Unlike a mere stop, the first one counts although work came before it: it speaks of that work.
    if (decision !== 'met') rec.noProgressTurns = segmentTools === 0 ? rec.noProgressTurns + 1 : 1;
    this.persistVerdict(verdict);
    if (decision === 'waiting') return this.end('pause', { status: 'paused', cause: 'awaiting_user' });
    if (decision === 'met' && proposal.kind === 'complete') {
      return this.end('complete', { status: 'complete', cause: 'met' });
    }
    if (proposal.kind === 'blocked') {
      if (decision === 'met') return this.block(proposal.blockerKind || 'external');
      this.blockerRepeat = reason === this.lastBlockerReason ? this.blockerRepeat + 1 : 1;
      this.lastBlockerReason = reason;
      if (this.blockerRepeat >= mostBlockerRepeats) return this.block('repeated');
    }
    const spent = spentBudget(rec);
    if (spent) return this.windDown(rec, spent);
    if (rec.noProgressTurns >= mostIdleVerdicts) {
      return this.end('pause', { status: 'paused', cause: 'no_progress' });
    }
    return goalContinuePrompt(rec, reason);
  }

  private block(kind: BlockerKind): null {
    this.blockerKind = kind;
    Object.assign(this.rec!, { status: 'blocked', cause: 'blocked' });
    this.persist('blocked', { blocker_kind: kind });
    return null;
  }

  private async runCheckpoint(rec: GoalRecord): Promise<void> {
    const { citable } = this;
    try {
      const entry = await citable.checkpoint(rec, this.judge, this.options.checkpointTimeoutSeconds * 1_000);
      if (this.rec === rec) this.emit(entry);
    } catch (error) {
      if (this.rec !== rec) return;
      rec.lastReason = `checkpoint: ${messageOf(error)}`;
      if (citable.failures >= mostFailedCheckpoints) this.pause('checkpoint_stalled');
    }
  }

  private change(action: string, changes: Partial<GoalRecord>): void {
    Object.assign(this.rec!, changes);
    this.persist(action);
  }

  private persistVerdict({ decision, reason }: GoalVerdict): void {
    const { id, turnCount, tokensUsed, noProgressTurns, activeTimeMs } = this.rec!;
    this.emit({
      action: 'verdict',
      id,
      decision,
      reason,
      turn_count: turnCount,
      tokens_used: tokensUsed,
      no_progress: noProgressTurns,
      active_time_ms: activeTimeMs,
    });
  }

  private persist(action: string, more: PlainRecord = {}): string {
    return this.emit(this.entry(action, more));
  }

  private entry(action: string, more: PlainRecord = {}): PlainRecord {
    if (!this.rec) return { action, ...more };
    this.rec.updatedAt = new Date().toISOString();
    return { action, ...entryOf(this.rec), ...more };
  }

  /** Gives the uuid of the record; empty when there is none. */
  private emit(entry: PlainRecord): string {
    let uuid = '';
    try {
      uuid = this.deps.append(entry);
    } catch {
      // The goal holds in memory, and the page sees it.
    }
    this.deps.observe(entry, this.view());
    return uuid;
  }
}
