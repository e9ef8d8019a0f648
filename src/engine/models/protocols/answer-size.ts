import { ProviderError } from '../errors.ts';

/** Twice what the longest answers of today's models come to. */
const limit = 1_000_000;
/** What a block costs beside its text: each is stored, shown and sent again, even an empty one. */
const blockCost = 2_000;

/**
 * How much of an answer has come. A model that repeats itself without end would fill the memory that all sessions
 * share, and leave a conversation that nobody can go on with.
 */
export class AnswerSize {
  total = 0;

  /** Throws once the answer is too large. */
  add(text: string, blocks = 0): void {
    this.total += text.length + blocks * blockCost;
    if (this.total <= limit) return;
    const message = 'the answer was stopped because it grew too large; the model may be repeating itself';
    throw new ProviderError(message, { status: null, final: true });
  }
}
