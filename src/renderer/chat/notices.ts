import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { makeButton } from '../dom/elements.ts';
import type { PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import type { ChatSessionState } from './session-state.ts';
import type { ChatSessions } from './sessions.ts';
import type { Transcript } from './transcript/transcript.ts';
import { UnseenNotice } from './unseen-notice.ts';

type Notice = {
  text: string;
  className?: string;
  /** A folder whose settings the user may want to agree to. */
  trust?: string;
  /** The user has had it before him. */
  seen: boolean;
};

const mostKept = 20;

/** What is said in conversations beside their runs. */
export class SessionNotices {
  readonly outputs: OutputHandlers<'session.notice' | 'lsp.notice'>;
  private readonly sessions: ChatSessions;
  private readonly askTrust: DesktopApi['trust']['ask'];
  /**
   * What was said in a session since its last run. It stands in no record, and a group or a project may take a minute
   * to be there: whoever has looked at another session meanwhile is told when he is back.
   */
  private readonly kept = new Map<string, Notice[]>();
  /** What also outlasts the runs of a session, such as how to end the members that work for it. */
  private readonly standing = new Map<string, string>();
  /** Errors that wait for a conversation to stand in. */
  private readonly errors: string[] = [];
  /** The first conversation stands, or there is none to wait for. */
  private begun = false;

  constructor(sessions: ChatSessions, facts: PageFacts, askTrust: DesktopApi['trust']['ask']) {
    const unseen = new UnseenNotice();
    this.sessions = sessions;
    this.askTrust = askTrust;
    this.outputs = {
      'session.notice': ({ sessionId, text, trust, stands, untilSeen, passing }) => {
        if (untilSeen) {
          unseen.show(text);
          return;
        }
        if (passing) {
          const state = sessionId === '' ? sessions.shown : sessions.byId(sessionId);
          state?.transcript.notice(text);
          return;
        }
        if (stands !== undefined) this.stand(sessionId, stands);
        this.tell(sessionId, text, undefined, trust);
      },
      'lsp.notice': ({ text }) => sessions.shown.transcript.notice(text, 'notice lsp-warning'),
    };
    facts.sessions.follow(list => {
      if (list?.length === 0) this.tellErrors();
    });
    facts.shown.follow(({ id }) => {
      for (const notice of this.kept.get(id ?? '') ?? []) notice.seen = true;
      this.leaveBehind(facts.activity.value.running);
    });
    facts.activity.follow(({ running }) => this.leaveBehind(running));
  }

  /** Says something in the conversation of a session: now, and again when the user comes back to it. */
  tell(sessionId: string, text: string, className?: string, trust?: string): void {
    const { shown } = this.sessions;
    const notice = { text, className, trust, seen: sessionId === shown.sessionId };
    const transcript = this.sessions.byId(sessionId)?.transcript;
    if (transcript) this.draw(transcript, notice);
    // What comes in the middle of a run that the user sees is soon behind him.
    if (sessionId === shown.sessionId && shown.runId) return;
    const before = this.kept.get(sessionId) ?? [];
    this.kept.set(sessionId, [...before, notice].slice(-mostKept));
  }

  /** The same, but not again before the user has read it. */
  remind(sessionId: string, text: string): void {
    if (!this.kept.get(sessionId)?.some(notice => notice.text === text)) this.tell(sessionId, text);
  }

  /** Tells an error as soon as there is a conversation for it to stand in. */
  error(text: string): void {
    this.errors.push(text);
    if (this.begun) this.tellErrors();
  }

  tellErrors(): void {
    this.begun = true;
    for (const error of this.errors.splice(0)) this.sessions.shown.transcript.notice(error, 'error');
  }

  /** Says what was kept again in a conversation that was drawn anew. */
  repeat({ sessionId, transcript }: ChatSessionState): void {
    const kept = this.kept.get(sessionId ?? '') ?? [];
    const text = this.standing.get(sessionId ?? '');
    if (text && !kept.some(notice => notice.text === text)) this.draw(transcript, { text });
    for (const notice of kept) this.draw(transcript, notice);
  }

  private stand(sessionId: string, text: string): void {
    const before = this.standing.get(sessionId);
    const kept = this.kept.get(sessionId)?.filter(notice => notice.text !== before);
    if (kept) this.kept.set(sessionId, kept);
    this.standing.set(sessionId, text);
  }

  /** The conversation goes on in another session. */
  move(from: string, to: string): void {
    const text = this.standing.get(from);
    this.standing.delete(from);
    if (text !== undefined) this.standing.set(to, text);
  }

  closed(sessionId: string): void {
    this.kept.delete(sessionId);
    this.standing.delete(sessionId);
  }

  /** What the user has read before a run, or while it went on, would stand below its answer. */
  private leaveBehind(running: string[]): void {
    for (const id of running) {
      const unseen = this.kept.get(id)?.filter(({ seen }) => !seen);
      if (unseen) this.kept.set(id, unseen);
    }
  }

  private draw(transcript: Transcript, { text, className, trust }: Omit<Notice, 'seen'>): void {
    transcript.notice(text, className, trust === undefined ? undefined : this.trustButton(trust));
  }

  private trustButton(folder: string): HTMLElement {
    const button = makeButton('plain', '살펴보고 동의하기', async () => {
      if (!(await this.askTrust(folder))) return;
      button.disabled = true;
      button.textContent = '동의했습니다. 다음 질문부터 씁니다';
    });
    return button;
  }
}
