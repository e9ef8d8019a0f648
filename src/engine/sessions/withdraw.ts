import type { Unasked } from '../../shared/messages/fields.ts';
import { isReceivedTask } from '../../shared/text/request-fence.ts';
import { objectiveIn } from '../goals/fence.ts';
import type { ModelMessage } from '../models/types.ts';
import type { SessionState } from './state.ts';
import { dropTitle } from './title.ts';
import type { TranscriptRecord } from './transcript/records.ts';

/** What no model has read stands behind the last answer. */
export const unread = ({ messages }: { messages: readonly ModelMessage[] }): ModelMessage[] =>
  messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);

/** Takes prompts that no model has read out of the conversation: the user has them back, and may not want them sent. */
export function withdraw(session: SessionState, ids: readonly string[]): void {
  const back = unread(session).filter(message => ids.includes(message.id!) && goesBack(message));
  takeOut(session, back);
  for (const message of back) {
    session.auto.forgetPrompt(message.id!);
    dropTitle(session.meta, message.content);
  }
}

/**
 * The uuids of prompts that no service has read, and that the user has back. Of the `left` ones, which he has since the
 * program ended, no record says so yet.
 */
export function neverRead(records: readonly TranscriptRecord[], left: readonly string[]): Set<string> {
  const back = new Set(left);
  let waiting: Extract<TranscriptRecord, { type: 'user' }>[] = [];
  for (const record of records) {
    if (record.type === 'user') waiting.push(record);
    else if (record.type === 'withdrawn') {
      for (const { uuid, blocks } of waiting)
        if (record.prompts.includes(uuid) && goesBack({ role: 'user', content: blocks })) back.add(uuid);
    } else if (record.type === 'assistant' || (record.type === 'result' && !record.result?.unsent))
      waiting = [];
  }
  return back;
}

/**
 * What the program gives again, since no model has read it, takes the place of what stands there: a request, a goal, the
 * last round of a loop. What the user writes again is read again.
 */
export function makeWay(session: SessionState, prompt: string, unasked?: Unasked | null): void {
  const waiting = unread(session);
  const isAgain = (message: ModelMessage) =>
    goesBack(message)
      ? unasked === 'loop' && message === waiting.at(-1) && textOf(message) === prompt
      : prompt.includes(textOf(message));
  takeOut(session, waiting.filter(isAgain));
}

function takeOut(session: SessionState, gone: readonly ModelMessage[]): void {
  if (gone.length === 0) return;
  session.store.append(session.meta.id, { type: 'withdrawn', prompts: gone.map(({ id }) => id!) });
  session.messages = session.messages.filter(message => !gone.includes(message));
}

const textOf = ({ content: [first] }: ModelMessage) => (first?.type === 'text' ? first.text : '');

/** A goal goes on after another message, and what other sessions have asked for is still to be done. */
function goesBack(message: ModelMessage): boolean {
  const text = textOf(message);
  return objectiveIn(text) === null && !isReceivedTask(text);
}
