import { jsonContains } from '../../json/equality.ts';
import type { JsonObject, JsonValue } from '../../json/value.ts';
import type { ActiveIssueTypes, IssueTaxonomy } from '../taxonomy.ts';

/** The contract breaks a rule. */
export class ContractRuleError extends Error {
  override readonly name = 'ContractRuleError';
  readonly code: string;
  readonly hint: string;

  constructor(code: string, hint = '') {
    super(code);
    this.code = code;
    this.hint = hint;
  }
}

/** The pack lacks what a rule needs, so that the contract cannot be judged. */
export class ContractPackError extends Error {
  override readonly name = 'ContractPackError';
  readonly code: string;
  readonly detail: string;

  constructor(code: string, detail: string) {
    super(code);
    this.code = code;
    this.detail = detail;
  }
}

/** What the rules judge. */
export type JudgedContract = {
  contract: JsonObject;
  version: string;
  taxonomy: IssueTaxonomy;
  types: ActiveIssueTypes;
  sessionAgent: string | null;
};

export function rule(holds: boolean, code: string, hint?: string): asserts holds {
  if (!holds) throw new ContractRuleError(code, hint);
}

export const isFilledText = (value: JsonValue): value is string => typeof value === 'string' && value !== '';

export const isFilledList = (value: JsonValue): value is JsonValue[] =>
  Array.isArray(value) && value.length > 0;

/** Whether the taxonomy's list of that name holds the value; a missing list holds nothing. */
export const isListed = (taxonomy: IssueTaxonomy, list: string, value: JsonValue): boolean =>
  jsonContains(taxonomy.values(list) ?? [], value);

export const allowedHint = (values: Iterable<string>): string => `허용: ${[...values].join(', ')}`;
