import type { Effort, ReasoningSetting } from './types.ts';

type Reasoning = ReasoningSetting | undefined;

/** For a question beside the conversation: it only hears that the user wants no thinking. */
export const unlessOff = ({
  reasoning,
}: {
  reasoning: ReasoningSetting;
}): { reasoning?: ReasoningSetting } => (reasoning.off ? { reasoning } : {});

/** Undefined here and below: the provider decides, and nothing is sent. */
export function ollamaThinkValue(setting: Reasoning): false | Effort | undefined {
  return setting?.off ? false : (setting?.effort ?? undefined);
}

export function openAiReasoningEffort(setting: Reasoning): 'none' | Effort | undefined {
  return setting?.off ? 'none' : (setting?.effort ?? undefined);
}

/** This program cannot turn thinking off: "low" is the least it takes. */
export const claudeCliEffort = (setting: Reasoning): Effort | null =>
  setting?.off ? 'low' : (setting?.effort ?? null);

export const wrapperEffort = (setting: Reasoning): 'none' | Effort | null =>
  openAiReasoningEffort(setting) ?? null;
