import { type CheckFinding, shortFindingText } from '../results.ts';
import { mostSchemaFindings } from '../schema/index.ts';
import { contractMessages } from './messages.ts';

export const makeFinding = (code: string, message: string): CheckFinding => ({ code, message });

/** A finding with the table's message for the word before the first ":" of the code. */
export const contractFinding = (code: string, detail = ''): CheckFinding => {
  const [base, ...rest] = code.split(':') as [string, ...string[]];
  const subject = rest.join(':');
  const message = contractMessages.get(base) ?? '검증 실패';
  const text = `${message}${subject && `: ${subject}`}${detail && ` (${detail})`}`;
  return makeFinding(shortFindingText(code), shortFindingText(text));
};

/** What follows the findings of a schema when the validation has ended early; otherwise nothing. */
export const moreSchemaFindings = (found: readonly unknown[]): CheckFinding[] =>
  found.length < mostSchemaFindings
    ? []
    : [makeFinding('more_schema_findings', `${mostSchemaFindings}개까지만 보인다. 고친 뒤 다시 검사한다`)];
