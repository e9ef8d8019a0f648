import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';
import { keptContent } from './transcript/transcript.ts';

/** Adds a message to the conversation. What the disk refuses is not in memory either. */
export function push(session: SessionState, message: ModelMessage): void {
  session.store.append(session.meta.id, { type: message.role, blocks: message.content });
  keep(session, message);
}

/** The same for a message that may hold pictures: nobody else waits while they are written. */
export async function pushInSteps(session: SessionState, message: ModelMessage): Promise<void> {
  if (!message.content.some(({ type }) => type === 'image')) return push(session, message);
  await session.store.appendInSteps(session.meta.id, { type: message.role, blocks: message.content });
  keep(session, message);
}

function keep({ messages }: SessionState, { role, content: blocks }: ModelMessage): void {
  const content = keptContent(blocks);
  if (content.length > 0) messages.push({ role, content });
}
