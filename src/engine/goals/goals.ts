import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Answers } from '../answers.ts';
import { transcriptRecords } from '../context/memory/transcript-stream.ts';
import type { ModelCatalog } from '../models/catalog/model-catalog.ts';
import type { RunPart, Said } from '../runs/parts.ts';
import type { AskInRun } from '../runs/patience.ts';
import type { RunState } from '../runs/run-state.ts';
import type { Runs } from '../runs/runs.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import type { Sessions } from '../sessions/sessions.ts';
import { readRecords } from '../sessions/transcript/read-records.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { GoalController, type GoalDeps } from './goal.ts';
import { GoalReplay } from './record.ts';
import { goalTools, isGoalTool } from './tools.ts';
import { type VerifierAsk, verifierAsk } from './verifier.ts';

export type GoalsDeps = {
  sessions: Sessions;
  runs: Pick<Runs, 'goingIn' | 'cancel'>;
  models: ModelCatalog;
  ask: AskInRun;
  emit: (output: EngineOutput) => void;
};

type Kinds = `goal.${'get' | 'set' | 'pause' | 'resume' | 'clear' | 'answer'}`;

/** The goals of all sessions, and what runs and the page do with them. */
export class Goals {
  private readonly deps: GoalsDeps;
  private readonly goals = new Map<string, Promise<GoalController | null>>();

  constructor(deps: GoalsDeps) {
    this.deps = deps;
  }

  /** Null for what is no session. */
  of(sessionId: string): Promise<GoalController | null> {
    const known = this.goals.get(sessionId);
    if (known) return known;
    const isOpen = this.deps.sessions.openIds.has(sessionId);
    const goal = this.load(sessionId).then(loaded => {
      if (!loaded) this.forget(sessionId);
      else if (isOpen) this.settle(sessionId, loaded);
      return loaded;
    });
    if (isOpen) this.goals.set(sessionId, goal);
    return goal;
  }

  /** A goal is being worked on, or something about one is waiting to be decided. */
  async pursued(sessionId: string): Promise<boolean> {
    const goal = await this.of(sessionId);
    return goal !== null && (goal.isActive || goal.hasProposal);
  }

  /** The session's goal is neither reached nor given up. */
  async isOpen(sessionId: string): Promise<boolean> {
    const status = (await this.of(sessionId))?.record?.status;
    return status === 'active' || status === 'paused';
  }

  /** Nobody works on the goal of a session that has just been opened. What waits for the user is shown to him again. */
  private settle(sessionId: string, goal: GoalController): void {
    goal.pause('interrupt');
    this.showProposal(sessionId, goal);
  }

  private opened(sessionId: string, records: TranscriptRecord[]): void {
    if (this.goals.has(sessionId)) return;
    const replay = new GoalReplay();
    for (const record of records) replay.read(record);
    const goal = this.make(sessionId, replay);
    this.goals.set(sessionId, Promise.resolve(goal));
    this.settle(sessionId, goal);
  }

  private forget = (sessionId: string): void => {
    this.goals.delete(sessionId);
  };

  /** The run that was to work on the goal has not begun. */
  async refused(sessionId: string): Promise<void> {
    const goal = await this.of(sessionId);
    if (!this.deps.runs.goingIn(sessionId) && !this.isHeldElsewhere(sessionId)) goal?.pause('interrupt');
  }

  readonly sessions: SessionListener = {
    // Another instance may have changed it until now, and may do so again afterwards.
    onOpened: this.forget,
    onRead: ({ meta }, records) => this.opened(meta.id, records),
    onClosed: this.forget,
    onForgotten: this.forget,
  };

  readonly part: RunPart = {
    tools: (_folder, run) =>
      goalTools(async () => {
        const goal = run && (await this.of(run.session.meta.id));
        if (!goal) throw new Error('no session');
        return goal;
      }),
    join: run => {
      const { id } = run.session.meta;
      let goal: GoalController | null = null;
      let segmentTools = 0;
      /** The tokens of its judge. The goal has counted them by itself, and the run has, too. */
      let judged = 0;
      const meters = () => ({ turns: run.turn, tokens: run.usage.input + run.usage.output - judged });
      const say = (text: string): Said => {
        segmentTools = 0;
        run.hints?.newRun();
        return { text, event: { kind: 'goal_turn', text } };
      };
      return {
        // Its very first prompt waits in the page.
        mustGoOn: unsent => !!goal?.isActive && !(unsent && run.turn === 1 && goal.record!.turnCount === 0),
        awaitsTasks: () => !!goal?.isWorkedOn && !goal.record!.windDown,
        afterPrompt: async ({ prompt }) => {
          goal = await this.of(id);
          if (!goal) return;
          goal.configure(run.settings.goal);
          if (goal.waitsFor(prompt) && goal.resume()) goal.takeStartPrompt();
          const ask = this.askOf(run);
          goal.startRun(
            ask &&
              (async (...question) => {
                const answer = await ask(...question);
                judged += answer.tokens;
                return answer;
              }),
          );
        },
        beforeTurn: () => {
          // The user has set it, or has said yes to it.
          if (goal?.isActive) run.session.auto.noteAgain(goal.record!.objective);
          return null;
        },
        calling: calls => {
          segmentTools += calls.filter(({ name }) => !isGoalTool(name)).length;
        },
        atStop: async () => {
          const { signal } = run.abort;
          if (!goal || signal.aborted) return null;
          // One that was approved while this run was going on, also while the judge was thinking, is taken up by it.
          const next =
            goal.takeUp(meters()) ??
            (await goal.nextTurn(meters(), segmentTools, signal)) ??
            goal.takeUp(meters());
          return next === null ? null : say(next);
        },
        beforeResult: async ({ reason, gaveUp }) => {
          // A prompt that was refused has not come to the goal.
          goal ??= await this.of(id);
          const failure = gaveUp || run.unsent ? 'unavailable' : 'interrupt';
          // After "send now" the user's message goes on with it.
          const goesOn = reason === 'success' || (reason === 'interrupted' && run.sendsNow);
          goal?.endRun(meters(), goesOn ? null : failure);
        },
        afterDone: () => {
          if (!goal) return;
          this.showProposal(id, goal);
          this.startRun(id, goal);
        },
      };
    },
  };

