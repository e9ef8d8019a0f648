import { dispatchDownHint } from '../context/prompts.ts';
import type { DispatchHeaders } from '../dispatch/headers.ts';
import type { RunPart } from '../runs/parts.ts';
import type { McpServices } from './services.ts';

/** The tools of the folder's MCP servers, as they come and go. */
export const mcpPart = (mcp: McpServices, headers: DispatchHeaders): RunPart => ({
  tools: folder => mcp.tools(folder),
  join: run => {
    const { id, cwd } = run.session.meta;
    headers.bind(id);
    mcp.refreshProject(cwd);
    let withoutHint: string | null = null;
    return {
      beforePrompt: () => {
        const down = mcp.dispatchDown();
        if (down) {
          withoutHint = run.startContext;
          run.startContext = [withoutHint, dispatchDownHint(down)].filter(Boolean).join('\n\n');
        }
        mcp.watch();
        mcp.retryProject(cwd);
        // Not within a run: what they load may be what the agent has just written.
        mcp.restartPrograms(cwd);
      },
      // The tools that come with the connection have the conversation read anew. Left until the next run, the hint would
      // do so once more.
      beforeTurn: () => {
        if (withoutHint !== null && !mcp.dispatchDown()) run.startContext = withoutHint;
        return null;
      },
    };
  },
});
