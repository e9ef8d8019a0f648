import {
  boolean,
  type Checked,
  isRecord,
  listOf,
  number,
  oneOf,
  orAbsent,
  type PlainRecord,
  record,
  text,
} from '../../shared/checks.ts';
import { recordIn, textIn } from '../../shared/loose-json.ts';
import { KeptLists } from './kept-lists.ts';

export const isAnswerTool = oneOf('dispatch_send', 'orch_send');
const isAnswerCall = record({ tool: isAnswerTool, input: isRecord });
export type AnswerCall = Checked<typeof isAnswerCall>;

/**
 * What a session has taken over from another one: nobody else does it any more. It is stored: a field that you add is
 * `orAbsent`, or an update loses every request that was stored without it.
 */
const isTakenRequest = record({
  /** Empty for a message that its user has only opened: the session may still be given it. */
  id: text(),
  /** An answer is never answered by the program. */
  kind: oneOf('request', 'reply'),
  title: text(),
  /** As the session is given it; empty once it is over. */
  prompt: text(),
  /** The place in the chain of what follows from it. */
  hop: number,
  /** The call that answers it, without title and body. */
  answer: isAnswerCall,
  state: oneOf('waiting', 'begun', 'unsent', 'left', 'answered'),
  /**
   * What others were asked for it, for each answer that is still to come: the message's id, behind the product of another
   * orchestrator.
   */
  parts: listOf(text()),
  /** Its run has ended, and it waits for them: what others are asked from now on is for something else. */
  rests: orAbsent(boolean),
  /** Not only its asker has had others asked: what their answers lead to may be for the user alone. */
  isUsersToo: orAbsent(boolean),
  /** What a reply answers, in the same form. Another folder's has a digest of its words behind it: it may come twice. */
  replyTo: orAbsent(text()),
  /** What its asker hears if nothing more comes: an answer that was about to leave, or that its run was cut off. */
  last: orAbsent(isRecord),
});
export type TakenRequest = Checked<typeof isTakenRequest>;
type State = TakenRequest['state'];

/** From which states each event leads on, and where to. */
const steps = {
  /** Its prompt stands in the conversation. */
  begins: [['waiting', 'unsent'], 'begun'],
  /** Its run has reached no service. */
  unsent: [['begun'], 'unsent'],
  /** A model has answered in that run after all. */
  read: [['unsent'], 'begun'],
  /** Nobody sends that run any more. */
  again: [['unsent'], 'waiting'],
  answered: [['waiting', 'begun', 'unsent', 'left'], 'answered'],
  /** Its run has ended, and has not failed. */
  ended: [['begun'], 'left'],
  failed: [['waiting', 'begun', 'unsent'], 'left'],
  /** So has it, while others still do their parts. */
  rests: [['begun'], 'begun'],
  /** Its run never ended. The next one may go on with it. */
  cutOff: [['begun'], 'begun'],
} satisfies { [event: string]: [from: State[], to: State] };

/** With `why`, whoever has asked hears of it. */
export type RequestEvent =
  | { type: keyof typeof steps; why?: string; isUsersToo?: boolean }
  | { type: 'asked'; parts: string[] }
  | { type: 'heard'; replyTo: string }
  | { type: 'goes'; answer?: PlainRecord };

/** What becomes of a request, and what is to be sent to whoever has asked for it. */
export function next(request: TakenRequest, event: RequestEvent): [TakenRequest, AnswerCall | null] {
  const { kind, title, answer, state, parts, rests, last } = request;
  if (event.type === 'goes') {
    // The model may have left out where it goes, or a part of that.
    const { to } = answer.input;
    const goes = event.answer && isAnswerTo(answer, event.answer) ? { ...event.answer, to } : undefined;
    return [isOver(state) ? request : { ...request, last: goes }, null];
  }
  if (event.type === 'asked' || event.type === 'heard') {
    const left = event.type === 'asked' ? [...parts, ...event.parts] : withoutOne(parts, event.replyTo);
    const goesOn = state === 'begun' && (!rests || left.length < parts.length);
    return [goesOn ? { ...request, parts: left, rests: false } : request, null];
  }
  const { type, why } = event;
  const [from, to]: [State[], State] = steps[type];
  // Whoever does the parts answers here, and the session goes on then.
  const notYet = parts.length > 0 ? ['ended', 'cutOff'] : ['rests'];
  if (!from.includes(state) || notYet.includes(type)) return [request, null];
  const after = {
    ...request,
    state: to,
    rests: type === 'rests',
    // Once it rests, what others are asked is not its business.
    isUsersToo: request.isUsersToo || (event.isUsersToo && !rests),
    ...(isOver(to) ? { prompt: '', last: undefined } : {}),
  };
  if (why === undefined || kind === 'reply') return [after, null];
  // An answer does not say by itself which of several requests it is about.
  const what = type === 'ended' ? '답 없이 끝난 요청' : '하지 못한 요청';
  const input = { ...answer.input, title: `${what}: ${title}`, body: why };
  return type === 'cutOff' ? [{ ...after, last: input }, null] : [after, { ...answer, input: last ?? input }];
}

/** Without one a message is a request, and arrives, too. */
const isKind = orAbsent(oneOf('request', 'reply'));

/** Anything else is refused however often it is sent, and whoever has asked would hear nothing. */
function isAnswerTo({ input }: AnswerCall, said: PlainRecord): boolean {
  const [asker, to] = [recordIn(input, 'to'), recordIn(said, 'to')];
  const isWhole = isKind(said.kind) && textIn(said, 'title') !== '' && typeof said.body === 'string';
  return isWhole && Object.keys(to).every(key => to[key] === asker[key]);
}

