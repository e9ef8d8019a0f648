import { type Effort, effortLevels } from '../../../shared/settings/effort.ts';
import { ProviderError } from '../errors.ts';
import { isContextOverflow, isRateLimited } from '../failures.ts';
import { namedAnswerLimit } from '../protocols/anthropic.ts';
import type { Protocol } from '../protocols/protocols.ts';
import type { ModelRequest } from '../types.ts';
import { base64Length, imagesIn } from './fewer-images.ts';

/** How requests to one address and model differ from the usual, since it has refused those. */
export type Lessons = {
  noTemperature?: true;
  /** Its name for the limit of an answer, the most that it allows, or that it takes none. */
  limitName?: string;
  longestAnswer?: number;
  noLimit?: true;
  /** The efforts that it knows. */
  efforts?: readonly string[];
  noEffort?: true;
  noEffortWithTools?: true;
  noStreamOptions?: true;
  /** Of marks for its cache it takes the one for the end of a request alone. */
  onlyEndMark?: true;
  /** It does not take its own thinking back. */
  noThinking?: true;
  /** It wants thinking with earlier answers, also of other models. */
  wantsThinking?: 'reasoning_content' | 'reasoning_details' | 'thought_signature';
  /** What it gave out with its calls is no longer good. */
  staleSeals?: true;
  /** No user may speak right behind a tool's result. */
  answersTools?: true;
  plainIds?: true;
  noImages?: true;
  /** Of a request. */
  mostImages?: number;
  mostBase64?: number;
  mostTools?: number;
  refusedTools?: readonly string[];
};

type Sent = {
  request: ModelRequest;
  protocol: Protocol;
  /** Heeded by the request that was refused. */
  lessons: Lessons;
};

type Lesson = {
  words: RegExp;
  /** Null when the request did not have what the words speak of. */
  learn: (sent: Sent, text: string, status: number) => Lessons | null;
  /** The words are clear enough under any status: some servers answer 404 or 500 to what they never take. */
  anyStatus?: true;
  /** Whatever else the words may name, they are about this alone. */
  only?: true;
};

const needsPlaceholders =
  (wantsThinking: Lessons['wantsThinking']): Lesson['learn'] =>
  ({ lessons }) =>
    lessons.wantsThinking === wantsThinking ? null : { wantsThinking };

