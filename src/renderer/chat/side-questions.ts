import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { openSessionOf } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import type { Composer } from './composer/composer.ts';
import { workRows } from './composer/work-rows.ts';
import type { TellDevice } from './input/slash.ts';
import type { StatusCounters } from './session-state.ts';
import type { ChatBase } from './sessions.ts';

export type SideQuestionsPage = ChatBase & {
  composer: Composer;
  windowFocused: DesktopApi['windowFocused'];
};

const awayMs = 180_000;
const lookMs = 10_000;

const recapTexts = {
  recap: (text: string) => `※ recap: ${text}`,
  empty: '요약할 대화가 아직 없습니다',
  failed: '모델이 요약을 주지 않았습니다. 다시 해 보세요',
  unreachable: '모델 서비스에 연결하지 못해 요약하지 못했습니다. 연결을 확인하고 다시 해 보세요',
};

/** What a model says beside the conversation: the next prompt it expects, and where the session stands. */
export class SideQuestions {
  readonly outputs: OutputHandlers<'suggestion.text' | 'recap.text'>;
  private readonly page: SideQuestionsPage;
  private readonly showWait = workRows('요약');
  /** The session whose suggestion stands in the prompt box. */
  private suggested: string | null = null;
  /** For the user when he comes back to the window. */
  private summary: { sessionId: string; text: string } | null = null;
  private tellRecap: TellDevice | null = null;

  constructor(page: SideQuestionsPage) {
    this.page = page;
    const { facts } = page;
    this.outputs = {
      'suggestion.text': ({ sessionId, text, ...used }) => {
        if (!this.count(sessionId, used) || !text) return;
        this.suggested = sessionId;
        page.composer.suggest(text);
      },
      'recap.text': ({ sessionId, auto, text, reason, ...used }) => {
        const answer = text ? recapTexts.recap(text) : recapTexts[reason ?? 'failed'];
        const tell = auto ? null : this.tellRecap;
        if (!auto) {
          this.showWait([]);
          this.tellRecap = null;
        }
        // The phone hears it whatever the PC shows by now.
        tell?.(answer);
        if (!this.count(sessionId, used)) return;
        if (!auto) {
          // By now the user may be writing: nothing opens in front of him.
          if (text || !tell) page.sessions.shown.transcript.notice(answer);
        } else if (text) {
          this.summary = { sessionId, text };
          if (document.hasFocus()) this.tellSummary();
        }
      },
    };
    facts.shown.follow(() => this.moveOn());
    facts.activity.follow(({ running }) => {
      if (running.includes(page.sessions.shown.sessionId ?? '')) this.moveOn();
    });
    facts.engine.follow(state => {
      if (state === 'stopped') this.showWait([]);
    });

    followAbsence(page.windowFocused, {
      long: () => {
        const sessionId = openSessionOf(facts);
        if (sessionId && !page.sessions.shown.runId)
          page.request({ type: 'recap.make', sessionId, auto: true });
      },
      back: () => this.tellSummary(),
    });
  }

  /** Asks where the shown session stands. Without `tell` it was asked here. */
  recap(tell: TellDevice | null = null): void {
    const { sessionId } = this.page.sessions.shown;
    if (!sessionId) return;
    this.tellRecap = tell;
    this.showWait([{ id: 'recap', text: '이 세션을 한 줄로 요약하는 중입니다…' }]);
    this.page.request({ type: 'recap.make', sessionId, auto: false });
  }

  /** The user does not want the suggested prompt. */
  dismiss(): void {
    if (!this.suggested) return;
    this.page.request({ type: 'suggestion.drop', sessionId: this.suggested });
    this.suggested = null;
    this.page.composer.suggest(null);
  }

  /** What was said of the session before, or before its new run, does not hold any more. */
  private moveOn(): void {
    this.dismiss();
    this.summary = null;
    this.showWait([]);
  }

  /** False for a session that is not shown, or in which a run counts by itself. */
  private count(sessionId: string, used: Pick<StatusCounters, 'input' | 'output' | 'cacheRead'>): boolean {
    const state = this.page.sessions.shown;
    if (state.sessionId !== sessionId || state.runId) return false;
    Object.assign(state.stat, { input: used.input, output: used.output, cacheRead: used.cacheRead });
    this.page.sessions.changed();
    return true;
  }

  private tellSummary(): void {
    const { sessionId, runId, transcript } = this.page.sessions.shown;
    if (this.summary?.sessionId !== sessionId || runId || !this.summary) return;
    transcript.notice(recapTexts.recap(this.summary.text));
    this.summary = null;
  }
}

/**
 * Tells once when the user has been away from the window for long, and when he is back. This page hears only that it
 * has lost the focus itself: to a page beside the chat, or with the whole window. Leaving from there makes no sound.
 */
function followAbsence(
  windowFocused: DesktopApi['windowFocused'],
  { long, back }: { long(): void; back(): void },
): void {
  let looks = 0;
  let seen = 0;
  const present = () => {
    seen = performance.now();
    back();
  };
  const look = async () => {
    const mine = looks;
    const focused = await windowFocused();
    // He has come back to this page in the meantime.
    if (mine !== looks) return;
    if (focused) present();
    else if (performance.now() - seen >= awayMs) {
      seen = Number.POSITIVE_INFINITY;
      long();
    }
  };
  window.addEventListener('blur', () => {
    if (looks) return;
    seen = performance.now();
    looks = window.setInterval(look, lookMs);
  });
  window.addEventListener('focus', () => {
    clearInterval(looks);
    looks = 0;
    present();
  });
}
