import { isRecord } from '../../shared/checks.ts';
import type { WorkflowHint } from '../context/run-hints.ts';
import type { ContentBlock, ModelMessage } from '../models/types.ts';
import { addTokens, type TokenCounts } from '../models/usage.ts';
import { AutoModeDecider, type Said } from '../permissions/auto/auto-mode.ts';
import { wroteNothing } from '../permissions/auto/classifier.ts';
import { type SeenFile, SeenFiles } from '../tools/files/seen-files.ts';
import type { SessionStore } from './store.ts';
import { dropTitle } from './title.ts';
import type { SessionMeta, TranscriptRecord } from './transcript/records.ts';
import {
  type LastCall,
  lastCallMark,
  leftWaiting,
  notHeld,
  rebuildMessages,
} from './transcript/transcript.ts';

export type SessionTotals = TokenCounts & { reported: number };

/** One session in memory. What is on disk can always be rebuilt into it. */
export type SessionState = {
  meta: SessionMeta;
  store: SessionStore;
  /** Of the finished runs. */
  total: SessionTotals;
  messages: ModelMessage[];
  /** Goes in front of the first user message of every request; null until the first run. */
  firstMessage: string | null;
  /** What the hooks of its first run have said. */
  startSaid: string;
  running: boolean;
  auto: AutoModeDecider;
  /** The ids of prompts that waited already when the last run ended: they were not written for its answer. */
  waited: string[];
  compactFailures: number;
  compacting: boolean;
  lastCall: LastCall | null;
  /** The uuids of prompts that went back to the user with an earlier end of the program: no record says so yet. */
  leftWaiting: string[];
  /** The run already renewed its service session once. */
  sessionRenewed: boolean;
  /** The texts of files as this conversation knows them. */
  seen: SeenFiles;
  /** The model was told once that there are tools for what it does with glab. */
  workflowHint: WorkflowHint;
};

export function newSessionState(
  store: SessionStore,
  meta: SessionMeta,
  records: TranscriptRecord[] = [],
): SessionState {
  return {
    meta,
    store,
    total: { input: 0, output: 0, reported: 0 },
    messages: [],
    firstMessage: null,
    startSaid: records.findLast(record => record.type === 'start_said')?.text ?? '',
    running: false,
    auto: autoMode(store, meta, records),
    waited: [],
    compactFailures: 0,
    compacting: false,
    lastCall: null,
    leftWaiting: [],
    sessionRenewed: false,
    seen: seenFiles(store, meta, records),
    workflowHint: { shown: false },
  };
}

export function loadSessionState(
  store: SessionStore,
  id: string,
  records: TranscriptRecord[] = store.read(id),
): SessionState {
  const meta = store.meta(id);
  const waiting = leftWaiting(records);
  for (const record of records) {
    if (record.type === 'user' && waiting.includes(record.uuid)) dropTitle(meta, record.blocks);
  }
  return {
    ...newSessionState(store, meta, records),
    total: totalsOf(records),
    messages: rebuildMessages(records, waiting),
    leftWaiting: waiting,
    lastCall: lastCallMark(records),
  };
}

function autoMode(store: SessionStore, { id }: SessionMeta, records: TranscriptRecord[]): AutoModeDecider {
  const keep = (said: Said) => {
    try {
      store.append(id, { type: 'said', said });
    } catch {
      // It holds until the program ends.
    }
  };
  const back = notHeld(records);
  const said = records.flatMap(record => (record.type === 'said' ? [record.said] : []));
  const results = records.flatMap(record => {
    if (record.type === 'call_ended') return [record.result];
    return record.type === 'user' ? record.blocks : [];
  });
  const failed = new Set(
    results.flatMap(block => (block.type === 'tool_result' && block.is_error ? [block.tool_use_id] : [])),
  );
  const callsIn = (blocks: ContentBlock[]) =>
    blocks.flatMap(block =>
      block.type === 'tool_use' && !wroteNothing(block, failed)
        ? [{ tool: block.name, input: block.input }]
        : [],
    );
  const calls = records.flatMap(record => {
    if (record.type === 'called') return [record.call];
    return record.type === 'assistant' ? callsIn(record.blocks) : [];
  });
  return new AutoModeDecider(
    keep,
    said.filter(({ prompt }) => !prompt || !back.has(prompt)),
    calls,
  );
}

function seenFiles(store: SessionStore, { id }: SessionMeta, records: TranscriptRecord[]): SeenFiles {
  const keep = (file: SeenFile) => {
    try {
      store.append(id, { type: 'file_seen', ...file });
    } catch {
      // It is known until the program ends, and the file itself is written.
    }
  };
  return new SeenFiles(
    keep,
    records.filter(record => record.type === 'file_seen'),
  );
}

function totalsOf(records: TranscriptRecord[]): SessionTotals {
  const total = { input: 0, output: 0, reported: 0 };
  for (const record of records) {
    if (record.type !== 'result' || !isRecord(record.result?.usage)) continue;
    const { input_tokens: input = 0, output_tokens: output = 0, ...more } = record.result.usage;
    const { cached_tokens: cacheRead, cost_usd = 0 } = more;
    addTokens(total, { input, output, ...(cacheRead ? { cacheRead } : {}) });
    if (Number.isFinite(cost_usd) && cost_usd > 0) total.reported += cost_usd;
  }
  return total;
}
