import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { SlashAction } from '../../shared/prompt/actions.ts';
import { slashCommandNames } from '../../shared/prompt/commands.ts';
import { remoteNoticeTexts } from '../../shared/prompt/device-texts.ts';
import { collectAtPaths } from '../../shared/prompt/mentions.ts';
import { shellCommandOf, shellTexts } from '../../shared/prompt/shell-lines.ts';
import type { Continuation } from '../dialogs/conversation/continuation.ts';
import { showAlert } from '../dom/alert.ts';
import { requireElement } from '../dom/elements.ts';
import { iconElement } from '../dom/icons.ts';
import type { PendingImage } from '../images/pending-images.ts';
import { imageAttachTexts } from '../images/texts.ts';
import type { OutputHandlers } from '../outputs.ts';
import type { SessionChoices } from './choices.ts';
import { Attachments } from './composer/attachments.ts';
import { Composer } from './composer/composer.ts';
import { ComposerMenus } from './composer/composer-menus.ts';
import { takeDrops } from './composer/drop-area.ts';
import { PersonaPicker } from './composer/persona-picker.ts';
import { renderQueuePreview } from './composer/queue.ts';
import { KeptTexts } from './kept-texts.ts';
import { Loops } from './loops/loops.ts';
import { NamedFiles } from './named-files.ts';
import type { ChatRuns } from './runs.ts';
import type { ChatSessionState, ReturnedMessage } from './session-state.ts';
import { ShellLines } from './shell-lines.ts';
import { runSlashCommand, type SlashPage } from './slash.ts';

/** Says something to the phone that a command came from: an alert here would stand in the way of its next one. */
export type TellDevice = (text: string) => void;

export type InputPage = {
  request(request: PageRequest): void;
  images: DesktopApi['images'];
  shown(): ChatSessionState;
  /** The text in the box is meant for another session, which is not shown yet. */
  left(): boolean;
  /** Why the shown session can take nothing now; null when it can. */
  obstacle(): string | null;
  runs: ChatRuns;
  choices: SessionChoices;
  conversation: Continuation;
  /** Carries out a command that is another room's. */
  command(action: SlashAction, tell?: TellDevice): void;
  /** The user does not want the suggested message. */
  dismissed(): void;
  sessionIds(): string[];
  openSession(sessionId: string): void;
  /** Shows the end of the transcript, where the answer comes. */
  toEnd(): void;
  personaChanged(name: string): void;
  /** What stands in place of the usual words in the empty box. */
  hint(): string | null;
};

/** What the user gives to the shown session: messages with their files, commands, lines for the shell. */
export class ChatInput {
  readonly outputs: OutputHandlers<
    'history.entries' | `mentions.${'paths' | 'blocks'}` | 'image.attached' | 'shell.done' | 'persona.view'
  >;
  readonly composer: Composer;
  readonly kept = new KeptTexts();
  private readonly page: InputPage;
  private readonly menus: ComposerMenus;
  private readonly attachments: Attachments;
  private readonly files: NamedFiles;
  readonly shellLines: ShellLines;
  private readonly slashPage: SlashPage;
  readonly loops: Loops;
  private readonly personas = new PersonaPicker(name => this.setPersona(name));
  /** Phones that have changed the role in a session, and wait for the answer. */
  private readonly personaAsked = new Map<string, TellDevice>();

