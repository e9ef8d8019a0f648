import { collectAtPaths } from '../../../shared/prompt/mentions.ts';
import type { PendingImage } from '../../images/pending-images.ts';
import { imageAttachTexts } from '../../images/texts.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { SessionChoices } from '../choices.ts';
import { noModelText } from '../obstacle.ts';
import type { ChatRuns } from '../runs/runs.ts';
import type { ChatSessionState } from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';
import type { Drafts } from './drafts.ts';
import { NamedFiles, type ReadFiles } from './named-files.ts';
import type { ShellLines } from './shell-lines.ts';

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
    return this.files.busyIn(this.page.sessions.shown.sessionId);
  }

  engineStopped(): void {
    this.files.engineStopped();
  }

  /** False leaves the text in the prompt box. */
  send(text: string): boolean {
    const { sessions, runs, drafts, shellLines } = this.page;
    const { shown } = sessions;
    if (text.trim() === '' || this.lacksModel() || shellLines.holdsBack(shown)) return false;
    if (collectAtPaths(text).length > 0 && shown.sessionId) {
      void this.sendWithFiles(shown, text);
      return false;
    }
    const images = this.imagesFor(text);
    return images !== null && this.sent(text, runs.send(shown, drafts.whole(text), { images }));
  }

  /** Interrupts the run with it. */
  sendNow(text: string): boolean {
    const { sessions, runs, drafts } = this.page;
    const images = this.lacksModel() ? null : this.imagesFor(text);
    return images !== null && this.sent(text, runs.sendNow(sessions.shown, drafts.whole(text), { images }));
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
    drafts.sent(text);
    composer.setText('');
    for (const note of files.notes) state.transcript.notice(note);
  }

  private sendRead(state: ChatSessionState, { text, blocks }: ReadFiles): boolean {
    const images = this.imagesFor(text);
    const whole = this.page.drafts.whole(text);
    return images !== null && this.page.runs.send(state, whole, { images, attachments: blocks });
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

  /** The images whose marks stand in the text; null when they cannot go with it. */
  private imagesFor(text: string): PendingImage[] | null {
    const images = this.page.drafts.images(text);
    return images.length > 0 && this.refusesImages() ? null : images;
  }

  private refusesImages(): boolean {
    const { runId, model, transcript } = this.page.sessions.shown;
    const seesImages = this.page.choices.models.find(model)?.vision !== false;
    if (!runId && seesImages) return false;
    transcript.notice(runId ? imageAttachTexts.notQueued : imageAttachTexts.refused);
    return true;
  }
}
