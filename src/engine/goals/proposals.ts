/*
 * Checks what the agent proposes, either a new objective or an end to the current goal, before
 * anything is recorded. Each function runs its checks in order and throws a GoalError at the first
 * that fails. Nothing is stored here: the caller gets back the trimmed objective or a finished
 * GoalProposal.
 */
import type { EvidenceEntry } from './evidence.ts';
import type { BlockerKind, GoalProposal, GoalRecord } from './record.ts';
import { GoalError } from './verifier.ts';

const objectiveBytes = 1_500;
const reasonBytes = 8_000;
const mostRefs = 100;
const blockerKinds: string[] = ['', 'authority', 'external', 'repeated', 'infeasible'];

/** The objective of a new goal that the agent proposes. Fails with what the agent is to read. */
export function proposedObjective(
  given: string,
  pending: GoalProposal | null,
  record: GoalRecord | null,
): string {
  const fail = (text: string) => new GoalError(`propose_goal: ${text}`);
  const objective = given.trim();
  if (!objective) throw fail('objective is required');
  if (Buffer.byteLength(objective) > objectiveBytes) throw fail('objective exceeds 1500 characters');
  if (pending) throw fail('a proposal is already pending approval');
  // Only a running or paused goal stands in the way. One that is complete, impossible or blocked
  // may be followed by a new proposal.
  if (record?.status === 'active' || record?.status === 'paused') {
    throw fail('a goal is already set — suggest /goal set or /goal edit with the revised objective instead');
  }
  return objective;
}

export type ProposedEnd = { status: string; reason: string; evidenceRefs: string[]; blockerKind: string };

/** An end that the agent proposes, with evidence that it may cite. Fails with what the agent is to read. */
export async function proposedEnd(
  { status, reason, evidenceRefs, blockerKind }: ProposedEnd,
  catalogue: () => Promise<EvidenceEntry[]>,
): Promise<GoalProposal> {
  const fail = (text: string) => new GoalError(`update_goal: ${text}`);
  if (status !== 'complete' && status !== 'blocked') throw fail('status must be complete or blocked');
  if (!reason.trim()) throw fail('reason is required');
  if (Buffer.byteLength(reason) > reasonBytes) throw fail('reason exceeds 8000 characters');
  if (evidenceRefs.length === 0) throw fail('at least one evidence uuid is required');
  if (evidenceRefs.length > mostRefs) throw fail('evidence_refs exceed 100 entries');
  // indexOf gives the first place of a uuid, so a later copy is found by its differing place: in
  // a, b, a the last has place 2 but indexOf says 0.
  const twice = evidenceRefs.find((ref, at) => evidenceRefs.indexOf(ref) !== at);
  if (twice !== undefined) throw fail(`duplicate evidence uuid ${twice}`);
  // The catalogue is fetched only once the cheap checks have passed. The map serves both the test
  // for unknown uuids and the look at proof kinds below.
  const known = new Map((await catalogue()).map(entry => [entry.uuid, entry.proofKind]));
  const unknown = evidenceRefs.find(ref => !known.has(ref));
  if (unknown !== undefined) {
    const advice = 'is not in the current catalog — call get_goal for the authoritative state';
    throw fail(`evidence uuid ${unknown} ${advice}`);
  }
  if (status === 'blocked') {
    if (!blockerKinds.includes(blockerKind)) {
      throw fail('blockerKind must be one of authority|external|repeated|infeasible');
    }
    // One external_fact among the citations is enough, and only infeasible insists on it here;
    // whether the evidence really bears out the blocker is left to the verifier.
    const proven = evidenceRefs.some(ref => known.get(ref) === 'external_fact');
    if (blockerKind === 'infeasible' && !proven) {
      throw fail('infeasible requires cited tool-result (external_fact) evidence');
    }
  }
  return { kind: status, objective: '', reason, blockerKind: blockerKind as BlockerKind, evidenceRefs };
}