  constructor(page: InputPage) {
    this.page = page;
    const { request, shown, choices, conversation } = page;
    const notice = (text: string, className?: string) => shown().transcript.notice(text, className);
    const isUsable = () => page.obstacle() === null && !page.left();
    const folder = () => (isUsable() ? shown().cwd : null);
    this.shellLines = new ShellLines(request);
    this.composer = new Composer({
      send: text => this.answered(() => this.submit(text)),
      sendPlain: text => this.answered(() => this.sendMessage(text)),
      sendNow: text => this.answered(() => this.sendNow(text)),
      begun: () => {
        const { model } = shown();
        if (!model) return;
        request({ type: 'model.preconnect', model });
        choices.warm();
      },
      dismissed: page.dismissed,
      takesKey: event => this.personas.takesKey(event) || this.menus.takesKey(event),
      changed: () => this.menus.changed(),
      takeBack: () => this.takeQueueBack(),
      stop: () => {
        const { runId } = shown();
        if (runId) request({ type: 'run.cancel', runId });
      },
    });
    this.attachments = new Attachments({
      images: page.images,
      place: () => (isUsable() ? { sessionId: shown().sessionId!, folder: shown().cwd } : null),
      request,
      keepFor: (sessionId, message) => this.kept.add(sessionId, message, 'back'),
      tell: (sessionId, text) => this.tell(sessionId, text, 'error'),
      insert: text => this.composer.insert(text),
      textBefore: () => this.composer.textBefore,
      changeText: change => this.composer.changeText(change),
      paste: text => this.composer.insert(this.menus.pastes.add(text)),
    });
    this.menus = new ComposerMenus({
      request,
      folder,
      commands: slashCommandNames,
      queueWaiting: () => shown().runId !== null && shown().queued.length > 0,
      isImageMark: this.attachments.isMark,
      dropImage: this.attachments.drop,
      setText: (text, caret) => this.composer.fill(text, caret),
    });
    this.files = new NamedFiles({
      request,
      attachImage: path => this.attachments.attachNamed(path),
      forgetImage: image => this.attachments.forget(image),
    });
    this.slashPage = {
      running: () => shown().runId !== null,
      say: text => this.loops.say(text),
      model: () => shown().model,
      modelIds: () => choices.models.ids,
      sessionIds: page.sessionIds,
      chooseModel: id => choices.chooseModel(id),
      open: page.openSession,
      clear: () => conversation.clear(),
      compact: directive => conversation.compact(directive),
      loop: args => this.loops.command(args),
      workgroupLoop: interval => this.loops.workgroupCommand(interval),
      persona: name => this.setPersona(name),
      inSession: () => shown().sessionId !== null && !shown().preview,
      begin: text => this.composer.changeText(written => text + written),
      ask: prompt => this.ask(prompt),
      elsewhere: page.command,
    };
    this.loops = new Loops({
      request,
      inSight: () => shown().sessionId,
      sessionId: () => (shown().preview ? null : shown().sessionId),
      compacting: () => conversation.busy.value,
      heldBy: () => this.heldBy(),
      submit: text => this.submitAgain(text),
      notice,
    });
    this.outputs = {
      'history.entries': output => this.menus.takeHistory(output),
      'mentions.paths': output => this.menus.takePaths(output),
      'mentions.blocks': output => this.files.take(output),
      'image.attached': output => this.attachments.attached(output),
      'shell.done': output => this.shellLines.done(output),
      'persona.view': ({ sessionId, name, text, choices, categories = [] }) => {
        const say = this.personaAsked.get(sessionId) ?? showAlert;
        this.personaAsked.delete(sessionId);
        if (sessionId !== shown().sessionId) return;
        page.personaChanged(name);
        if (choices) this.personas.open({ name, choices, categories });
        else say(text);
      },
    };
    requireElement('prompt').addEventListener('paste', event => this.attachments.onPaste(event));
    takeDrops(requireElement('composer-pane'), {
      usable: () => folder() !== null,
      drop: files => void this.attachments.addFiles(files),
    });
    const attach = requireElement<HTMLButtonElement>('attach-image');
    attach.append(iconElement('paperclip', 18));
    attach.addEventListener('click', () => void this.attachments.choose());
  }

  /** Brings the prompt box and what waits above it in line with the shown session. */
  refresh(): void {
    const { runId, queued } = this.page.shown();
    const { obstacle, hint } = this.page;
    const sending = this.files.busyIn(this.page.shown().sessionId);
    this.composer.refresh({ obstacle: obstacle(), running: runId !== null, sending, hint: hint() });
    requireElement<HTMLButtonElement>('attach-image').disabled = obstacle() !== null;
    renderQueuePreview(requireElement('queue-list'), queued, () => this.composer.sendNow());
  }

