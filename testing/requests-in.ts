import { takenIn } from '../src/engine/dispatch/old-prompts.ts';

/** How the requests in a prompt are to be answered, as a model reads it there. */
export const requestsIn = (prompt: string) =>
  takenIn(prompt).map(({ id, hop, answer: { input } }) => ({
    requestId: id,
    to: input.to as { [key: string]: unknown },
    ...(input.extensions ? { hop } : {}),
  }));
