import { createHash } from 'node:crypto';
import { createRequire } from 'node:module';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { breather } from '../../node/breather.ts';
import type { ContentBlock, ModelMessage } from '../models/types.ts';
import { textPieces } from './text-pieces.ts';

type Encoder = {
  countTokens(text: string, options: { allowedSpecial: 'all' }): number;
  setMergeCacheSize(entries: number): void;
};

const cachedTexts = 50_000;
/** Of the tokenizer itself, which by default keeps ten times as many words. */
const cachedWords = 10_000;
export const imageTokens = 1_600;
const messageOverhead = 4;

const load = createRequire(__filename);
let encoder: Encoder | null = null;
const textCounts = new Map<string, number>();
const messageCounts = new WeakMap<ModelMessage, number>();

/** Loads the tokenizer ahead of its first use, in two steps: together they would hold up a stream. */
export async function warmTokenizer(): Promise<void> {
  load('gpt-tokenizer/bpeRanks/o200k_base');
  await nextTurn();
  countTextTokens(loadEncoder(), 'warm');
}

function loadEncoder(): Encoder {
  if (!encoder) {
    encoder = load('gpt-tokenizer/encoding/o200k_base') as Encoder;
    encoder.setMergeCacheSize(cachedWords);
  }
  return encoder;
}

/** A count in small steps, between which whoever drives it may pause. */
type Steps = Generator<undefined, number>;

function finish(steps: Steps): number {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/** Special tokens in a text count as such. */
function countTextTokens(encoder: Encoder, text: string): number {
  return finish(textSteps(encoder, text));
}

function* textSteps(encoder: Encoder, text: string): Steps {
  let total = 0;
  for (const piece of textPieces(text)) {
    if (piece !== '') total += encoder.countTokens(ownCopy(piece), { allowedSpecial: 'all' });
    yield;
  }
  return total;
}

/** The tokenizer keeps words it has met, and a part of a text keeps that whole text in memory. */
const ownCopy = (piece: string) => Buffer.from(piece, 'utf16le').toString('utf16le');

export function countTokens(text: string): number {
  return finish(cachedSteps(text));
}

function* cachedSteps(text: string): Steps {
  if (text === '') return 0;
  const key = createHash('sha256').update(text).digest('base64');
  yield;
  const known = textCounts.get(key);
  if (known !== undefined) return known;
  const count = yield* textSteps(loadEncoder(), text);
  if (textCounts.size >= cachedTexts) textCounts.clear();
  textCounts.set(key, count);
  return count;
}

function* blockSteps(block: ContentBlock): Steps {
  switch (block.type) {
    case 'text':
      return yield* cachedSteps(block.text);
    case 'tool_use':
      return yield* cachedSteps(block.name + JSON.stringify(block.input ?? {}));
    case 'tool_result':
      return yield* cachedSteps(block.content);
    case 'image':
      return imageTokens;
    default:
      return 0;
  }
}

/** Cached by identity: a message never changes once it was counted. */
export function messageTokens(message: ModelMessage): number {
  return finish(messageSteps(message));
}

function* messageSteps(message: ModelMessage): Steps {
  const known = messageCounts.get(message);
  if (known !== undefined) return known;
  let count = messageOverhead;
  for (const block of message.content) count += yield* blockSteps(block);
  messageCounts.set(message, count);
  return count;
}

export function countMessagesTokens(messages: ModelMessage[]): number {
  return messages.reduce((sum, message) => sum + messageTokens(message), 0);
}

/**
 * The same count without holding up anyone else. Whatever was counted so is known to the functions above, which
 * answer at once then.
 */
export async function countInSlices(messages: ModelMessage[]): Promise<number> {
  const breathe = breather();
  let total = 0;
  for (const message of [...messages]) {
    const steps = messageSteps(message);
    let step = steps.next();
    while (!step.done) {
      await breathe();
      step = steps.next();
    }
    total += step.value;
  }
  return total;
}