  /** Null asks which roles there are. */
  private setPersona(name: string | null): void {
    const { sessionId, preview } = this.page.shown();
    if (sessionId && !preview) this.page.request({ type: 'persona.set', sessionId, name });
    else showAlert('페르소나: 대화를 시작한 뒤에 정할 수 있습니다 (첫 메시지를 보낸 다음 /persona <이름>)');
  }

  /** Keeps what is being written for when its session is shown again. */
  putAside(sessionId: string | null): void {
    if (!sessionId) return;
    const text = this.menus.written;
    this.composer.setText('');
    const message = { text, images: this.attachments.marked(text) };
    if (text.trim()) this.kept.add(sessionId, message, 'back');
    this.attachments.clear();
  }

  /** Gives what was kept for a session, in front of what has been written since. */
  takeUp(sessionId: string | null): void {
    for (const message of sessionId ? this.kept.take(sessionId).reverse() : []) this.giveBack(message);
  }

  /** Gives a message back that was not taken. */
  giveBack({ text, images, notices = [] }: ReturnedMessage): void {
    for (const notice of notices) this.page.shown().transcript.notice(notice.text, notice.className);
    this.composer.putBack(this.attachments.takeBack(text, images), this.menus.written);
  }

  /** Says something of a session in its conversation: now, or when it is shown again. */
  tell(sessionId: string, text: string, className: string): void {
    const { sessionId: inSight, preview, transcript } = this.page.shown();
    if (sessionId === inSight && !preview && !this.page.left()) transcript.notice(text, className);
    else this.kept.add(sessionId, { text: '', images: [], notices: [{ text, className }] }, 'back');
  }

  /** Writes down, as it would be sent, what stands in the box, what is kept for others, and what waits in runs. */
  save(sessionId: string | null, waiting: Map<string, string[]>): void {
    const { menus, kept } = this;
    if (sessionId) waiting.set(sessionId, [...(waiting.get(sessionId) ?? []), menus.written]);
    kept.save(waiting, text => menus.pastes.expand(text));
  }

  engineStopped(why: string): void {
    this.shellLines.engineStopped(why);
    this.menus.engineStopped();
    this.attachments.engineStopped();
    this.files.engineStopped();
    this.loops.engineStopped();
  }

  /** What comes of it must be seen, but who reads while a run goes on is left in peace. */
  private answered(action: () => boolean): boolean {
    if (this.page.left() || this.files.busyIn(this.page.shown().sessionId)) return false;
    if (!this.page.shown().runId) this.page.toEnd();
    return action();
  }

  /** Takes what the user has typed: a command, a line for the shell, or a message. */
  private submit(text: string): boolean {
    const trimmed = this.menus.pastes.expand(text).trim();
    const taken =
      runSlashCommand(trimmed, this.slashPage) ?? this.shellLines.take(this.page.shown(), trimmed);
    if (taken === null) return this.sendMessage(text);
    if (taken) this.menus.record(trimmed);
    return taken;
  }

  /** What a loop repeats is no news for the history, and leaves the box alone. */
  private submitAgain(text: string): void {
    const trimmed = text.trim();
    const taken =
      runSlashCommand(trimmed, { ...this.slashPage, ask: prompt => this.ask(prompt, true) }) ??
      this.shellLines.take(this.page.shown(), trimmed);
    if (taken === null) this.ask(text, true);
  }

  /** Gives the model a prompt that was not typed as it is. */
  private ask(prompt: string, unasked = false): void {
    const state = this.page.shown();
    if (!this.page.choices.models.available) this.loops.say('사용할 모델이 없습니다');
    else if (!this.shellLines.holdsBack(state)) {
      const sent = this.page.runs.send(state, prompt, { unasked });
      // Nobody has typed it now: refused, it does not land in the box.
      if (sent && unasked) state.lastSent = null;
    }
  }