  readonly answers: Answers<Kinds> = {
    'goal.get': ({ sessionId }) => this.with(sessionId, (id, goal) => this.send(id, goal)),
    'goal.set': ({ sessionId, objective }) =>
      this.edit(sessionId, (id, goal) => {
        goal.set(objective.trim());
        this.startRun(id, goal);
      }),
    'goal.pause': ({ sessionId }) =>
      this.with(sessionId, (id, goal) => {
        // The end of the run pauses the goal.
        if (this.deps.runs.goingIn(id)) this.deps.runs.cancel(id);
        else if (!this.isHeldElsewhere(id)) goal.pause('pause');
      }),
    'goal.resume': ({ sessionId }) =>
      this.edit(sessionId, (id, goal) => {
        if (goal.resume()) this.startRun(id, goal);
        else this.send(id, goal);
      }),
    'goal.clear': ({ sessionId }) => this.edit(sessionId, (_id, goal) => goal.clear()),
    'goal.answer': ({ sessionId, approve }) =>
      this.with(sessionId, (id, goal) => {
        if (this.isHeldElsewhere(id) || (approve && this.isCompacting(id))) this.send(id, goal);
        else if (approve) {
          goal.configure(this.optionsOf(id));
          goal.approve();
          if (!this.deps.runs.goingIn(id)) this.startRun(id, goal);
        } else {
          goal.reject();
          this.send(id, goal);
        }
      }),
  };

  /** Nothing may be written into the session. */
  private isHeldElsewhere(sessionId: string): boolean {
    return this.deps.sessions.deps.locks.inUseElsewhere(sessionId);
  }

  private async with(id: string | null, work: (id: string, goal: GoalController) => void): Promise<void> {
    const goal = id === null ? null : await this.of(id);
    if (id !== null && goal) work(id, goal);
  }

  /** What is compacted or cleared goes on without its goal, and no run can begin there meanwhile. */
  private isCompacting(sessionId: string): boolean {
    return this.deps.sessions.inMemory(sessionId)?.compacting === true;
  }

  /** What cannot be done while a run goes on, or while another instance holds the session, changes nothing. */
  private edit(id: string | null, work: (id: string, goal: GoalController) => void): Promise<void> {
    return this.with(id, (sessionId, goal) => {
      const isBusy = this.deps.runs.goingIn(sessionId) || this.isCompacting(sessionId);
      if (isBusy || this.isHeldElsewhere(sessionId)) this.send(sessionId, goal);
      else {
        goal.configure(this.optionsOf(sessionId));
        work(sessionId, goal);
      }
    });
  }

  /** One that cannot be read has no goal. */
  private async load(sessionId: string): Promise<GoalController | null> {
    const { store } = this.deps.sessions.deps;
    const replay = new GoalReplay();
    try {
      store.meta(sessionId);
    } catch {
      return null;
    }
    try {
      for await (const record of transcriptRecords(store.transcriptFile(sessionId))) replay.read(record);
    } catch {}
    return this.make(sessionId, replay);
  }

  private make(sessionId: string, replay: GoalReplay): GoalController {
    const { emit, sessions } = this.deps;
    const { store } = sessions.deps;
    const deps: GoalDeps = {
      records: () => readRecords(transcriptRecords(store.transcriptFile(sessionId))),
      append: payload => store.append(sessionId, { type: 'goal', payload }),
      observe: (line, view) => emit({ type: 'goal.view', sessionId, view, line }),
    };
    return new GoalController(deps, this.optionsOf(sessionId), replay);
  }

  private optionsOf(sessionId: string) {
    let folder: string | null = null;
    try {
      folder = this.deps.sessions.deps.store.meta(sessionId).cwd;
    } catch {}
    return this.deps.models.settings(folder).settings.goal;
  }

  /** Null when the configured verifier is not among the models. */
  private askOf(run: RunState): VerifierAsk | null {
    const { settings, model, abort } = run;
    const { verifierModel } = settings.goal;
    const own = !verifierModel || verifierModel === model.id;
    const verifier = own ? model : settings.models.find(({ id }) => id === verifierModel);
    return verifier ? verifierAsk((...call) => this.deps.ask(run, ...call), verifier, abort.signal) : null;
  }

  /** Asks the page for a run that works on the goal, unless one was asked for. */
  private startRun(sessionId: string, goal: GoalController): void {
    const prompt = goal.takeStartPrompt();
    if (prompt !== null) this.deps.emit({ type: 'goal.started', sessionId, prompt });
  }

  private showProposal(sessionId: string, goal: GoalController): void {
    const objective = goal.takeProposal();
    if (objective !== null) this.deps.emit({ type: 'goal.proposal', sessionId, objective });
  }

  private send(sessionId: string, goal: GoalController): void {
    this.deps.emit({ type: 'goal.view', sessionId, view: goal.view(), line: null });
  }
}
