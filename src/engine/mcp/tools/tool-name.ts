import { createHash } from 'node:crypto';

const longestToolName = 64;
const markLength = 8;
const keptLength = longestToolName - markLength - 1;
const plain = (name: string) => name.replace(/[^A-Za-z0-9_-]/g, '_');

/**
 * Every character that a model's service refuses in a tool's name becomes "_". Some refuse longer names too, and
 * with them the whole request: those end in a mark of their own.
 */
export function mcpToolName(server: string, tool: string): string {
  const name = `mcp__${plain(server)}__${plain(tool)}`;
  if (name.length <= longestToolName) return name;
  const mark = createHash('sha256').update(`${server}\n${tool}`).digest('hex').slice(0, markLength);
  return `${name.slice(0, keptLength)}_${mark}`;
}

/** Whether a tool would bear this name if it were one of the server's. */
export const isNamedFor = (server: string, tool: string): boolean =>
  tool.startsWith(`mcp__${plain(server)}__`.slice(0, keptLength));
