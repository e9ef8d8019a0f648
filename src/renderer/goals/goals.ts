import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { isValidRequest, type PageRequest } from '../../shared/messages/page-requests.ts';
import { workRows } from '../chat/composer/work-rows.ts';
import type { ChatController } from '../chat/controller.ts';
import { isRunning, openSessionOf, type PageFacts } from '../facts.ts';
import type { KeptFields } from '../kept-fields.ts';
import type { OutputHandlers } from '../outputs.ts';
import { compactingText, goalDialog } from './goal-dialog.ts';
import { goalLineText, goalStatusText } from './goal-texts.ts';
import { showGoalProposals } from './proposal.ts';

export type GoalsPage = {
  request: DesktopApi['engine']['request'];
  facts: PageFacts;
  chat: Pick<ChatController, 'notice' | 'noticeIn' | 'startGoal' | 'conversation'>;
  fields: KeptFields;
};

export type GoalChange = 'goal.pause' | 'goal.resume' | 'goal.clear';
/** The states of a goal in which it can be changed so; without any, always. */
const changeable: { [kind in GoalChange]?: string[] } = {
  'goal.pause': ['active'],
  'goal.resume': ['paused', 'complete', 'impossible'],
};

const cannotStart =
  '목표를 정했지만 지금 시작할 수 없습니다. 그 세션에서 목표 창의 "다시 시작"으로 이어 갑니다.';

const tooLong = '목표가 너무 깁니다. 8,000자까지 쓸 수 있습니다.';

/** Why a goal cannot be set while the conversation of one session is being compacted; null when it can. */
export function goalRefusal(order: PageRequest<'goal.set'>, compacting: string | null): string | null {
  if (order.sessionId === compacting) return compactingText;
  return isValidRequest(order) ? null : tooLong;
}

/** The goal of the shown session: what it is, how far it is, and what the user can do with it. */
export function goalRoom(page: GoalsPage) {
  const { request, facts, chat } = page;
  const isCompacting = (sessionId: string | null) =>
    sessionId !== null && chat.conversation.busy.value === sessionId;
  /** Does nothing to a goal whose state does not allow it; the dialog then shows how it stands. */
  const change = (kind: GoalChange, refused = () => dialog.open()) => {
    const sessionId = openSessionOf(facts);
    const status = facts.goal.value?.view.record?.status;
    const held = kind !== 'goal.pause' && (isRunning(facts) || isCompacting(sessionId));
    if (!sessionId || !status || held || !(changeable[kind]?.includes(status) ?? true)) refused();
    else request({ type: kind, sessionId });
  };
  const pause = () => change('goal.pause');
  const resume = () => change('goal.resume');
  const actions = {
    pause,
    resume,
    clear: () => change('goal.clear'),
    set(objective: string) {
      const sessionId = openSessionOf(facts);
      if (!sessionId) return;
      const order = { type: 'goal.set', sessionId, objective } as const;
      const refusal = goalRefusal(order, chat.conversation.busy.value);
      if (refusal === null) request(order);
      else chat.notice(refusal, 'error');
    },
  };
  const dialog = goalDialog(page, actions);
  const ask = () => {
    const sessionId = openSessionOf(facts);
    facts.goal.set(null);
    if (sessionId) request({ type: 'goal.get', sessionId });
  };

  const showRow = workRows('목표');
  const draw = () => {
    const record = facts.goal.value?.view.record;
    if (record?.status !== 'active' && record?.status !== 'paused') return showRow([]);
    const { status, objective, turnCount } = record;
    const state = goalStatusText(record);
    const row = { id: status, text: `목표 · ${objective}`, help: `${objective}\n${state}` };
    const stop = { text: '멈춤', help: '목표와 지금 실행을 멈춥니다', action: pause };
    if (status === 'active') return showRow([{ ...row, state: `${turnCount}턴`, button: stop }]);
    // It cannot begin anew before the run has ended.
    const button = isRunning(facts) ? {} : { button: { text: '다시 시작', action: resume } };
    showRow([{ ...row, icon: 'target', state, ...button }]);
  };

  facts.shown.follow(ask);
  facts.goal.follow(draw);
  facts.activity.follow(draw);
  showGoalProposals(page);

  const propose = (sessionId: string, waits: boolean) => {
    const others = facts.proposed.value.filter(id => id !== sessionId);
    facts.proposed.set(waits ? [...others, sessionId] : others);
  };
  facts.engine.follow(state => {
    if (state !== 'stopped') return;
    facts.proposed.set([]);
    // Nobody is left who works on it, or could stop it.
    facts.goal.set(null);
  });

  const outputs: OutputHandlers<'goal.view' | 'goal.started' | 'goal.proposal'> = {
    'goal.view': ({ sessionId, view, line }) => {
      propose(sessionId, view.pending?.kind === 'set');
      if (sessionId === openSessionOf(facts)) facts.goal.set({ view, told: Date.now() });
      const notice = line && goalLineText(line);
      if (notice) chat.noticeIn(sessionId, notice.text, notice.failed ? 'notice goal-failed' : 'notice goal');
    },
    'goal.started': ({ sessionId, prompt }) => {
      // A run that has begun meanwhile works on the goal, too.
      if (facts.activity.value.running.includes(sessionId) || chat.startGoal(sessionId, prompt)) return;
      request({ type: 'goal.pause', sessionId });
      chat.notice(cannotStart, 'notice goal-failed');
    },
    // The dialog waits for the end of the run by itself.
    'goal.proposal': ({ sessionId }) => propose(sessionId, true),
  };
  return {
    ...actions,
    change,
    outputs,
    open: dialog.open,
    /** The session goes on with another conversation, and so without its goal. */
    ask,
  };
}