/** Not every way tells which message it has carried, or which one is answered. */
function withoutOne(parts: string[], id: string): string[] {
  const isMeant = (part: string) => id.startsWith(part) || (id.endsWith(' ') && part.startsWith(id));
  const at = parts.includes(id) ? parts.indexOf(id) : parts.findIndex(isMeant);
  return at === -1 ? parts : parts.toSpliced(at, 1);
}

const isOver = (state: State) => state === 'left' || state === 'answered';
const mostResting = 50;
/** Writes down at once what is to be sent, and resolves after the first try. */
type Tell = (sessionId: string, answer: AnswerCall) => Promise<void>;

/** The requests of each session, in the order in which it has taken them over. */
export class TakenRequests extends KeptLists<TakenRequest> {
  private readonly tell: Tell;

  constructor(folderOf: ((sessionId: string) => string) | undefined, tell: Tell) {
    super('requests.json', isTakenRequest, folderOf);
    this.tell = tell;
  }

  /** Only the last stay of what is over, and of what waits for others. */
  override set(sessionId: string, requests: readonly TakenRequest[]): void {
    const over = requests.filter(({ state }) => isOver(state));
    const waiting = requests.filter(({ state, parts }) => !isOver(state) && parts.length > 0);
    const gone = [over, waiting].flatMap(resting => resting.slice(0, -mostResting));
    const left = requests.filter(request => !gone.includes(request));
    super.set(sessionId, left);
  }

  /** What no model has read. */
  unread(sessionId: string): TakenRequest[] {
    return this.of(sessionId).filter(({ state }) => state === 'waiting' || state === 'unsent');
  }

  find(sessionId: string, id: string): TakenRequest | undefined {
    return this.of(sessionId).find(request => id !== '' && request.id === id);
  }

  /** False for what the session has, or had, already. */
  override add(sessionId: string, ...requests: TakenRequest[]): boolean {
    const isKnown = ({ id, answer, replyTo = '' }: TakenRequest) =>
      id === ''
        ? this.isAnswer(sessionId, answer.input)
        : this.of(sessionId).some(each => each.id === id || (/ ./.test(replyTo) && each.replyTo === replyTo));
    const news = requests.filter(request => !isKnown(request));
    this.set(sessionId, [...this.of(sessionId), ...news]);
    return news.length > 0;
  }

  /** What of it this text hands over. */
  waitingIn(sessionId: string, text: string): TakenRequest[] {
    return this.unread(sessionId).filter(({ prompt }) => text.includes(prompt));
  }

  /** The conversation has this text now. Gives what begins with it. */
  recorded(sessionId: string, text: string): TakenRequest[] {
    const begun = this.waitingIn(sessionId, text);
    const heard = begun.flatMap(({ kind, replyTo = '' }) => (kind === 'reply' ? replyTo : []));
    const isAwaited = (id: string) =>
      this.of(sessionId).some(({ state, parts }) => state === 'begun' && withoutOne(parts, id) !== parts);
    const after = this.of(sessionId).map(request => {
      // An answer that no request has waited for is the user's.
      const isUsersToo = request.kind === 'reply' && !isAwaited(request.replyTo ?? '');
      if (begun.includes(request)) return next(request, { type: 'begins', isUsersToo })[0];
      return heard.reduce((each, replyTo) => next(each, { type: 'heard', replyTo })[0], request);
    });
    // At once: killed in between, a request would wait for ever for an answer that is there.
    this.set(sessionId, after);
    return begun;
  }

  /**
   * Has each of these requests make its step. Whoever is to hear of it is told first: a program that ends in between
   * says the same once more. Gives what was told.
   */
  step(sessionId: string, event: RequestEvent, concerns = (_: TakenRequest) => true): Promise<void>[] {
    const told: Promise<void>[] = [];
    const after = this.of(sessionId).map(request => {
      const [changed, answer] = concerns(request) ? next(request, event) : [request, null];
      if (answer) told.push(this.tell(sessionId, answer));
      return changed;
    });
    this.set(sessionId, after);
    return told;
  }

  /** The message answers somebody who has asked. */
  isAnswer(sessionId: string, message: PlainRecord): boolean {
    const to = recordIn(message, 'to');
    const isAsker = ({ id, answer }: TakenRequest) =>
      (to.kind === 'session' || id === message.reply_to) &&
      Object.entries(recordIn(answer.input, 'to')).every(([key, value]) => to[key] === value);
    return message.kind === 'reply' && this.of(sessionId).some(isAsker);
  }
}

export const takenRequest = (
  { id, kind, title, replyTo }: { id: string; kind: string; title: string; replyTo?: string },
  given: Pick<TakenRequest, 'prompt' | 'hop' | 'answer'>,
): TakenRequest => ({
  ...{ id, kind: kind === 'reply' ? 'reply' : 'request', title: /.*/.exec(title)![0] },
  ...{ ...given, state: 'waiting', parts: [] },
  ...(replyTo ? { replyTo } : {}),
});

/** Its sender can be answered. */
export const openedMessage = (to: PlainRecord): TakenRequest => ({
  ...{ id: '', kind: 'request', title: '', prompt: '', hop: 0 },
  ...{ answer: { tool: 'dispatch_send', input: { kind: 'reply', to } }, state: 'answered', parts: [] },
});
