import { blockedResult, type CheckResult, notRunResult } from '../results.ts';
import { type ContractDocument, ContractError, readContractDocument } from './extract.ts';
import { contractFinding, makeFinding } from './findings.ts';
import { checkIssueAuthoring } from './issue-authoring.ts';
import { checkIssueContract } from './issue-contract.ts';
import { checkIssueSchema } from './issue-schema.ts';
import type { ContractSources } from './sources.ts';

export type ContractRequest = {
  /** The contract as JSON, or a whole Issue body that holds it. */
  contract: Uint8Array;
  /** The author's texts by field; without them they are not checked. */
  fields?: Uint8Array;
  /** The four characters of the current session's agent. */
  sessionAgent?: string;
};

const checkDocument = (sources: ContractSources, request: ContractRequest): [CheckResult, CheckResult] => {
  let document: ContractDocument;
  try {
    document = readContractDocument(request.contract);
  } catch (error) {
    if (!(error instanceof ContractError)) throw error;
    const [schemaCode, contractCode] = error.fromMarker
      ? [error.code, error.code]
      : ['malformed_instance', 'invalid_json'];
    return [
      blockedResult('issue-schema', contractFinding(schemaCode, error.detail)),
      blockedResult('issue-contract', contractFinding(contractCode, error.detail)),
    ];
  }
  return [
    checkIssueSchema(sources, document.value),
    checkIssueContract(sources, document.value, request.sessionAgent ?? null),
  ];
};

/** Whether a contract may be published: the results of issue-schema, issue-contract and issue-authoring. */
export const validateContract = (
  sources: ContractSources,
  request: ContractRequest,
): [schema: CheckResult, contract: CheckResult, authoring: CheckResult] => {
  const notGiven = makeFinding('fields_not_given', '--fields(작성 필드 문서)가 없어 실행하지 않았다');
  return [
    ...checkDocument(sources, request),
    request.fields ? checkIssueAuthoring(sources, request.fields) : notRunResult('issue-authoring', notGiven),
  ];
};
