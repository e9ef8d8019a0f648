import type { ContentBlock, ModelCallOptions, ModelUsage, ToolSchema } from '../../types.ts';

/** The engine's answer to a tool call that the program waits for. */
export type ToolAnswer = { id: string; content: string; isError: boolean };

export const interruptedAnswer = { content: 'interrupted by the user', isError: true };

export type CliTurn = { blocks: ContentBlock[]; usage: ModelUsage };
export type TurnOptions = Pick<ModelCallOptions, 'onText' | 'onThinking'>;

/** One conversation with a coding program, which stays between the model's calls. */
export type CliSession = {
  /** It was killed, or its program has ended. */
  readonly dead: boolean;
  /** The program does not read what it was sent last. */
  readonly writing: boolean;
  /** Ends it for good, with its program and its folder. Settles when nothing of them is left. */
  kill(): Promise<void>;
  /** Whether it was started with these tools. */
  sameTools(tools: readonly ToolSchema[]): boolean;
  /** A message of the user, with which a new turn begins. */
  sendText(text: string): void;
  /** The results of the calls that the last turn has stopped at. The same turn goes on. */
  answer(answers: readonly ToolAnswer[]): void;
  /** Stops the turn; settles when the program confirms it. */
  interrupt(): Promise<void>;
  /** Reads until the turn ends or stops at tool calls. Fails with `CliInterrupted` when the signal fires. */
  turn(options: TurnOptions, signal: AbortSignal): Promise<CliTurn>;
};
