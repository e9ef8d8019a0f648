import { isReceivedTask } from '../../shared/text/request-fence.ts';
import { objectiveIn } from '../goals/fence.ts';
import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';
import { dropTitle } from './title.ts';

/** Takes prompts that reached no model out of the conversation: the user has them back, and may not want them sent. */
export function withdraw(session: SessionState, ids: readonly string[]): void {
  const { meta, store, auto, unanswered, unsent } = session;
  const prompts = ids.flatMap(id => unanswered.get(id) ?? []).filter(({ message }) => goesBack(message));
  if (session.running || prompts.length === 0) return;
  store.append(meta.id, { type: 'withdrawn', prompts: prompts.map(({ uuid }) => uuid) });
  session.messages = session.messages.filter(message => !prompts.some(prompt => prompt.message === message));
  for (const { message } of prompts) {
    auto.forgetPrompt(textOf(message));
    dropTitle(meta, message.content);
  }
  for (const id of ids) unanswered.delete(id);
  if (unsent && ids.includes(unsent.id)) session.unsent = null;
}

const textOf = ({ content: [first] }: ModelMessage) => (first?.type === 'text' ? first.text : '');

/** A goal goes on after another message, and what other sessions have asked for is still to be done. */
export function goesBack(message: ModelMessage): boolean {
  const text = textOf(message);
  return objectiveIn(text) === null && !isReceivedTask(text);
}
