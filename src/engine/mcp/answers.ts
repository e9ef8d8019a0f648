/*
 * Ties the names of MCP requests to calls of the given services, handing over just the field each
 * one needs.
 */
import type { Answers } from '../answers.ts';
import type { McpServices } from './services.ts';

export const mcpAnswers = (
  mcp: McpServices,
): Answers<`mcp.${'get' | 'add' | 'remove' | 'reconnect'}` | 'connection.retry'> => ({
  'mcp.get': () => mcp.send(),
  'mcp.add': ({ form }) => mcp.add(form),
  'mcp.remove': ({ name }) => mcp.remove(name),
  'mcp.reconnect': () => void mcp.start(),
  'connection.retry': () => mcp.kick(),
});
