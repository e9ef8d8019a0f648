import type { InboxMessage } from '../../shared/dispatch/records.ts';
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PermissionMode, Unasked } from '../../shared/messages/fields.ts';
import type { SessionView } from '../../shared/messages/views.ts';
import { remoteNoticeTexts } from '../../shared/prompt/device-texts.ts';
import { Continuation } from '../dialogs/conversation/continuation.ts';
import { requireElement } from '../dom/elements.ts';
import { isUserBusy } from '../dom/focus.ts';
import type { PageFacts } from '../facts.ts';
import { SessionChoices } from './choices.ts';
import { PreviewBar } from './composer/preview-bar.ts';
import { Drafts } from './input/drafts.ts';
import { ChatInput } from './input/input.ts';
import type { OtherAction, TellDevice } from './input/slash.ts';
import type { Loops } from './loops/loops.ts';
import { SessionNotices } from './notices.ts';
import { noModelText, sendingObstacle, stoppedText, writingObstacle } from './obstacle.ts';
import { Personas } from './personas.ts';
import { Approvals } from './runs/approvals.ts';
import type { Resends } from './runs/resends.ts';
import { RunEvents, type RunEventsPage } from './runs/run-events.ts';
import { ChatRuns } from './runs/runs.ts';
import { type ChatSessionState, emptySession, newMessage, sessionFromView } from './session-state.ts';
import { ChatSessions } from './sessions.ts';
import { SideQuestions } from './side-questions.ts';
import { SignInBanner } from './sign-in-banner.ts';
import { SessionStatus } from './status/session-status.ts';
import { copyAsRead } from './transcript/copying.ts';
import { replayItems } from './transcript/replay.ts';
import { FollowedView } from './transcript/scroll-follow.ts';
import { Transcript } from './transcript/transcript.ts';
import { Welcome } from './welcome.ts';

const heldBackText = (model: string, unasked: Unasked) =>
  `${unasked === 'loop' ? '루프를' : '다른 세션의 요청을'} 실행하지 않았습니다: ${model} 모델이 이제 없거나 다른 곳의 것입니다. 이 세션에서 메시지를 보내거나 다른 모델을 고르면 이어집니다.`;

export type ChatActions = {
  newSession(): void;
  openSession(sessionId: string): void;
  /** Carries out a command that is another room's. */
  command(action: OtherAction, tell?: TellDevice): void;
  /** The conversation of a session goes on in another. */
  tookOver(from: string, to: string): void;
  offered: RunEventsPage['offered'];
  /** A received request finds another one attached, and can be found among those that were read. */
  laidAside(sessionId: string, message: InboxMessage): void;
};

/** The chat pane: the shown session, and the runs that go on in sessions out of sight. */
export class ChatController {
  readonly outputs;
  readonly drafts: Drafts;
  readonly approvals: Approvals;
  readonly conversation: Continuation;
  readonly resends: Resends;
  readonly loops: Loops;
  readonly input: ChatInput;
  readonly notices: SessionNotices;
  private readonly facts: PageFacts;
  private readonly sessions: ChatSessions;
  private readonly choices: SessionChoices;
  private readonly runs: ChatRuns;
  private readonly status: SessionStatus;
  private readonly sideQuestions: SideQuestions;
  private readonly welcome: Welcome;
  private readonly signInBanner: SignInBanner;
  private readonly previewBar: PreviewBar;
  private readonly view: FollowedView;
  private readonly openSession: ChatActions['openSession'];
  /** All details of the conversation are unfolded. */
  expanded = false;
  /** What the setting last said of it. */
  private unfolds = false;

