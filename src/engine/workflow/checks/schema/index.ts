import type { JsonValue } from '../json/value.ts';
import { compileSchemaNode } from './compile.ts';
import { FoundViolations, type SchemaFinding } from './findings.ts';
import type { SchemaNode } from './node.ts';
import { validateNode } from './validate.ts';

/** Nobody reads further, and a document can hold hundreds of thousands of faults. */
export const mostSchemaFindings = 100;

/** A JSON Schema (draft 2020-12, in part), ready to judge values. */
export class CompiledSchema {
  private readonly root: SchemaNode;

  constructor(root: SchemaNode) {
    this.root = root;
  }

  /** What is wrong with the value, by place; nothing when it is valid. Ends after `mostSchemaFindings`. */
  validate(value: JsonValue): SchemaFinding[] {
    const found = new FoundViolations(mostSchemaFindings);
    validateNode(this.root, value, [], found);
    return found.sorted();
  }

  valid(value: JsonValue): boolean {
    const found = new FoundViolations(1);
    validateNode(this.root, value, [], found);
    return !found.any;
  }
}

/** Fails with `UnsupportedSchemaKeywordError` or `InvalidSchemaError` at the schema's first fault. */
export const compileSchema = (schema: JsonValue): CompiledSchema =>
  new CompiledSchema(compileSchemaNode(schema, '#'));
