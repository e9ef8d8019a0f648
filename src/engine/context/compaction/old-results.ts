import type { ContentBlock, ModelMessage, ToolResultBlock } from '../../models/types.ts';
import { trimLongStrings } from './shorten.ts';

const compactedMarker = '[tool output removed by compaction]';
/** Not every protocol says by itself that a call was refused or has failed. */
const compactedErrorMarker = '[tool error removed by compaction]';
const keptResults = 4;

/**
 * Empties all tool results but the newest, and shortens the inputs of their calls; the images of an answer's calls go
 * with the last of its results. Results that the model has not answered yet stay: it would only ask for them again. What
 * needs no change is returned as it was given.
 */
export function clearOldToolResults(messages: ModelMessage[]): ModelMessage[] {
  const unseen = messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);
  const kept = Math.max(keptResults, unseen.flatMap(toolResults).length);
  const old = new Set(messages.flatMap(toolResults).slice(0, -kept));
  const cleared = messages.map((message, index): ModelMessage => {
    // Ids may repeat in a long conversation: a call belongs to the result in the message after it.
    const answers = message.role === 'assistant' ? toolResults(messages[index + 1]) : [];
    const results = toolResults(message);
    const isOld = results.length > 0 && results.every(result => old.has(result));
    const content = message.content.flatMap((block): ContentBlock | [] => {
      if (block.type === 'image' && isOld) return [];
      if (block.type === 'tool_result' && old.has(block)) {
        const marker = block.is_error ? compactedErrorMarker : compactedMarker;
        return block.content === marker ? block : { ...block, content: marker };
      }
      if (block.type !== 'tool_use') return block;
      const at = answers.findIndex(answer => answer.tool_use_id === block.id);
      const [answer] = at < 0 ? [] : answers.splice(at, 1);
      if (!answer || !old.has(answer)) return block;
      const input = trimLongStrings(block.input);
      return input === block.input ? block : { ...block, input };
    });
    return message.content.some((block, at) => block !== content[at]) ? { ...message, content } : message;
  });
  return cleared.some((message, index) => message !== messages[index]) ? cleared : messages;
}

function toolResults(message: ModelMessage | undefined): ToolResultBlock[] {
  return message?.content.filter(block => block.type === 'tool_result') ?? [];
}
