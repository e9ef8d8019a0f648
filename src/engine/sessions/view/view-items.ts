/*
 * Turns the records of a transcript, oldest first, into the rows that the page draws. Messages go
 * block by block through messageItems, other records through recordItem, and the end of a call
 * changes a row that is already there. A shared Context keeps the tool rows by call id, so that a
 * result in a later message finds its call, and it counts the pictures. As rows change in place
 * and cutOff inserts one, the items are settled only after the last record and, for a run that no
 * longer goes on, a closing cutOff.
 */
import { isRecord } from '../../../shared/checks.ts';
import { diffPreview } from '../../../shared/diff-preview.ts';
import type { TaskLine, ViewItem } from '../../../shared/messages/views.ts';
import { referencedRowText } from '../../../shared/prompt/mentions.ts';
import { parseShellRunMessage } from '../../../shared/prompt/shell-lines.ts';
import type { StoredPicture } from '../../../shared/stored-pictures.ts';
import { dispatchEnvelopeText } from '../../../shared/text/request-fence.ts';
import { lineCount, outputPreview, shellExitCode } from '../../../shared/text/tool-output.ts';
import { isLeftOutText } from '../../models/refusals/fewer-images.ts';
import type { ContentBlock, ImageBlock, ToolResultBlock, ToolUseBlock } from '../../models/types.ts';
import type { ToolInput } from '../../tools/types.ts';
import type { TranscriptRecord } from '../transcript/records.ts';
import { interruptedText } from '../transcript/transcript.ts';
import { pictureSize } from './picture-size.ts';

/**
 * userItem tells texts apart by how they begin, so a change to one of these prefixes makes stored
 * transcripts that carry the old one show it as something the user wrote.
 */
export const summaryPrefix = 'The conversation before this point was compacted. Summary:';
export const taskNotificationPrefix = '[background task notification]';
export const diagnosticsPrefix = '[lsp diagnostics] ';

const goalPromptOpenings = [
  'A Goal is now active.',
  'Continue working on the active Goal.',
  'The autonomous budget for this Goal is exhausted.',
];
/**
 * The first field with text wins: a call with pattern "x" and path "src" is summed up as "x".
 */
const summaryFields = ['command', 'file_path', 'query', 'url', 'pattern', 'path'];
const summaryLimit = 120;

/** Words to the model at the end of a result. */
const hints = /(?:\n\n\(guidance: [^\n]*\))+$/;

type Summarize = (toolName: string, input: ToolInput) => string;
type ToolItem = Extract<ViewItem, { kind: 'tool' }>;

/** Makes the drawn rows of a transcript, record by record. */
export class ViewItems {
  readonly items: ViewItem[] = [];
  private readonly context: Context;
  /** Whether a run has begun and has written no end; null before the first one. */
  private isUnended: boolean | null = null;
  /** Where that run stops. What became of its goal and its tasks is written later, too. */
  private lastSaid = 0;

  constructor(summarize: Summarize = toolSummary, folder: string | null = null, session = '') {
    this.context = { tools: new Map(), summarize, folder, session, pictures: 0 };
  }

  /** `unsent`: the user has it back, and no service has read it. */
  add(record: TranscriptRecord, unsent = false): void {
    if (record.type === 'user' || record.type === 'assistant') {
      const items = messageItems(record, this.context);
      if (unsent) items.push({ kind: 'unsent' });
      // A "!" line belongs to no run.
      if (items[0]?.kind === 'shell') this.cutOff();
      else if (this.isUnended === false) this.isUnended = true;
      // Pushed after the cutOff above, so that the end of a killed run stands before the command
      // that followed it.
      this.items.push(...items);
      // Only messages move this mark. With a user row at 0 and a goal row at 1 it stays 1, and
      // cutOff puts the end between them.
      this.lastSaid = this.items.length;
      return;
    }
    // A run that was still unended when the next one begins gets its end here. The new one counts
    // as unended only from its first message, so an init with nothing after it draws no row.
    if (record.type === 'system/init') this.cutOff();
    if (record.type === 'system/init' || record.type === 'result') this.isUnended = false;
    // The end of a call draws no row of its own. It fills in the row of the call, ahead of the
    // message that carries the result.
    if (record.type === 'call_ended') {
      const item = this.context.tools.get(record.result.tool_use_id);
      completeTool(item, record.result);
      if (item?.diff && record.replaces !== undefined) item.diff.replaces = record.replaces;
      return;
    }
    const item = recordItem(record);
    if (item) this.items.push(item);
  }

