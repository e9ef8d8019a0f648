import type { PlainRecord } from '../../shared/checks.ts';
import { type EvidenceEntry, evidenceCatalogue, type Records } from './evidence.ts';
import type { GoalJudge } from './judge.ts';
import { type GoalClaim, type GoalRecord, GoalReplay } from './record.ts';
import { GoalError } from './verifier.ts';

const checkpointTurns = 25;

/** What can be cited for one goal: records since it was set, or since its last checkpoint and claims for those before. */
export class Citable {
  claims: GoalClaim[];
  /** Checkpoints that have failed, in a row. */
  failures = 0;
  private readonly records: () => Records;
  /** The record that has set the goal, or the last one that the claims stand for. */
  private cursor: string;
  private checkpointTurn: number;

  constructor(records: () => Records, cursor: string, { claims, checkpointTurn } = new GoalReplay()) {
    this.records = records;
    this.claims = claims;
    this.cursor = cursor;
    this.checkpointTurn = checkpointTurn;
  }

  catalogue(): Promise<EvidenceEntry[]> {
    return evidenceCatalogue(this.records(), this.cursor);
  }

  isCheckpointDue({ turnCount }: GoalRecord): boolean {
    return turnCount - this.checkpointTurn >= checkpointTurns;
  }

  /** Turns the records into claims, so that what comes after them can be cited, too. Gives the line that tells of it. */
  async checkpoint(goal: GoalRecord, judge: GoalJudge, timeoutMs: number): Promise<PlainRecord> {
    this.failures += 1;
    const entries = await this.catalogue();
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
