import type { DiffPreview } from '../diff-preview.ts';
import type { PermissionMode } from './fields.ts';
import type { CompactionPlan, ShownImage } from './run-events.ts';

/** One row of the session list. */
export type SessionSummary = {
  id: string;
  title: string | null;
  cwd: string;
  updatedAt: string;
  forkedFrom: string | null;
  /** Held by another running copy of the application. */
  inUse: boolean;
  open: boolean;
  /** Position among the open sessions, from 0. */
  openOrder: number | null;
};

export type TaskLine = { type: 'task_started' | 'task_updated'; task: TaskRecord };
export type TaskRecord = {
  task_id: string;
  subagent: string;
  description?: string;
  status?: 'completed' | 'failed' | 'cancelled';
  reason?: string;
};

/** One drawn row of a stored conversation. */
export type ViewItem =
  | { kind: 'compacted' }
  | {
      kind: 'result';
      subtype: string;
      turns: number;
      input: number;
      output: number;
      error: string | null;
    }
  | { kind: 'task'; line: TaskLine }
  | { kind: 'goal'; line: { [key: string]: unknown } }
  | { kind: 'answer'; text: string }
  | { kind: 'thinking'; text: string }
  | { kind: 'notified'; ids: string[] }
  | { kind: 'goalPrompt'; text: string }
  | { kind: 'lsp'; rows: string[] }
  | { kind: 'attached'; row: string }
  | { kind: 'shell'; command: string; output: string }
  | { kind: 'user'; text: string }
  | {
      kind: 'tool';
      id: string;
      name: string;
      summary: string;
      isError: boolean;
      preview: string;
      lines: number;
      exitCode?: number;
      diff?: DiffPreview;
    }
  | { kind: 'images'; shown: boolean; images: ShownImage[] };

/** A whole session as the page draws it. */
export type SessionView = {
  id: string;
  cwd: string;
  model: string;
  mode: PermissionMode;
  items: ViewItem[];
  input: number;
  output: number;
  reported: number;
  contextTokens: number;
  compact: CompactionPlan;
  yoloBlocked: boolean;
  persona: string;
  /** Shown without being opened: no lock is held and nothing can run in it. */
  preview?: boolean;
};

export type ModelGroup = 'claude' | 'copilot' | 'codex' | 'other' | 'own' | 'login';

export type OfferedModel = {
  id: string;
  contextWindow: number | null;
  pricing: { in: number; out: number } | null;
  own: boolean;
  vision: boolean | null;
  group: ModelGroup;
  label: string | null;
  note: string | null;
};
