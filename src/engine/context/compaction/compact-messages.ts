import type { ModelMessage } from '../../models/types.ts';
import { countInSlices } from '../tokens.ts';
import { clearOldToolResults } from './old-results.ts';
import { fitInto, type SummaryCall, summarizeMessages } from './summary.ts';

/** Clearing old results must bring a full conversation this far below its limit, or the next turn would compact again. */
const clearedShare = 0.9;

/** Stage 1 cleared old tool results; stage 2 made a summary, or shortened a first message that has no room. */
export type CompactionOutcome = { messages: ModelMessage[]; stage: 1 | 2 };

export type CompactionOptions = {
  /** The size at which a summary is made: 1 always, 0 never. */
  limit: number;
  /** What the user wants of the summary; it is always made then. */
  instruction?: string | null;
  call: SummaryCall;
  /** The size as the model's service counted it, where that is more than the messages alone. */
  reported?: number;
  /** The size that the model can take; 0 when it is unknown. */
  room?: number;
};

/** Makes a conversation smaller. Null for an empty one; fails when it cannot be summarized. */
export async function compactMessages(
  messages: ModelMessage[],
  { limit, instruction, call, reported = 0, room = limit > 1 ? limit : 0 }: CompactionOptions,
): Promise<CompactionOutcome | null> {
  if (messages.length === 0) return null;
  const wish = instruction?.trim();
  if (wish)
    return { messages: await summarizeMessages(messages, { call, room, instruction: wish }), stage: 2 };

  const before = await countInSlices(messages);
  const cleared = clearOldToolResults(messages);
  const counted = await countInSlices(cleared);
  const size = reported > before ? (reported * counted) / before : counted;
  const wasFull = Math.max(before, reported) >= limit;
  if (limit === 0 || size < (wasFull ? clearedShare * limit : limit)) return { messages: cleared, stage: 1 };
  if (messages.length <= 2 && (room === 0 || counted < room)) {
    throw new Error('the conversation is too short to summarize');
  }
  // Before the first message there is nothing to tell of.
  if (messages.length === 1) return { messages: await fitInto(messages, room), stage: 2 };
  // The whole one: what was cleared is what the summary has to tell.
  return { messages: await summarizeMessages(messages, { call, room }), stage: 2 };
}
