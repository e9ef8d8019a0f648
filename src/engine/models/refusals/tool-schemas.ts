/*
 * Rewrites the parameter schemas of tools into a stricter form and translates argument names
 * between the two. `sentSchema` fills in missing members, renames top-level properties that are
 * not plain, and remembers the result per schema object. `sentTools` and `PropertyNames` both read
 * that result, so the names a model is shown are those that its calls are translated from. `out`
 * is for messages on their way to the service, `back` for the blocks that it answers with.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import type { ContentBlock, ModelMessage, ToolSchema } from '../types.ts';

// Tool servers write schemas that some services refuse, and with them every request.

type Sent = {
  parameters: PlainRecord;
  /** Names of properties that had to be changed: as they are sent, with the tool's own. */
  names: Map<string, string>;
};

const plainName = /^[a-zA-Z0-9_.-]{1,64}$/;
/**
 * Keyed by the object itself: a schema that is changed in place after its first use is still sent
 * as it was then.
 */
const known = new WeakMap<PlainRecord, Sent>();

function sentSchema(parameters: PlainRecord): Sent {
  let sent = known.get(parameters);
  if (!sent) {
    // The default type stands first, so that the schema's own type wins. An empty schema becomes
    // `type: 'object'` here and gets its empty `properties` in `withPlainNames`.
    sent = withPlainNames({ type: 'object', ...whole(parameters) });
    known.set(parameters, sent);
  }
  return sent;
}

/** Every object says what it holds, and every list. */
function whole(schema: PlainRecord): PlainRecord {
  // A type may be one name or a list: `['object', 'null']` counts as an object too.
  const is = (type: string) => [schema.type].flat().includes(type);
  return {
    ...Object.fromEntries(Object.entries(schema).map(([key, value]) => [key, wholeMember(key, value)])),
    ...(is('object') && !isRecord(schema.properties) ? { properties: {} } : {}),
    ...(is('array') && schema.items === undefined ? { items: {} } : {}),
  };
}

/**
 * Below these keys stand free names, each with a schema. A property that happens to be called
 * `items` is thus taken for a name, not for the keyword.
 */
const holdsSchemas = new Set(['properties', '$defs', 'definitions', 'patternProperties']);
const isSchema = new Set(['items', 'additionalProperties', 'anyOf', 'oneOf', 'allOf', 'prefixItems', 'not']);

function wholeMember(key: string, value: unknown): unknown {
  if (holdsSchemas.has(key) && isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([name, schema]) => [name, isRecord(schema) ? whole(schema) : schema]),
    );
  }
  // Values such as `default` and `enum` are data. They may look like a schema and still have to
  // stay as written.
  if (!isSchema.has(key)) return value;
  if (Array.isArray(value)) return value.map(schema => (isRecord(schema) ? whole(schema) : schema));
  return isRecord(value) ? whole(value) : value;
}

/**
 * Renames the top level alone, which is also as deep as `PropertyNames` translates the input of a
 * call.
 */
function withPlainNames(schema: PlainRecord): Sent {
  const properties = isRecord(schema.properties) ? schema.properties : {};
  const own = Object.keys(properties);
  const names = new Map<string, string>();
  // Plain names are reserved before any is made up: with `a b` and `a_b` in one schema, `a_b`
  // stays and `a b` is sent as `a_b_2`.
  const taken = new Set(own.filter(name => plainName.test(name)));
  const sentNames = own.map(name => {
    if (plainName.test(name)) return name;
    // The cut at 60 leaves room below the limit of 64 for an ending such as `_2` or `_999`. An
    // empty name becomes `_`.
    const plain = name.replace(/[^a-zA-Z0-9_.-]/g, '_').slice(0, 60) || '_';
    let sent = plain;
    for (let number = 2; taken.has(sent); number += 1) sent = `${plain}_${number}`;
    taken.add(sent);
    names.set(sent, name);
    return sent;
  });
  if (names.size === 0) return { parameters: { ...schema, properties }, names };
  // A required name that is not among the properties has index -1, finds nothing in `sentNames`
  // and stays as it is.
  const required = Array.isArray(schema.required)
    ? { required: schema.required.map(name => sentNames[own.indexOf(name)] ?? name) }
    : {};
  const renamed = Object.fromEntries(own.map((name, at) => [sentNames[at], properties[name]]));
  return { parameters: { ...schema, properties: renamed, ...required }, names };
}

/** The tools as every service takes them. */
export const sentTools = (tools: ToolSchema[]): ToolSchema[] =>
  tools.map(tool => ({ ...tool, parameters: sentSchema(tool.parameters).parameters }));

/** Earlier calls as the model knows them, and its answer as the tools do. */
export class PropertyNames {
  /**
   * By tool, from the sent name to the tool's own. Tools without a changed name are left out, so
   * an empty map means that there is nothing to translate.
   */
  private readonly names = new Map<string, Map<string, string>>();

  constructor(tools: ToolSchema[]) {
    for (const { name, parameters } of tools) {
      const { names } = sentSchema(parameters);
      if (names.size > 0) this.names.set(name, names);
    }
  }

  out(messages: ModelMessage[]): ModelMessage[] {
    if (this.names.size === 0) return messages;
    return messages.map(({ role, content }) => ({
      role,
      content: this.renamed(content, names => new Map([...names].map(([sent, own]) => [own, sent]))),
    }));
  }

  back(blocks: ContentBlock[]): ContentBlock[] {
    return this.names.size === 0 ? blocks : this.renamed(blocks, names => names);
  }

  private renamed(
    blocks: ContentBlock[],
    way: (names: Map<string, string>) => Map<string, string>,
  ): ContentBlock[] {
    return blocks.map(block => {
      const names = block.type === 'tool_use' && this.names.get(block.name);
      // Blocks other than calls, and calls of tools without changed names, pass through as the
      // same object.
      if (!names || !isRecord(block.input)) return block;
      const to = way(names);
      const input = Object.entries(block.input).map(([name, value]) => [to.get(name) ?? name, value]);
      return { ...block, input: Object.fromEntries(input) };
    });
  }
}
