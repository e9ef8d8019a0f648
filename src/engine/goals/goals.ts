import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { Answers } from '../answers.ts';
import { transcriptRecords } from '../context/memory/transcript-stream.ts';
import type { AskModel } from '../models/ask.ts';
import type { RunPart } from '../runs/parts.ts';
import type { RunState } from '../runs/run-state.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import type { SessionStore } from '../sessions/store.ts';
import type { EngineSettings } from '../settings/engine-settings.ts';
import { GoalController } from './goal.ts';
import { goalTools } from './tools.ts';
import { type VerifierAsk, verifierAsk } from './verifier.ts';

export type GoalsDeps = {
  store: SessionStore;
  settings: (folder: string | null) => { settings: EngineSettings };
  ask: AskModel;
  emit: (output: EngineOutput) => void;
  /** A run of the session is going. */
  running: (sessionId: string) => boolean;
  /** Another instance holds the session: nothing may be written into it. */
  heldElsewhere: (sessionId: string) => boolean;
  cancelRun: (sessionId: string) => void;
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
    let known = this.goals.get(sessionId);
    if (!known) {
      known = this.load(sessionId);
      this.goals.set(sessionId, known);
      void known.then(goal => {
        if (!goal) this.forget(sessionId);
      });
    }
    return known;
  }

  /** A goal is being worked on, or something about one is waiting to be decided. */
  async pursued(sessionId: string): Promise<boolean> {
    const goal = await this.of(sessionId);
    return goal !== null && (goal.isActive || goal.hasProposal);
  }

  /** The next use reads the transcript anew. */
  private forget(sessionId: string): void {
    this.goals.delete(sessionId);
  }

  /** Nobody works on an open session's goal before a run begins. What waits for the user is shown to him again. */
  private async opened(sessionId: string): Promise<void> {
    this.forget(sessionId);
    const goal = await this.of(sessionId);
    if (!goal || this.deps.running(sessionId) || this.deps.heldElsewhere(sessionId)) return;
    goal.pause('interrupt');
    this.showProposal(sessionId, goal);
  }

  /** The run that was to work on the goal has not begun. */
  async refused(sessionId: string): Promise<void> {
    const goal = await this.of(sessionId);
    if (!this.deps.running(sessionId) && !this.deps.heldElsewhere(sessionId)) goal?.pause('interrupt');
  }

  readonly sessions: SessionListener = {
    onRead: ({ meta }) => void this.opened(meta.id),
    onForgotten: id => this.forget(id),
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
      const say = (text: string): { text: string; event: RunEvent } => {
        segmentTools = 0;
        return { text, event: { kind: 'goal_turn', text } };
      };
      return {
        afterPrompt: async () => {
          goal = await this.of(id);
          if (!goal) return;
          goal.configure(run.settings.goal);
          // Whatever the user writes answers the question that the goal waits with.
          if (goal.awaitingUser && goal.resume()) goal.takeStartPrompt();
          goal.startRun(this.askOf(run));
        },
        calling: calls => {
          segmentTools += calls.length;
        },
        atStop: async () => {
          const { signal } = run.abort;
          if (!goal || signal.aborted) return null;
          // Approved while this run was going on: it takes up the goal.
          const start = goal.takeStartPrompt();
          if (start !== null) return say(start);
          const tokens = run.usage.input + run.usage.output;
          const next = await goal.nextTurn({ segmentTools, turns: run.turn, tokens, signal });
          return next === null ? null : say(next);
        },
        beforeResult: async ({ reason }) => {
          // A prompt that was refused has not come to the goal.
          goal ??= await this.of(id);
          if (reason !== 'success') goal?.pause('interrupt');
          goal?.endRun();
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
        if (this.deps.running(id)) this.deps.cancelRun(id);
        else if (!this.deps.heldElsewhere(id)) goal.pause('pause');
      }),
    'goal.resume': ({ sessionId }) =>
      this.edit(sessionId, (id, goal) => {
        if (goal.resume()) this.startRun(id, goal);
        else this.send(id, goal);
      }),
    'goal.clear': ({ sessionId }) => this.edit(sessionId, (_id, goal) => goal.clear()),
    'goal.answer': ({ sessionId, approve }) =>
      this.with(sessionId, (id, goal) => {
        if (this.deps.heldElsewhere(id)) this.send(id, goal);
        else if (approve) {
          goal.configure(this.optionsOf(id));
          goal.approve();
          if (!this.deps.running(id)) this.startRun(id, goal);
        } else {
          goal.reject();
          this.send(id, goal);
        }
      }),
  };

  private async with(id: string | null, work: (id: string, goal: GoalController) => void): Promise<void> {
    const goal = id === null ? null : await this.of(id);
    if (id !== null && goal) work(id, goal);
  }

  /** What cannot be done while a run goes on, or while another instance holds the session, changes nothing. */
  private edit(id: string | null, work: (id: string, goal: GoalController) => void): Promise<void> {
    return this.with(id, (sessionId, goal) => {
      if (this.deps.running(sessionId) || this.deps.heldElsewhere(sessionId)) this.send(sessionId, goal);
      else {
        goal.configure(this.optionsOf(sessionId));
        work(sessionId, goal);
      }
    });
  }

  private async load(sessionId: string): Promise<GoalController | null> {
    const { store, emit } = this.deps;
    try {
      store.meta(sessionId);
    } catch {
      return null;
    }
    const deps = {
      records: () => transcriptRecords(store.transcriptFile(sessionId)),
      append: (payload: { [key: string]: unknown }) => store.append(sessionId, { type: 'goal', payload }),
      observe: (line: { [key: string]: unknown }, view: ReturnType<GoalController['view']>) =>
        emit({ type: 'goal.view', sessionId, view, line }),
    };
    return GoalController.load(deps, this.optionsOf(sessionId));
  }

  private optionsOf(sessionId: string) {
    let folder: string | null = null;
    try {
      folder = this.deps.store.meta(sessionId).cwd;
    } catch {}
    return this.deps.settings(folder).settings.goal;
  }

  /** Null when the configured verifier is not among the models. */
  private askOf({ settings, model, abort }: RunState): VerifierAsk | null {
    const { verifierModel } = settings.goal;
    const own = !verifierModel || verifierModel === model.id;
    const verifier = own ? model : settings.models.find(({ id }) => id === verifierModel);
    return verifier ? verifierAsk(this.deps.ask, verifier, abort.signal) : null;
  }

  /** Asks the page for a run that works on the goal, unless one was asked for. */
  private startRun(sessionId: string, goal: GoalController): void {
    const prompt = goal.takeStartPrompt();
    if (prompt !== null) this.deps.emit({ type: 'goal.started', sessionId, prompt });
  }

  private showProposal(sessionId: string, goal: GoalController): void {
    const objective = goal.proposal;
    if (objective !== null) this.deps.emit({ type: 'goal.proposal', sessionId, objective });
  }

  private send(sessionId: string, goal: GoalController): void {
    this.deps.emit({ type: 'goal.view', sessionId, view: goal.view(), line: null });
  }
}
