import type { DispatchState } from '../../../shared/dispatch/records.ts';
import { dispatchChip } from '../../dispatch/texts.ts';
import type { PageFacts } from '../../facts.ts';
import { goalChipText } from '../../goals/goal-texts.ts';
import type { OfferedModels } from '../models.ts';
import type { ChatSessionState } from '../session-state.ts';
import { type DispatchChip, isClaudeCliModel, type StatusChip, statusChips } from './chips.ts';

type SessionFacts = Pick<PageFacts, 'goal' | 'tasks' | 'sandboxProblem' | 'persona' | 'dispatch'>;

/** The status chips of a session as it stands now. */
export function sessionChips(
  state: ChatSessionState,
  models: OfferedModels,
  { goal, tasks, sandboxProblem, persona, dispatch }: SessionFacts,
  now: number,
): StatusChip[] {
  const { stat, model, mode, runStart } = state;
  const offered = models.find(model);
  const running = runStart !== null;
  // What a run has told of its model counts until it ends, and afterwards where nobody else knows better.
  const told = stat.turn > 0 && (running || !offered);
  return statusChips({
    ...stat,
    mode,
    sandboxProblem: sandboxProblem.value,
    contextWindow: told ? stat.contextWindow : (offered?.contextWindow ?? null),
    reported: isClaudeCliModel(model) ? stat.reported : null,
    pricing: offered?.pricing ?? null,
    run: running
      ? { turn: Math.max(1, stat.turn), maxTurns: stat.maxTurns, elapsed: (now - runStart) / 1000 }
      : null,
    tasks: tasks.value,
    persona: persona.value,
    dispatch: dispatchChipOf(dispatch.value),
    // The engine tells how long it was worked on only now and then.
    goal:
      goal.value && goalChipText(goal.value.view, running ? now - Math.max(runStart, goal.value.told) : 0),
  });
}

/** None for a session that nobody on another computer can see, unless one of this computer has written to it. */
function dispatchChipOf({ session, link, unread }: DispatchState): DispatchChip | null {
  const state = unread > 0 ? ' unread' : link === 'offline' ? ' offline' : '';
  const opens = unread > 0 ? 'inbox' : 'dispatchSessions';
  if (!session && unread === 0) return null;
  return { ...dispatchChip(session, link, unread), className: `dispatch${state}`, opens };
}
