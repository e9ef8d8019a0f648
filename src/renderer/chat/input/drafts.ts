import type { InboxMessage } from '../../../shared/dispatch/records.ts';
import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import { remoteNoticeTexts } from '../../../shared/prompt/device-texts.ts';
import { asTyped } from '../../../shared/workflow/prompt.ts';
import { dispatchTitleText } from '../../dispatch/texts.ts';
import type { PendingImage } from '../../images/pending-images.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { SessionChoices } from '../choices.ts';
import { Attachments, type AttachPlace, type BoxKeeper } from '../composer/attachments.ts';
import { Composer, type ComposerActions, type ComposerState } from '../composer/composer.ts';
import { ComposerMenus } from '../composer/menus/composer-menus.ts';
import { PasteTokens } from '../composer/paste-tokens.ts';
import { QueuePreview } from '../composer/queue.ts';
import { newMessageId } from '../new-id.ts';
import { sendingObstacle } from '../obstacle.ts';
import type { Personas } from '../personas.ts';
import { isTyped, type KeptMessage, newMessage, type SentMessage, stopByHand } from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';
import { KeptTexts } from './kept-texts.ts';

export type DraftsPage = ChatBase & {
  images: DesktopApi['images'];
  choices: SessionChoices;
  personas: Personas;
  /** What has been sent and was read by nobody yet. */
  unsent(): { sessionId: string; typed: SentMessage[] }[];
  /** Puts that back into the box. */
  takeUnsent(sessionId: string): void;
  /** Gives a key to what stands in front of the box. */
  takesKey(event: KeyboardEvent): boolean;
  /** A received request cannot stand above the box, since another one does. */
  laidAside(sessionId: string, message: InboxMessage): void;
} & Pick<ComposerActions, 'send' | 'wanted' | 'dismissed'>;

const saveMs = 2_000;
const mostWithdrawn = 100;
export const notSentAway = '다른 세션을 보는 동안 보내지 못했습니다. 다시 보내세요.';
const laidAsideText = (message: InboxMessage) =>
  `받은 요청은 하나씩 첨부합니다. "${dispatchTitleText(message)}"은(는) /inbox의 읽은 요청에서 다시 첨부할 수 있습니다.`;

/**
 * What the user is writing. There is one prompt box, and each session has its own message: this knows whose stands in
 * the box, and keeps those of the others.
 */
export class Drafts implements BoxKeeper {
  readonly outputs: OutputHandlers<'history.entries' | 'mentions.paths' | 'image.attached'>;
  readonly composer: Composer;
  readonly attachments: Attachments;
  readonly held = new Set<string>();
  private readonly page: DraftsPage;
  private readonly menus: ComposerMenus;
  private readonly pastes = new PasteTokens();
  private readonly queue: QueuePreview;
  private readonly kept = new KeptTexts();
  /** The sessions that the user has chosen and that are not there yet. The last one has the prompt box already. */
  private coming: string[] = [];
  /** The name of the message in the box, from its first letter. */
  private name: Pick<SentMessage, 'id' | 'earlier'> = newMessage({});

  constructor(page: DraftsPage) {
    this.page = page;
    const { request, sessions, facts } = page;
    const { send, wanted, dismissed } = page;
    const { pastes } = this;
    this.composer = new Composer({
      ...{ send, wanted, dismissed },
      takesKey: (event, isHeld) =>
        page.takesKey(event) || page.personas.picker.takesKey(event) || this.menus.takesKey(event, isHeld),
      changed: () => {
        this.menus.changed();
        this.attachments.draw();
        // A message has gone out or come back: not even a power cut may take it now.
        queueMicrotask(() => this.save(false));
      },
      behind: text => this.menus.behind(text),
      begun: () => page.choices.prepare(),
      syllableEnded: () => this.takeUp(),
      takeBack: () => this.takeWaiting(),
      stop: () => {
        const { shown } = sessions;
        const { runId } = shown;
        if (!runId) return;
        stopByHand(shown);
        request({ type: 'run.cancel', runId });
      },
    });
    const { composer } = this;
    this.attachments = new Attachments({ request, images: page.images, composer, pastes, drafts: this });
    this.menus = new ComposerMenus({
      ...page,
      composer,
      pastes,
      attachments: this.attachments,
      drafts: this,
    });
    this.queue = new QueuePreview(() => composer.sendNow());
    this.outputs = {
      'history.entries': output => this.menus.takeHistory(output),
      'mentions.paths': output => this.menus.takePaths(output),
      'image.attached': output => this.attachments.attached(output),
    };
    sessions.keepers.push(id => this.held.has(id));
    facts.sessions.follow(list => {
      if (list) this.kept.listed(list.map(({ id }) => id));
    });
    facts.engine.follow(state => {
      if (state !== 'stopped') return;
      this.held.clear();
      this.menus.engineStopped();
      this.attachments.engineStopped();
    });
    void pastes
      .load()
      .then(() => this.kept.load())
      .then(() => this.takeUp());
    window.addEventListener('pagehide', () => this.save());
    window.setInterval(() => this.save(false), saveMs);
  }

