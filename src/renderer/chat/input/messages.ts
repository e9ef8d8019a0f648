import { collectAtPaths } from '../../../shared/prompt/mentions.ts';
import { isPrepared } from '../../images/pending-images.ts';
import { imageAttachTexts } from '../../images/texts.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { SessionChoices } from '../choices.ts';
import type { SendWay } from '../composer/composer.ts';
import { noModelText } from '../obstacle.ts';
import type { Along, ChatRuns } from '../runs/runs.ts';
import type { ChatSessionState } from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';
import { type Drafts, notSentAway } from './drafts.ts';
import { NamedFiles, type ReadFiles } from './named-files.ts';
import type { ShellLines } from './shell-lines.ts';

const requestNotQueued =
  '받은 요청을 첨부한 메시지는 대기열에 넣지 않습니다. 실행이 끝난 뒤 보내거나 Ctrl+Enter로 바로 보내세요.';

export type MessagesPage = ChatBase & {
  choices: SessionChoices;
  drafts: Drafts;
  runs: ChatRuns;
  shellLines: ShellLines;
};

/** Sends what the user has written to the model, with its images and the files that it names. */
export class Messages {
  readonly outputs: OutputHandlers<'mentions.blocks'>;
  private readonly page: MessagesPage;
  private readonly files: NamedFiles;

  constructor(page: MessagesPage) {
    this.page = page;
    this.files = new NamedFiles({ ...page, attachments: page.drafts.attachments });
    this.outputs = { 'mentions.blocks': output => this.files.take(output) };
  }

  /** A message is on its way in the shown session: until its files are read, nothing else goes out. */
  get busy(): boolean {
    const { sessionId } = this.page.sessions.shown;
    return this.files.busyIn(sessionId) || this.page.drafts.held.has(sessionId ?? '');
  }

  engineStopped(): void {
    this.files.engineStopped();
  }

  /** True when the message cannot go out yet, since its images are being prepared: it does so by itself then. */
  holds(text: string, way: SendWay): boolean {
    const { sessions, drafts } = this.page;
    const { sessionId } = sessions.shown;
    if (!sessionId || drafts.images(text).every(isPrepared)) return false;
    if (!this.lacksModel() && !this.refusesImages()) void this.sendPrepared(sessionId, text, way);
    return true;
  }

  private async sendPrepared(sessionId: string, text: string, way: SendWay): Promise<void> {
    const { sessions, drafts } = this.page;
    drafts.held.add(sessionId);
    sessions.changed();
    await drafts.attachments.prepared(drafts.images(text));
    const goes = drafts.held.delete(sessionId);
    sessions.changed();
    if (goes && drafts.place?.sessionId === sessionId) drafts.composer.hand(way);
    else if (goes) this.sendLeft(sessionId);
    const state = sessions.byId(sessionId);
    if (state) sessions.ended(state);
  }

  /** Sends what the user has sent in a session that he has left since. */
  private sendLeft(sessionId: string): void {
    const { sessions, drafts, runs } = this.page;
    const state = sessions.byId(sessionId);
    const message = drafts.takeLeft(sessionId);
    if (!message) return;
    const { id, text } = message;
    const earlier = [...message.earlier, id];
    const images = message.images.filter(isPrepared);
    // Files are read, and requests attached, for the shown session only; a run that goes on takes no images.
    const canGo = state && !state.runId && !message.received && collectAtPaths(text).length === 0;
    if (canGo && runs.send(state, drafts.whole(text), { earlier, images })) drafts.record(text);
    else {
      drafts.tell(sessionId, notSentAway);
      drafts.giveBack(sessionId, [message]);
    }
  }

  /** False leaves the text in the prompt box. */
  send(text: string): boolean {
    const { sessions, runs, drafts, shellLines } = this.page;
    const { shown } = sessions;
    if (text.trim() === '' || this.lacksModel() || shellLines.holdsBack(shown)) return false;
    if (this.leavesRequest()) return false;
    if (collectAtPaths(text).length > 0 && shown.sessionId) {
      void this.sendWithFiles(shown, text);
      return false;
    }
    const along = this.alongWith(text);
    return along !== null && this.sent(text, runs.send(shown, drafts.whole(text), along));
  }

  /** Interrupts the run with it. */
  sendNow(text: string): boolean {
    const { sessions, runs, drafts } = this.page;
    const along = this.lacksModel() ? null : this.alongWith(text);
    return along !== null && this.sent(text, runs.sendNow(sessions.shown, drafts.whole(text), along));
  }

  /** Reads the files that a message names, and sends it with them, unless its session was left meanwhile. */
  private async sendWithFiles(state: ChatSessionState, text: string): Promise<void> {
    const { sessions, drafts } = this.page;
    const { composer, attachments } = drafts;
    const files = await this.files.read(state, text);
    // Its text stays in its own session's box, and is sent when the user wants it again.
    const isHere = sessions.shown === state && composer.text === text;
    if (!files || !isHere || !this.sendRead(state, files)) {
      for (const image of files?.images ?? []) attachments.forget(image);
      return;
    }
    composer.setText(drafts.sent(text));
    for (const note of files.notes) state.transcript.notice(note);
  }

  private sendRead(state: ChatSessionState, { text, blocks: attachments }: ReadFiles): boolean {
    const along = this.alongWith(text);
    const whole = this.page.drafts.whole(text);
    return along !== null && this.page.runs.send(state, whole, { ...along, attachments });
  }

  private sent(text: string, sent: boolean): boolean {
    if (sent) this.page.drafts.sent(text);
    return sent;
  }

  private lacksModel(): boolean {
    const { choices, sessions } = this.page;
    const lacks = !choices.models.available;
    if (lacks) sessions.shown.transcript.notice(noModelText, 'error');
    return lacks;
  }

  /** What waits in a run is only text: the received request would stay behind. */
  private leavesRequest(): boolean {
    const { sessions, facts } = this.page;
    const { runId, transcript } = sessions.shown;
    if (!runId || !facts.attached.value) return false;
    transcript.notice(requestNotQueued);
    return true;
  }

  /** The name of the text, and the images whose marks stand in it; null when they cannot go with it. */
  private alongWith(text: string): Along | null {
    const images = this.page.drafts.images(text).filter(isPrepared);
    return images.length > 0 && this.refusesImages() ? null : { ...this.page.drafts.nameOf(text), images };
  }

  private refusesImages(): boolean {
    const { runId, model, transcript } = this.page.sessions.shown;
    const seesImages = this.page.choices.models.find(model)?.vision !== false;
    if (!runId && seesImages) return false;
    transcript.notice(runId ? imageAttachTexts.notQueued : imageAttachTexts.refused);
    return true;
  }
}
