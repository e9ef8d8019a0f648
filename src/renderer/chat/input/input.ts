import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import { isSlashCommand } from '../../../shared/prompt/commands.ts';
import { remoteNoticeTexts } from '../../../shared/prompt/device-texts.ts';
import { shellCommandOf, shellTexts } from '../../../shared/prompt/shell-lines.ts';
import { slashCommandTexts } from '../../../shared/prompt/texts.ts';
import type { SendWay } from '../composer/composer.ts';
import { Loops } from '../loops/loops.ts';
import { stoppedText } from '../obstacle.ts';
import type { ChatSessionState } from '../session-state.ts';
import type { FollowedView } from '../transcript/scroll-follow.ts';
import { Messages, type MessagesPage } from './messages.ts';
import { ShellLines } from './shell-lines.ts';
import { SlashCommands, type SlashPage, type TellDevice } from './slash.ts';

export type InputPage = Omit<SlashPage, 'loops'> & Omit<MessagesPage, 'shellLines'> & { view: FollowedView };

/** Takes what is given to the shown session: a command, a line for the shell, or a message. */
export class ChatInput {
  readonly outputs;
  readonly loops: Loops;
  readonly shellLines: ShellLines;
  readonly messages: Messages;
  private readonly page: InputPage;
  private readonly commands: SlashCommands;

  constructor(page: InputPage) {
    this.page = page;
    this.shellLines = new ShellLines(page.request);
    this.messages = new Messages({ ...page, shellLines: this.shellLines });
    this.loops = new Loops({
      ...page,
      heldBy: () => this.heldBy(),
      waitsIn: sessionId => page.runs.resends.waitsIn(sessionId),
      dropRound: (sessionId, prompts) => page.runs.resends.dropRound(sessionId, prompts),
      submit: text => this.repeat(text),
    });
    this.commands = new SlashCommands({ ...page, loops: this.loops });
    this.outputs = {
      ...this.messages.outputs,
      ...this.loops.outputs,
      'shell.done': (output: PageOutput<'shell.done'>) => this.shellLines.done(output),
    };
    page.facts.engine.follow(state => {
      if (state !== 'stopped') return;
      this.shellLines.engineStopped(stoppedText);
      this.messages.engineStopped();
      this.loops.engineStopped();
    });
  }

  /** Takes what the user has in the prompt box; false leaves it there. */
  submit(text: string, way: SendWay): boolean {
    const { drafts, sessions, view } = this.page;
    if (drafts.awaited || this.messages.busy) return false;
    // What comes of it must be seen, but who reads while a run goes on is left in peace.
    if (!sessions.shown.runId) view.jump();
    // What stands there as a mark was only pasted: it is no command, whatever it begins with.
    const isCommand = way === 'typed' && /^\s*[!/]/.test(text);
    if (isCommand && isSlashCommand(text) && drafts.images(text).length > 0) {
      sessions.shown.transcript.notice(slashCommandTexts.notWithImage);
      return false;
    }
    const taken = isCommand ? this.command(drafts.whole(text).trim()) : null;
    // Pasted behind his own "!", it is not folded like a pasted "!" when it comes back.
    if (taken) drafts.record(text.replace(/^\s*!(?=\[Pasted )/, '!\n'));
    if (taken !== null) return taken;
    if (this.messages.holds(text, way)) return false;
    return way === 'now' ? this.messages.sendNow(text) : this.messages.send(text);
  }

  /**
   * Carries out a command from a phone, which leaves the box and the history alone. Gives what the phone has to hear at
   * once; what comes of it later is told.
   */
  takeFromDevice(sessionId: string, text: string, tell: TellDevice): string | null {
    const { openId, shown } = this.page.sessions;
    const { notSent, busyWindow } = remoteNoticeTexts;
    if (openId !== sessionId) return notSent('the session is not open on the PC');
    if (this.messages.busy) return busyWindow;
    let said = '';
    const say = (words: string) => {
      said = words;
    };
    const ask = (prompt: string) => this.ask(prompt);
    if (this.commands.run(text, { say, ask, tell }) !== null) return said && notSent(said);
    const shell = shellCommandOf(text);
    if (shown.runId || this.shellLines.busyIn(sessionId)) return notSent(shellTexts.waitForRun);
    if (!shell) return notSent(shellTexts.usage);
    this.shellLines.take(shown, text);
    return null;
  }

  /** What a loop repeats is no news for the history, and leaves the box alone. */
  private repeat(text: string): void {
    if (this.command(text.trim(), true) === null) this.ask(text, true);
  }

  /** Null: the text is neither a command nor a line for the shell. */
  private command(text: string, unasked = false): boolean | null {
    const say = (words: string) => this.loops.say(words);
    const by = { say, ask: (prompt: string) => this.ask(prompt, unasked), typed: !unasked };
    return this.commands.run(text, by) ?? this.shellLines.take(this.page.sessions.shown, text);
  }

  /** Gives the model a prompt that was not typed as it is. */
  private ask(prompt: string, unasked = false): void {
    const { sessions, choices, runs } = this.page;
    const { shown } = sessions;
    if (!choices.models.available) this.loops.say('사용할 모델이 없습니다');
    else if (!this.shellLines.holdsBack(shown)) {
      runs.send(shown, prompt, unasked ? { unasked: 'loop' } : {});
    }
  }

  /** Something else than a run goes on in the session. */
  isBusy(state: ChatSessionState): boolean {
    const { sessions, conversation } = this.page;
    const { sessionId } = state;
    const isSending =
      (state === sessions.shown && this.messages.busy) || this.page.drafts.held.has(sessionId ?? '');
    return isSending || conversation.busy.value === sessionId || this.shellLines.busyIn(sessionId);
  }

  /** What keeps a loop of the shown session from running now. */
  private heldBy(): string | null {
    const { sessionId, preview, runId } = this.page.sessions.shown;
    if (preview) return '미리보기를 보는 중';
    if (this.messages.busy) return '첨부를 보내는 중';
    if (this.page.choices.isUnconfirmed(sessionId ?? ''))
      return '모델이 바뀜: 메시지를 보내거나 다른 모델을 고르면 이어집니다';
    if (runId || this.page.conversation.busy.value === sessionId) return '실행 중';
    return this.shellLines.busyIn(sessionId) ? '셸 명령이 끝나기를 기다리는 중' : null;
  }
}
