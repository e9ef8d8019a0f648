import type { ApprovalAnswer } from '../../shared/messages/fields.ts';
import type { RunRequest } from '../../shared/messages/page-requests.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import { faultBehind } from '../link/faults.ts';
import type {
  ModelCallResult,
  ModelInfo,
  ModelUsage,
  ToolResultBlock,
  ToolUseBlock,
} from '../models/types.ts';
import type { ToolDefinition } from '../tools/types.ts';
import type { LoopOutcome } from './loop.ts';
import type { RunState } from './run-state.ts';

type Now<T> = T | Promise<T>;

/** A text the model is to read, and the event that tells the page of it. */
export type Said = { text: string; event: RunEvent };

/**
 * What takes part in runs: hooks, memory, diagnostics, goals. The parts stand in one ordered list, and each
 * moment reaches them in that order. A subagent's run is the same loop with a list of its own.
 */
export type RunPart = {
  /**
   * Offered in every run of the folder, and asked for anew before each turn, so that tools may come and go.
   * Without a run only their names, schemas and summaries are wanted.
   */
  tools?: (folder: string, run: RunState | null) => ToolDefinition[];
  /** What has to be known before the tools of a run can be told that has not begun, and that nobody joins. */
  ahead?: (run: RunState) => Promise<void>;
  /** Joins one run. What the part keeps for it lives in here and ends with it. */
  join?: (run: RunState) => RunMoments;
};

/** The moments of one run. The run waits for each of them, except where it says otherwise. */
export type RunMoments = {
  /** The prompt does not stand in the conversation yet. Whoever throws refuses it. */
  beforePrompt?: (request: RunRequest) => Now<void>;
  /** The prompt is recorded; the model was not asked yet. */
  afterPrompt?: (request: RunRequest) => Now<void>;
  /** Before a model call: what the model has to hear first. A turn that failed comes again, under the same number. */
  beforeTurn?: (turn: number) => Now<Said | null>;
  /** A failure that passes may not end the run. `unsent`: it is about a prompt that reached nobody. */
  mustGoOn?: (unsent: boolean) => boolean;
  /** Nobody goes on here when a background task of the session has ended: the run has to wait for it. */
  awaitsTasks?: () => boolean;
  /** The model calls no more tools. True, after a wait, when the next turn has something for it all the same. */
  hasMore?: () => Now<boolean>;
  /** The model calls no more tools. A text sends it on, and parts further down are not asked. */
  atStop?: () => Now<Said | null>;

  /** How the run ends is known and not written down yet. From here on nothing can stop the end. */
  beforeResult?: (outcome: LoopOutcome) => Now<void>;
  /** The result is written; the page does not know of the end yet. */
  afterResult?: (outcome: LoopOutcome) => Now<void>;
  /** The page was told. Nobody waits for this. */
  afterDone?: (outcome: LoopOutcome) => Now<void>;

  /** Why a call must not run, after the hooks were heard and before anything is decided. It may complete the call. */
  refuses?: (call: ToolUseBlock) => Now<string | null>;
  /** A call that no rule decides: true lets it run without a question. */
  allows?: (call: ToolUseBlock) => boolean;

  // What happens within a run, told as it happens.
  /** A hook has refused the prompt, for that reason: it never gets into the conversation. */
  promptBlocked?: (prompt: string, why: string) => void;
  modelCalled?: (call: ModelCallFacts) => void;
  /** The calls of an answer are next; none when all of them have ended. */
  calling?: (calls: ToolUseBlock[]) => void;
  /** A call was announced; it may still be refused. */
  toolStarted?: (call: ToolUseBlock) => void;
  /** A card asks the user about a call. */
  toolAsked?: (question: Question) => void;
  /** The card is closed, whoever has answered it; an end of the run is a no. */
  toolAnswered?: (requestId: string, answer: ApprovalAnswer) => void;
  /** The latest part of what a running call has written. */
  toolOutput?: (call: ToolUseBlock, tail: string) => void;
  /** The user took that long to answer the call's card. */
  toolWaited?: (call: ToolUseBlock, ms: number) => void;
  /** With the result as the model reads it, and when the tool itself ended; null for a call that never ran. */
  toolEnded?: (call: ToolUseBlock, result: ToolResultBlock, endedAt: number | null) => void;
  /** Write or Edit has changed the file, and hooks may have formatted it. */
  fileWritten?: (path: string) => void;
};

