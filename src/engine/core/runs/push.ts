import type { ModelMessage } from '../../models/types.ts';
import type { SessionState } from '../sessions/state.ts';

/** Adds a message to the conversation, in memory and on disk. */
export function push(session: SessionState, message: ModelMessage): void {
  session.messages.push(message);
  session.store.append(session.meta.id, { type: message.role, blocks: message.content });
}
