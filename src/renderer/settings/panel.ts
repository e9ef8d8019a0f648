import type { PageOutput } from '../../shared/messages/engine-outputs.ts';

/** One tab of the settings. It is made once, with the element it draws into, and keeps its own last view. */
export type SettingsPanel = {
  /** The tab was chosen: asks the engine anew. The answer comes as an output. */
  refresh(): void;
  /** Hears every output that reaches the page, and draws its own. */
  onOutput?(output: PageOutput): void;
};
