import { createHash } from 'node:crypto';
import type { PlainRecord } from '../../../shared/checks.ts';
import type { Lessons } from '../refusals/lessons.ts';
import type { ContentBlock, ModelMessage, ThinkingBlock, ToolUseBlock } from '../types.ts';
import { joinedText } from './chat-protocol.ts';

/** Stands for thinking that there is none of: an empty text is refused as well. */
const noThinkingText = '(not kept)';
/** What the service itself takes for a call that another model has made. */
const noSeal = 'skip_thought_signature_validator';
/** Between a tool's result and the user, where a service wants an answer there. */
const betweenText = '…';

/** The conversation for the service at `place`. */
export function openAiMessages(messages: ModelMessage[], place: string, lessons: Lessons): PlainRecord[] {
  const conversation = new Conversation(messages, place, lessons);
  const sent: PlainRecord[] = [];
  for (const message of messages.flatMap(({ role, content }) =>
    role === 'assistant' ? conversation.answer(content) : conversation.said(content),
  )) {
    const before = sent.at(-1);
    if (message.role === 'user' && before?.role === 'user') {
      sent[sent.length - 1] = { role: 'user', content: joined(before.content, message.content) };
      continue;
    }
    if (lessons.answersTools && message.role === 'user' && before?.role === 'tool') {
      sent.push({ role: 'assistant', content: betweenText });
    }
    sent.push(message);
  }
  return sent;
}

/** Many servers want the roles to alternate, and those for text models alone know no parts. */
function joined(before: unknown, next: unknown): unknown {
  if (typeof before === 'string' && typeof next === 'string') return `${before}\n\n${next}`;
  return [before, next].flatMap(content =>
    typeof content === 'string' ? [{ type: 'text', text: content }] : content,
  );
}

class Conversation {
  private readonly place: string;
  private readonly lessons: Lessons;
  /** Ids as they are sent, where those are others. */
  private readonly ids = new Map<string, string>();

  constructor(messages: ModelMessage[], place: string, lessons: Lessons) {
    this.place = place;
    this.lessons = lessons;
    for (const { content } of messages) {
      for (const block of content) {
        if (block.type !== 'tool_use') continue;
        const isForeign = block.from !== undefined && block.from !== place;
        if (isForeign || lessons.plainIds) this.ids.set(block.id, plainId(block.id));
      }
    }
  }

  said(content: ContentBlock[]): PlainRecord[] {
    const results = content
      .filter(block => block.type === 'tool_result')
      .map(block => ({ role: 'tool', tool_call_id: this.idOf(block.tool_use_id), content: block.content }));
    const parts = content.flatMap((block): PlainRecord[] => {
      if (block.type === 'text') return [{ type: 'text', text: block.text }];
      if (block.type !== 'image') return [];
      return [{ type: 'image_url', image_url: { url: `data:${block.media_type};base64,${block.data}` } }];
    });
    if (parts.length === 0) return results;
    const hasImage = parts.some(part => part.type === 'image_url');
    const text = parts.map(part => part.text).join('\n\n');
    return [...results, { role: 'user', content: hasImage ? parts : text }];
  }

  /** None for an answer of thinking alone: services refuse an empty one. */
  answer(content: ContentBlock[]): PlainRecord[] {
    const text = joinedText(content);
    const calls = content.filter(block => block.type === 'tool_use').map((call, at) => this.call(call, at));
    if (text === '' && calls.length === 0) return [];
    return [
      {
        role: 'assistant',
        content: text,
        ...(calls.length > 0 ? { tool_calls: calls } : {}),
        ...this.thinking(content, text, calls),
      },
    ];
  }

  private call({ id, name, input, from, extra }: ToolUseBlock, at: number): PlainRecord {
    const { wantsThinking, staleSeals } = this.lessons;
    const own = from === this.place && !staleSeals ? extra : undefined;
    const placeholder =
      wantsThinking === 'thought_signature' && at === 0
        ? { google: { thought_signature: noSeal } }
        : undefined;
    const kept = own ?? placeholder;
    return {
      id: this.idOf(id),
      type: 'function',
      function: { name, arguments: JSON.stringify(input ?? {}) },
      ...(kept ? { extra_content: kept } : {}),
    };
  }

  /** The model's own thinking, under the name that it came under; else what the service takes in its place. */
  private thinking(content: ContentBlock[], text: string, calls: PlainRecord[]): PlainRecord {
    const { noThinking, wantsThinking } = this.lessons;
    const own = content.filter(
      (block): block is ThinkingBlock => block.type === 'thinking' && block.from === this.place,
    );
    const field = own[0]?.field;
    const thought = own.map(block => block.text).join('');
    if (field && !noThinking) {
      if (field === 'reasoning_details') return { [field]: own.flatMap(({ details = [] }) => details) };
      if (thought && field !== 'content') return { [field]: thought };
      const thinking = { type: 'thinking', thinking: [{ type: 'text', text: thought }] };
      if (thought) return { content: [thinking, ...(text ? [{ type: 'text', text }] : [])] };
    }
    if (wantsThinking === 'reasoning_content') return { [wantsThinking]: noThinkingText };
    if (wantsThinking !== 'reasoning_details' || !calls[0]) return {};
    const seal = { type: 'reasoning.encrypted', data: noSeal, id: calls[0].id, index: 0 };
    return { reasoning_details: [{ ...seal, format: 'google-gemini-v1' }] };
  }

  private idOf(id: string): string {
    return this.ids.get(id) ?? id;
  }
}

/** Nine letters and digits are an id for every service; where it came from, an id may be anything. */
function plainId(id: string): string {
  if (/^[a-zA-Z0-9]{9}$/.test(id)) return id;
  return createHash('sha256').update(id).digest('hex').slice(0, 9);
}
