import type { ContentBlock, ModelMessage, ToolSchema } from '../../src/engine/models/types.ts';
import type { PracticeModel } from './models.ts';

/** What a request asks, in the same terms for every protocol. */
export type Question = {
  model: PracticeModel;
  system: string;
  messages: ModelMessage[];
  tools: ToolSchema[];
};

/** An answer that is an HTTP error; each protocol writes it in its own form. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
  readonly status: number;
  /** The service's own word for the failure; by default the one that belongs to the status. */
  readonly code: string | undefined;
  readonly retryAfter: number | string | undefined;

  constructor(status: number, message: string, more: { code?: string; retryAfter?: number | string } = {}) {
    super(message);
    this.status = status;
    this.code = more.code;
    this.retryAfter = more.retryAfter;
  }
}

/** A guess from the characters: four Latin letters make a token, a Korean syllable most of one. */
export function estimateTokens(text: string): number {
  const wide = text.match(/[^\0-\u024f]/g)?.length ?? 0;
  return Math.ceil((text.length - wide) / 4 + wide * 0.7);
}

const imageTokens = 1600;

function blockTokens(block: ContentBlock): number {
  switch (block.type) {
    case 'image':
      return imageTokens;
    case 'redacted_thinking':
      return estimateTokens(block.data);
    case 'tool_use':
      return estimateTokens(block.name + JSON.stringify(block.input));
    case 'tool_result':
      return estimateTokens(block.content);
    default:
      return estimateTokens(block.text);
  }
}

export function messageTokens(messages: ModelMessage[]): number {
  return messages.flatMap(message => message.content).reduce((sum, block) => sum + blockTokens(block), 0);
}

export function questionTokens({ system, tools, messages }: Question): number {
  const offered = tools.length === 0 ? 0 : estimateTokens(JSON.stringify(tools));
  return estimateTokens(system) + offered + messageTokens(messages);
}
