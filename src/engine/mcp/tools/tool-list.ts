import { isRecord, isShallow, type PlainRecord } from '../../../shared/checks.ts';
import { firstCodePoints } from '../../../shared/text/code-points.ts';
import { usableInputSchema } from './input-schema.ts';

const nameLimit = 200;
const descriptionLimit = 10_000;
const schemaLimit = 50_000;
const listLimit = 300_000;

export type McpToolInfo = { name: string; description: string; inputSchema: PlainRecord };

/**
 * The tools a server offers. They go to the model with every request, so one server may only take so much of
 * it: what does not fit is left out and counted.
 */
export class McpToolList {
  readonly tools: McpToolInfo[] = [];
  leftOut = 0;
  private size = 0;

  add(page: unknown): void {
    for (const item of Array.isArray(page) ? page : []) {
      if (!isRecord(item) || typeof item.name !== 'string' || item.name === '') continue;
      const tool = this.full ? null : readTool(item.name, item);
      const size = tool ? tool.description.length + JSON.stringify(tool.inputSchema).length : 0;
      if (tool && this.size + size <= listLimit) this.tools.push(tool);
      else this.leftOut += 1;
      this.size += size;
    }
  }

  /** Further pages would only be left out. */
  get full(): boolean {
    return this.size > listLimit;
  }
}

/** Null for one that no model can be told of. */
function readTool(name: string, { description, inputSchema }: PlainRecord): McpToolInfo | null {
  if (name.length > nameLimit || !isShallow(inputSchema)) return null;
  if ((JSON.stringify(inputSchema) ?? '').length > schemaLimit) return null;
  const { schema, rules } = usableInputSchema(inputSchema);
  const own = typeof description === 'string' ? firstCodePoints(description, descriptionLimit) : '';
  const more = rules ? `The input must also match this JSON Schema: ${JSON.stringify(rules)}` : '';
  return { name, description: [own, more].filter(Boolean).join('\n'), inputSchema: schema };
}
