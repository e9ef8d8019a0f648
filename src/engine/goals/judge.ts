import { isContextOverflow } from '../models/failures.ts';
import type { EvidenceEntry, Records } from './evidence.ts';
import { goalCheckpointPrompt, goalProposalVerifierPrompt, goalVerifierPrompt } from './prompts.ts';
import type { GoalClaim, GoalProposal, GoalRecord } from './record.ts';
import { checkpointRequest, proposalRequest, requestBudget, verificationRequest } from './requests.ts';
import {
  GoalError,
  type GoalVerdict,
  parseClaims,
  parseVerdict,
  UnclearVerdict,
  type VerifierAsk,
} from './verifier.ts';

/** Some think for a minute, and would be asked again and again for the same verdict. */
const verdictMs = 120_000;
/** Less of a transcript is not worth a verdict. */
const smallestBudget = requestBudget / 16;
const mostUnclear = 3;
const askedAgain =
  '\n\nYour last answer was not that JSON object. Answer with it alone, and nothing around it.';

/** Has another model look at a goal. What that costs counts as the goal's. */
export class GoalJudge {
  /** The model, for as long as a run goes on; null also when the configured one is not there. */
  ask: VerifierAsk | null = null;
  private readonly records: () => Records;

  constructor(records: () => Records) {
    this.records = records;
  }

  async isReached(goal: GoalRecord): Promise<GoalVerdict> {
    return this.verdict(goal, goalVerifierPrompt, budget =>
      verificationRequest(this.records, goal.objective, budget),
    );
  }

  /** Whether the evidence proves the end that the agent proposes. */
  async isProven(goal: GoalRecord, proposal: GoalProposal, claims: GoalClaim[]): Promise<GoalVerdict> {
    return this.verdict(goal, goalProposalVerifierPrompt, budget =>
      proposalRequest(this.records, goal.objective, proposal, claims, budget),
    );
  }

  /** What the evidence says, in a few claims. */
  async claimsFrom(goal: GoalRecord, entries: EvidenceEntry[], timeoutMs: number): Promise<GoalClaim[]> {
    const request = checkpointRequest(goal.objective, entries);
    return parseClaims(await this.answer(goal, goalCheckpointPrompt, request, timeoutMs));
  }

  /** A model that cannot take a whole request sees less of the transcript; one that chats is asked again. */
  private async verdict(
    goal: GoalRecord,
    system: string,
    request: (budget: number) => Promise<string>,
  ): Promise<GoalVerdict> {
    let budget = requestBudget;
    let unclear = 0;
    for (;;) {
      const text = (await request(budget)) + (unclear > 0 ? askedAgain : '');
      try {
        return parseVerdict(await this.answer(goal, system, text, verdictMs));
      } catch (error) {
        if (error instanceof UnclearVerdict) {
          unclear += 1;
          if (unclear === mostUnclear) throw error;
          continue;
        }
        const tooLong = error instanceof GoalError && isContextOverflow(error.cause);
        if (!tooLong || budget <= smallestBudget) throw error;
        budget /= 2;
      }
    }
  }

  private async answer(
    goal: GoalRecord,
    system: string,
    request: string,
    timeoutMs: number,
  ): Promise<string> {
    if (!this.ask) throw new GoalError('goal: no verifier provider');
    const { text, tokens } = await this.ask(system, request, timeoutMs);
    goal.tokensUsed += tokens;
    return text;
  }
}
