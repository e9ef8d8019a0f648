/*
 * Plays an engine with several sessions against the page under test, and checks on the way that
 * nothing of one session turns up in another. `answer` serves what the page has asked for, `goOn`
 * makes something happen in a run, and both keep the record in `sessions` in step with the events
 * they say to the page. What is left to chance comes from one seeded `Dice`, so the same seed and
 * the same order of calls give the same story. Texts are made by `word`, and `wordsIn` and
 * `strangers` find them again and tell whose they are.
 */
import { expect } from 'vitest';
import type { PermissionMode, WaitingPrompt } from '../../src/shared/messages/fields.ts';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import type { ViewItem } from '../../src/shared/messages/views.ts';
import { sessionView, shown, usage } from './fixtures.ts';
import type { PageUnderTest } from './harness.ts';

type Run = { id: string; queue: WaitingPrompt[] };

type PlayedSession = {
  id: string;
  cwd: string;
  model: string;
  mode: PermissionMode;
  run: Run | null;
  /** The conversation as it stands in the record. */
  items: ViewItem[];
};

export type Dice = { below(count: number): number; chance(share: number): boolean };

/** The same throws each time, so that a failure can be looked at again. */
export function dice(seed: number): Dice {
  let state = seed;
  const next = () => {
    // Each state follows from the one before, and the division brings it to at least 0 and below
    // 1. With the seed 1 the next state is 1103527590, which gives about 0.514, so `below(6)`
    // would be 3.
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
  return { below: count => Math.floor(next() * count), chance: share => next() < share };
}

/**
 * An engine with several sessions, as far as the page can tell. It answers in its own time, and now and then it refuses
 * a run. What belongs to a session begins with the session's id, so that it is known wherever it turns up.
 */
export class EngineAtWork {
  readonly sessions: Map<string, PlayedSession>;
  private readonly oru: PageUnderTest;
  private readonly random: Dice;
  /**
   * Requests that were fetched from the page and not answered yet. Fetching empties the page's own
   * list, so what `answer` leaves over has to be kept here.
   */
  private waiting: PageRequest[] = [];
  /**
   * One count for all sessions, so no two words share a number.
   */
  private words = 0;

  constructor(oru: PageUnderTest, ids: readonly string[], random: Dice) {
    this.oru = oru;
    this.random = random;
    const modes = ['default', 'plan', 'acceptEdits'] as const;
    this.sessions = new Map(
      ids.map((id, at) => {
        // Sessions next to each other differ in model and mode, so a run that is started with the
        // settings of its neighbour fails the check in `start`. The fourth session is like the
        // first again.
        const model = `practice-${(at % 3) + 1}`;
        const session: PlayedSession = {
          id,
          cwd: `/work/${id}`,
          model,
          mode: modes[at % 3]!,
          run: null,
          items: [],
        };
        return [id, session];
      }),
    );
  }

  /**
   * The fifth word, made for `s2`, is `s2.5`. `wordsIn` looks for just this form, so the ids have
   * to be an s with digits.
   */
  word(id: string): string {
    this.words += 1;
    return `${id}.${this.words}`;
  }

  /** Answers the oldest requests of the page, up to a number of them. */
  async answer(most = Number.POSITIVE_INFINITY): Promise<void> {
    for (let count = 0; count < most; count += 1) {
      // Asks the page again before each answer, because the answer before may have led it to new
      // requests. Without a limit this goes on until the page has nothing more to ask.
      this.waiting.push(...(await this.oru.requests()));
      const request = this.waiting.shift();
      if (!request) return;
      await this.take(request);
    }
  }

  /** Something happens in a run. */
  async goOn({ id, run }: PlayedSession): Promise<void> {
    if (!run) return;
    // This is the array of the record itself, so what is pushed here shows in the next preview.
    const { items } = this.sessions.get(id)!;
    const word = this.word(id);
    // Kind 2 hands the waiting prompts over if there are some. With an empty queue it falls
    // through to the last branch, as 4 and 5 do, and becomes a piece of answer.
    const kind = this.random.below(6);
    if (kind === 0) await this.say(run, { kind: 'notice', text: word });
    else if (kind === 1) {
      await this.say(run, { kind: 'tool_start', id: word, name: 'Read', summary: word });
      await this.say(run, { kind: 'tool_end', id: word, isError: false, preview: word, lines: 1 });
    } else if (kind === 2 && run.queue.length > 0) {
      // The queue is emptied before the first event is awaited. Each prompt then joins the record
      // under the id that the page gave it.
      for (const { id, text } of run.queue.splice(0)) {
        items.push({ kind: 'user', id, text });
        await this.say(run, { kind: 'queued_prompt', id, text });
      }
      await this.say(run, { kind: 'queue', items: [] });
    } else if (kind === 3) await this.end(id, run);
    else {
      items.push({ kind: 'answer', text: word });
      await this.say(run, { kind: 'text', delta: word }, { kind: 'assistant_end' });
    }
  }

  private async end(id: string, run: Run): Promise<void> {
    // The session is free before the page hears of the end, so a run that the page starts on
    // hearing it is not refused as a second one.
    this.sessions.get(id)!.run = null;
    const result = { kind: 'result', turns: 1, input: 1, output: 1 } as const;
    // Prompts that still wait are named once more before `done`, so the page knows what the run
    // leaves behind.
    const left: RunEvent[] = run.queue.length > 0 ? [{ kind: 'queue', items: run.queue }] : [];
    const reason = this.random.chance(0.5) ? 'success' : 'interrupted';
    await this.say(run, result, ...left, { kind: 'done', reason, error: null });
  }

  private say = (run: Run, ...events: RunEvent[]) => this.oru.run(run.id, ...events);

  /**
   * A request of a kind not named here is taken off the list and gets no answer.
   */
  private async take(request: PageRequest): Promise<void> {
    switch (request.type) {
      case 'session.preview': {
        const { id, cwd, model, mode, items } = this.sessions.get(request.sessionId)!;
        return this.oru.say(shown(sessionView(id, [...items], { cwd, model, mode })));
      }
      case 'session.update':
        Object.assign(this.sessions.get(request.sessionId)!, {
          ...(request.model ? { model: request.model } : {}),
          ...(request.mode ? { mode: request.mode } : {}),
        });
        return;
      case 'run.start':
        return this.start(request);
      case 'run.queue':
        return this.queue(request);
    }
  }

  private async start(request: PageRequest<'run.start'>): Promise<void> {
    const session = this.sessions.get(request.sessionId!)!;
    const { id, cwd, model, mode, items } = session;
    const { runId, id: name, prompt, queued = [] } = request;
    expect(request).toMatchObject({ cwd, model, mode });
    for (const text of [prompt, ...queued.map(({ text }) => text)]) expect(strangers(id, text)).toEqual([]);
    const run = { id: runId, queue: [...queued] };
    // A refusal leaves the record as it was: the queued prompts go back first, then comes `done`,
    // and neither the run nor the prompt is kept.
    if (session.run || this.random.chance(0.15)) {
      const back: RunEvent[] = queued.length > 0 ? [{ kind: 'queue_returned', items: queued }] : [];
      return this.say(run, ...back, { kind: 'done', reason: 'error', error: '안 됩니다', refused: true });
    }
    session.run = run;
    items.push({ kind: 'user', id: name, text: prompt });
    await this.say(run, { kind: 'session', sessionId: id, cwd, model, mode }, usage);
  }

  private async queue(request: PageRequest<'run.queue'>): Promise<void> {
    const session = [...this.sessions.values()].find(({ run }) => run?.id === request.runId);
    // The run may have ended while the request was on its way. An empty one under the same id
    // takes its place, so that the page still gets an answer for the run it named.
    const run = session?.run ?? { id: request.runId, queue: [] };
    if (request.op === 'take')
      return this.say(run, { kind: 'queue_taken', items: run.queue.splice(0) }, { kind: 'queue', items: [] });
    if (!session) return this.say(run, { kind: 'queue_returned', items: [request] });
    expect(strangers(session.id, request.text)).toEqual([]);
    if (request.op === 'add') run.queue.push(request);
    else {
      // The waiting texts and the new one become a single prompt under the id of the new one:
      // `s1.3` and `s1.4` are joined with an empty line between them, and empty texts are dropped.
      const texts = [...run.queue, request].map(({ text }) => text).filter(Boolean);
      run.queue = [{ ...request, text: texts.join('\n\n') }];
    }
    await this.say(run, { kind: 'queue', items: [...run.queue] });
    // The joined prompt is still in the queue here, so `end` tells it to the page before `done`.
    if (request.op === 'now') await this.end(session.id, run);
  }
}

/**
 * `s1.4 s12.7` gives both words, and a text without any gives an empty list. `strangers` compares
 * up to the dot, so `s12.7` does not pass as a word of `s1`.
 */
export const wordsIn = (text: string): string[] => text.match(/s\d+\.\d+/g) ?? [];

/** What does not belong to the session. */
export const strangers = (id: string, text: string): string[] =>
  wordsIn(text).filter(word => !word.startsWith(`${id}.`));
