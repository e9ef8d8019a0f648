import type { PlainRecord } from './checks.ts';

type ToolActs =
  /** `file` is the argument that names the file or folder, `otherwise` what is meant when it is left out. */
  | { does: 'reads files' | 'writes files'; file: 'file_path' | 'path'; otherwise?: string }
  /** The one in `command`, which must be of the language that PowerShell takes: rules read it as such. */
  | { does: 'runs commands' }
  /** The page at `url`. */
  | { does: 'fetches' };

/** What each built-in tool does. Permissions, previews and memory go by this, not by the tools' names. */
const toolActs = {
  Read: { does: 'reads files', file: 'file_path' },
  Write: { does: 'writes files', file: 'file_path' },
  Edit: { does: 'writes files', file: 'file_path' },
  PowerShell: { does: 'runs commands' },
  Glob: { does: 'reads files', file: 'path', otherwise: '.' },
  Grep: { does: 'reads files', file: 'path', otherwise: '.' },
  WebFetch: { does: 'fetches' },
} satisfies { [tool: string]: ToolActs };

export type BuiltInToolName = keyof typeof toolActs;
export type ToolAct = ToolActs['does'];

function actsOf(tool: string): ToolActs | null {
  return Object.hasOwn(toolActs, tool) ? toolActs[tool as BuiltInToolName] : null;
}

/** False for every tool that is not built in. */
export const toolDoes = (tool: string, act: ToolAct): boolean => actsOf(tool)?.does === act;

/** The file or folder that a call reads or writes, as the call names it. */
export function calledPath(tool: string, input: PlainRecord): string | null {
  const acts = actsOf(tool);
  if (!acts || !('file' in acts)) return null;
  const path = input[acts.file];
  return typeof path === 'string' && path !== '' ? path : (acts.otherwise ?? null);
}

/** The file that a call writes. */
export const writtenPath = (tool: string, input: PlainRecord): string | null =>
  toolDoes(tool, 'writes files') ? calledPath(tool, input) : null;
