import type { Outlet } from './http.ts';
import { estimateTokens, Refusal } from './question.ts';
import type { Answer, ContentStep, Step } from './steps.ts';

/** How one protocol writes an answer: every method gives the frames to send, in order. */
export type Wire = {
  contentType: string;
  begin(inputTokens: number): string[];
  content(step: ContentStep): string[];
  end(ending: Ending): string[];
  failure(code: string, message: string): string[];
};

export type Ending = {
  /** The service's own word for why it stopped, when the script gives one. */
  stop: string | undefined;
  usedTools: boolean;
  input: number;
  output: number;
};

const isContent = (step: Step): step is ContentStep =>
  'text' in step || 'thinking' in step || 'redacted' in step || 'tool' in step;

const byDefault = 'asked for by the script';

/** Sends one answer; throws a `Refusal` when the answer is one. */
export async function play(answer: Answer, wire: Wire, outlet: Outlet, inputTokens: number): Promise<void> {
  const refused = answer.find(step => 'status' in step);
  if (refused) {
    for (const step of answer) if ('wait' in step) await outlet.wait(step.wait);
    throw new Refusal(refused.status, refused.message ?? byDefault, refused);
  }
  const ending = endingOf(answer, inputTokens);
  outlet.open(wire.contentType);
  outlet.torn = answer[0] !== undefined && 'torn' in answer[0];
  await outlet.write(wire.begin(ending.input).join(''));
  for (const step of answer) {
    if (isContent(step)) await outlet.say(wire.content(step));
    else if ('wait' in step) await outlet.wait(step.wait);
    else if ('until' in step) await step.until;
    else if ('torn' in step) outlet.torn = step.torn;
    else if ('raw' in step) await outlet.write(`${step.raw}\n`);
    else if ('error' in step) {
      await outlet.write(wire.failure(step.error, step.message ?? byDefault).join(''));
      return outlet.end();
    } else if ('cut' in step) return step.cut === 'end' ? outlet.end() : outlet.cut();
  }
  await outlet.write(wire.end(ending).join(''));
  outlet.end();
}

function endingOf(answer: Answer, inputTokens: number): Ending {
  const content = answer.filter(isContent);
  const usage = answer.find(step => 'usage' in step)?.usage;
  return {
    stop: answer.find(step => 'stop' in step)?.stop,
    usedTools: content.some(step => 'tool' in step),
    input: usage?.input ?? inputTokens,
    output: usage?.output ?? estimateTokens(content.map(step => JSON.stringify(step)).join('')),
  };
}

/** Words in small pieces, as a model finds them. */
export const pieces = (text: string): string[] => text.match(/\s*\S{1,8}(?:\s+$)?|\s+/gu) ?? [];

/** The arguments of a call as the text that is streamed. */
export const argumentsText = (input: { [key: string]: unknown } | string | undefined): string =>
  typeof input === 'string' ? input : JSON.stringify(input ?? {});
