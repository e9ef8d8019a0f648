import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { SessionView } from '../../shared/messages/views.ts';
import { isComposing, isWriting, requireElement } from '../dom/elements.ts';
import { SessionChoices } from './choices.ts';
import { PreviewBar } from './composer/preview-bar.ts';
import { ConversationMenu } from './conversation-menu.ts';
import { ChatHead } from './head.ts';
import { ChatInput } from './input.ts';
import { applyRunEvent, type RunPage } from './run-events.ts';
import { ChatRuns } from './runs.ts';
import { type ChatSessionState, emptySession, sessionFromView } from './session-state.ts';
import { SessionStatus } from './status/session-status.ts';
import { replayViewItem } from './transcript/replay.ts';
import { FollowedView } from './transcript/scroll-follow.ts';
import { Transcript } from './transcript/transcript.ts';
import { welcomeToSession, welcomeWithoutSession } from './welcome.ts';

export type Activity = { running: string[]; waiting: string[] };
export type ChatActions = {
  newSession(): void;
  openPreview(sessionId: string): void;
  activity(activity: Activity): void;
  /** Another session is shown, or none. */
  shown(sessionId: string | null, preview: boolean): void;
};

/** There the keys belong to the program in the terminal, or to the menu. */
const elsewhere = '.xterm, .session-menu';

/** The chat pane: the shown session, and the runs that go on in sessions out of sight. */
export class ChatController {
  private readonly api: DesktopApi;
  private readonly actions: ChatActions;
  private readonly background = new Map<string, ChatSessionState>();
  private readonly welcome = requireElement('chat-empty');
  private readonly head = new ChatHead();
  private readonly choices: SessionChoices;
  private readonly status: SessionStatus;
  private readonly runs: ChatRuns;
  private readonly conversation: ConversationMenu;
  private readonly input: ChatInput;
  private readonly previewBar: PreviewBar;
  private readonly view: FollowedView;
  private shown: ChatSessionState;
  private expanded = false;
  private engineKnown = false;
  private engineGone = false;

  constructor(api: DesktopApi, actions: ChatActions) {
    this.api = api;
    this.actions = actions;
    const { request } = api.engine;
    const shown = () => this.shown;
    this.choices = new SessionChoices({ request, shown, changed: () => this.choiceChanged() });
    this.status = new SessionStatus(this.choices.models);
    this.runs = new ChatRuns({
      request,
      shows: state => state === this.shown,
      modelsAvailable: () => this.choices.models.available && !this.engineGone,
      changed: state => this.runChanged(state),
      putBack: prompts => this.input.composer.putBack(prompts),
    });
    this.conversation = new ConversationMenu({
      request,
      idleSession: () => (this.shown.runId ? null : this.sessionId),
      notice: (text, className) => this.notice(text, className),
    });
    this.input = new ChatInput({
      request,
      shown,
      usable: () => this.sessionId !== null && this.choices.models.available,
      runs: this.runs,
      choices: this.choices,
      conversation: this.conversation,
      sessionIds: () => this.head.sessionIds,
      openSession: actions.openPreview,
      toEnd: () => this.view.jump(),
    });
    this.previewBar = new PreviewBar(() => actions.openPreview(this.shown.sessionId!));
    this.view = new FollowedView(requireElement('messages'), requireElement('jump-latest'), () =>
      this.input.composer.focus(),
    );
    this.shown = emptySession(this.newTranscript(), this.choices.startMode);
    this.view.show(this.shown.transcript.list);
    this.choices.show(this.shown);
    this.choices.enable(false);
    document.addEventListener('keydown', event => this.onKey(event), true);
    api.engine.onOutput(output => this.onOutput(output));
  }

  /** The shown session; null when there is none or it is only previewed. */
  get sessionId(): string | null {
    return this.shown.preview ? null : this.shown.sessionId;
  }

  /** The session in the pane, previewed or not. */
  get shownId(): string | null {
    return this.shown.sessionId;
  }

