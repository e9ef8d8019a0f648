import type { JsonNumber, JsonValue } from '../json/value.ts';

export const typeNames = ['null', 'boolean', 'object', 'array', 'number', 'string', 'integer'] as const;
export type TypeName = (typeof typeNames)[number];

/** The compiled value of each keyword that a schema can assert. */
export type Assertions = {
  type: TypeName[];
  enum: JsonValue[];
  const: JsonValue;
  required: string[];
  properties: Map<string, SchemaNode>;
  additionalProperties: SchemaNode;
  items: SchemaNode;
  minItems: number;
  maxItems: number;
  uniqueItems: boolean;
  minLength: number;
  maxLength: number;
  pattern: { source: string; expression: RegExp };
  minimum: JsonNumber;
  maximum: JsonNumber;
  allOf: SchemaNode[];
  anyOf: SchemaNode[];
  oneOf: SchemaNode[];
  not: SchemaNode;
  if: SchemaNode;
  then: SchemaNode;
  else: SchemaNode;
};

export type AssertionKeyword = keyof Assertions;

/** A compiled schema: true and false, or its assertions in the order in which they were written. */
export type SchemaNode = boolean | Map<AssertionKeyword, Assertions[AssertionKeyword]>;