  /** The last run goes on no more: without an end of its own, it was killed. */
  cutOff(): void {
    // Null stops here too: a transcript without any init or result record gets no made-up end.
    if (!this.isUnended) return;
    this.isUnended = false;
    const end = { kind: 'result', subtype: 'cancelled', turns: 0, input: 0, output: 0, error: null } as const;
    this.items.splice(this.lastSaid, 0, end);
  }
}

function recordItem(record: TranscriptRecord): ViewItem | null {
  switch (record.type) {
    case 'compact': {
      // A summary leaves at most the last answer. It is not shown: what it sums up stands above.
      const answers = record.compact_messages.filter(({ role }) => role === 'assistant');
      return { kind: 'compacted', ...(answers.length < 2 ? { summary: '' } : {}) };
    }
    case 'result': {
      const { subtype, num_turns, usage, error_message } = record.result;
      return {
        kind: 'result',
        subtype,
        turns: num_turns ?? 0,
        input: usage?.input_tokens ?? 0,
        output: usage?.output_tokens ?? 0,
        error: error_message ?? null,
      };
    }
    case 'task_started':
    case 'task_updated':
      // Without an id there is no telling which task the line is about.
      if (typeof record.task?.task_id !== 'string') return null;
      return { kind: 'task', line: { type: record.type, task: record.task } as TaskLine };
    case 'goal':
      return isRecord(record.payload) ? { kind: 'goal', line: record.payload } : null;
    default:
      return null;
  }
}

type Context = {
  tools: Map<string, ToolItem>;
  summarize: Summarize;
  folder: string | null;
  session: string;
  /** How many there were so far. */
  pictures: number;
};
type MessageRecord = Extract<TranscriptRecord, { blocks: ContentBlock[] }>;

/**
 * Gives the rows of one message. Results of tools add none, they complete earlier rows. Pictures
 * are gathered into a single row below the texts, and attached files come last, wherever their
 * blocks stood.
 */
function messageItems({ type: role, blocks, uuid }: MessageRecord, context: Context): ViewItem[] {
  const items: ViewItem[] = [];
  const attached: ViewItem[] = [];
  const images: StoredPicture[] = [];
  for (const block of blocks) {
    // Only in a user's message; the same words in an answer are kept.
    if (role === 'user' && block.type === 'text' && isLeftOutText(block.text)) continue;
    if (block.type === 'text' && block.text !== '') {
      const item: ViewItem =
        role === 'assistant' ? { kind: 'answer', text: block.text } : userItem(block.text, uuid);
      (item.kind === 'attached' ? attached : items).push(item);
    } else if (block.type === 'thinking' && block.text !== '') {
      items.push({ kind: 'thinking', text: block.text });
    } else if (block.type === 'tool_use') {
      const item = toolItem(block, context);
      // The map and the list share one object, so completing it later changes the drawn row.
      context.tools.set(block.id, item);
      items.push(item);
    } else if (block.type === 'tool_result') {
      completeTool(context.tools.get(block.tool_use_id), block);
    } else if (block.type === 'image' && role === 'user') {
      // Counted before use, so numbers start at 1 and run on through the whole transcript.
      // Skipping a picture here would shift the number of each one after it.
      context.pictures += 1;
      images.push(storedPicture(block, context, uuid));
    }
  }
  if (images.length > 0) {
    // True when the message also carries a tool's result.
    items.push({ kind: 'images', shown: blocks.some(block => block.type === 'tool_result'), images });
  }
  return [...items, ...attached];
}

