import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { SessionView } from '../../shared/messages/views.ts';
import { isComposing, requireElement } from '../dom/elements.ts';
import { imageAttachTexts } from '../images/texts.ts';
import { folderName } from '../sessions/rules.ts';
import { Attachments } from './composer/attachments.ts';
import { Composer } from './composer/composer.ts';
import { PreviewBar } from './composer/preview-bar.ts';
import { renderQueuePreview } from './composer/queue.ts';
import { SessionSelects } from './composer/selects.ts';
import { ConversationMenu } from './conversation-menu.ts';
import { OfferedModels } from './models.ts';
import { applyRunEvent, type RunPage } from './run-events.ts';
import { ChatRuns, newRunId } from './runs.ts';
import { type ChatSessionState, emptySession, sessionFromView } from './session-state.ts';
import { ShellLines } from './shell-lines.ts';
import { runSlashCommand, type SlashPage } from './slash.ts';
import { sessionChips } from './status/session-chips.ts';
import { renderStatusLine } from './status/status-line.ts';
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
  shown(sessionId: string | null): void;
};

const clockTick = 100;

/** The chat pane: the shown session, and the runs that go on in sessions out of sight. */
export class ChatController {
  private readonly api: DesktopApi;
  private readonly actions: ChatActions;
  private readonly models = new OfferedModels();
  private readonly background = new Map<string, ChatSessionState>();
  private readonly welcome = requireElement('chat-empty');
  private readonly composer: Composer;
  private readonly attachments: Attachments;
  private readonly previewBar: PreviewBar;
  private readonly selects: SessionSelects;
  private readonly view: FollowedView;
  private readonly runs: ChatRuns;
  private readonly shellLines: ShellLines;
  private readonly conversation: ConversationMenu;
  private shown: ChatSessionState;
  private startMode: PermissionMode = 'auto';
  private titles = new Map<string, string>();
  private expanded = false;
  private clock = 0;
  private engineKnown = false;

  constructor(api: DesktopApi, actions: ChatActions) {
    this.api = api;
    this.actions = actions;
    const { request } = api.engine;
    this.runs = new ChatRuns({
      request,
      shows: state => state === this.shown,
      modelsAvailable: () => this.models.available,
      changed: state => this.runChanged(state),
      putBack: prompts => this.composer.putBack(prompts),
    });
    this.shellLines = new ShellLines(request);
    this.conversation = new ConversationMenu({
      request,
      idleSession: () => (this.shown.runId ? null : this.sessionId),
      notice: (text, className) => this.notice(text, className),
    });
    this.composer = new Composer({
      send: text => this.submit(text),
      sendPlain: text => this.sendMessage(text),
      sendNow: text => this.runs.sendNow(this.shown, text),
      begun: () => {
        if (this.shown.model) request({ type: 'model.preconnect', model: this.shown.model });
      },
      takeBack: () => this.takeQueueBack(),
      stop: () => {
        if (this.shown.runId) request({ type: 'run.cancel', runId: this.shown.runId });
      },
    });
    this.attachments = new Attachments({
      usable: () => this.sessionId !== null && this.models.available,
      attachPath: path => {
        const requestId = newRunId();
        const { sessionId, cwd } = this.shown;
        request({ type: 'image.attach', requestId, sessionId, cwd, path });
        return requestId;
      },
      insert: text => this.composer.insert(text),
      changeText: change => this.composer.changeText(change),
      notice: (text, className) => this.notice(text, className),
    });
    this.previewBar = new PreviewBar(() => actions.openPreview(this.shown.sessionId!));
    this.selects = new SessionSelects({
      model: id => this.chooseModel(id),
      mode: mode => this.chooseMode(mode),
    });
    this.view = new FollowedView(requireElement('messages'), requireElement('jump-latest'), () =>
      this.composer.focus(),
    );
    this.shown = emptySession(this.newTranscript(), this.startMode);
    this.view.show(this.shown.transcript.list);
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

  /** Takes what the user has typed: a command, a line for the shell, or a message. */
  private submit(text: string): boolean {
    const trimmed = text.trim();
    const slash = runSlashCommand(trimmed, this.slashPage);
    return slash ?? this.shellLines.take(this.shown, trimmed) ?? this.sendMessage(text);
  }

  private sendMessage(text: string): boolean {
    const images = this.attachments.imagesFor(text);
    if (images.length > 0 && this.models.find(this.shown.model)?.vision === false) {
      this.notice(imageAttachTexts.refused);
      return false;
    }
    const sent = this.runs.send(this.shown, text, images);
    if (sent) this.attachments.clear();
    return sent;
  }

  private readonly slashPage: SlashPage = {
    running: () => this.shown.runId !== null,
    notice: text => this.notice(text),
    model: () => this.shown.model,
    modelIds: () => this.models.ids,
    sessionIds: () => [...this.titles.keys()],
    chooseModel: id => {
      this.selects.showModel(id);
      this.chooseModel(id);
    },
    open: sessionId => this.actions.openPreview(sessionId),
    clear: () => this.conversation.clear(),
    compact: directive => this.conversation.compact(directive),
  };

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
    const kept = this.background.get(view.id);
    this.background.delete(view.id);
    if (kept) Object.assign(kept, { model: view.model, cwd: view.cwd });
    this.show(kept ?? this.replayed(view));
    this.runs.takeReturned(this.shown);
    this.notice(this.conversation.takeContinued(view.id) ?? '');
  }

