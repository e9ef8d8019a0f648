import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';

/** Adds a message to the conversation. What the disk refuses is not in memory either. */
export function push(session: SessionState, message: ModelMessage): void {
  session.store.append(session.meta.id, { type: message.role, blocks: message.content });
  // Unsigned thinking goes back to no model, and an answer of nothing else would be an empty one there.
  const content = message.content.filter(block => block.type !== 'thinking' || block.signature);
  if (content.length > 0) session.messages.push({ role: message.role, content });
}
