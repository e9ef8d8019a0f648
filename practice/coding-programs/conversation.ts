import { setTimeout as sleep } from 'node:timers/promises';
import type { ContentBlock, ModelMessage, ToolSchema } from '../../src/engine/models/types.ts';
import { practiceModels } from '../model-server/models.ts';
import { pieces } from '../model-server/play.ts';
import { estimateTokens, messageTokens } from '../model-server/question.ts';
import { answerTo } from '../model-server/says/answers.ts';

export type Call = { id: string; name: string; input: { [key: string]: unknown } };
export type Result = { id: string; content: string; isError: boolean };
export type Usage = { input: number; output: number };

/** How a program says what its model says. */
export type Mouth = {
  text(piece: string): void;
  thinking(piece: string): void;
  /** A whole answer: what was said, then the calls. Gives their results; an answer without calls has none. */
  answer(said: { text: string; thinking: string }, calls: Call[], usage: Usage): Promise<Result[]>;
  /** A line as it stands. */
  raw(line: string): void;
};

/** What was told of an earlier conversation is no prompt. */
const earlier = /^This conversation continues[\s\S]*<\/earlier-conversation>\s*/;

/** What the user has said while a tool ran comes with its result. */
const saidBeside = /\n\n<user-message>\n([\s\S]*)\n<\/user-message>$/;

function resultBlocks({ id, content, isError }: Result): ContentBlock[] {
  const [, said] = saidBeside.exec(content) ?? [];
  return [
    {
      type: 'tool_result',
      tool_use_id: id,
      content: content.replace(saidBeside, ''),
      ...(isError ? { is_error: true } : {}),
    },
    ...(said ? [{ type: 'text', text: said } as const] : []),
  ];
}

/** The conversation that a program keeps with the practice model, and the one who answers in it. */
export class Conversation {
  private readonly system: string;
  private readonly tools: ToolSchema[];
  private readonly messages: ModelMessage[] = [];
  private calls = 0;

  constructor(system: string, tools: ToolSchema[]) {
    this.system = system;
    this.tools = tools;
  }

  /** Answers a message of the user, however many calls that takes. Fails with what the model's service says. */
  async turn(prompt: string, mouth: Mouth, signal: AbortSignal): Promise<void> {
    const text = prompt.replace(earlier, '');
    this.messages.push({ role: 'user', content: [{ type: 'text', text }] });
    let results: Result[];
    do {
      results = await this.oneAnswer(mouth, signal);
      if (results.length === 0) return;
      this.messages.push({
        role: 'user',
        content: results.flatMap(resultBlocks),
      });
    } while (!signal.aborted);
  }

  private async oneAnswer(mouth: Mouth, signal: AbortSignal): Promise<Result[]> {
    const { system, messages, tools } = this;
    const input = messageTokens(messages);
    const said = { text: '', thinking: '' };
    const calls: Call[] = [];
    for (const step of answerTo({ model: practiceModels[0]!, system, messages, tools }, 0)) {
      signal.throwIfAborted();
      if ('wait' in step) await sleep(step.wait, undefined, { signal });
      if ('raw' in step) mouth.raw(step.raw);
      if ('error' in step) throw new Error(step.message ?? step.error);
      if ('cut' in step) process.exit(1);
      for (const kind of ['text', 'thinking'] as const) {
        const words: string = kind in step ? (step as { [kind: string]: string })[kind]! : '';
        said[kind] += words;
        for (const piece of pieces(words)) mouth[kind](piece);
      }
      if ('tool' in step) {
        this.calls += 1;
        const arguments_ = typeof step.input === 'string' ? {} : (step.input ?? {});
        calls.push({ id: step.id ?? `call_${this.calls}`, name: step.tool, input: arguments_ });
      }
    }
    const content = [
      ...(said.text ? [{ type: 'text', text: said.text } as const] : []),
      ...calls.map(call => ({ type: 'tool_use', ...call }) as const),
    ];
    messages.push({ role: 'assistant', content });
    return mouth.answer(said, calls, { input, output: estimateTokens(JSON.stringify(content)) });
  }
}
