import type { PlainRecord } from '../../shared/checks.ts';
import { type EvidenceEntry, evidenceCatalogue, type Records } from './evidence.ts';
import type { GoalJudge } from './judge.ts';
import { type GoalClaim, type GoalRecord, GoalReplay } from './record.ts';
import { GoalError } from './verifier.ts';

const checkpointTurns = 25;
/** Few enough for a model to read at once. */
const catalogueSize = 100;

/** What can be cited for one goal: all records since it was set. Checkpoints turn them into claims, the oldest first. */
export class Citable {
  claims: GoalClaim[];
  /** Checkpoints that have failed, in a row. */
  failures = 0;
  private readonly records: () => Records;
  /** The record that has set the goal. */
  private readonly start: string;
  /** The same, or the last record that was turned into claims. */
  private cursor: string;
  private checkpointTurn: number;

  constructor(
    records: () => Records,
    start: string,
    { claims, checkpointTurn, evidenceCursor } = new GoalReplay(),
  ) {
    this.records = records;
    this.claims = claims;
    this.start = start;
    this.cursor = evidenceCursor || start;
    this.checkpointTurn = checkpointTurn;
  }

  all(): Promise<EvidenceEntry[]> {
    return evidenceCatalogue(this.records(), this.start);
  }

  /** What the agent is shown: of a long goal the newest. */
  async catalogue(): Promise<EvidenceEntry[]> {
    return (await this.all()).slice(-catalogueSize);
  }

  isCheckpointDue({ turnCount }: GoalRecord): boolean {
    return turnCount - this.checkpointTurn >= checkpointTurns;
  }

  /** Turns the next records into claims. Gives the line that tells of it. */
  async checkpoint(goal: GoalRecord, judge: GoalJudge, timeoutMs: number): Promise<PlainRecord> {
    this.failures += 1;
    const entries = (await evidenceCatalogue(this.records(), this.cursor)).slice(0, catalogueSize);
    const last = entries.at(-1);
    if (!last) throw new GoalError('empty catalog');
    const claims = await judge.claimsFrom(goal, entries, timeoutMs);
    if (claims.length === 0) throw new GoalError('checkpoint produced no claims');
    this.failures = 0;
    this.claims = claims;
    this.cursor = last.uuid;
    this.checkpointTurn = goal.turnCount;
    return {
      action: 'checkpoint',
      id: goal.id,
      cursor: last.uuid,
      claims: claims.map(({ id, text, sourceRefs }) => ({ id, text, source_refs: sourceRefs })),
    };
  }
}