  constructor(
    api: Pick<DesktopApi, 'engine' | 'images' | 'confirmYolo' | 'windowFocused' | 'trust'>,
    facts: PageFacts,
    actions: ChatActions,
  ) {
    const { images, confirmYolo, windowFocused } = api;
    const { request } = api.engine;
    this.facts = facts;
    this.openSession = actions.openSession;
    const sessions = new ChatSessions(facts, emptySession(this.newTranscript(), 'auto'));
    this.sessions = sessions;
    this.notices = new SessionNotices(sessions, facts, folder => api.trust.ask(folder));
    const base = { request, facts, sessions };
    this.choices = new SessionChoices({
      ...{ ...base, notices: this.notices, confirmYolo },
      modelChosen: sessionId => this.resends.modelChosen(sessionId),
    });
    const { choices } = this;
    const personas = new Personas(base);
    this.drafts = new Drafts({
      ...{ ...base, images, choices, personas },
      send: (text, way) => !this.goOn() && this.input.submit(text, way),
      wanted: () => {
        if (this.previewBar.inSight) this.goOn();
      },
      takesKey: event => this.previewBar.takesKey(event),
      dismissed: () => this.sideQuestions.dismiss(),
      unsent: () => this.resends.all,
      takeUnsent: sessionId => this.resends.left(sessionId),
      laidAside: actions.laidAside,
    });
    const { drafts } = this;
    const { composer } = drafts;
    this.view = new FollowedView(requireElement('messages'), requireElement('jump-latest'), () =>
      composer.focus(),
    );
    this.view.show(this.shown.transcript.list);
    copyAsRead(requireElement('messages'));
    this.approvals = new Approvals({ ...base, composer });
    this.sideQuestions = new SideQuestions({ ...base, composer, windowFocused });
    this.runs = new ChatRuns({
      ...{ ...base, choices, drafts },
      tell: (...notice) => this.notices.tell(...notice),
      busy: state => this.input.isBusy(state),
    });
    this.resends = this.runs.resends;
    const { approvals, sideQuestions, runs } = this;
    const runEvents = new RunEvents({ ...base, choices, drafts, runs, approvals, offered: actions.offered });
    this.conversation = new Continuation({
      ...base,
      tookOver: (from, to) => {
        this.loops.move(from, to);
        this.notices.move(from, to);
        actions.tookOver(from, to);
      },
      giveBack: (sessionId, text) => drafts.giveBack(sessionId, [newMessage({ text })]),
      takeBack: sessionId => this.resends.left(sessionId, true),
      tell: (...notice) => {
        drafts.takeUp();
        this.notices.tell(...notice);
      },
    });
    const { conversation } = this;
    this.input = new ChatInput({
      ...{ ...base, choices, drafts, runs, personas, sideQuestions, conversation, view: this.view },
      openSession: actions.openSession,
      command: actions.command,
    });
    this.loops = this.input.loops;
    this.status = new SessionStatus(choices.models, facts, kind => actions.command({ kind }));
    const signIn = () => actions.command({ kind: 'login' });
    this.welcome = new Welcome({ newSession: actions.newSession, signIn });
    this.signInBanner = new SignInBanner(signIn);
    this.previewBar = new PreviewBar(() => {
      this.goOn();
      composer.focus();
    });
    choices.show(this.shown);
    this.outputs = {
      ...runEvents.outputs,
      ...this.resends.outputs,
      ...this.notices.outputs,
      ...sideQuestions.outputs,
      ...drafts.outputs,
      ...personas.outputs,
      ...this.input.outputs,
      'session.mode': (output: PageOutput<'session.mode'>) => choices.modeChanged(output),
      'models.rows': (output: PageOutput<'models.rows'>) => {
        choices.offer(output, () => this.resends.offered());
        sessions.changed();
      },
    };
    sessions.follow(() => this.draw());
    facts.account.follow(() => sessions.changed());
    facts.settings.follow(settings => this.followSettings(settings));
    facts.engine.follow(state => {
      if (state === 'stopped') {
        drafts.settle();
        if (!this.shown.runId) this.notice(stoppedText, 'error');
        runEvents.engineStopped();
      }
      sessions.changed();
    });
  }

  notice(text: string, className?: string): void {
    this.shown.transcript.notice(text, className);
  }

  /** Says something in the conversation of a session, if the page holds it. */
  noticeIn(sessionId: string, text: string, className?: string): void {
    this.sessions.byId(sessionId)?.transcript.notice(text, className);
  }

  /** Starts a run that works on the goal of the session; false when it cannot begin now. */
  startGoal(sessionId: string, prompt: string): boolean {
    return (
      sessionId === this.sessions.openId &&
      !this.shown.runId &&
      this.runs.send(this.shown, prompt, { unasked: 'other' })
    );
  }

  get mode(): PermissionMode {
    return this.shown.mode;
  }

  /** Gives the shown session another mode, unless a run goes on in it. */
  applyMode(mode: PermissionMode): void {
    if (!this.shown.runId && mode !== 'bypassPermissions') this.choices.takeMode(mode);
  }

  /** The model of the shown session, else the one that a new session begins with. */
  get model(): string | null {
    return this.shown.model || null;
  }

  /** Gives the shown session a model as soon as it is offered and no run goes on. */
  chooseModel(id: string): void {
    this.choices.wishModel(id);
  }

  /** Opens all details of the conversation, or folds them again. */
  toggleDetails(): void {
    this.expanded = !this.expanded;
    this.shown.transcript.applyDetails();
  }

  /** Shows a session. A run that goes on in the one before is kept up to date out of sight. */
  open(view: SessionView): void {
    if (this.conversation.cameLate(view.id)) return;
    const before = this.shown;
    if (before.runId && (!before.sessionId || before.sessionId === view.id)) {
      this.drafts.arrived(view.id);
      return;
    }
    const kept = this.sessions.byId(view.id);
    const continued = this.conversation.takeContinued(view.id);
    if (kept?.runId) [kept.model, kept.cwd] = [view.model, view.cwd];
    this.show(kept?.runId ? kept : this.replayed(view), continued?.from);
    if (continued) this.drafts.tookOver(continued.from, view.id);
    this.notice(continued?.text ?? '');
    // No record holds that a prompt waits for the connection.
    this.resends.promise(view.id);
    this.notices.tellErrors();
  }

