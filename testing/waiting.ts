import type { WaitingPrompt } from '../src/shared/messages/fields.ts';

/** A prompt that waits in a run. The same text has the same id. */
export const waiting = (text: string, unasked: WaitingPrompt['unasked'] = null): WaitingPrompt => ({
  id: [...new TextEncoder().encode(text)]
    .map(byte => byte.toString(36))
    .join('')
    .slice(-64),
  text,
  unasked,
});
