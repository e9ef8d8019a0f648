import type { RunPart } from '../../runs/parts.ts';
import { newSearchBudget } from './search-config.ts';
import { webSearchTool } from './search-tool.ts';
import type { WebSearch } from './web-search.ts';

export const webSearchPart = (webSearch: WebSearch): RunPart => ({
  tools: (_folder, run) => {
    // Old calls have a summary also for who has signed out since.
    if (!run) return [webSearchTool('', newSearchBudget())];
    const tool = webSearch.tool(run.session.meta.id, run.model.id, run.settings.webSearch);
    return tool ? [tool] : [];
  },
});
