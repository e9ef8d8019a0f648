import { withoutImages } from '../models/refusals/heed.ts';
import type { ModelInfo, ModelMessage } from '../models/types.ts';
import type { SessionState } from '../sessions/state.ts';
import { countInSlices, countMessagesTokens } from './tokens.ts';

/** The messages of a request: the context in front of the first prompt, no images for a blind model. */
export function requestMessages(
  session: SessionState,
  model: ModelInfo | null,
  startContext = '',
): ModelMessage[] {
  const messages = [...session.messages];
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
