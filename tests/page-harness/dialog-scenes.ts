/*
 * Brings the page into the states in which its dialogs and work rows can be pictured. A scene
 * takes the page under test, lists sessions a and b, and then plays both sides: it clicks and
 * types as the user and feeds messages as the engine would. Scenes that start from the
 * conversation menu open a dialog by its entry first and feed its data afterwards.
 */
import { contextReport, goalView, liveSubagent, proposedGoal, statusReport } from './dialog-fixtures.ts';
import { account, showSessions } from './fixtures.ts';
import type { PageUnderTest } from './harness.ts';

type Scene = (oru: PageUnderTest) => Promise<void>;

/**
 * The follow-up runs after the menu item was clicked, so its data meets a dialog that is already
 * open. Without a follow-up the scene ends on the dialog before any answer, as statusWait does.
 */
const from =
  (name: string, then: Scene = async () => {}): Scene =>
  async oru => {
    await showSessions(oru, 'a', 'b');
    await oru.page.click('#conv-menu-open');
    await oru.page.getByRole('menuitem', { name }).click();
    await then(oru);
  };

/**
 * Taking the record out of the rest lets goalDialog and noGoal differ in that field alone: one
 * puts the record back, the other null.
 */
const { record, ...noGoal } = goalView();
const active = goalView({ status: 'active', cause: 'set' });

/** The dialogs of a session, and what goes on in it, for the pictures. */
export const dialogScenes: { [name: string]: Scene } = {
  conversationMenu: async oru => {
    await showSessions(oru, 'a', 'b');
    await oru.page.click('#conv-menu-open');
  },
  compactDialog: from('대화 압축…'),
  contextDialog: from('컨텍스트와 사용량…', oru =>
    oru.say({ type: 'context.view', sessionId: 'a', report: contextReport, error: null }),
  ),
  statusWait: from('상태와 진단…'),
  statusDialog: from('상태와 진단…', async oru => {
    await oru.account(account('signedIn', { displayName: '김하늘', email: 'haneul.kim@example.com' }));
    await oru.say({ type: 'status.view', data: statusReport });
  }),
  modeDialog: from('모드 추천…', oru =>
    oru.say({
      type: 'mode.recommendation',
      sessionId: 'a',
      current: 'default',
      suggestion: { mode: 'acceptEdits', reason: '파일만 고치고 명령은 거의 실행하지 않았습니다' },
      error: null,
    }),
  ),
  goalDialog: from('목표(Goal)…', oru =>
    oru.say({ type: 'goal.view', sessionId: 'a', view: { record, ...noGoal }, line: null }),
  ),
  noGoal: from('목표(Goal)…', oru =>
    oru.say({ type: 'goal.view', sessionId: 'a', view: { record: null, ...noGoal }, line: null }),
  ),
  goalProposal: async oru => {
    await showSessions(oru, 'a', 'b');
    await oru.say({ type: 'goal.view', sessionId: 'a', view: proposedGoal(), line: null });
  },
  goalOffer: async oru => {
    await showSessions(oru, 'a', 'b');
    // Text in the prompt box keeps the proposal from opening its dialog, so this scene shows the
    // offer in the work rows, where goalProposal shows the dialog.
    await oru.page.fill('#prompt', '이제 테스트도');
    await oru.say({ type: 'goal.view', sessionId: 'a', view: proposedGoal(), line: null });
  },
  atWork: async oru => {
    await showSessions(oru, 'a', 'b');
    await oru.page.fill('#prompt', '결제 모듈을 고쳐 줘');
    await oru.page.press('#prompt', 'Enter');
    const verdict = { action: 'verdict', decision: 'not_met', reason: '환불 테스트 2개가 아직 실패합니다.' };
    // Of the five, id 1 alone is a background run, so the rows show both kinds.
    const live = ['1', '2', '3', '4', '5'].map(id => liveSubagent(id, { background: id === '1' }));
    await oru.say(
      { type: 'goal.view', sessionId: 'a', view: active, line: verdict },
      { type: 'goal.view', sessionId: 'a', view: active, line: { action: 'stop', cause: 'token_budget' } },
      { type: 'subagents.live', sessionId: 'a', running: 1, live },
    );
  },
  compacting: from('대화 압축…', async oru => {
    // A role name matches as a substring by default; exact keeps the click off a button whose name
    // merely contains this word.
    await oru.page.getByRole('button', { name: '압축', exact: true }).click();
    await oru.say({ type: 'goal.view', sessionId: 'a', view: { record, ...noGoal }, line: null });
  }),
  suggestion: async oru => {
    await showSessions(oru, 'a', 'b');
    const used = { input: 50_000, output: 3_000 };
    await oru.say({
      type: 'suggestion.text',
      sessionId: 'a',
      text: '이제 README에도 한 줄 적어 줘',
      ...used,
    });
  },
};
