import type { DiffPreview } from '../diff-preview.ts';
import type { ApprovalAnswer, AttachedImage, PermissionMode, WaitingPrompt } from './fields.ts';

/** A session's automatic compaction: what the settings say and how it stands. */
export type CompactionPlan = {
  enabled: boolean;
  /** Set after three failures in a row; opening the session clears it. */
  stopped: boolean;
  threshold: number;
  tokens: number | null;
  modelTokens: number | null;
};

export type DoneReason = 'success' | 'interrupted' | 'max_turns' | 'error';
export type ShownImage = Pick<AttachedImage, 'mediaType' | 'data'>;
export type WebOffer = { url: string; label: string; file: boolean };

/** One step of a run, in the order a run typically meets them. `done` comes last, exactly once. */
export type RunEvent =
  | { kind: 'session'; sessionId: string; cwd: string; model: string; mode: PermissionMode }
  | { kind: 'mode'; mode: PermissionMode; text: string }
  | { kind: 'text'; delta: string }
  | { kind: 'thinking'; delta: string }
  | { kind: 'assistant_end' }
  | {
      kind: 'usage';
      input: number;
      output: number;
      /** Of the input: it came out of the service's cache. */
      cacheRead?: number;
      cost: number;
      reported: number;
      contextTokens: number;
      contextWindow: number | null;
      turn: number;
      maxTurns: number | null;
      compact: CompactionPlan;
    }
  | {
      kind: 'tool_start';
      id: string;
      name: string;
      summary: string;
      diff?: DiffPreview;
      desc?: string;
      cmd?: string;
    }
  | { kind: 'tool_running'; id: string }
  | { kind: 'tool_output'; id: string; lines: string[] }
  | {
      kind: 'tool_end';
      id: string;
      isError: boolean;
      preview: string;
      lines: number;
      exitCode?: number | null;
      ms?: number;
    }
  | { kind: 'images'; id: string; images: ShownImage[] }
  | ({ kind: 'web'; id: string } & WebOffer)
  | {
      kind: 'approval';
      requestId: string;
      /** The call's. */
      id: string;
      tool: string;
      summary: string;
      detail: string;
      diff?: DiffPreview;
      grantable: boolean;
      grantLabel: string | null;
      persistRule: string | null;
      /** An "always" holds for this project alone. */
      onlyHere?: boolean;
      reason: string | null;
    }
  /** `remote`: what a paired device has answered. */
  | { kind: 'approval_closed'; requestId: string; remote?: ApprovalAnswer }
  | { kind: 'auto'; id: string; verdict: AutoVerdict | null }
  /** `awaits`: what the run waits for from now on, instead of the model. */
  | { kind: 'notice'; text: string; awaits?: 'tasks' | 'service' }
  | { kind: 'compact'; stage: 1 | 2; before: number; after: number }
  | { kind: 'queue'; items: WaitingPrompt[] }
  | { kind: 'queue_taken'; items: WaitingPrompt[] }
  | { kind: 'queue_returned'; items: WaitingPrompt[] }
  /** Without an id when it never waited: a hook has written it. */
  | { kind: 'queued_prompt'; id?: string; text: string }
  | { kind: 'goal_turn'; text: string }
  | { kind: 'task_notification'; ids: string[] }
  | { kind: 'lsp'; text: string; warning: boolean }
  | { kind: 'lsp_sent'; lines: number }
  | { kind: 'result'; turns: number; input: number; output: number }
  | {
      kind: 'done';
      reason: DoneReason;
      error: string | null;
      /** No service has read the prompt: it is kept for one resend, or goes back to its box after a stop. */
      unsent?: boolean;
      /** The prompt never entered the conversation: the page gives it back to the prompt box. */
      refused?: true;
      errorKind?: string;
    };

/** What the auto-mode classifier said of one call. */
export type AutoVerdict = { kind: 'allowed' | 'blocked' | 'ask'; reason: string };
export type RunEventKind = RunEvent['kind'];
