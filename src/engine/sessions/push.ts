import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';
import { addMessage, entryOf } from './transcript/transcript.ts';

/** Adds a message to the conversation. What the disk refuses is not in memory either. */
export function push({ store, meta, messages }: SessionState, message: ModelMessage): void {
  addMessage(messages, { ...message, id: store.append(meta.id, entryOf(message)) });
}

/** The same for a message that may hold pictures: nobody else waits while they are written. */
export async function pushInSteps(session: SessionState, message: ModelMessage): Promise<void> {
  if (!message.content.some(({ type }) => type === 'image')) return push(session, message);
  const { store, meta } = session;
  const id = await store.appendInSteps(meta.id, entryOf(message));
  addMessage(session.messages, { ...message, id });
}
