import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { Unasked } from '../../shared/messages/fields.ts';
import type { Answers } from '../answers.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { Runs } from './runs.ts';

export type DeliverDeps = {
  sessions: Pick<Sessions, 'openIds' | 'viewOf'>;
  runs: Pick<Runs, 'join'>;
  emit: (output: EngineOutput) => void;
  /** Sends the page the models that there are. */
  offer: () => void;
};

/**
 * Gives a prompt that nobody typed to an open session: it waits in the run that goes on there, or the page starts one,
 * out of sight when another session is shown. `queued` is told of the first.
 */
export const inputDelivery =
  ({ sessions, runs, emit, offer }: DeliverDeps) =>
  async (sessionId: string, text: string, unasked: Unasked = 'other', queued = () => {}): Promise<void> => {
    if (!sessions.openIds.has(sessionId)) return;
    if (runs.join(sessionId, text, unasked)) return queued();
    const view = await sessions.viewOf(sessionId);
    // A run may have begun while the session was read.
    if (runs.join(sessionId, text, unasked)) return queued();
    // The page decides who may answer it, and the settings may have changed since it has heard of them.
    offer();
    emit({ type: 'remote.input', sessionId, text, unasked, view });
  };

/** Answers the page's loops. `textFor` gives what a prompt stands for; null for nothing now. */
export const loopAnswers = (
  sessions: Pick<Sessions, 'isStored' | 'hold' | 'sendList'>,
  runs: Pick<Runs, 'waitsIn'>,
  deliver: ReturnType<typeof inputDelivery>,
  textFor: (sessionId: string, prompt: string) => string | null,
): Answers<'loop.deliver' | 'loops.reopen'> => ({
  // They were open before the application was started again.
  'loops.reopen': ({ sessionIds }) => {
    for (const id of sessionIds) if (sessions.isStored(id)) sessions.hold(id);
    sessions.sendList();
  },
  'loop.deliver': ({ sessionId, text: prompt }) => {
    // Each time it asks again, it takes what waits into its conversation: one round after the other.
    if (runs.waitsIn(sessionId)) return;
    const text = textFor(sessionId, prompt);
    if (text === null) return;
    // A session that cannot be read now is asked again when the loop is due again.
    deliver(sessionId, text, text === prompt ? 'loop' : 'other').catch(() => {});
  },
});
