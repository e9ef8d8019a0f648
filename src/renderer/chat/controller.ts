import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { RunEvent, WebOffer } from '../../shared/messages/run-events.ts';
import type { SessionView, SettingsView } from '../../shared/messages/views.ts';
import type { SlashAction } from '../../shared/prompt/actions.ts';
import { remoteNoticeTexts } from '../../shared/prompt/device-texts.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { Continuation } from '../dialogs/conversation/continuation.ts';
import { requireElement } from '../dom/elements.ts';
import { catchFocus, isUserBusy } from '../dom/focus.ts';
import type { PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import { Asides } from './asides.ts';
import { SessionChoices } from './choices.ts';
import { PreviewBar } from './composer/preview-bar.ts';
import { ChatInput, type TellDevice } from './input.ts';
import { SessionNotices } from './notices.ts';
import { Resends } from './resends.ts';
import { applyRunEvent, type RunPage } from './run-events.ts';
import { ChatRuns } from './runs.ts';
import {
  type ChatSessionState,
  emptySession,
  notRecorded,
  type ReturnedMessage,
  sessionFromView,
} from './session-state.ts';
import { ChatSessions } from './sessions.ts';
import { SessionStatus } from './status/session-status.ts';
import { replayItems } from './transcript/replay.ts';
import { FollowedView } from './transcript/scroll-follow.ts';
import { Transcript } from './transcript/transcript.ts';
import { welcomeToSession, welcomeWithoutSession } from './welcome.ts';

export type ChatActions = {
  newSession(): void;
  openSession(sessionId: string): void;
  /** Carries out a command that is another room's. */
  command(action: SlashAction, tell?: TellDevice): void;
  /** The agent has made something of the session that can be looked at. */
  offered(sessionId: string, folder: string, offer: WebOffer): void;
};

const saveMs = 2_000;
const stoppedText = '엔진이 멈췄습니다. oru를 다시 시작하면 이어서 할 수 있습니다.';
const recalledNotice = {
  text: '대기 중인 메시지를 고치는 중입니다. Enter로 다시 쌓고, 입력을 비우면 버립니다.',
  className: 'notice',
};

/** The chat pane: the shown session, and the runs that go on in sessions out of sight. */
export class ChatController {
  readonly outputs: OutputHandlers<
    | 'run.event'
    | 'session.notice'
    | 'lsp.notice'
    | 'models.rows'
    | 'history.entries'
    | 'mentions.paths'
    | 'mentions.blocks'
    | 'image.attached'
    | 'persona.view'
    | 'shell.done'
    | 'suggestion.text'
    | 'recap.text'
    | 'settings.view'
  >;
  private readonly request: DesktopApi['engine']['request'];
  private readonly facts: PageFacts;
  private readonly actions: ChatActions;
  private readonly welcome = requireElement('chat-empty');
  private readonly sessions: ChatSessions;
  private readonly notices = new SessionNotices();
  private readonly choices: SessionChoices;
  private readonly status: SessionStatus;
  private readonly runs: ChatRuns;
  readonly resends: Resends;
  readonly conversation: Continuation;
  private readonly asides: Asides;
  private readonly input: ChatInput;
  private readonly previewBar: PreviewBar;
  private readonly view: FollowedView;
  /** All details of the conversation are unfolded. */
  expanded = false;
  /** What the setting last said of it. */
  private unfolds = false;
  /** The sessions that the user has chosen and that are not there yet. The last one has the prompt box already. */
  private coming: string[] = [];
  /** Errors that wait for a conversation to stand in. */
  private readonly errors: string[] = [];

  constructor(
    { engine, images, confirmYolo }: Pick<DesktopApi, 'engine' | 'images' | 'confirmYolo'>,
    facts: PageFacts,
    actions: ChatActions,
  ) {
    const { request } = engine;
    this.request = request;
    this.facts = facts;
    this.actions = actions;
    const shown = () => this.shown;
    this.choices = new SessionChoices({
      request,
      shown,
      changed: () => this.choiceChanged(),
      error: text => this.error(text),
      confirmYolo,
      accountAway: () => {
        const { phase, modelsUnreachable } = facts.account.value ?? { phase: 'signedIn' };
        return phase !== 'signedIn' || modelsUnreachable === true;
      },
      signedIn: () => (facts.account.value?.phase ?? 'signedIn') === 'signedIn',
    });
    this.status = new SessionStatus(this.choices.models, facts, kind => actions.command({ kind }));
    this.sessions = new ChatSessions(emptySession(this.newTranscript(), this.choices.startMode));
    this.resends = new Resends({
      shown,
      ready: () => !this.shown.runId && this.obstacle() === null,
      again: (state, request) => this.runs.again(state, request),
      changed: () => this.runChanged(this.shown),
      tell: (sessionId, text, className) => this.input.tell(sessionId, text, className),
    });
    this.runs = new ChatRuns({
      attached: facts.attached,
      request,
      shows: state => state === this.shown,
      modelsAvailable: () => this.choices.models.available && facts.engine.value !== 'stopped',
      changed: state => this.runChanged(state),
      resends: this.resends,
      handBack: (state, message) => this.giveBack(state.sessionId!, message),
    });
    this.conversation = new Continuation(
      {
        request,
        running: () => this.shown.runId !== null,
        notice: (text, className) => this.notice(text, className),
        tookOver: (from, to) => this.input.loops.move(from, to),
      },
      facts,
    );
    this.asides = new Asides(
      {
        request,
        shown,
        suggest: text => this.input.composer.suggest(text),
        counted: state => this.status.show(state),
      },
      facts,
    );
    this.input = new ChatInput({
      request,
      images,
      shown,
      left: () => this.awaited !== null,
      obstacle: () => this.obstacle(),
      runs: this.runs,
      choices: this.choices,
      conversation: this.conversation,
      command: (action, tell) =>
        action.kind === 'recap' ? this.asides.recap(tell) : actions.command(action, tell),
      dismissed: () => this.asides.dismiss(),
      sessionIds: () => facts.sessions.value?.map(({ id }) => id) ?? [],
      openSession: actions.openSession,
      toEnd: () => this.view.jump(),
      personaChanged: name => {
        this.shown.persona = name;
        facts.persona.set(name);
      },
      hint: () => {
        const n = this.resends.waiting;
        return n > 0 ? catalogText('desktop.win.send.queued', { n }) : null;
      },
    });
    this.previewBar = new PreviewBar(() => actions.openSession(this.shown.sessionId!));
    this.view = new FollowedView(requireElement('messages'), requireElement('jump-latest'), () =>
      this.input.composer.focus(),
    );
    this.view.show(this.shown.transcript.list);
    this.choices.show(this.shown);
    this.choices.enable(false);
    this.outputs = {
      ...this.asides.outputs,
      ...this.input.outputs,
      'run.event': output => this.onRunEvent(output),
      'settings.view': ({ view }) => this.followSettings(view),
      'session.notice': ({ sessionId, text }) => {
        this.noticeIn(sessionId, text);
        // What comes in the middle of a run that the user sees is soon behind him.
        if (sessionId !== this.shown.sessionId || !this.shown.runId) this.notices.add(sessionId, text);
      },
      'lsp.notice': ({ text }) => this.notice(text, 'notice lsp-warning'),
      'models.rows': output => {
        this.choices.offer(output);
        this.showWelcome();
        this.runChanged(this.shown);
      },
    };
    facts.sessions.follow(sessions => {
      if (sessions?.length === 0) this.tellErrors();
      if (sessions) this.input.kept.listed(sessions.map(({ id }) => id));
    });
    window.addEventListener('pagehide', () => this.saveTexts());
    window.setInterval(() => this.saveTexts(), saveMs);
    facts.engine.follow(state => {
      if (state === 'stopped') {
        this.input.engineStopped(stoppedText);
        this.engineStopped();
      }
      this.runChanged(this.shown);
    });
  }

  /** Puts the user where he goes on: at the oldest open question, or in the prompt box. */
  focus(): void {
    const [card] = this.shown.approvals.values();
    if (card) card.focus();
    else this.input.composer.focus();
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
      sessionId === this.sessionId &&
      !this.shown.runId &&
      this.runs.send(this.shown, prompt, { unasked: true })
    );
  }

  get mode(): PermissionMode {
    return this.shown.mode;
  }

  /** Gives the shown session another mode, unless a run goes on in it. */
  applyMode(mode: PermissionMode): void {
    if (!this.shown.runId && mode !== 'bypassPermissions') this.choices.takeMode(mode);
  }

  /** Tells an error as soon as there is a conversation for it to stand in. */
  error(text: string): void {
    this.errors.push(text);
    if (this.shown.sessionId || this.facts.sessions.value?.length === 0) this.tellErrors();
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

  /** A setting that changes holds over what the user has chosen before. */
  private followSettings({ rows }: SettingsView): void {
    const value = (name: string) => rows.find(({ key }) => key.join('.') === name)?.value;
    if (value('ui.promptSuggestion') === false) this.asides.dismiss();
    const unfolds = value('ui.thinking') === 'expanded';
    if (unfolds !== this.unfolds && unfolds !== this.expanded) this.toggleDetails();
    this.unfolds = unfolds;
  }

  /** Answers the oldest open question with a refusal; false when there is none, or another pane hides it. */
  denyOldest(): boolean {
    const deny = this.shown.denyByEscape.values().next().value;
    if (!deny || !this.shown.transcript.list.checkVisibility()) return false;
    deny();
    return true;
  }

  /** The user goes to another session: what he writes until it is shown is meant for that one. */
  leave(next: string): void {
    if (this.writtenFor === next || this.facts.engine.value !== 'ready') return;
    this.input.putAside(this.writtenFor);
    this.coming.push(next);
  }

  /** Nothing else is on its way: what was being written in the shown session goes on. */
  settle(): void {
    this.coming = [];
    this.takeUp();
  }

  /** The session that the user waits for. */
  get awaited(): string | null {
    return this.coming.at(-1) ?? null;
  }

  /** The user has had a session deleted: what he was writing there goes with it. */
  deleted(sessionId: string): void {
    this.input.kept.deleted(sessionId);
  }

  /** Shows a session. A run that goes on in the one before is kept up to date out of sight. */
  open(view: SessionView): void {
    if (this.conversation.cameLate(view.id)) return;
    const before = this.shown;
    if (before.runId && (!before.sessionId || before.sessionId === view.id)) {
      this.arrived(view.id);
      return;
    }
    const kept = this.sessions.byId(view.id);
    const continued = this.conversation.takeContinued(view.id);
    if (kept?.runId) Object.assign(kept, { model: view.model, cwd: view.cwd });
    this.show(kept?.runId ? kept : this.replayed(view));
    if (continued) this.input.kept.move(continued.from, view.id);
    else this.facts.attached.set(null);
    this.takeUp();
    this.resends.shown();
    this.notice(continued?.text ?? '');
    this.tellErrors();
  }

  /** Takes a command from a phone for the shown session. Gives what the phone has to hear at once. */
  takeFromDevice(sessionId: string, text: string, tell: TellDevice): string | null {
    return this.input.takeFromDevice(sessionId, text, tell);
  }

  /**
   * Runs a prompt that comes from elsewhere in its session, whether that is in sight or not. Gives what whoever wrote
   * it on a phone has to hear.
   */
  deliver(view: SessionView, text: string): string | null {
    if (!this.choices.models.available) return remoteNoticeTexts.notSent('no model is available on the PC');
    const refused = remoteNoticeTexts.notSent('the session cannot take it now');
    const known = this.sessions.byId(view.id);
    if (known === this.shown || known?.runId) {
      if (!this.runs.send(known, text, { unasked: true })) return refused;
      if (known.lastSent?.text === text) known.lastSent = null;
      return null;
    }
    const state = this.replayed(view);
    this.sessions.keep(state);
    if (!this.runs.send(state, text, { unasked: true })) {
      this.sessions.ended(state);
      return refused;
    }
    state.lastSent = null;
    return null;
  }

  /** The loops of the user go on after the restart that he has asked for. */
  keepLoops(): void {
    this.input.loops.keep();
  }

  /** Empties the pane after the shown session was closed. */
  closed(sessionId: string): void {
    // No view comes of a session that was closed while it was read.
    if (this.coming.includes(sessionId)) this.settle();
    this.notices.forget(sessionId);
    if (sessionId !== this.shown.sessionId || this.shown.runId) return;
    this.facts.attached.set(null);
    this.show(emptySession(this.newTranscript(), this.choices.startMode));
  }

  private get shown(): ChatSessionState {
    return this.sessions.shown;
  }

  /** The shown session; null when there is none or it is only previewed. */
  private get sessionId(): string | null {
    return this.shown.preview ? null : this.shown.sessionId;
  }

  /** The session that the text in the prompt box belongs to. */
  private get writtenFor(): string | null {
    return this.awaited ?? this.shown.sessionId;
  }

  /** A session is shown. One that the user has chosen since may still be on its way. */
  private arrived(sessionId: string | null, before = this.writtenFor): void {
    const later = this.coming.slice(this.coming.indexOf(sessionId ?? '') + 1);
    // The engine leaves out closed ones when something else was asked for after them.
    const open = this.facts.sessions.value?.filter(session => session.open).map(({ id }) => id) ?? [];
    this.coming = later.filter(id => open.includes(id));
    if (this.writtenFor !== before) this.input.putAside(before);
    this.takeUp();
  }

  /** Gives what was kept for the shown session, if the box is its own. */
  private takeUp(): void {
    if (!this.awaited) this.input.takeUp(this.sessionId);
  }

  /** Puts a message back into the box of its session, or keeps it until that box is there. */
  private giveBack(sessionId: string, message: ReturnedMessage): void {
    if (sessionId === this.sessionId && !this.awaited) this.input.giveBack(message);
    else this.input.kept.add(sessionId, message, 'front');
  }

  /** Why nothing can be sent from the prompt box now. */
  private obstacle(): string | null {
    const engine = this.facts.engine.value;
    if (engine === 'stopped') return stoppedText;
    if (engine === 'starting') return '';
    if (!this.sessionId) return '세션을 열거나 새로 시작하면 여기에 메시지를 쓸 수 있습니다.';
    return this.choices.models.available ? null : '쓸 수 있는 모델이 없습니다.';
  }

  /** Nobody answers any more: all runs are over, and what waited in them goes back to the user. */
  private engineStopped(): void {
    this.settle();
    if (!this.shown.runId) this.notice(stoppedText, 'error');
    for (const state of this.sessions.all) {
      for (const requestId of state.approvals.keys()) {
        applyRunEvent(state, { kind: 'approval_closed', requestId }, this.runPage);
      }
      if (!state.runId) continue;
      const { queued, unheard, lastSent } = state;
      state.queued = [...queued, ...unheard];
      const refused = lastSent && !lastSent.recorded ? { refused: true as const } : {};
      applyRunEvent(state, { kind: 'done', reason: 'error', error: stoppedText, ...refused }, this.runPage);
    }
  }

  /** Whatever ends the window, what was written in it is there again with its session. */
  private saveTexts(): void {
    const texts = new Map<string, string[]>();
    for (const state of this.sessions.all)
      if (state.sessionId) texts.set(state.sessionId, notRecorded(state));
    this.input.save(this.writtenFor, texts);
  }

  private tellErrors(): void {
    for (const error of this.errors.splice(0)) this.notice(error, 'error');
  }

  private replayed(view: SessionView): ChatSessionState {
    const transcript = this.newTranscript();
    replayItems(transcript, view.items);
    const state = sessionFromView(view, transcript);
    this.notices.repeat(state);
    return state;
  }

  private show(state: ChatSessionState): void {
    const writing = isUserBusy();
    const before = this.writtenFor;
    this.sessions.show(state);
    this.input.shellLines.drawn(state);
    this.arrived(state.sessionId, before);
    this.view.show(state.transcript.list);
    state.transcript.applyDetails();
    state.transcript.flush();
    this.choices.show(state);
    this.previewBar.show(state.preview);
    this.showWelcome();
    this.runChanged(state);
    this.tellShown(state);
    if (writing) return;
    if (state.preview) this.previewBar.focus();
    else this.input.composer.focus();
  }

  private tellShown({ sessionId, preview, cwd, persona }: ChatSessionState): void {
    this.facts.shown.set({ id: sessionId, preview, folder: cwd || null });
    this.facts.persona.set(persona);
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
        : welcomeWithoutSession(this.choices.models.available, {
            newSession: this.actions.newSession,
            signIn: () => this.actions.command({ kind: 'login' }),
          })),
    );
  }

  private readonly runPage: RunPage = {
    shows: state => state === this.shown,
    statusChanged: state => {
      if (state !== this.shown) return;
      this.choices.showChosen(state);
      this.status.show(state);
    },
    queueChanged: state => this.runChanged(state),
    approvalsChanged: () => this.tellActivity(),
    answerApproval: (requestId, answer) => this.request({ type: 'approval.answer', requestId, answer }),
    recall: ({ sessionId }, items) =>
      this.giveBack(sessionId!, { text: items.join('\n'), images: [], notices: [recalledNotice] }),
    sessionNamed: (state, sessionId) => {
      // Its first prompt has just given the session a title.
      if (!this.facts.sessions.value?.find(({ id }) => id === sessionId)?.title)
        this.request({ type: 'sessions.list' });
      if (state !== this.shown || state.sessionId === sessionId) return;
      state.sessionId = sessionId;
      this.tellShown(state);
    },
    focusApproval: card => {
      if (!isUserBusy()) card.focus({ preventScroll: true });
    },
    leaveApproval: () => this.focus(),
    offered: ({ sessionId, cwd }, { url, label, file }) => {
      if (sessionId) this.actions.offered(sessionId, cwd, { url, label, file });
    },
    ended: (state, runId, done) => this.runEnded(state, runId, done),
  };

  private onRunEvent({ runId, event }: PageOutput<'run.event'>): void {
    const state = this.sessions.byRun(runId);
    if (state) applyRunEvent(state, event, this.runPage);
    else if (event.kind === 'queue_returned') this.returnedLate(runId, event.items);
  }

  /** The run had ended when its session was given these prompts. */
  private returnedLate(runId: string, prompts: string[]): void {
    const sessionId = this.sessions.ofEnded(runId);
    const state = sessionId ? this.sessions.byId(sessionId) : undefined;
    if (state) this.runs.returnedLate(state, prompts);
    else if (sessionId) this.giveBack(sessionId, { text: prompts.join('\n'), images: [] });
  }

  private runEnded(state: ChatSessionState, runId: string, done: Extract<RunEvent, { kind: 'done' }>): void {
    this.runs.ended(state, runId, done);
    this.sessions.ended(state, runId);
    if (state === this.shown) this.choices.runEnded();
    this.tellActivity();
    if (state === this.shown) catchFocus();
  }

  private choiceChanged(): void {
    this.status.show(this.shown);
    if (this.shown.transcript.list.childElementCount === 0) this.showWelcome();
  }

  /** Brings everything around the transcript in line with the session's run. */
  private runChanged(state: ChatSessionState): void {
    this.tellActivity();
    if (state !== this.shown) return;
    if (state.runId) this.notices.forget(state.sessionId);
    this.input.refresh();
    this.choices.enable(!state.runId && this.obstacle() === null);
    this.status.follow(state);
  }

  private tellActivity(): void {
    this.facts.activity.set(this.sessions.activity());
  }
}
