import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';
import { keptContent } from './transcript/transcript.ts';

/** Adds a message to the conversation. What the disk refuses is not in memory either. */
export function push(session: SessionState, message: ModelMessage): void {
  session.store.append(session.meta.id, { type: message.role, blocks: message.content });
  const content = keptContent(message.content);
  if (content.length > 0) session.messages.push({ role: message.role, content });
}
