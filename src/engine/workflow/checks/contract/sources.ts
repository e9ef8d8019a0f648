import { messageOf } from '../../../../shared/errors.ts';
import { parseStrictJson } from '../json/parse.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';

/** The pack, as far as the contract checks read it. */
export type ContractSources = {
  /** The pack path of the JSON Schema for each `schema_version`. */
  schemas: ReadonlyMap<string, string>;
  taxonomy: string;
  authoringRules: string;
  /** The file's bytes, or null when the pack cannot give them. */
  read: (path: string) => Uint8Array | null;
};

export const contractPackPaths: Omit<ContractSources, 'read'> = {
  schemas: new Map([
    ['1.2.0', '.agent-workflow/schemas/issue-contract-v1.2.0.schema.json'],
    ['1.3.0', '.agent-workflow/schemas/issue-contract-v1.3.0.schema.json'],
  ]),
  taxonomy: '.agent-workflow/registry/taxonomy.yaml',
  authoringRules: '.agent-workflow/rules/issue-authoring-rules.json',
};

/** Reads a pack file that has to hold one JSON object; the error begins with the file's path. */
export const readPackJsonObject = (sources: ContractSources, path: string): JsonObject => {
  const bytes = sources.read(path);
  if (!bytes) throw new Error(`${path}: file does not exist`);
  let value: JsonValue;
  try {
    value = parseStrictJson(bytes);
  } catch (error) {
    throw new Error(`${path}: ${messageOf(error)}`);
  }
  if (!(value instanceof JsonObject)) throw new Error(`${path}: not a JSON object`);
  return value;
};
