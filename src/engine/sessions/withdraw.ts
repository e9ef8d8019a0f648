import { isReceivedTask } from '../../shared/text/request-fence.ts';
import { objectiveIn } from '../goals/fence.ts';
import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';
import { dropTitle } from './title.ts';

/** What no model has read stands behind the last answer. */
export const unread = ({ messages }: SessionState): ModelMessage[] =>
  messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);

/** Takes prompts that no model has read out of the conversation: the user has them back, and may not want them sent. */
export function withdraw(session: SessionState, ids: readonly string[]): void {
  const { meta, store, auto } = session;
  const back = unread(session).filter(message => ids.includes(message.id!) && goesBack(message));
  if (back.length === 0) return;
  store.append(meta.id, { type: 'withdrawn', prompts: back.map(({ id }) => id!) });
  session.messages = session.messages.filter(message => !back.includes(message));
  for (const message of back) {
    auto.forgetPrompt(textOf(message));
    dropTitle(meta, message.content);
  }
}

const textOf = ({ content: [first] }: ModelMessage) => (first?.type === 'text' ? first.text : '');

/** A goal goes on after another message, and what other sessions have asked for is still to be done. */
function goesBack(message: ModelMessage): boolean {
  const text = textOf(message);
  return objectiveIn(text) === null && !isReceivedTask(text);
}