  /** Brings the prompt box and what waits above it in line with the shown session. */
  refresh(state: Omit<ComposerState, 'running'>): void {
    const { runId, sent, sessionId } = this.page.sessions.shown;
    this.composer.refresh({ ...state, running: runId !== null });
    const isHeld = this.held.has(sessionId ?? '');
    this.attachments.enable(sendingObstacle(this.page) === null && !state.sending, isHeld);
    this.queue.show(sent.queued);
  }

  get place(): AttachPlace | null {
    const { sessionId, cwd } = this.page.sessions.shown;
    return sessionId && !this.awaited && sendingObstacle(this.page) === null
      ? { sessionId, folder: cwd }
      : null;
  }

  /** The session that the user waits for. What stands in the box is meant for it. */
  get awaited(): string | null {
    return this.coming.at(-1) ?? null;
  }

  /** The session that the text in the box belongs to. */
  get writtenFor(): string | null {
    return this.awaited ?? this.page.sessions.shown.sessionId;
  }

  /** The user goes to another session: what he writes until it is shown is meant for that one. */
  leave(next: string): void {
    if (this.writtenFor === next || this.page.facts.engine.value !== 'ready') return;
    this.putAside(this.writtenFor);
    this.coming.push(next);
  }

  /** A session is shown. One that the user has chosen since may still be on its way. */
  arrived(sessionId: string | null, before = this.writtenFor): void {
    const later = this.coming.slice(this.coming.indexOf(sessionId ?? '') + 1);
    // The engine leaves out closed ones when something else was asked for after them.
    const open = this.page.facts.sessions.value?.filter(session => session.open).map(({ id }) => id) ?? [];
    this.coming = later.filter(id => open.includes(id));
    if (this.writtenFor !== before) this.putAside(before);
    this.takeUp();
  }

  /** Nothing else is on its way: what was being written in the shown session goes on. */
  settle(): void {
    this.coming = [];
    const { sessions } = this.page;
    if (sessions.shown.ahead) {
      sessions.shown.ahead = this.composer.text ? 'refused' : null;
      sessions.changed();
    }
    this.takeUp();
  }

  /** No view comes of a session that was closed while it was read. */
  closed(sessionId: string): void {
    this.held.delete(sessionId);
    if (this.coming.includes(sessionId)) this.settle();
  }

  /** The user has had a session deleted: what he was writing there goes with it. */
  deleted(sessionId: string): void {
    this.held.delete(sessionId);
    this.kept.deleted(sessionId);
  }

  /** The shown session takes over from another. */
  tookOver(from: string, to: string): void {
    this.held.delete(from);
    this.kept.move(from, to);
    this.takeUp();
  }

  /** Puts messages back into the box of their session, or keeps them until that box is there. */
  giveBack(sessionId: string, messages: readonly SentMessage[]): void {
    // They would go out with what the user has sent.
    this.held.delete(sessionId);
    // Whoever has written there was told that it is sent by itself.
    if (messages.some(({ unasked }) => unasked === 'phone'))
      this.page.request({ type: 'remote.notice', sessionId, text: remoteNoticeTexts.inBox });
    const isHere = sessionId === this.page.sessions.openId && !this.awaited && !this.composer.inSyllable;
    // The last one first, since each comes to stand in front.
    for (const message of messages.toReversed()) {
      if (isHere) this.putBack(message);
      else {
        // By another name: a view that was read before this may still hold its record.
        const earlier = [...message.earlier, message.id];
        this.kept.add(sessionId, { ...message, id: newMessageId(), earlier }, 'front');
      }
    }
  }

  keepFor(sessionId: string, message: KeptMessage): void {
    this.kept.add(sessionId, message, 'back');
  }

  replaceKept(image: PendingImage, text: string): void {
    this.kept.replaceMark(image, text);
  }

  /** The message that the user has left in a session; null when more than that is kept for its box. */
  takeLeft(sessionId: string): KeptMessage | null {
    const messages = this.kept.take(sessionId);
    if (messages.length === 1) return messages[0]!;
    for (const message of messages) this.kept.add(sessionId, message, 'back');
    return null;
  }

  /** `redrawn`: the conversation is about to be drawn anew, and what is said there now would go with the old one. */
  tell(sessionId: string, text: string, className = 'error', redrawn = false): void {
    const { openId, shown } = this.page.sessions;
    const notice = { text, className };
    if (sessionId === openId && !this.awaited && !redrawn) shown.transcript.notice(text, notice.className);
    else this.kept.add(sessionId, { ...newMessage({}), notices: [notice] }, 'back');
  }

