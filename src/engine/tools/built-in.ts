import type { ToolSchema } from '../models/types.ts';
import { editTool } from './edit.ts';
import { globTool } from './glob.ts';
import { grepTool } from './grep.ts';
import { powerShellTool, type ShellOptions } from './powershell.ts';
import { readTool } from './read.ts';
import type { ToolDefinition } from './types.ts';
import { type WebFetchOptions, webFetchTool } from './web/fetch-tool.ts';
import { writeTool } from './write.ts';

export type BuiltInToolOptions = WebFetchOptions & { shell?: ShellOptions };

/** In the order in which models are offered them. */
export function builtInTools({ shell, ...web }: BuiltInToolOptions = {}): ToolDefinition[] {
  return [readTool, writeTool, editTool, powerShellTool(shell), globTool, grepTool, webFetchTool(web)];
}

export function offeredToolSchemas(
  tools: readonly ToolDefinition[],
  hides: (name: string) => boolean,
): ToolSchema[] {
  return tools
    .filter(tool => !hides(tool.name))
    .map(({ name, description, parameters }) => ({ name, description, parameters }));
}
