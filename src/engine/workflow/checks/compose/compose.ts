import { messageOf } from '../../../../shared/errors.ts';
import type { ContractSources } from '../contract/sources.ts';
import { parseStrictJson } from '../json/parse.ts';
import { goJsonQuote } from '../json/quote.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';
import type { CheckResult } from '../results.ts';
import { contractTypeOf, validateIssueBody } from './body.ts';
import { parseFieldsDocument } from './fields-document.ts';
import { decodeDocument } from './lines.ts';
import { issueTemplateFor } from './template.ts';

/** Why no body could be made of the author's files. */
export class ComposeError extends Error {
  override readonly name = 'ComposeError';
}

export type ComposedIssue = {
  type: string;
  title: string;
  body: string;
  /** What the checks say of the new body; whoever publishes it looks at them. */
  results: CheckResult[];
};

/** Runs a step; its failure becomes a `ComposeError` with the words around the step's own. */
const step = <T>(run: () => T, say: (message: string) => string): T => {
  try {
    return run();
  } catch (error) {
    throw new ComposeError(say(messageOf(error)));
  }
};

/** Makes an Issue of a contract and the author's fields, by the template of its type. */
export const composeIssue = (
  sources: ContractSources,
  contractBytes: Uint8Array,
  fieldsBytes: Uint8Array,
  sessionAgent?: string | null,
): ComposedIssue => {
  const contract = readContract(contractBytes);
  const { type, fields } = step(
    () => parseFieldsDocument(fieldsBytes),
    message => `작성 필드 문서: ${message}`,
  );
  const contractType = contractTypeOf(contract);
  if (type !== contractType) {
    throw new ComposeError(
      `작성 필드의 issue_type ${goJsonQuote(type)}가 계약 classification.type ${goJsonQuote(contractType)}와 다르다`,
    );
  }
  const template = step(
    () => issueTemplateFor(sources, type),
    message => message,
  );
  const body = step(
    () => template.render(fields, decodeDocument(contractBytes)),
    message =>
      `본문을 만들 수 없다: ${message}\n필드 목록: WorkflowShow(mode show, kind template, id ${type}, toc)`,
  );
  step(
    () => {
      if (template.readFields(body).length !== template.fields.length) throw new Error('field count');
    },
    message => `만든 본문에서 필드를 다시 읽지 못했다: ${message}`,
  );
  const { results } = validateIssueBody(sources, { body, ...(sessionAgent && { sessionAgent }) });
  const title = contract.value('title');
  return { type, title: typeof title === 'string' ? title : '', body, results };
};

const readContract = (bytes: Uint8Array): JsonObject => {
  let contract: JsonValue = null;
  try {
    contract = parseStrictJson(bytes);
  } catch {
    // Said below: most often the whole Issue body was given.
  }
  if (contract instanceof JsonObject) return contract;
  throw new ComposeError('계약 파일이 JSON 객체가 아니다(Issue 본문이 아니라 계약 JSON을 준다)');
};
