import { isOfTools } from '../models/refusals/fewer-images.ts';
import { withoutImages } from '../models/refusals/heed.ts';
import type { ContentBlock, ModelInfo, ModelMessage } from '../models/types.ts';
import type { SessionState } from '../sessions/state.ts';
import { countInSlices, countMessagesTokens } from './tokens.ts';

/**
 * The messages of a request: the context in front of the first prompt, the names of the files that the user has attached
 * in front of their images, and no images for a blind model.
 */
export function requestMessages(
  session: SessionState,
  model: ModelInfo | null,
  startContext = '',
): ModelMessage[] {
  const messages = session.messages.map(withNames);
  const context = session.firstMessage
    ? [session.firstMessage, startContext].filter(Boolean).join('\n\n')
    : '';
  const first = messages.findIndex(message => message.role === 'user');
  if (context !== '' && first >= 0) {
    const { content } = messages[first]!;
    messages[first] = { role: 'user', content: [{ type: 'text', text: context }, ...content] };
  }
  return model?.vision === false ? messages.map(withoutImages) : messages;
}

/** What tools have shown is named by its call. */
function withNames(message: ModelMessage): ModelMessage {
  const { content } = message;
  const isNamed = content.some(block => block.type === 'image' && block.source);
  if (!isNamed || isOfTools(message)) return message;
  const named = content.flatMap((block): ContentBlock[] => {
    if (block.type !== 'image' || !block.source) return [block];
    // It keeps its name, for the text that takes its place where a service refuses it.
    return [{ type: 'text', text: block.source }, block];
  });
  return { ...message, content: named };
}

/** What the conversation weighs: the last call's own count, and an estimate of all that came since. */
export function contextTokens(session: SessionState, model: ModelInfo | null): number {
  return (session.lastCall?.tokens ?? 0) + countMessagesTokens(estimatedMessages(session, model));
}

/** The same, without holding up anyone while much is still uncounted. */
export async function contextTokensInSlices(session: SessionState, model: ModelInfo | null): Promise<number> {
  const counted = session.lastCall?.tokens ?? 0;
  return counted + (await countInSlices(estimatedMessages(session, model)));
}

function estimatedMessages(session: SessionState, model: ModelInfo | null): ModelMessage[] {
  const { lastCall, messages } = session;
  return lastCall ? messages.slice(lastCall.from) : requestMessages(session, model);
}