/** By its name: a conversation may hold more pictures than any message can carry. */
function storedPicture(block: ImageBlock, { session, pictures }: Context, record: string): StoredPicture {
  // Without a readable size the picture is still listed, only without width and height.
  const size = pictureSize(block.data);
  return {
    session,
    number: pictures,
    record,
    mediaType: block.media_type as StoredPicture['mediaType'],
    ...(size ? { width: size.width, height: size.height } : {}),
  };
}

/**
 * A call begins as failed and interrupted. If its run dies before a result is written, nothing has
 * to correct the row.
 */
function toolItem({ id, name, input }: ToolUseBlock, { summarize, folder }: Context): ToolItem {
  const fields = isRecord(input) ? input : {};
  const diff = folder === null ? null : diffPreview(name, fields, folder);
  return {
    kind: 'tool',
    id,
    name,
    summary: summarize(name, fields),
    isError: true,
    preview: interruptedText,
    lines: 1,
    ...(diff ? { diff } : {}),
  };
}

/**
 * Does nothing when the call is not in the transcript so far. It may run twice for one call, from
 * call_ended and from the result block, and then the later one counts.
 */
function completeTool(item: ToolItem | undefined, result: ToolResultBlock) {
  if (!item) return;
  // The hints go first, so that they are neither previewed nor counted as lines, and the exit code
  // is looked for in the output alone.
  const content = typeof result.content === 'string' ? result.content.replace(hints, '') : '';
  const exitCode = shellExitCode(item.name, content);
  item.isError = result.is_error === true || exitCode !== null;
  item.preview = outputPreview(content);
  item.lines = lineCount(content);
  if (exitCode !== null) item.exitCode = exitCode;
}

/**
 * Decides by the text alone what a user record really is. Whatever matches none of the known forms
 * is taken as the user's own words, and only that row carries the record's id.
 */
function userItem(text: string, id: string): ViewItem {
  if (text.startsWith(`${summaryPrefix}\n`)) {
    return { kind: 'compacted', summary: text.slice(summaryPrefix.length).trim() };
  }
  if (text.startsWith(taskNotificationPrefix)) return { kind: 'notified', ids: notifiedTaskIds(text) };
  if (goalPromptOpenings.some(opening => text.startsWith(opening))) return { kind: 'goalPrompt', text };
  if (text.startsWith(diagnosticsPrefix)) {
    // Lines without the prefix are dropped. "[lsp diagnostics] a.ts" becomes "LSP a.ts".
    const rows = text.split('\n').filter(line => line.startsWith(diagnosticsPrefix));
    return { kind: 'lsp', rows: rows.map(line => `LSP ${line.slice(diagnosticsPrefix.length)}`) };
  }
  const row = referencedRowText(text);
  if (row) return { kind: 'attached', row };
  const shell = parseShellRunMessage(text);
  if (shell) return { kind: 'shell', command: shell.command, output: shell.output };
  return { kind: 'user', id, text: dispatchEnvelopeText(text) };
}

/** The ids on the marked lines of a background-task notification. */
export function notifiedTaskIds(text: string): string[] {
  return text
    .split('\n')
    .filter(line => line.startsWith(taskNotificationPrefix))
    .flatMap(line => /task_id=(\S+)/.exec(line)?.[1] ?? []);
}

/** One line that says what a tool call is about, for tools that are no longer there to ask. */
export function toolSummary(toolName: string, input: ToolInput): string {
  for (const field of summaryFields) {
    const value = input[field];
    if (typeof value !== 'string' || value === '') continue;
    // The first line that is not blank; a value of nothing but blanks is taken as it is.
    return cutSummary(value.split('\n').find(line => line.trim() !== '') ?? value);
  }
  if (toolName.startsWith('mcp__') && Object.keys(input).length > 0) return cutSummary(JSON.stringify(input));
  return '';
}

function cutSummary(text: string): string {
  // Counts code points, so that no emoji is cut in half. A code point takes at most two units, so
  // the 242 units kept hold at least 121 points if the text is that long: enough to see that it
  // exceeds 120 without spreading a huge input.
  const points = [...text.slice(0, 2 * summaryLimit + 2)];
  return points.length > summaryLimit ? `${points.slice(0, summaryLimit).join('')}…` : text;
}
