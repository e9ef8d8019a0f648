import type { PermissionMode } from '../../../shared/messages/fields.ts';
import type { TaskRecord } from '../../../shared/messages/views.ts';
import type { ContentBlock, ToolResultBlock } from '../../models/types.ts';
import type { Said } from '../../permissions/auto/auto-mode.ts';
import type { ToolCall } from '../../permissions/auto/classifier.ts';
import type { SeenFile } from '../../tools/files/seen-files.ts';

/** meta.json of a session. Keys this version does not know stay in the file. */
export type SessionMeta = {
  /** The session whose conversation it goes on with, summarized. */
  compacted_from?: string;
  created_at: string;
  /** Its tools write nothing outside its folder: nobody watches it. */
  confined?: boolean;
  /** Its last run was ended from outside, in the middle: it goes on when the session is there again. */
  cut_off?: boolean;
  cwd: string;
  forked_from?: string;
  id: string;
  /** Empty when no model was available at creation. */
  model: string;
  /** Who answered last for that model. */
  model_service?: string;
  /** The only one that is told of it elsewhere, by `hearerOf`: the last to answer, once a private one has. Or `nobody`. */
  only_for?: string;
  permission_mode: PermissionMode;
  /** Marks of its images that a service does not take. */
  refused_images?: string[];
  /** What other sessions ask waits for the user: none of it runs by itself. */
  requests_wait?: boolean;
  session_allowed_tools: string[];
  title?: string;
  updated_at: string;
  [unknownKey: string]: unknown;
};

export type StoredMessage = {
  role: 'user' | 'assistant';
  blocks: ContentBlock[];
  id?: string;
  /** It is as it was before the compaction, and its pictures stand there. */
  same?: true;
};

export type RunSubtype = 'success' | 'cancelled' | 'error_max_turns' | 'error';

export type RunResultRecord = {
  subtype: RunSubtype;
  num_turns: number;
  /** `cached_tokens` are part of the input. */
  usage: { input_tokens: number; output_tokens: number; cached_tokens?: number; cost_usd?: number };
  error_message?: string;
  error_kind?: string;
  stop_reason?: 'max_tokens';
  last_call_tokens?: number;
  /** The prompts of the run, by their uuids, if they reached no model: the user has them back if the program ends now. */
  unsent?: string[];
  duration_ms?: number;
};

/** One line of transcript.jsonl, without the `timestamp` that the store adds, and the `uuid` where there is none yet. */
export type TranscriptEntry =
  | { type: 'header'; format_version: 1 }
  | {
      type: 'system/init';
      session_id: string;
      model: string;
      cwd: string;
      permission_mode: PermissionMode;
    }
  | { type: 'user'; blocks: ContentBlock[]; uuid?: string }
  | { type: 'assistant'; blocks: ContentBlock[]; uuid?: string }
  | { type: 'result'; result: RunResultRecord }
  /**
   * A call that has ended while others of its answer go on: only a crash makes its result worth reading. Or one that has
   * written a whole file in the place of another, which had so many lines.
   */
  | { type: 'call_ended'; result: ToolResultBlock; replaces?: number | null }
  /** Prompts that reached no model, by their uuids: the user has them back, and the conversation goes on without. */
  | { type: 'withdrawn'; prompts: string[] }
  /** What the conversation knows of the text of a file from now on. */
  | ({ type: 'file_seen' } & SeenFile)
  /** What the user has said himself, for the judge of auto mode: a prompt does not say who has written it. */
  | { type: 'said'; said: Said }
  /**
   * A call of the conversation before this one, which was summed up: the same judge looks into what it wrote. Or one that
   * has written a file, and whose result a hook has kept back.
   */
  | { type: 'called'; call: ToolCall }
  /** By the hooks of the first run, for the model. It may be long, and lists read the meta of every session. */
  | { type: 'start_said'; text: string }
  | { type: 'compact'; compact_messages: StoredMessage[]; payload: { trigger: 'auto' | 'overflow' } }
  | { type: 'task_started'; task: TaskRecord }
  | { type: 'task_updated'; task: TaskRecord }
  | { type: 'goal'; payload: { [key: string]: unknown } }
  | {
      type: 'permission';
      payload: { tool: string; decision: 'allow' | 'deny' | 'ask'; source: string; response?: string };
    }
  | { type: 'dispatch_name'; payload: { name: string } }
  | { type: 'persona'; payload: { name: string } };

export type TranscriptRecord = TranscriptEntry & { uuid: string; timestamp: string };
