import { promptTitle } from '../../shared/text/request-fence.ts';
import { withoutInstruction } from '../../shared/workflow/prompt.ts';
import { objectiveIn } from '../goals/fence.ts';
import type { ContentBlock } from '../models/types.ts';
import type { SessionMeta } from './transcript/records.ts';

const titleLimit = 80;

/** Nobody but the user has read the prompt: the next one names the session. */
export function dropTitle(meta: SessionMeta, blocks: readonly ContentBlock[]): void {
  const [first] = blocks;
  if (first?.type === 'text' && meta.title === titleFrom(first.text)) delete meta.title;
}

/** What a session is called after its first prompt. Never ends with half an emoji. */
export const titleFrom = (prompt: string): string =>
  (objectiveIn(prompt) ?? promptTitle(withoutInstruction(prompt)))
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, titleLimit)
    .replace(/[\ud800-\udbff]$/, '');
