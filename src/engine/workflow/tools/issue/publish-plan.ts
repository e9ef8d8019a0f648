/*
 * Works out whether an Issue can be created or edited as asked and gathers what the write will
 * need, reading GitLab but changing nothing there. The body and its contract are validated before
 * any request is made. Then a step for the mode fills in one shared plan object and adds its
 * results to one shared report. A step may end early once it is blocked, and the caller gets a
 * plan only if the report's status is still passed at the end.
 */
import { validateIssueBody } from '../../checks/compose/body.ts';
import { contractDigest } from '../../checks/compose/digest.ts';
import type { IssueCommandReport } from '../../checks/compose/notes.ts';
import { checkCreateState, checkRevision, semanticRevision } from '../../checks/compose/revisions.ts';
import { ContractError, contractFromBody } from '../../checks/contract/extract.ts';
import type { ContractSources } from '../../checks/contract/sources.ts';
import { pyText } from '../../checks/json/python.ts';
import { goJsonQuote } from '../../checks/json/quote.ts';
import type { JsonObject } from '../../checks/json/value.ts';
import { evaluateIssueEvent } from '../../checks/lifecycle/events.ts';
import { blockedResult, type CheckResult, passedResult } from '../../checks/results.ts';
import type { IssueRecord } from '../../gitlab/records.ts';
import { parseIssueRef } from '../../gitlab/references.ts';
import { issueBodyDigest } from '../body-digest.ts';
import { addResults, glabFailureResult } from '../results.ts';
import {
  checkIssueOwnership,
  lifecycleCheck,
  newReport,
  revisionCheck,
  validationLabel,
  workflowText,
} from './checks.ts';
import type { IssueToolClient } from './client.ts';

export type IssuePublishPlan = {
  mode: 'create' | 'edit';
  /**
   * For a new Issue this is 0 until the number check passes, then the number that GitLab is
   * expected to assign.
   */
  iid: number;
  title: string;
  body: string;
  contract: JsonObject;
  /**
   * Taken from the contract about to be written, so that the readback can hold it against the
   * contract that GitLab returns.
   */
  digest: string;
  /** The whole owner label. */
  owner: string;
  labelsBefore: string[];
  /**
   * Serves the preview: publishing adds and removes single labels and does not send this list.
   */
  labelsAfter: string[];
  /** The Issue as it stood when the plan was made; null for a new one. */
  current: IssueRecord | null;
  /**
   * Both flags stay false for a new Issue and say nothing there, so read them only together with a
   * current that is not null.
   */
  titleChanged: boolean;
  bodyChanged: boolean;
  sources: ContractSources;
  /** The agent ID. */
  session: string;
};

export type PublishRequest = {
  body: string;
  /** Bytes of the author's fields document. */
  fields: Uint8Array;
  /** 0 for a new Issue. */
  iid: number;
  agentId: string;
  sources: ContractSources;
  actor: string;
};

/**
 * Limited to the two reads, so the type checker refuses a write from planning code.
 */
type Client = Pick<IssueToolClient, 'read' | 'latestIid'>;
type Planning = { client: Client; plan: IssuePublishPlan; add: (...results: CheckResult[]) => boolean };

const refusal = (validator: string, code: string, message: string) =>
  blockedResult(validator, { code, message });

/** Checks all that a publish needs and writes nothing. There is a plan only when everything has passed. */
export async function planIssuePublish(
  client: Client,
  request: PublishRequest,
): Promise<{ plan: IssuePublishPlan | null; report: IssueCommandReport }> {
  const { body, fields, iid, agentId, sources } = request;
  // Zero or less means a new Issue.
  const mode = iid > 0 ? 'edit' : 'create';
  const report = newReport(mode, iid);
  /** Whether these results let the plan go on. */
  const add = (...results: CheckResult[]) => {
    // Recorded before the test below, so that results which block the plan reach the report too.
    addResults(report, ...results);
    return results.every(({ status }) => status === 'passed');
  };
  const { results, contract } = validateIssueBody(sources, { body, fields, sessionAgent: agentId });
  // The steps below need a contract, so a missing one ends here as well, even if no result was
  // bad.
  if (!add(...results) || !contract) return { plan: null, report };

  // The title comes from the contract and not from the request, so the two cannot disagree. A
  // value that is not a string gives an empty title.
  const title = contract.value('title');
  const plan: IssuePublishPlan = {
    mode,
    iid,
    title: typeof title === 'string' ? title : '',
    body,
    contract,
    digest: contractDigest(contract),
    owner: workflowText(contract, 'owner'),
    labelsBefore: [],
    labelsAfter: [],
    current: null,
    titleChanged: false,
    bodyChanged: false,
    sources,
    session: agentId,
  };
  const planning = { client, plan, add };
  // Both steps change the plan in place and report through add, so there is no return value to
  // look at.
  await (mode === 'edit' ? planEdit(planning, request.actor) : planCreate(planning));
  // Set for a refused plan too; a create that was refused over its number still has 0 here.
  report.issue = plan.iid;
  return { plan: report.status === 'passed' ? plan : null, report };
}

/** The number that the contract names; null for anything but an Issue. */
function contractNumber({ contract }: IssuePublishPlan): number | null {
  const id = contract.value('issue_id');
  const ref = typeof id === 'string' ? parseIssueRef(id) : null;
  // The callers compare with ===, so the value has to be a number: the string "12" would not equal
  // 12.
  return ref?.kind === 'issue' ? Number(ref.n) : null;
}