  /**
   * Runs a prompt that comes from elsewhere in its session, whether that is in sight or not. Gives what whoever wrote
   * it on a phone has to hear.
   */
  deliver(view: SessionView, text: string, unasked: Unasked = 'other'): string | null {
    if (!this.choices.models.available) return remoteNoticeTexts.notSent('no model is available on the PC');
    const refused = remoteNoticeTexts.notSent('the session cannot take it now');
    const known = this.sessions.byId(view.id);
    const asked = { ...view, sessionId: view.id };
    // The user has not seen what would answer now.
    if (!known?.runId && this.choices.isGoneIn(asked)) {
      if (unasked !== 'phone') {
        this.notices.remind(view.id, heldBackText(view.model, unasked));
        return null;
      }
      const { model, notice } = this.choices.forPhone(asked);
      if (notice) return notice;
      asked.model = model;
    }
    const state = known === this.shown || known?.runId ? known : this.replayed(asked);
    return this.runs.send(state, text, { unasked }) ? null : refused;
  }

  /** Empties the pane after the shown session was closed. */
  closed(sessionId: string): void {
    this.drafts.closed(sessionId);
    this.notices.closed(sessionId);
    if (sessionId === this.shown.sessionId && !this.shown.runId)
      this.show(emptySession(this.newTranscript(), this.choices.startMode));
    this.resends.left(sessionId);
  }

  private get shown(): ChatSessionState {
    return this.sessions.shown;
  }

  /** A setting that changes holds over what the user has chosen before. */
  private followSettings(settings: PageFacts['settings']['value']): void {
    if (settings['ui.promptSuggestion'] === false) this.sideQuestions.dismiss();
    const unfolds = settings['ui.thinking'] === 'expanded';
    if (unfolds !== this.unfolds && unfolds !== this.expanded) this.toggleDetails();
    this.unfolds = unfolds;
  }

  private replayed(view: SessionView): ChatSessionState {
    const transcript = this.newTranscript();
    replayItems(transcript, view.items);
    const state = sessionFromView(view, transcript);
    this.notices.repeat(state);
    return state;
  }

  /** `from`: the session from which this one takes over. Who was writing there writes on. */
  private show(state: ChatSessionState, from?: string): void {
    const writing = isUserBusy();
    const { writtenFor } = this.drafts;
    const before = writtenFor === from ? state.sessionId : writtenFor;
    this.sessions.show(state);
    this.input.shellLines.drawn(state);
    this.drafts.arrived(state.sessionId, before);
    this.view.show(state.transcript.list);
    state.transcript.applyDetails();
    state.transcript.flush();
    this.choices.show(state);
    // Who has begun to write while it was on its way does not only look at it.
    if (this.drafts.composer.text) this.goOn();
    this.sessions.changed();
    this.sessions.tellShown();
    if (writing) return;
    if (state.preview) this.previewBar.focus();
    else this.drafts.composer.focus();
  }

  /** Opens the closed session that the user looks at; he can write there meanwhile. False when it is open. */
  private goOn(): boolean {
    const { shown, drafts } = this;
    if (shown.preview && shown.ahead !== 'opening') {
      shown.ahead = 'opening';
      this.openSession(drafts.writtenFor!);
      this.sessions.changed();
    }
    return shown.preview;
  }

  private newTranscript(): Transcript {
    return new Transcript({
      expanded: () => this.expanded,
      grown: transcript => {
        if (transcript === this.shown.transcript) this.view.grown();
      },
    });
  }

  /** Brings everything around the transcript in line with the shown session and its run. */
  private draw(): void {
    const { shown, facts, sessions, choices, input, resends } = this;
    this.previewBar.show(shown);
    const { models } = choices;
    const hint = resends.hint ?? (models.available ? null : `${noModelText} 명령은 쓸 수 있습니다. (/help)`);
    this.drafts.refresh({
      // Whoever writes there opens it.
      obstacle: shown.preview && facts.engine.value === 'ready' ? null : writingObstacle({ facts, sessions }),
      sending: input.messages.busy,
      hint,
    });
    choices.enable(!shown.runId && !shown.preview && sendingObstacle({ facts, sessions, choices }) === null);
    this.status.follow(shown);
    this.welcome.show(shown, models.available);
    const lacksModels = facts.engine.value === 'ready' && models.known && !models.available;
    this.signInBanner.show(lacksModels, facts.account.value);
  }
}