  /** Empties the pane after the shown session was closed. */
  close(): void {
    if (!this.shown.runId) this.show(emptySession(this.newTranscript(), this.startMode));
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
    this.selects.showModel(state.model);
    this.selects.showMode(state.mode);
    this.previewBar.show(state.preview);
    this.showWelcome();
    this.showTitle();
    this.runChanged(state);
    if (state.preview) this.previewBar.focus();
    else this.composer.focus();
    this.actions.shown(state.sessionId);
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
        : welcomeWithoutSession(this.models.available, this.actions.newSession)),
    );
  }

  private showTitle(): void {
    const { sessionId, cwd } = this.shown;
    const folder = requireElement('chat-folder');
    requireElement('chat-title').textContent = sessionId ? this.titles.get(sessionId) || '새 세션' : '';
    folder.textContent = cwd && folderName(cwd);
    folder.title = cwd ? `작업 폴더: ${cwd}` : '작업 폴더';
  }

  private readonly runPage: RunPage = {
    shows: state => state === this.shown,
    statusChanged: state => {
      if (state !== this.shown) return;
      this.selects.showMode(state.mode);
      this.showStatus();
    },
    queueChanged: state => this.runChanged(state),
    approvalsChanged: () => this.reportActivity(),
    answerApproval: (requestId, answer) =>
      this.api.engine.request({ type: 'approval.answer', requestId, answer }),
    recall: items => {
      this.composer.putBack(items);
      this.notice('대기 중인 메시지를 고치는 중입니다. Enter로 다시 쌓고, 입력을 비우면 버립니다.');
    },
    sessionNamed: (state, sessionId) => {
      if (state !== this.shown || state.sessionId === sessionId) return;
      state.sessionId = sessionId;
      this.showTitle();
    },
    focusApproval: card => {
      if (!this.composer.writing) card.focus({ preventScroll: true });
    },
    leaveApproval: () => this.composer.focus(),
    ended: state => this.runEnded(state),
  };

  private onOutput(output: PageOutput): void {
    if (output.type === 'run.event') this.onRunEvent(output);
    else if (output.type === 'models.rows') this.onModels(output);
    else if (output.type === 'session.continued') this.conversation.onContinued(output);
    else if (output.type === 'image.attached') this.attachments.attached(output);
    else if (output.type === 'shell.done') this.shellLines.done(output);
    else if (output.type === 'session.notice') this.noticeFor(output.sessionId, output.text);
    else if (output.type === 'sessions.rows') {
      this.titles = new Map(output.sessions.map(({ id, title }) => [id, title ?? '']));
      this.showTitle();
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
    if (state === this.shown && document.activeElement === document.body) this.composer.focus();
  }

  private onModels(rows: PageOutput<'models.rows'>): void {
    const { shown, models } = this;
    this.startMode = rows.mode;
    if (!shown.sessionId) shown.mode = rows.mode;
    const before = shown.model;
    const selected = models.take(rows, before);
    this.selects.offer(rows.models, selected);
    if (!shown.runId && selected) shown.model = selected;
    if (shown.sessionId && !shown.preview && !shown.runId && before && selected && selected !== before) {
      this.notice(`모델 목록이 바뀌었습니다: ${before}는 이제 없어 ${selected}로 바꿨습니다.`);
      this.api.engine.request({ type: 'session.update', sessionId: shown.sessionId, model: selected });
    }
    if (rows.notice) this.notice(rows.notice);
    for (const error of models.newErrors(rows)) this.notice(`설정 오류: ${error}`, 'error');
    this.selects.showMode(shown.mode);
    this.showWelcome();
    this.runChanged(shown);
  }

  private chooseModel(model: string): void {
    this.shown.model = model;
    if (this.sessionId && model)
      this.api.engine.request({ type: 'session.update', sessionId: this.sessionId, model });
    this.showStatus();
  }

  private chooseMode(mode: PermissionMode): void {
    this.shown.mode = mode;
    this.selects.showMode(mode);
    if (this.sessionId) this.api.engine.request({ type: 'session.update', sessionId: this.sessionId, mode });
    if (this.shown.transcript.list.childElementCount === 0) this.showWelcome();
  }

  private takeQueueBack(): boolean {
    const { runId, queued } = this.shown;
    if (!runId || queued.length === 0) return false;
    this.api.engine.request({ type: 'run.queue', runId, op: 'take' });
    return true;
  }

  /** Brings everything around the transcript in line with the session's run. */
  private runChanged(state: ChatSessionState): void {
    this.reportActivity();
    if (state !== this.shown) return;
    const running = state.runId !== null;
    const usable = this.models.available && this.sessionId !== null;
    this.composer.refresh({ usable, running });
    this.selects.enable(!running && this.sessionId !== null);
    renderQueuePreview(requireElement('queue-list'), state.queued, () => this.composer.sendNow());
    this.showStatus();
    clearInterval(this.clock);
    if (running) this.clock = window.setInterval(() => this.tick(), clockTick);
  }

  private tick(): void {
    this.showStatus();
    this.shown.transcript.tick();
  }

  private showStatus(): void {
    const chips = this.shown.sessionId ? sessionChips(this.shown, this.models, Date.now()) : [];
    renderStatusLine(requireElement('chat-status'), chips);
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
    if (isComposing(event) || document.querySelector('dialog[open]')) return;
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