function notANumber({ contract }: IssuePublishPlan, more = ''): CheckResult {
  const id = contract.value('issue_id');
  const shown = goJsonQuote(typeof id === 'string' ? id : pyText(id));
  return refusal(
    'issue-number',
    'issue_id_not_a_number',
    `계약 issue_id ${shown}는 Issue 번호가 아니다${more}`,
  );
}

/**
 * GitLab assigns the number itself, yet the contract inside the body already has to name it. So
 * the contract must name the latest number plus one: if the latest is 41, #42 passes, while #41
 * and #43 are refused.
 */
async function planCreate({ client, plan, add }: Planning): Promise<void> {
  const wanted = contractNumber(plan);
  let next: number;
  try {
    next = (await client.latestIid()) + 1;
  } catch (error) {
    // An issue_id that is no Issue number comes before the failed read, since it has to be
    // corrected whatever GitLab answers.
    add(wanted === null ? notANumber(plan) : glabFailureResult('platform-read', error));
    return;
  }
  if (wanted === null) {
    add(notANumber(plan, ` — 새 Issue는 #${next}가 된다: issue_id에 "#${next}"를 넣는다`));
    return;
  }
  add(passedResult('platform-read'));
  if (wanted !== next) {
    // A number below next may belong to an existing Issue and is worth a read; a higher one has
    // not been assigned yet.
    const made = wanted < next ? await madeEarlier(client, plan, wanted) : '';
    const message = `새 Issue는 #${next}가 되는데 계약 issue_id는 #${wanted}다${made}`;
    add(refusal('issue-number', 'issue_id_not_next', message));
    return;
  }
  add(passedResult('issue-number'));
  plan.iid = wanted;
  plan.labelsAfter = [plan.owner, validationLabel];
  // The nulls stand for the missing predecessor: a new Issue has neither an earlier contract nor
  // an earlier revision.
  add(
    lifecycleCheck('issue-lifecycle', checkCreateState(plan.contract)),
    revisionCheck(checkRevision(plan.contract, null, null)),
  );
}

/** A publish that was cut off may have made the Issue; only its number stands in the way of a second one. */
async function madeEarlier(client: Client, { title }: IssuePublishPlan, iid: number): Promise<string> {
  // A failed read costs only the hint, because the caller refuses the number either way.
  const issue = await client.read(iid).catch(() => null);
  if (issue?.title !== title) return '';
  return ` — 제목이 같은 #${iid}가 이미 있다. 앞선 게시가 만든 것이면 새로 만들지 말고 다음 revision의 계약으로 issue: ${iid}를 고친다`;
}

async function planEdit({ client, plan, add }: Planning, actor: string): Promise<void> {
  const { iid, title, body, owner, contract, session } = plan;
  const named = contractNumber(plan);
  // This catches null too, since iid is a positive number here. It comes before the read, so a
  // contract for the wrong Issue costs no request.
  if (named !== iid) {
    const message = `계약 issue_id는 #${named}인데 --issue는 #${iid}다`;
    add(named === null ? notANumber(plan) : refusal('issue-number', 'issue_id_mismatch', message));
    return;
  }
  add(passedResult('issue-number'));
  let current: IssueRecord;
  try {
    current = await client.read(iid);
  } catch (error) {
    add(glabFailureResult('platform-read', error));
    return;
  }
  plan.current = current;
  plan.labelsBefore = current.labels;
  // Filtering before appending leaves the label in the list exactly once, at the end, whether or
  // not the Issue had it; the other labels keep their order.
  plan.labelsAfter = [...current.labels.filter(label => label !== validationLabel), validationLabel];
  plan.titleChanged = title !== current.title;
  // Read back, these count as the same, too.
  plan.bodyChanged = issueBodyDigest(body) !== issueBodyDigest(current.body);
  // The return value is ignored on purpose of reporting more: after a failed ownership check the
  // lifecycle checks still run, and the report's status is what withholds the plan.
  add(
    passedResult('platform-read'),
    checkIssueOwnership(current.labels, owner, session),
    passedResult('freshness'),
  );

  // The contract as it is published now, which the new one has to follow. If it cannot be read it
  // is null, which skips the blocked test but is still passed to the revision check.
  const before = contractOf(current.body);
  if (before && workflowText(before, 'state') === 'blocked') {
    const message =
      'blocked인 Issue는 이 앱에서 고치지 못한다(되돌리려면 감사 기록 댓글이 필요하다) — 할 말은 댓글(mode:note)로 남긴다';
    add(refusal('issue-lifecycle', 'blocked_issue_not_in_build', message));
    return;
  }
  const { labels, updatedAt, body: previousBody } = current;
  const verdict = evaluateIssueEvent({ action: '', iid, labels, updatedAt, previousBody, body, actor });
  add(
    lifecycleCheck('issue-lifecycle', verdict),
    revisionCheck(checkRevision(contract, before, semanticRevision(before))),
  );
}

/** Null when the body holds no readable contract. */
function contractOf(body: string): JsonObject | null {
  try {
    return contractFromBody(body);
  } catch (error) {
    // Other errors are passed on, so that an unexpected failure is not taken for an Issue without
    // a contract.
    if (error instanceof ContractError) return null;
    throw error;
  }
}
