import type { ToolSchema } from '../models/types.ts';
import type { ToolDefinition } from './types.ts';

/** What the model is offered of a run's tools: all but the hidden ones, in their order. */
export function offeredToolSchemas(tools: ToolDefinition[], hides: (name: string) => boolean): ToolSchema[] {
  return tools
    .filter(tool => !hides(tool.name))
    .map(({ name, description, parameters }) => ({ name, description, parameters }));
}