/** The first one whose words are found, and which the refused request did not heed yet, decides. */
const table: Lesson[] = [
  {
    words: /reasoning_content\b.{0,80}(?:passed back|missing)/is,
    learn: needsPlaceholders('reasoning_content'),
    only: true,
  },
  { words: /missing a thought_signature/i, learn: needsPlaceholders('thought_signature'), only: true },
  { words: /reasoning.details to be preserved/i, learn: needsPlaceholders('reasoning_details'), only: true },
  {
    words: /thought.signature/i,
    learn: ({ lessons }) =>
      lessons.staleSeals ? null : { wantsThinking: 'thought_signature', staleSeals: true },
  },
  {
    words: /role '?user'? after role '?tool|roles must alternate/i,
    learn: ({ lessons }) => (lessons.answersTools ? null : { answersTools: true }),
    anyStatus: true,
  },
  {
    words: /tool call id was|tool_calls\[\d+\]\.id/i,
    learn: ({ lessons }) => (lessons.plainIds ? null : { plainIds: true }),
  },
  {
    // A compaction makes no image smaller: only a request without any is a conversation that is too long.
    words: /^HTTP 413|request_too_large/i,
    learn: ({ request: { messages } }) => halfOf('mostBase64', base64Length(imagesIn(messages))),
    anyStatus: true,
    only: true,
  },
  {
    words: /too (?:much|many) (?:media|images)|at most [1-9]\d* image/i,
    learn: ({ request: { messages } }) => halfOf('mostImages', imagesIn(messages).length),
    anyStatus: true,
    only: true,
  },
  {
    words:
      /variant .?image_url|image_url is only|image input|(?:not|n't) support (?:images?|vision)\b|images? (?:is|are) not supported|at most 0 image|not a multimodal model|content\W+value must be a string/i,
    learn: ({ lessons, request }) => (lessons.noImages || !hasImages(request) ? null : { noImages: true }),
    anyStatus: true,
  },
  { words: /'tools': array too long|too many tools|tools.{0,80}maximum/i, learn: fewerTools },
  { words: /\btools?[.[]|function_declarations\[|for function/i, learn: withoutTool },
  {
    words: /tools with reasoning_effort/i,
    learn: ({ lessons }) => (lessons.noEffortWithTools ? null : { noEffortWithTools: true }),
  },
  { words: /reasoning_effort.*supported values/is, learn: knownEfforts },
  {
    words: /reasoning_content|reasoning_details|['"`.]reasoning\b(?![_.])/i,
    learn: ({ lessons, request }) =>
      lessons.noThinking || !hasOwnThinking(request) ? null : { noThinking: true },
  },
  {
    words: /think|reasoning/i,
    learn: ({ lessons, protocol, request: { reasoning } }) => {
      const isSent = reasoning?.off || reasoning?.effort || lessons.noEffortWithTools;
      return isSent && !lessons.noEffort && protocol.takesEffort ? { noEffort: true } : null;
    },
  },
  {
    words: /\btemperature\b/i,
    learn: ({ lessons, request }) =>
      lessons.noTemperature || request.temperature === undefined ? null : { noTemperature: true },
  },
  { words: /max_(?:completion_|output_)?tokens/i, learn: otherLimit },
  {
    words: /stream_options/i,
    learn: ({ lessons }) => (lessons.noStreamOptions ? null : { noStreamOptions: true }),
  },
  { words: /cache_control/i, learn: ({ lessons }) => (lessons.onlyEndMark ? null : { onlyEndMark: true }) },
  {
    // Whoever takes no thinking back may not say so, and would never answer again.
    words: /(?:)/,
    learn: ({ lessons, request }) =>
      lessons.noThinking || !hasOwnThinking(request) ? null : { noThinking: true },
  },
];

/** What a refusal teaches; null when sending again would not help. */
export function lessonOf(error: unknown, sent: Sent): Lessons | null {
  if (!(error instanceof ProviderError) || error.streamed || error.status === null) return null;
  const { status } = error;
  if (status < 400 || [401, 403, 429].includes(status) || isRateLimited(error)) return null;
  const text = error.message;
  const usual = status === 400 || status === 422;
  // What is too long stays so, whatever else the text names. A model may be called after its thinking, though.
  const overflow = isContextOverflow(error);
  for (const { words, learn, anyStatus, only } of table) {
    if (!(usual || anyStatus) || !words.test(text)) continue;
    const lessons = learn(sent, text, status);
    if (only || (lessons && (!overflow || lessons.noEffort))) return lessons;
  }
  return null;
}

const halfOf = (limit: 'mostImages' | 'mostBase64', sent: number): Lessons | null =>
  sent > 0 ? { [limit]: Math.floor(sent / 2) } : null;

const blocksOf = ({ messages }: ModelRequest) => messages.flatMap(({ content }) => content);
const hasImages = ({ messages }: ModelRequest) => imagesIn(messages).length > 0;
const hasOwnThinking = (request: ModelRequest) =>
  blocksOf(request).some(block => block.type === 'thinking' && block.from !== undefined);

function fewerTools({ request: { tools = [] } }: Sent, text: string): Lessons | null {
  const numbers = /maximum[^\d]{0,40}(\d+)/i.exec(text);
  const mostTools = Number(numbers?.[1]);
  return mostTools > 0 && mostTools < tools.length ? { mostTools } : null;
}

/** A tool is named, or counted from 0 among those that were sent. */
function withoutTool({ request: { tools = [] }, lessons }: Sent, text: string): Lessons | null {
  const at = (/function_declarations\[(\d+)\]/i.exec(text) ?? /\btools?[.[](\d+)/i.exec(text))?.[1];
  const named = /for function ['"`]([\w-]+)['"`]/i.exec(text)?.[1];
  const tool = tools.find(({ name }) => name === named) ?? (at === undefined ? undefined : tools[Number(at)]);
  if (!tool || tools.length === 1) return null;
  return { refusedTools: [...(lessons.refusedTools ?? []), tool.name] };
}

function knownEfforts({ lessons }: Sent, text: string): Lessons | null {
  const [, list = ''] = /supported values are:?([^\n]*)/i.exec(text) ?? [];
  const efforts = allEfforts.filter(effort => new RegExp(`\\b${effort}\\b`, 'i').test(list));
  return efforts.length === 0 || lessons.efforts ? null : { efforts };
}

const allEfforts = ['none', 'minimal', ...effortLevels, 'xhigh'];

/** The nearest effort that the service knows. */
export function knownEffort(wanted: 'none' | Effort, { efforts }: Lessons): string {
  if (!efforts || efforts.includes(wanted)) return wanted;
  const distance = (effort: string) => Math.abs(allEfforts.indexOf(effort) - allEfforts.indexOf(wanted));
  return efforts.reduce((nearest, effort) => (distance(effort) < distance(nearest) ? effort : nearest));
}

function otherLimit({ request, protocol, lessons }: Sent, text: string, status: number): Lessons | null {
  const needsLimit = protocol.usualLimit !== null;
  if (needsLimit ? status !== 400 : !request.maxTokens) return null;
  const name = /\buse ['"`](\w+)['"`] instead/i.exec(text)?.[1];
  if (name && !needsLimit && lessons.limitName !== name) return { limitName: name };
  const longestAnswer = namedAnswerLimit(text, request);
  if (longestAnswer !== undefined) return { longestAnswer };
  return needsLimit || lessons.noLimit ? null : { noLimit: true };
}
