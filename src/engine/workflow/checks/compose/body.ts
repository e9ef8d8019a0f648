/*
 * Judges a finished Issue body and reports findings instead of throwing for a body that cannot be
 * read. `validateIssueBody` first takes the contract, its type and the template's fields out of
 * the body, then hands body and fields to the contract validators, and replaces the authoring
 * result with one that also knows why fields are missing and whether a quick action stands in the
 * text. When the author's own document is given, a fourth result compares it with the body, in
 * both directions.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { ContractError, contractFromBody } from '../contract/extract.ts';
import { contractFinding } from '../contract/findings.ts';
import { validateContract } from '../contract/index.ts';
import type { ContractSources } from '../contract/sources.ts';
import { goJsonQuote } from '../json/quote.ts';
import { JsonObject } from '../json/value.ts';
import {
  blockedResult,
  type CheckFinding,
  type CheckResult,
  failedResult,
  passedResult,
} from '../results.ts';
import { type FieldsDocument, parseFieldsDocument, writeFieldsDocument } from './fields-document.ts';
import { normalizeFieldText } from './lines.ts';
import { quickActionLine, quickActionMessage } from './quick-actions.ts';
import { type IssueField, issueTemplateFor } from './template.ts';
import { workflowValidatorNames } from './validator-names.ts';

const bodyFields = workflowValidatorNames.bodyFields;

/** "feature", "research" …; empty when the contract names none. */
export const contractTypeOf = (contract: JsonObject | null): string => {
  // A missing contract, a classification that is no object and a type that is no text all end as
  // the empty string, which `readBody` takes for "no type".
  const classification = contract?.value('classification');
  const type = classification instanceof JsonObject ? classification.value('type') : null;
  return typeof type === 'string' ? type : '';
};

/** Whether the author's document says what the body says. */
export const checkBodyFields = (
  document: Uint8Array,
  contractType: string,
  inBody: readonly IssueField[],
  bodyWasRead: boolean,
): CheckResult => {
  // Without this, an unread body would look like one with no fields, and each field of the
  // document would be reported as absent from it.
  if (!bodyWasRead) {
    return blockedResult(
      bodyFields,
      contractFinding('body_does_not_follow_template', '본문에서 필드를 읽지 못했다'),
    );
  }
  let given: FieldsDocument;
  try {
    given = parseFieldsDocument(document);
  } catch (error) {
    return blockedResult(bodyFields, contractFinding('unreadable_fields', messageOf(error)));
  }
  const findings: CheckFinding[] = [];
  // A wrong type does not end the check: the fields are still compared, so one run reports both
  // kinds of difference.
  if (given.type !== contractType) {
    const message = `--fields의 issue_type ${goJsonQuote(given.type)}, 계약 ${goJsonQuote(contractType)}`;
    findings.push({ code: 'fields_type_mismatch', message });
  }
  const texts = new Map(inBody.map(({ name, text }) => [name, text]));
  for (const { name, text } of given.fields) {
    if (!texts.has(name)) {
      findings.push({ code: 'field_not_in_body', path: name, message: '본문에 없는 필드' });
    } else if (texts.get(name) !== normalizeFieldText(text)) {
      findings.push({ code: 'field_differs_from_body', path: name, message: '본문의 글과 다르다' });
    }
  }
  const givenNames = new Set(given.fields.map(({ name }) => name));
  // The loop above cannot see fields that the document lacks. With `problem` left out and `more`
  // added, it reports `more` as `field_not_in_body`, and this one reports `problem` as
  // `field_not_in_fields`.
  for (const { name } of inBody) {
    if (!givenNames.has(name)) {
      findings.push({ code: 'field_not_in_fields', path: name, message: '--fields에 없는 필드' });
    }
  }
  return findings.length > 0 ? failedResult(bodyFields, ...findings) : passedResult(bodyFields);
};

export type IssueBodyRequest = {
  body: string;
  /** The author's fields document, when the body is to be compared with it. */
  fields?: Uint8Array;
  sessionAgent?: string;
};

/**
 * Checks a whole Issue body: its contract, and the authors' texts as the body holds them. The contract is null
 * when it could not be taken out.
 */
export const validateIssueBody = (
  sources: ContractSources,
  { body, fields: document, sessionAgent }: IssueBodyRequest,
): { results: CheckResult[]; contract: JsonObject | null } => {
  const { contract, type, fields, problem } = readBody(sources, body);
  // The whole body goes in as the contract input. Fields are left out when they are null, while an
  // empty list is still written as a document.
  const results = validateContract(sources, {
    contract: Buffer.from(body),
    ...(fields && { fields: Buffer.from(writeFieldsDocument(type, fields)) }),
    ...(sessionAgent && { sessionAgent }),
  });
  // Relies on the order of the validators' results: schema, contract, authoring. When the body
  // gave no fields, the validator's own authoring result is replaced by one that names the problem
  // found in `readBody`.
  const authoring = fields
    ? results[2]!
    : blockedResult('issue-authoring', contractFinding('body_does_not_follow_template', problem));
  results[2] = withoutQuickActions(authoring, body);
  // `fields` may be null here; the last argument keeps that apart from a body that was read and
  // holds no fields.
  if (document) results.push(checkBodyFields(document, type, fields ?? [], fields !== null));
  return { results, contract };
};

/** The body's contract and fields, or the reason why the fields cannot be read. */
const readBody = (sources: ContractSources, body: string) => {
  const unread = { contract: null, type: '', fields: null, problem: '' };
  let contract: JsonObject;
  try {
    contract = contractFromBody(body);
  } catch (error) {
    // Only a contract that cannot be taken out is a finding about the body; other errors go on to
    // the caller.
    if (!(error instanceof ContractError)) throw error;
    return { ...unread, problem: `본문에서 계약을 꺼내지 못해 Issue 종류를 모른다: ${error.message}` };
  }
  const type = contractTypeOf(contract);
  if (type === '') return { ...unread, contract, problem: '계약에 classification.type이 없다' };
  try {
    return { contract, type, fields: issueTemplateFor(sources, type).readFields(body), problem: '' };
  } catch (error) {
    // Contract and type are kept, so a body that merely strays from its template still returns its
    // contract, and its document's type can be judged.
    return { ...unread, contract, type, problem: messageOf(error) };
  }
};

const withoutQuickActions = (result: CheckResult, body: string): CheckResult => {
  const line = quickActionLine(body);
  if (line === null) return result;
  const finding = { code: 'body_contains_quick_action', message: quickActionMessage(line) };
  // A blocked result stays blocked, a passed one becomes failed, and the earlier findings stay in
  // front of the new one.
  return {
    ...result,
    status: result.status === 'blocked' ? 'blocked' : 'failed',
    findings: [...result.findings, finding],
  };
};
