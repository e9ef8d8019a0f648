import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { SlashAction } from '../../shared/prompt/actions.ts';
import type { Continuation } from '../dialogs/conversation/continuation.ts';
import { requireElement } from '../dom/elements.ts';
import type { PendingImage } from '../images/pending-images.ts';
import { imageAttachTexts } from '../images/texts.ts';
import type { SessionChoices } from './choices.ts';
import { Attachments } from './composer/attachments.ts';
import { Composer } from './composer/composer.ts';
import { renderQueuePreview } from './composer/queue.ts';
import { type ChatRuns, newRunId } from './runs.ts';
import type { ChatSessionState, SentMessage } from './session-state.ts';
import { ShellLines } from './shell-lines.ts';
import { runSlashCommand, type SlashPage } from './slash.ts';

export type InputPage = {
  request(request: PageRequest): void;
  shown(): ChatSessionState;
  /** Why the shown session can take nothing now; null when it can. */
  obstacle(): string | null;
  runs: ChatRuns;
  choices: SessionChoices;
  conversation: Continuation;
  /** Carries out a command that is another room's. */
  command(action: SlashAction): void;
  /** The user does not want the suggested message. */
  dismissed(): void;
  sessionIds(): string[];
  openSession(sessionId: string): void;
  /** Shows the end of the transcript, where the answer comes. */
  toEnd(): void;
};

/** What the user gives to the shown session: messages with their pictures, commands, lines for the shell. */
export class ChatInput {
  readonly composer: Composer;
  private readonly page: InputPage;
  private readonly attachments: Attachments;
  private readonly shellLines: ShellLines;
  private readonly slashPage: SlashPage;
  /** What is being written in sessions out of sight. */
  private readonly drafts = new Map<string, SentMessage>();

  constructor(page: InputPage) {
    this.page = page;
    const { request, shown, choices, conversation } = page;
    const notice = (text: string, className?: string) => shown().transcript.notice(text, className);
    this.shellLines = new ShellLines(request);
    this.composer = new Composer({
      send: text => this.answered(() => this.submit(text)),
      sendPlain: text => this.answered(() => this.sendMessage(text)),
      sendNow: text => this.answered(() => this.sendNow(text)),
      begun: () => {
        const { model } = shown();
        if (model) request({ type: 'model.preconnect', model });
      },
      dismissed: page.dismissed,
      takeBack: () => this.takeQueueBack(),
      stop: () => {
        const { runId } = shown();
        if (runId) request({ type: 'run.cancel', runId });
      },
    });
    this.attachments = new Attachments({
      usable: () => page.obstacle() === null,
      attachPath: path => {
        const requestId = newRunId();
        const { sessionId, cwd } = shown();
        request({ type: 'image.attach', requestId, sessionId, cwd, path });
        return requestId;
      },
      insert: text => this.composer.insert(text),
      changeText: change => this.composer.changeText(change),
      notice,
    });
    this.slashPage = {
      running: () => shown().runId !== null,
      notice,
      model: () => shown().model,
      modelIds: () => choices.models.ids,
      sessionIds: page.sessionIds,
      chooseModel: id => choices.chooseModel(id),
      open: page.openSession,
      clear: () => conversation.clear(),
      compact: directive => conversation.compact(directive),
      elsewhere: page.command,
    };
  }

  /** Brings the prompt box and what waits above it in line with the shown session. */
  refresh(): void {
    const { runId, queued } = this.page.shown();
    this.composer.refresh({ obstacle: this.page.obstacle(), running: runId !== null });
    renderQueuePreview(requireElement('queue-list'), queued, () => this.composer.sendNow());
  }

  /** Keeps what is being written for when its session is shown again. */
  putAside(sessionId: string | null): void {
    if (!sessionId) return;
    const text = this.composer.exchange('');
    if (text.trim()) this.drafts.set(sessionId, { text, images: this.attachments.marked(text) });
    this.attachments.clear();
  }

  /** Gives what was kept for a session, in front of what has been written since. */
  takeUp(sessionId: string | null): void {
    const draft = this.drafts.get(sessionId ?? '');
    if (!draft) return;
    this.drafts.delete(sessionId!);
    this.giveBack(draft);
  }

  /** Gives a message back that was not taken. */
  giveBack({ text, images }: SentMessage): void {
    this.composer.putBack([this.attachments.takeBack(text, images)]);
  }

  attached(output: PageOutput<'image.attached'>): void {
    this.attachments.attached(output);
  }

  shellDone(output: PageOutput<'shell.done'>): void {
    this.shellLines.done(output);
  }

  /** What comes of it must be seen, but who reads while a run goes on is left in peace. */
  private answered(action: () => boolean): boolean {
    if (!this.page.shown().runId) this.page.toEnd();
    return action();
  }

  /** Takes what the user has typed: a command, a line for the shell, or a message. */
  private submit(text: string): boolean {
    const trimmed = text.trim();
    const slash = runSlashCommand(trimmed, this.slashPage);
    return slash ?? this.shellLines.take(this.page.shown(), trimmed) ?? this.sendMessage(text);
  }

  private sendMessage(text: string): boolean {
    const images = this.imagesToSend(text);
    return images !== null && this.sent(this.page.runs.send(this.page.shown(), text, images));
  }

  private sendNow(text: string): boolean {
    const images = this.imagesToSend(text);
    return images !== null && this.sent(this.page.runs.sendNow(this.page.shown(), text, images));
  }

  private sent(sent: boolean): boolean {
    if (sent) this.attachments.clear();
    return sent;
  }

  /** The pictures whose marks stand in the text; null when they cannot go with it. */
  private imagesToSend(text: string): PendingImage[] | null {
    const { runId, model, transcript } = this.page.shown();
    const images = this.attachments.marked(text);
    if (images.length === 0) return images;
    const seesImages = this.page.choices.models.find(model)?.vision !== false;
    if (!runId && seesImages) return images;
    transcript.notice(runId ? imageAttachTexts.notQueued : imageAttachTexts.refused);
    return null;
  }

  private takeQueueBack(): boolean {
    const { runId, queued } = this.page.shown();
    if (!runId || queued.length === 0) return false;
    this.page.request({ type: 'run.queue', runId, op: 'take' });
    return true;
  }
}
