/*
 * Converts between the author's JSON document and a type with a list of named texts. Reading is
 * strict and throws on the first structural fault, but gathers the fields that are not text into
 * one error. Writing gives the same shape back, which lets fields read from a body go through the
 * checks as a document.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { parseStrictJson } from '../json/parse.ts';
import { goJsonQuote } from '../json/quote.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';
import { type IssueField, otherNames } from './template.ts';

export type FieldsDocument = {
  type: string;
  fields: IssueField[];
};

/** Reads what the author wrote: the Issue type and one Markdown text for each field. */
export const parseFieldsDocument = (bytes: Uint8Array): FieldsDocument => {
  let document: JsonValue;
  try {
    document = parseStrictJson(bytes);
  } catch (error) {
    throw new Error(`fields document is not JSON: ${messageOf(error)}`);
  }
  if (!(document instanceof JsonObject)) throw new Error('fields document is not an object');
  const type = document.value('issue_type');
  const members = document.value('fields');
  // A missing type, one that is not text and an empty one are refused alike.
  if (typeof type !== 'string' || type === '') throw new Error('fields document has no issue_type');
  if (!(members instanceof JsonObject)) throw new Error('fields document has no fields object');

  const fields: IssueField[] = [];
  const others: string[] = [];
  for (const name of members.keys) {
    const text = members.value(name);
    // An empty string is still a text and is kept as a field.
    if (typeof text === 'string') fields.push({ name, text });
    else others.push(name);
  }
  // Thrown after the loop, so the message can name the first wrong field and also take account of
  // the others.
  if (others.length > 0) {
    throw new Error(
      `field ${goJsonQuote(others[0]!)} is not text${otherNames(others)} — every field value is one Markdown ` +
        'string; write a list as "- AC-1: …\n- AC-2: …", not a JSON array or object',
    );
  }
  return { type, fields };
};

/**
 * Fields keep the order of the list. An empty list adds no line between the braces of `fields`,
 * and the last empty entry gives the text its final line break.
 */
export const writeFieldsDocument = (type: string, fields: readonly IssueField[]): string => {
  const members = fields.map(({ name, text }) => `    ${goJsonQuote(name)}: ${goJsonQuote(text)}`);
  return [
    '{',
    `  "issue_type": ${goJsonQuote(type)},`,
    '  "fields": {',
    ...(members.length > 0 ? [members.join(',\n')] : []),
    '  }',
    '}',
    '',
  ].join('\n');
};
