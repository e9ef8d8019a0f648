/*
 * Compares an Issue read back from GitLab with the plan that was written and returns the
 * differences as findings, so an empty list means a match. The checks run independently, and one
 * mismatch does not hide the next. The contract is extracted again from the returned body and
 * validated anew, instead of being taken over from the plan. What a finding leads to is left to
 * the caller.
 */
import { checkWrittenContract } from '../../checks/compose/revisions.ts';
import { ContractError, contractFromBody } from '../../checks/contract/extract.ts';
import { validateContract } from '../../checks/contract/index.ts';
import type { JsonObject } from '../../checks/json/value.ts';
import { violationMessage } from '../../checks/lifecycle/messages.ts';
import type { CheckFinding } from '../../checks/results.ts';
import type { IssueRecord } from '../../gitlab/records.ts';
import { issueBodyDigest } from '../body-digest.ts';
import { isOwnerLabel, validationLabel } from './checks.ts';
import type { IssuePublishPlan } from './publish-plan.ts';

/** How the Issue on GitLab differs from what was written. */
export function issueReadbackChecks(
  plan: IssuePublishPlan,
  issue: IssueRecord,
  labelExpected: boolean,
): CheckFinding[] {
  const findings: CheckFinding[] = [];
  const find = (code: string, message: string) => findings.push({ code, message });

  if (issue.title !== plan.title) find('readback_title_mismatch', 'GitLab의 제목이 쓴 제목과 다르다');
  // Planning compares bodies by this same digest, so a body that counted as unchanged, and was
  // therefore not sent, does not fail here.
  if (issueBodyDigest(issue.body) !== issueBodyDigest(plan.body)) {
    find('readback_body_digest_mismatch', 'GitLab의 본문 digest가 쓴 본문과 다르다');
  }
  findings.push(...contractFindings(plan, issue.body));

  const owners = issue.labels.filter(isOwnerLabel);
  // No owner label, a second one or a different one each fail; the length test catches a second
  // label even when the first is right.
  if (owners.length !== 1 || owners[0] !== plan.owner) {
    const message = `agent:: 라벨이 [${owners.join(' ')}]다(${plan.owner} 하나여야 한다)`;
    find('post_write_owner_label_parity_mismatch', message);
  }
  // The first readback happens before the label is added, so its absence counts only in the
  // second.
  if (labelExpected && !issue.labels.includes(validationLabel)) {
    find('readback_validation_label_missing', 'validation:passed 라벨이 없다');
  }
  return findings;
}

function contractFindings(plan: IssuePublishPlan, body: string): CheckFinding[] {
  let contract: JsonObject;
  try {
    contract = contractFromBody(body);
  } catch (error) {
    if (!(error instanceof ContractError)) throw error;
    const message = 'GitLab 본문에서 계약 marker를 정확히 하나 꺼내지 못했다';
    // Returned alone, because the comparisons below need a contract to work on.
    return [{ code: `readback_${error.code}`, message }];
  }
  const differences = checkWrittenContract(plan.contract, contract, plan.digest);
  // The validators get the whole body as it was read, not the contract parsed above.
  const request = { contract: Buffer.from(body), sessionAgent: plan.session };
  const [schema, rules] = validateContract(plan.sources, request);
  return [
    ...differences.map(code => ({ code, message: violationMessage(code) })),
    ...[schema, rules]
      .filter(({ status }) => status !== 'passed')
      .map(({ validator, status }) => ({
        code: `readback_${validator}_${status}`,
        message: `다시 읽은 본문을 ${validator}로 검사하니 ${status}`,
      })),
  ];
}