  /**
   * Carries out a command from a phone, which leaves the box and the history alone. Gives what the phone has to hear at
   * once; what comes of it later is told.
   */
  takeFromDevice(sessionId: string, text: string, tell: TellDevice): string | null {
    const state = this.page.shown();
    const { notSent, busyWindow } = remoteNoticeTexts;
    if (state.sessionId !== sessionId || state.preview) {
      return notSent('the session is not open on the PC');
    }
    if (this.files.busyIn(sessionId)) return busyWindow;
    let said = '';
    const say = (words: string) => {
      said = words;
    };
    const slashPage: SlashPage = {
      ...this.slashPage,
      say,
      persona: name => {
        this.personaAsked.set(sessionId, tell);
        this.setPersona(name);
      },
      elsewhere: action => this.page.command(action, tell),
    };
    if (runSlashCommand(text, slashPage) !== null) return said && notSent(said);
    const shell = shellCommandOf(text);
    if (state.runId || this.shellLines.busyIn(sessionId)) return notSent(shellTexts.waitForRun);
    if (!shell) return notSent(shellTexts.usage);
    this.shellLines.take(state, text);
    return null;
  }

  private heldBy(): string | null {
    const { sessionId, preview, runId } = this.page.shown();
    if (preview) return '미리보기를 보는 중';
    if (this.files.busyIn(sessionId)) return '첨부를 보내는 중';
    if (runId || this.page.conversation.busy.value === sessionId) return '실행 중';
    return this.shellLines.busyIn(sessionId) ? '셸 명령이 끝나기를 기다리는 중' : null;
  }

  private sendMessage(text: string): boolean {
    const state = this.page.shown();
    if (text.trim() === '' || this.shellLines.holdsBack(state)) return false;
    if (collectAtPaths(text).length > 0 && state.sessionId) {
      void this.sendWithFiles(state, text);
      return false;
    }
    const images = this.imagesToSend(text);
    if (images === null) return false;
    return this.sent(text, this.page.runs.send(state, this.menus.pastes.expand(text), { images }));
  }

  private sendNow(text: string): boolean {
    const state = this.page.shown();
    const images = this.imagesToSend(text);
    if (images === null) return false;
    return this.sent(text, this.page.runs.sendNow(state, this.menus.pastes.expand(text), { images }));
  }

  /** Reads the files that a message names, and sends it with them, unless its session was left meanwhile. */
  private async sendWithFiles(state: ChatSessionState, text: string): Promise<void> {
    const { runs } = this.page;
    const isHere = () => this.page.shown() === state && this.composer.text === text;
    const found = this.files.read(state, text, () => this.refresh());
    this.refresh();
    const files = await found;
    // Its text stays in its own session's box, and is sent when the user wants it again.
    if (!files || !isHere()) {
      for (const image of files?.images ?? []) this.attachments.forget(image);
      return this.refresh();
    }
    const along = { images: [...this.attachments.marked(files.text)], attachments: files.blocks };
    const refused = along.images.length > 0 && this.refusesImages();
    const sent = !refused && runs.send(state, this.menus.pastes.expand(files.text), along);
    if (!sent) for (const image of files.images) this.attachments.forget(image);
    if (this.sent(text, sent)) {
      this.composer.setText('');
      for (const note of files.notes) state.transcript.notice(note);
    }
    this.refresh();
  }

  private sent(text: string, sent: boolean): boolean {
    if (!sent) return false;
    this.menus.record(this.menus.pastes.expand(text).trim());
    this.menus.pastes.forget(text);
    this.attachments.clear();
    return true;
  }

  /** The pictures whose marks stand in the text; null when they cannot go with it. */
  private imagesToSend(text: string): PendingImage[] | null {
    const images = this.attachments.marked(text);
    return images.length > 0 && this.refusesImages() ? null : images;
  }

  private refusesImages(): boolean {
    const { runId, model, transcript } = this.page.shown();
    const seesImages = this.page.choices.models.find(model)?.vision !== false;
    if (!runId && seesImages) return false;
    transcript.notice(runId ? imageAttachTexts.notQueued : imageAttachTexts.refused);
    return true;
  }

  private takeQueueBack(): boolean {
    const { runId, queued } = this.page.shown();
    if (!runId || queued.length === 0 || this.page.left()) return false;
    this.page.request({ type: 'run.queue', runId, op: 'take' });
    return true;
  }
}