  /** A text as it goes out: with the pastes that are folded in it. */
  whole(text: string): string {
    return this.pastes.expand(text);
  }

  /** The images whose marks stand in a text. */
  images(text: string): PendingImage[] {
    return this.attachments.marked(text);
  }

  /** Keeps for later days what the user has given. */
  record(text: string): void {
    this.menus.record(this.attachments.unmarked(this.whole(text)).trim());
  }

  /** By which name a text of the box goes out: an earlier prompt leaves its own to the draft behind it. */
  nameOf(text: string): Partial<SentMessage> {
    return this.menus.behind(text) ? {} : this.name;
  }

  /** The message has gone out. Gives what comes to stand in its place. */
  sent(text: string): string {
    const behind = this.menus.behind(text);
    this.record(text);
    this.pastes.forget(text);
    this.attachments.clear(behind);
    if (!behind) this.name = newMessage({});
    return behind;
  }

  /** What stands in the box. */
  private get message(): SentMessage {
    const text = this.menus.written;
    return newMessage({
      ...this.name,
      ...{ text, images: this.images(text), received: this.page.facts.attached.value },
    });
  }

  private putAside(sessionId: string | null): void {
    if (!sessionId) return;
    const { message } = this;
    // A draft that the user has not sent would go out with what he has.
    const isJoined = message.text !== this.composer.text;
    if (isJoined && this.held.delete(sessionId)) this.tell(sessionId, notSentAway, 'error', true);
    this.composer.setText('');
    if (message.text.trim() || message.received) this.keepFor(sessionId, message);
    this.attachments.clear();
    this.name = newMessage({});
    this.page.facts.attached.set(null);
  }

  /** Puts what was kept for the shown session in front of what has been written since, if the box is its own. */
  takeUp(): void {
    const { openId, shown } = this.page.sessions;
    if (this.awaited || !openId || this.composer.inSyllable) return;
    // What stands in the conversation has been sent since it was kept.
    const messages = this.kept.take(openId).filter(({ id }) => !shown.recorded.includes(id));
    this.withdraw(
      openId,
      messages.flatMap(({ left, id, earlier }) => (left ? [...earlier, id] : [])),
    );
    for (const message of messages.reverse()) this.putBack(message);
  }

  /** The conversation goes on without these: they belong to the box. */
  withdraw(sessionId: string, ids: readonly string[]): void {
    if (ids.length > 0)
      this.page.request({ type: 'prompts.withdraw', sessionId, ids: ids.slice(-mostWithdrawn) });
  }

  private putBack({ id, earlier, text, images, received, notices = [] }: KeptMessage): void {
    const { transcript } = this.page.sessions.shown;
    const { attached } = this.page.facts;
    if (received && (attached.value?.id ?? received.id) !== received.id) {
      this.page.laidAside(this.page.sessions.openId!, received);
      transcript.notice(laidAsideText(received));
    } else if (received) attached.set(received);
    for (const notice of notices) transcript.notice(notice.text, notice.className);
    // By another name: its record stays where it is.
    this.name.earlier = [...this.name.earlier, ...earlier, id].slice(-mostWithdrawn);
    // The marks of images have to stand in the box.
    const typed = asTyped(text);
    const shown = images.length > 0 ? this.pastes.refold(typed) : this.pastes.fold(typed);
    this.composer.putBack(this.attachments.takeBack(shown, images), this.menus.written);
  }

  get hasWaiting(): boolean {
    const { runId, sent, sessionId } = this.page.sessions.shown;
    if (this.awaited) return false;
    if (runId) return sent.queued.some(isTyped);
    return this.page.unsent().some(({ sessionId: id, typed }) => id === sessionId && typed.length > 0);
  }

  private takeWaiting(): boolean {
    const { runId, sessionId } = this.page.sessions.shown;
    const { hasWaiting } = this;
    if (hasWaiting && runId) this.page.request({ type: 'run.queue', runId, op: 'take' });
    else if (hasWaiting) this.page.takeUnsent(sessionId!);
    return hasWaiting;
  }

  /** Whatever ends the window, what was written in it is there again with its session. */
  save(leaving = true): void {
    const messages = new Map<string, SentMessage[]>();
    const add = (id: string | null, more: SentMessage[]) => {
      if (id) messages.set(id, [...(messages.get(id) ?? []), ...more]);
    };
    for (const { sessionId, typed } of this.page.unsent()) add(sessionId, typed);
    for (const { sessionId, sent } of this.page.sessions.all)
      add(sessionId, Object.values(sent).flat().filter(isTyped));
    add(this.writtenFor, [this.message]);
    this.kept.save(messages, text => this.whole(text), leaving);
  }
}
