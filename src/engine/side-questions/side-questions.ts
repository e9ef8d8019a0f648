/*
 * Connects recaps, suggestions and recommended modes to the rest of the engine. Runs, session
 * events, setting changes and requests from the page come in through the members below, and
 * results go out through `deps.emit`. Recaps and suggestions share one SessionRows, and each keeps
 * its own open questions, which are stopped when they no longer fit the session.
 */
import type { Answers } from '../answers.ts';
import type { RunPart } from '../runs/parts.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import type { SettingChange } from '../settings/answers.ts';
import type { SideQuestionsDeps } from './question.ts';
import { Recaps } from './recap.ts';
import { recommendMode } from './recommendation.ts';
import { SessionRows } from './rows.ts';
import { Suggestions } from './suggestion.ts';

/** Small questions about a session that a model answers beside the conversation. No run waits for one. */
export class SideQuestions {
  private readonly deps: SideQuestionsDeps;
  private readonly rows: SessionRows;
  private readonly recaps: Recaps;
  private readonly suggestions: Suggestions;

  constructor(deps: SideQuestionsDeps) {
    this.deps = deps;
    this.rows = new SessionRows(deps.sessions.deps.store);
    this.recaps = new Recaps(deps, this.rows);
    this.suggestions = new Suggestions(deps, this.rows);
  }

  readonly part: RunPart = {
    // A new run makes both open questions out of date, so they stop before it goes on.
    join: run => {
      this.stop(run.session.meta.id);
      return {
        afterDone: ({ reason }) => {
          // A queued prompt would make the guess pointless. Not awaited, so the run's end is not
          // held up.
          if (reason === 'success' && run.queue.length === 0) void this.suggestions.make(run);
        },
      };
    },
  };

  readonly sessions: SessionListener = {
    onClosed: id => this.stop(id),
    onForgotten: id => {
      this.stop(id);
      this.recaps.forget(id);
      this.rows.forget(id);
    },
  };

  settingChanged = ({ key, value }: SettingChange): void => {
    // Switching it on needs nothing here, as `make` reads the setting after each run.
    if (key.join('.') === 'ui.promptSuggestion' && value === false) this.suggestions.open.stopAll();
  };

  readonly answers: Answers<'recap.make' | 'suggestion.drop' | 'mode.recommend'> = {
    'recap.make': request => void this.recaps.make(request),
    'suggestion.drop': ({ sessionId }) => this.suggestions.open.stop(sessionId),
    'mode.recommend': async ({ sessionId }) => this.deps.emit(await recommendMode(this.deps, sessionId)),
  };

  cancelAll(): void {
    this.recaps.open.stopAll();
    this.suggestions.open.stopAll();
  }

  private stop(sessionId: string): void {
    this.recaps.open.stop(sessionId);
    this.suggestions.open.stop(sessionId);
  }
}