  get folder(): string | null {
    return this.shown.cwd || null;
  }

  get anyRunning(): boolean {
    return this.shown.runId !== null || this.background.size > 0;
  }

  /** Asks for what the pane needs of the engine, once in the page's life. */
  engineReady(): void {
    if (this.engineKnown) return;
    this.engineKnown = true;
    this.api.engine.request({ type: 'models.list' });
  }

  /** Puts the user where he goes on: at the oldest open question, or in the prompt box. */
  focus(): void {
    const [card] = this.shown.approvals.values();
    if (card) card.focus();
    else this.input.composer.focus();
  }

  /** Nobody answers any more: all runs are over, and what waited in them goes back to the user. */
  engineStopped(): void {
    this.engineGone = true;
    const error = '엔진이 멈췄습니다. oru를 다시 시작하면 이어서 할 수 있습니다.';
    if (!this.shown.runId) this.notice(error, 'error');
    for (const state of [this.shown, ...this.background.values()]) {
      for (const requestId of state.approvals.keys()) {
        applyRunEvent(state, { kind: 'approval_closed', requestId }, this.runPage);
      }
      if (state.runId) applyRunEvent(state, { kind: 'done', reason: 'error', error }, this.runPage);
    }
  }

  notice(text: string, className?: string): void {
    this.shown.transcript.notice(text, className);
  }

  noticeFor(sessionId: string, text: string): void {
    const state = this.shown.sessionId === sessionId ? this.shown : this.background.get(sessionId);
    state?.transcript.notice(text);
  }

  /** Shows a session. A run that goes on in the one before is kept up to date out of sight. */
  open(view: SessionView): void {
    const before = this.shown;
    if (before.runId) {
      if (!before.sessionId || before.sessionId === view.id) return;
      this.background.set(before.sessionId, before);
    }
    this.input.dropImages();
    const kept = this.background.get(view.id);
    this.background.delete(view.id);
    if (kept) Object.assign(kept, { model: view.model, cwd: view.cwd });
    this.show(kept ?? this.replayed(view));
    this.runs.takeReturned(this.shown);
    this.notice(this.conversation.takeContinued(view.id) ?? '');
  }

  /** Empties the pane after the shown session was closed. */
  close(): void {
    if (this.shown.runId) return;
    this.input.dropImages();
    this.show(emptySession(this.newTranscript(), this.choices.startMode));
  }

  private replayed(view: SessionView): ChatSessionState {
    const transcript = this.newTranscript();
    transcript.replay(() => {
      for (const item of view.items) replayViewItem(transcript, item);
    });
    return sessionFromView(view, transcript);
  }

  private show(state: ChatSessionState): void {
    this.shown = state;
    this.view.show(state.transcript.list);
    state.transcript.applyDetails();
    state.transcript.flush();
    this.choices.show(state);
    this.previewBar.show(state.preview);
    this.showWelcome();
    this.head.show(this.shown);
    this.runChanged(state);
    if (state.preview) this.previewBar.focus();
    else this.input.composer.focus();
    this.actions.shown(state.sessionId, state.preview);
  }

  private newTranscript(): Transcript {
    return new Transcript({
      expanded: () => this.expanded,
      grown: transcript => {
        if (transcript === this.shown.transcript) this.view.grown();
      },
    });
  }

  private showWelcome(): void {
    const { sessionId, cwd, mode } = this.shown;
    this.welcome.className = 'welcome';
    this.welcome.replaceChildren(
      ...(sessionId
        ? welcomeToSession(cwd, mode)
        : welcomeWithoutSession(this.choices.models.available, this.actions.newSession)),
    );
  }

