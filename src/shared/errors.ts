import type { ImageErrorCode } from './messages/fields.ts';

/**
 * An expected failure of a tool: its message is, word for word, what the model reads as the result. One that passes on
 * another error names it as its `cause`: the log tells where the program itself has failed.
 */
export class ToolError extends Error {
  override readonly name = 'ToolError';
}

/** An image that could not be read or prepared; its message is the tool result, like a `ToolError`'s. */
export class ImageFailure extends Error {
  override readonly name = 'ImageFailure';
  readonly problem: ImageErrorCode;

  constructor(problem: ImageErrorCode, message: string) {
    super(message);
    this.problem = problem;
  }
}

/** What an error says, whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
