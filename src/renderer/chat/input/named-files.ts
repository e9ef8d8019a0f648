import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import { isValidRequest, type PageRequest } from '../../../shared/messages/page-requests.ts';
import { mentionTexts } from '../../../shared/prompt/mentions.ts';
import { imageMark, type PendingImage } from '../../images/pending-images.ts';
import { imageAttachTexts } from '../../images/texts.ts';
import type { Attachments } from '../composer/attachments.ts';
import { findImageMentions } from '../composer/menus/mentions.ts';
import { newId } from '../new-id.ts';
import type { ChatSessionState } from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';

export type NamedFilesPage = ChatBase & {
  attachments: Attachments;
};

/** A message with what its "@" names stand for: the text has marks in the places of images. */
export type ReadFiles = { text: string; images: PendingImage[]; blocks: string[]; notes: string[] };

type Blocks = PageOutput<'mentions.blocks'>;

/** Reads the files that a message names before it is sent. */
export class NamedFiles {
  private readonly page: NamedFilesPage;
  private readonly asked = new Map<string, (blocks: Blocks | null) => void>();
  /** The sessions whose message is being read. */
  private readonly busy = new Set<string>();

  constructor(page: NamedFilesPage) {
    this.page = page;
  }

  busyIn(sessionId: string | null): boolean {
    return sessionId !== null && this.busy.has(sessionId);
  }

  /** Null when the message cannot go out now; the session says why. */
  async read(state: ChatSessionState, text: string): Promise<ReadFiles | null> {
    const sessionId = state.sessionId!;
    this.busy.add(sessionId);
    this.page.sessions.changed();
    try {
      return state.runId ? await this.forRun(state, text) : await this.forPrompt(state, text);
    } finally {
      this.busy.delete(sessionId);
      this.page.sessions.changed();
    }
  }

  take(output: Blocks): void {
    this.asked.get(output.requestId)?.(output);
    this.asked.delete(output.requestId);
  }

  /** Nobody answers any more. */
  engineStopped(): void {
    for (const answer of this.asked.values()) answer(null);
    this.asked.clear();
  }

  /** A prompt that waits in a run takes no files along; whether there are any is the engine's to say. */
  private async forRun(state: ChatSessionState, text: string): Promise<ReadFiles | null> {
    const { runId, transcript } = state;
    if (findImageMentions(text).length > 0) {
      transcript.notice(imageAttachTexts.notQueued);
      return null;
    }
    const answer = await this.ask(state, text, true);
    if (answer && !answer.attachable && state.runId === runId)
      return { text, images: [], blocks: [], notes: [] };
    if (answer) transcript.notice(mentionTexts.notWhileRunning);
    return null;
  }

  private async forPrompt(state: ChatSessionState, given: string): Promise<ReadFiles | null> {
    let text = given;
    const images: PendingImage[] = [];
    const mentions = findImageMentions(given);
    for (const { path } of mentions) {
      const image = await this.page.attachments.attachNamed(path);
      if (!image) return this.givenUp(images);
      images.push(image);
    }
    for (const [at, { start, end }] of [...mentions.entries()].reverse()) {
      text = text.slice(0, start) + imageMark(images[at]!.n) + text.slice(end);
    }
    const answer = await this.ask(state, text, false);
    if (!answer || state.runId) return this.givenUp(images);
    return { text, images, blocks: answer.blocks, notes: answer.notes };
  }

  private givenUp(images: readonly PendingImage[]): null {
    for (const image of images) this.page.attachments.forget(image);
    return null;
  }

  private ask({ sessionId, cwd }: ChatSessionState, text: string, check: boolean): Promise<Blocks | null> {
    const requestId = newId();
    const request: PageRequest = {
      type: 'mentions.attach',
      ...{ requestId, sessionId, cwd, text },
      ...(check ? { check } : {}),
    };
    // A text that is too long is told of when it is sent.
    if (!isValidRequest(request)) {
      return Promise.resolve({ type: 'mentions.blocks', requestId, blocks: [], notes: [] });
    }
    return new Promise(resolve => {
      this.asked.set(requestId, resolve);
      this.page.request(request);
    });
  }
}