export type Question = {
  requestId: string;
  call: ToolUseBlock;
  reason: string | null;
  /** The rules that a yes for the session would grant; null where the card offers none. */
  grants: string[] | null;
};

export type ModelCallFacts = {
  model: ModelInfo;
  /** Milliseconds since the epoch. */
  started: number;
  /** When the first piece of the answer arrived; null for one that came whole or not at all. */
  firstPiece: number | null;
  answer: ModelCallResult | { error: string; usage?: ModelUsage };
};

type Told =
  | 'promptBlocked'
  | 'modelCalled'
  | 'calling'
  | 'fileWritten'
  | `tool${'Started' | 'Asked' | 'Answered' | 'Output' | 'Waited' | 'Ended'}`;
type Ending = 'beforeResult' | 'afterResult' | 'afterDone';

export const toolsOf = (parts: RunPart[], folder: string, run: RunState | null): ToolDefinition[] =>
  parts.flatMap(part => part.tools?.(folder, run) ?? []);

/** The parts that have joined a run. */
export class JoinedParts {
  private parts: RunPart[] = [];
  private moments: RunMoments[] = [];
  private readonly report: (problem: unknown) => void;

  /** `report` hears what went wrong where the run has to go on all the same. */
  constructor(report: (problem: unknown) => void) {
    this.report = report;
  }

  /** Of what the user reads as the reason of a failure, only a fault of the program is for the log, too. */
  noteFault(error: unknown): void {
    if (faultBehind(error)) this.report(error);
  }

  join(parts: RunPart[], run: RunState): void {
    this.parts = parts;
    this.moments = parts.flatMap(part => (part.join ? [part.join(run)] : []));
  }

  toolsOf(run: RunState): ToolDefinition[] {
    return toolsOf(this.parts, run.session.meta.cwd, run);
  }

  async beforePrompt(request: RunRequest): Promise<void> {
    for (const moments of this.moments) await moments.beforePrompt?.(request);
  }

  async afterPrompt(request: RunRequest): Promise<void> {
    for (const moments of this.moments) await moments.afterPrompt?.(request);
  }

  /** What the parts say before a turn, each when the run has taken in what came before it. */
  async *beforeTurn(turn: number): AsyncGenerator<Said> {
    for (const moments of this.moments) {
      const said = await moments.beforeTurn?.(turn);
      if (said) yield said;
    }
  }

  mustGoOn(unsent = false): boolean {
    return this.moments.some(moments => moments.mustGoOn?.(unsent));
  }

  awaitsTasks(): boolean {
    return this.moments.some(moments => moments.awaitsTasks?.());
  }

  async hasMore(): Promise<boolean> {
    for (const moments of this.moments) if (await moments.hasMore?.()) return true;
    return false;
  }

  /** Null when every part lets the run end. */
  async atStop(): Promise<Said | null> {
    for (const moments of this.moments) {
      const said = await moments.atStop?.();
      if (said) return said;
    }
    return null;
  }

  async refusalOf(call: ToolUseBlock): Promise<string | null> {
    for (const moments of this.moments) {
      const refusal = await moments.refuses?.(call);
      if (refusal) return refusal;
    }
    return null;
  }

  allows(call: ToolUseBlock): boolean {
    return this.moments.some(moments => moments.allows?.(call));
  }

  /** A part that fails here takes nothing away from the others, nor the end from the page. */
  async end(moment: Ending, outcome: LoopOutcome): Promise<void> {
    for (const moments of this.moments) {
      try {
        await moments[moment]?.(outcome);
      } catch (error) {
        this.report(error);
      }
    }
  }

  tell<K extends Told>(moment: K, ...facts: Parameters<NonNullable<RunMoments[K]>>): void {
    for (const moments of this.moments) {
      try {
        (moments[moment] as ((...facts: unknown[]) => void) | undefined)?.(...facts);
      } catch (error) {
        this.report(error);
      }
    }
  }
}
