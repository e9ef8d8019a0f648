import { createHash } from 'node:crypto';

const longestToolName = 64;

/**
 * Every character that a model's service refuses in a tool's name becomes "_". Some refuse longer names too, and
 * with them the whole request: those end in a mark of their own.
 */
export function mcpToolName(server: string, tool: string): string {
  const plain = (name: string) => name.replace(/[^A-Za-z0-9_-]/g, '_');
  const name = `mcp__${plain(server)}__${plain(tool)}`;
  if (name.length <= longestToolName) return name;
  const mark = createHash('sha256').update(`${server}\n${tool}`).digest('hex').slice(0, 8);
  return `${name.slice(0, longestToolName - mark.length - 1)}_${mark}`;
}
