import { referencedRowText } from '../../../shared/prompt/mentions.ts';
import { firstCodePoints } from '../../../shared/text/code-points.ts';
import { dispatchEnvelopeText } from '../../../shared/text/request-fence.ts';
import { writtenPath } from '../../../shared/tool-acts.ts';
import { isLeftOutText } from '../../models/refusals/fewer-images.ts';
import { isoNow } from '../../sessions/store.ts';
import type { TranscriptRecord } from '../../sessions/transcript/records.ts';
import { diagnosticsPrefix, summaryPrefix, taskNotificationPrefix } from '../../sessions/view/view-items.ts';
import { memoryMarker } from './marker.ts';

const maxPrompts = 12;
const promptLength = 200;
const maxFiles = 20;
const hookLength = 72;

type Result = Extract<TranscriptRecord, { type: 'result' }>['result'];

/** Gathers from a session's records, in their order, what a later session should know of it. */
export class SessionDigest {
  private readonly prompts: string[] = [];
  private readonly tools = new Map<string, number>();
  /** What was written, by which calls. */
  private files: { call: string; path: string }[] = [];
  /** Files that stand as they were written, though a hook has refused the result. */
  private readonly standing = new Set<string>();
  private result: Result | null = null;
  private ended: string | null = null;

  add(record: TranscriptRecord): void {
    if (typeof record.timestamp === 'string') this.ended = record.timestamp;
    if (record.type === 'result') this.result = record.result;
    if (record.type === 'called') this.standing.add(writtenPath(record.call.tool, record.call.input) ?? '');
    if (record.type !== 'user' && record.type !== 'assistant') return;
    for (const block of record.blocks) {
      if (record.type === 'user' && block.type === 'text') this.addPrompt(block.text);
      if (block.type === 'tool_result' && block.is_error) this.dropFile(block.tool_use_id);
      if (record.type !== 'assistant' || block.type !== 'tool_use') continue;
      this.tools.set(block.name, (this.tools.get(block.name) ?? 0) + 1);
      const path = writtenPath(block.name, block.input ?? {});
      if (path !== null) this.files.push({ call: block.id, path });
    }
  }

  /** The call has failed, or somebody has said no to it. */
  private dropFile(failed: string) {
    this.files = this.files.filter(({ call, path }) => call !== failed || this.standing.has(path));
  }

  private addPrompt(text: string) {
    // The opening of a summary is the same in every session: what it sums up tells them apart.
    const said = text.startsWith(summaryPrefix)
      ? text.slice(summaryPrefix.length)
      : dispatchEnvelopeText(text);
    if (said.trim() === '' || isAddedText(said) || this.prompts.length >= maxPrompts) return;
    this.prompts.push(squeezeText(said, promptLength));
  }

  /** The digest, or null when the session has hardly begun. `onlyFor`: the only service that may hear of it. */
  text(sessionId: string, folder: string, onlyFor?: string): string | null {
    const { prompts, tools, result, ended } = this;
    if (prompts.length === 0 || (prompts.length === 1 && tools.size === 0)) return null;
    const files = new Set(this.files.map(({ path }) => path));
    const calls = [...tools].map(([name, count]) => `${name}×${count}`);
    const lines = [
      `# Session ${sessionId} — ${lastName(folder)}`,
      '',
      `- cwd: ${folder}`,
      ...(onlyFor ? [`- only for: ${onlyFor}`] : []),
      ...(ended === null ? [] : [`- ended: ${isoTime(ended)}`]),
      ...(result === null ? [] : [`- result: ${resultText(result)}`]),
      '',
      'Prompts:',
      ...prompts.map(prompt => `- ${prompt}`),
      ...(calls.length === 0 ? [] : ['', `Tools: ${calls.join(', ')}`]),
      ...(files.size === 0 ? [] : ['', 'Files:']),
      ...[...files].slice(0, maxFiles).map(path => `- ${path}`),
      '',
      memoryMarker({
        id: sessionId,
        date: markerDate(ended ?? isoNow()),
        hook: squeezeText(prompts[0]!, hookLength),
      }),
    ];
    return `${lines.join('\n')}\n`;
  }
}

/** Attached files and the engine's own news stand beside the prompts, and would soon fill the digest. */
function isAddedText(text: string): boolean {
  return (
    text.startsWith(diagnosticsPrefix) ||
    text.startsWith(taskNotificationPrefix) ||
    isLeftOutText(text) ||
    referencedRowText(text) !== null
  );
}

/** On one line, with at most `length` characters. */
function squeezeText(text: string, length: number): string {
  // A prompt may be a whole file: only its beginning is looked at.
  const line = text
    .trimStart()
    .slice(0, 100 * length)
    .replace(/\s+/g, ' ')
    .trimEnd();
  const cut = firstCodePoints(line, length);
  return cut === line ? line : `${firstCodePoints(line, length - 1)}…`;
}

function resultText({ subtype, num_turns, usage }: Result): string {
  const { input_tokens = 0, output_tokens = 0 } = usage ?? {};
  return `${subtype}, ${num_turns ?? 0} turns, ${input_tokens} in / ${output_tokens} out tokens`;
}

const lastName = (folder: string) => folder.split(/[\\/]/).findLast(name => name !== '') ?? folder;

const isTime = (text: string) => !Number.isNaN(Date.parse(text));
const isoTime = (text: string) => (isTime(text) ? isoNow(new Date(text)) : text);
const markerDate = (text: string) => isoTime(text).slice(0, 16).replace('T', ' ');
