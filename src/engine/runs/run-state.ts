import type { WaitingPrompt } from '../../shared/messages/fields.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { RunHints } from '../context/run-hints.ts';
import type { HookRunner } from '../hooks/runner.ts';
import type { ModelInfo } from '../models/types.ts';
import { addTokens, type TokenCounts } from '../models/usage.ts';
import type { PermissionChecker } from '../permissions/checker.ts';
import type { SessionState } from '../sessions/state.ts';
import type { EngineSettings } from '../settings/engine-settings.ts';
import type { ToolDefinition } from '../tools/types.ts';
import type { JoinedParts } from './parts.ts';

/** What a run has used. */
export type RunCosts = {
  usage: TokenCounts;
  /** USD, from the model's prices. */
  cost: number;
  /** USD, as the back-end itself reported it. */
  reported: number;
};

/** One run: a prompt on its way to its last answer. Lives as long as the run. */
export type RunState = RunCosts & {
  id: string;
  /** Reading of the monotonic clock at the start. */
  started: number;
  session: SessionState;
  abort: AbortController;
  /** Of the latest streamed model call; 0 after a compaction. */
  lastCallTokens: number;
  turn: number;
  model: ModelInfo;
  settings: EngineSettings;
  hooks: HookRunner;
  /** All that takes part beside the model and its tools. */
  parts: JoinedParts;
  /** Set for a run that no page shows: it hears the events, and nobody can answer a question. */
  listener: ((event: RunEvent) => void) | null;
  /** Prompts that go into the conversation at the next turn. */
  queue: WaitingPrompt[];
  /** The ids of those that stand there now, and are the user's again if they reach no model. */
  typed: string[];
  /** The user has them back meanwhile: they leave the conversation when the run has ended. */
  withdrawn: string[];
  /** Follows the first-message context in every request of this run. */
  startContext: string;
  tools: ToolDefinition[];
  system: string;
  maxTurns: number | null;
  /** Called when something has come that the run may be waiting for. */
  wake: () => void;
  /** Judges for auto mode; a text says why no model can. */
  classifier: ModelInfo | string;
  /** Says what the model should know of its own commands, once for each prompt. */
  hints: RunHints | null;
  /** Made once the prompt is recorded; decides for every tool call of the run. */
  checker: PermissionChecker | null;
  /** The first model call never reached a server. */
  unsent: boolean;
  /** Id of the call in the middle of which the latest answer may have reached its limit. */
  cutCall?: string | undefined;
  /** The user has stopped it to have at once what waits in it. */
  sendsNow?: true;
};

/** What others have used for a run counts as its own. */
export function addCosts(run: RunCosts, { usage, cost, reported }: RunCosts): void {
  addTokens(run.usage, usage);
  run.cost += cost;
  run.reported += reported;
}
