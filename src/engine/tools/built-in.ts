/*
 * Puts together the built-in tools, and turns a list of tools into the schemas that a model gets.
 * The `shell` part of the options goes to the PowerShell tool, and what remains of them to the web
 * fetch tool.
 */
import type { ToolSchema } from '../models/types.ts';
import { editTool } from './files/edit.ts';
import { readTool } from './files/read.ts';
import { writeTool } from './files/write.ts';
import { globTool } from './search/glob.ts';
import { grepTool } from './search/grep.ts';
import { powerShellTool, type ShellOptions } from './shell/powershell.ts';
import type { BuiltInTool, ToolDefinition } from './types.ts';
import { type WebFetchOptions, webFetchTool } from './web/fetch-tool.ts';

export type BuiltInToolOptions = WebFetchOptions & { shell?: ShellOptions };

/** In the order in which models are offered them. */
export function builtInTools({ shell, ...web }: BuiltInToolOptions = {}): BuiltInTool[] {
  return [readTool, writeTool, editTool, powerShellTool(shell), globTool, grepTool, webFetchTool(web)];
}

export function offeredToolSchemas(
  tools: readonly ToolDefinition[],
  hides: (name: string) => boolean,
): ToolSchema[] {
  // The order is kept. Three fields are copied by name, so that `run`, `precheck` and `summary`
  // stay behind.
  return tools
    .filter(tool => !hides(tool.name))
    .map(({ name, description, parameters }) => ({ name, description, parameters }));
}
