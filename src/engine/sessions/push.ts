import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';
import { keptContent } from './transcript/transcript.ts';

/**
 * Adds a message to the conversation. What the disk refuses is not in memory either. Prompts come with the id of the
 * request that brought them: until a model has answered, the page may take them back.
 */
export function push(session: SessionState, message: ModelMessage, requestId?: string): void {
  const { store, meta } = session;
  const uuid = store.append(meta.id, { type: message.role, blocks: message.content });
  keep(session, message, uuid, requestId);
}

/** The same for a message that may hold pictures: nobody else waits while they are written. */
export async function pushInSteps(
  session: SessionState,
  message: ModelMessage,
  requestId?: string,
): Promise<void> {
  if (!message.content.some(({ type }) => type === 'image')) return push(session, message, requestId);
  const { store, meta } = session;
  const uuid = await store.appendInSteps(meta.id, { type: message.role, blocks: message.content });
  keep(session, message, uuid, requestId);
}

function keep(
  { messages, unanswered }: SessionState,
  { role, content: blocks }: ModelMessage,
  uuid: string,
  requestId?: string,
): void {
  const message = { role, content: keptContent(blocks) };
  if (message.content.length > 0) messages.push(message);
  if (role === 'assistant') unanswered.clear();
  if (requestId) unanswered.set(requestId, [...(unanswered.get(requestId) ?? []), { uuid, message }]);
}