  private readonly runPage: RunPage = {
    shows: state => state === this.shown,
    statusChanged: state => {
      if (state !== this.shown) return;
      this.choices.showMode(state);
      this.status.show(state);
    },
    queueChanged: state => this.runChanged(state),
    approvalsChanged: () => this.reportActivity(),
    answerApproval: (requestId, answer) =>
      this.api.engine.request({ type: 'approval.answer', requestId, answer }),
    recall: items => {
      this.input.composer.putBack(items);
      this.notice('대기 중인 메시지를 고치는 중입니다. Enter로 다시 쌓고, 입력을 비우면 버립니다.');
    },
    sessionNamed: (state, sessionId) => {
      // Its first prompt has just given the session a title.
      if (!this.head.hasTitle(sessionId)) this.api.engine.request({ type: 'sessions.list' });
      if (state !== this.shown || state.sessionId === sessionId) return;
      state.sessionId = sessionId;
      this.head.show(this.shown);
    },
    focusApproval: card => {
      const busy = this.input.composer.writing || document.activeElement?.closest(elsewhere);
      if (!busy) card.focus({ preventScroll: true });
    },
    imagesRefused: state => {
      if (state === this.shown && state.lastSent) this.input.giveBack(state.lastSent);
    },
    leaveApproval: () => this.focus(),
    ended: state => this.runEnded(state),
  };

  private onOutput(output: PageOutput): void {
    this.input.take(output);
    if (output.type === 'run.event') this.onRunEvent(output);
    else if (output.type === 'session.continued') this.conversation.onContinued(output);
    else if (output.type === 'session.notice') this.noticeFor(output.sessionId, output.text);
    else if (output.type === 'lsp.notice') this.notice(output.text, 'notice lsp-warning');
    else if (output.type === 'models.rows') {
      this.choices.offer(output);
      this.showWelcome();
      this.runChanged(this.shown);
    } else if (output.type === 'sessions.rows') {
      this.head.take(output.sessions);
      this.head.show(this.shown);
    }
  }

  private onRunEvent({ runId, event }: PageOutput<'run.event'>): void {
    const state = [this.shown, ...this.background.values()].find(session => session.runId === runId);
    if (state) applyRunEvent(state, event, this.runPage);
    else if (event.kind === 'queue_returned' && runId === this.shown.endedRun) {
      this.runs.returnedLate(this.shown, event.items);
    }
  }

  private runEnded(state: ChatSessionState): void {
    this.runs.ended(state);
    if (state !== this.shown && !state.runId) this.background.delete(state.sessionId!);
    this.reportActivity();
    if (state === this.shown && document.activeElement === document.body) this.input.composer.focus();
  }

  private choiceChanged(): void {
    this.status.show(this.shown);
    if (this.shown.transcript.list.childElementCount === 0) this.showWelcome();
  }

  /** Brings everything around the transcript in line with the session's run. */
  private runChanged(state: ChatSessionState): void {
    this.reportActivity();
    if (state !== this.shown) return;
    this.input.refresh();
    this.choices.enable(!state.runId && this.sessionId !== null);
    this.status.follow(state);
  }

  private reportActivity(): void {
    const sessions = [...this.background.values(), this.shown].filter(
      state => state.runId && state.sessionId,
    );
    const waiting = sessions.filter(state => state.approvals.size > 0);
    const ids = (states: ChatSessionState[]) => states.map(state => state.sessionId!);
    this.actions.activity({ running: ids(sessions), waiting: ids(waiting) });
  }

  private onKey(event: KeyboardEvent): void {
    const target = event.target as Element;
    // A question may take the focus just when the user begins to write.
    if (target.matches('.approval') && isWriting(event)) this.input.composer.focus();
    if (isComposing(event) || document.querySelector('dialog[open]')) return;
    if (target.closest(elsewhere)) return;
    const { key, ctrlKey, shiftKey, altKey, metaKey } = event;
    if (key === 'Escape') {
      const deny = this.shown.denyByEscape.values().next().value;
      if (!deny) return;
      event.preventDefault();
      event.stopPropagation();
      deny();
    } else if (ctrlKey && !shiftKey && !altKey && !metaKey && key.toLowerCase() === 'o') {
      event.preventDefault();
      event.stopPropagation();
      this.expanded = !this.expanded;
      this.shown.transcript.applyDetails();
    }
  }
}
