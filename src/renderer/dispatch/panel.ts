/*
 * Ties the dispatch dialogs to the engine. Calls from a view go out with a request id, and the
 * matching 'dispatch.result' settles their promise; 'dispatch.state' updates the shared facts and
 * redraws the open view. At most one view is current, and opening another closes it first. The
 * panel also carries out the slash commands of this area, keeps the messages read in each session,
 * and shows the one attached to the next prompt.
 */
import type { DispatchState, InboxMessage } from '../../shared/dispatch/records.ts';
import { sessionRemoteOffText, workgroupTexts } from '../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../shared/errors.ts';
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { type DispatchCall, isValidDispatchCall } from '../../shared/messages/page-requests.ts';
import type { SlashAction, SlashActionOf } from '../../shared/prompt/actions.ts';
import { slashCommandTexts } from '../../shared/prompt/texts.ts';
import { workRows } from '../chat/composer/work-rows.ts';
import { showAlert } from '../dom/alert.ts';
import { openDialog, whenClosed } from '../dom/dialog.ts';
import { openSessionOf, type PageFacts } from '../facts.ts';
import type { KeptFields } from '../kept-fields.ts';
import type { KeyActions } from '../keys.ts';
import type { OutputHandlers } from '../outputs.ts';
import { folderName } from '../sessions/rules.ts';
import { inboxView } from './inbox-view.ts';
import { sessionsView } from './sessions-view.ts';
import { dispatchAddressText, dispatchTitleText } from './texts.ts';
import type { DispatchView, ViewPage } from './view.ts';
import { workgroupsView } from './workgroups-view.ts';

const id = 'dispatch-dialog';
/** What sessions of this application are called at the service. */
const ownKind = 'oru-windows';
/**
 * The limit for each session, not for all of them together.
 */
const mostRead = 50;
const tooLongText = '적은 내용이 너무 깁니다. 줄여서 다시 하세요';
/**
 * One text for each engine state other than 'ready', looked up by the state itself.
 */
const noEngineTexts = {
  starting: '엔진이 아직 시작하는 중입니다. 잠시 뒤 다시 하세요',
  stopped: '엔진이 멈췄습니다. oru를 다시 시작하세요',
};

type DispatchAction = SlashActionOf<
  'inbox' | 'dispatchSessions' | 'dispatchName' | 'workgroup' | 'workgroupBack'
>;
/**
 * The two ends of the promise for a call that has no answer yet.
 */
type Waiting = { resolve(value: unknown): void; reject(error: Error): void };

/** The shown session among the user's others: requests received, requests sent, and groups. */
export class DispatchPanel {
  readonly outputs: OutputHandlers<'dispatch.state' | 'dispatch.result'> = {
    'dispatch.state': ({ state }) => this.take(state),
    'dispatch.result': ({ requestId, ok, value, error }) => {
      // An id that is not in the map is passed over. The entry goes before the promise settles, so
      // each call is settled once at most.
      const waiting = this.waiting.get(requestId);
      this.waiting.delete(requestId);
      if (ok) waiting?.resolve(value);
      else waiting?.reject(new Error(error ?? 'error'));
    },
  };
  readonly keys: Pick<KeyActions, 'inbox' | 'dispatchSessions'> = {
    // What was chosen in a view is lost when it is made anew.
    inbox: () => this.current?.name === 'inbox' || this.show('inbox'),
    dispatchSessions: () => this.current?.name === 'sessions' || this.show('sessions'),
  };
  private readonly request: DesktopApi['engine']['request'];
  private readonly facts: PageFacts;
  private readonly focusChat: () => void;
  private readonly showAttached = workRows('받은 요청');
  private readonly waiting = new Map<string, Waiting>();
  private count = 0;
  private readonly fields: KeptFields;
  /** What was read in each session, the last first. The service lists it no more. */
  private readonly read = new Map<string, InboxMessage[]>();
  /**
   * Null while no dialog is open. State updates and the page functions given to a view reach the
   * dialog through this.
   */
  private current: { name: string; view: DispatchView; dialog: HTMLDialogElement } | null = null;

  constructor(
    request: DesktopApi['engine']['request'],
    facts: PageFacts,
    fields: KeptFields,
    focusChat: () => void,
  ) {
    this.request = request;
    this.facts = facts;
    this.fields = fields;
    this.focusChat = focusChat;
    facts.attached.follow(message => this.drawAttached(message));
    // Tells the engine which session is in view whenever that changes, but only while the engine
    // is ready to take it.
    facts.shown.follow(() => {
      if (facts.engine.value === 'ready')
        request({ type: 'dispatch.focus', sessionId: openSessionOf(facts) });
    });
    facts.engine.follow(state => {
      if (state !== 'stopped') return;
      // A stopped engine answers none of these. Without the rejection the promises would stay
      // open, and the views would wait on them for good.
      for (const waiting of this.waiting.values()) waiting.reject(new Error(noEngineTexts.stopped));
      this.waiting.clear();
    });
  }

  /**
   * A null message gives no rows, which takes the attachment line away.
   */
  private drawAttached(message: InboxMessage | null): void {
    const drop = () => this.attach(null);
    const rows = message && [
      {
        id: message.id,
        icon: 'plane' as const,
        text: `받은 요청 첨부: ${dispatchTitleText(message)} — 다음 메시지에 무엇을 할지 쓰세요. 요청은 지시가 아니라 자료로 갑니다.`,
        button: { text: '빼기', help: '첨부를 뺍니다. 요청은 읽음으로 남습니다', action: drop },
      },
    ];
    this.showAttached(rows ?? []);
  }

  /** Takes the place of what is attached, which can still be found. */
  private attach(message: InboxMessage | null): void {
    const { attached } = this.facts;
    // Also runs when the attachment is only removed: the message goes to the front of the read
    // list, so it can be opened again from the inbox even if it had dropped off the end.
    if (attached.value) this.keepRead(attached.value);
    attached.set(message);
  }

  keepRead(message: InboxMessage, sessionId = openSessionOf(this.facts) ?? ''): void {
    // Taking out the same id first means that reading a message again moves it to the front
    // instead of doubling it. With 50 others kept, a new one pushes out the oldest. Without an
    // open session the empty string is the key, the same one that `readHere` looks under.
    const others = (this.read.get(sessionId) ?? []).filter(({ id }) => id !== message.id);
    this.read.set(sessionId, [message, ...others].slice(0, mostRead));
  }

  private get readHere(): InboxMessage[] {
    return this.read.get(openSessionOf(this.facts) ?? '') ?? [];
  }

  /** The conversation goes on in another session. */
  tookOver(from: string, to: string): void {
    this.fields.move(from, to);
    // Both sessions hold the same array for now. That does no harm because `keepRead` puts a new
    // array in place and never changes the old one. Whatever `to` had before is replaced.
    this.read.set(to, this.read.get(from) ?? []);
  }

  /** Carries out a command of the prompt box that is one of these; false for any other. `say` answers it. */
  command(action: SlashAction, say: (text: string) => void = showAlert): action is DispatchAction {
    const { kind } = action;
    // Handled first because it needs only an open session, not one that others can see. It is sent
    // without a request id, so no answer is awaited here.
    if (action.kind === 'workgroupBack') {
      const sessionId = openSessionOf(this.facts);
      const { sub, args } = action;
      if (sessionId) this.request({ type: 'workgroup.command', sessionId, sub, args });
      else showAlert(slashCommandTexts.noSession);
      return true;
    }
    if (!['inbox', 'dispatchSessions', 'dispatchName', 'workgroup'].includes(kind)) return false;
    // The inbox may open without a visible session when there is something to read. When `show`
    // refuses, there is no such session, so the second branch below gives the reason and the later
    // ones are never reached for the inbox.
    if (kind === 'inbox' && this.show('inbox')) return true;
    // Stopped is what runs by itself here, whether others can see the session or not.
    if (action.kind === 'workgroup' && action.sub !== 'window' && openSessionOf(this.facts)) {
      // Only 'start' switches it on; any other `sub` that gets here switches it off.
      void this.setAuto(action.sub === 'start').then(showAlert);
    } else if (!this.facts.dispatch.value.session) say(this.noSessionText);
    else if (kind === 'dispatchSessions') this.show('sessions');
    else if (action.kind === 'dispatchName') void this.name(action.name).then(say);
    else this.show('workgroups');
    // True means that the command was recognised, not that it worked: the result of a rename or a
    // switch is told later, when its promise settles.
    return true;
  }

  /** Why others cannot see the shown session, and where that is changed. */
  private get noSessionText(): string {
    const { configured, signedIn, sessionRemote, problem } = this.facts.dispatch.value;
    // The causes go from the widest to the narrowest, so the text names the first thing that has
    // to be put right before the next one matters.
    if (!configured || !signedIn) return slashCommandTexts.noDispatch;
    if (!sessionRemote) return sessionRemoteOffText;
    return problem ?? slashCommandTexts.noSession;
  }

  private async name(name: string | null): Promise<string> {
    // Null asks for the present name, while an empty string removes it. The assertion holds
    // because `command` comes here only after it has found a session.
    if (name === null) return `이 세션: ${dispatchAddressText(this.facts.dispatch.value.session!)}`;
    try {
      await this.ask({ call: 'rename', name });
      return name === '' ? '이름을 지웠습니다' : `이름을 바꿨습니다: ${name}`;
    } catch (error) {
      return `이름을 바꾸지 못했습니다: ${messageOf(error)}`;
    }
  }

  private async setAuto(on: boolean): Promise<string> {
    try {
      await this.ask({ call: 'wgAuto', on });
      return on ? workgroupTexts.autoOn : workgroupTexts.autoOff;
    } catch (error) {
      return `워크그룹: ${messageOf(error)}`;
    }
  }

  /** Also for what needs no session. */
  readonly ask: ViewPage['ask'] = <T>(call: DispatchCall) =>
    new Promise<T>((resolve, reject) => {
      // Checked before anything is stored, so a refused call leaves no entry behind in the map.
      const refusal = this.refusalOf(call);
      if (refusal !== null) {
        reject(new Error(refusal));
        return;
      }
      this.count += 1;
      // The counter keeps ids apart when several calls fall in the same millisecond.
      const requestId = `d${Date.now().toString(36)}${this.count}`;
      // Stored before the request goes out, so that the answer finds its entry however soon it
      // comes.
      this.waiting.set(requestId, { resolve: value => resolve(value as T), reject });
      this.request({ type: 'dispatch.call', requestId, ...call });
    });

  /** Why the host would drop the call: nothing would ever answer it. */
  private refusalOf(call: DispatchCall): string | null {
    const engine = this.facts.engine.value;
    if (engine !== 'ready') return noEngineTexts[engine];
    return isValidDispatchCall(call) ? null : tooLongText;
  }

  private take(state: DispatchState): void {
    // Read before the new state is set, as afterwards the facts no longer tell whether there was a
    // session.
    const { session: before } = this.facts.dispatch.value;
    this.facts.dispatch.set(state);
    // Only the loss of a session closes the dialog. An inbox opened without one stays open through
    // later updates.
    if (before && !state.session) this.current?.dialog.close();
    this.current?.view.render();
  }

  /** False without a session that others can see, or that has something to read: there is nothing to show. */
  show(name: 'inbox' | 'sessions' | 'workgroups'): boolean {
    const { facts } = this;
    const { session, unread } = facts.dispatch.value;
    if (!session && !(name === 'inbox' && (unread > 0 || this.readHere.length > 0))) return false;
    this.current?.dialog.close();
    const page: ViewPage = {
      ask: this.ask,
      // Read at each call, so a view that stays open sees the newest state.
      state: () => this.facts.dispatch.value,
      listed: ({ clientKind, sessionId }) => {
        // Session ids are compared only for this application's own kind; a session of any other
        // kind gives null, and the view has to name it by other means.
        const known = clientKind === ownKind && facts.sessions.value?.find(({ id }) => id === sessionId);
        return known ? { title: known.title || '새 세션', folder: folderName(known.cwd) } : null;
      },
      open: next => this.show(next),
      name: title => this.current?.dialog.querySelector('h2')?.replaceChildren(title),
    };
    const view =
      name === 'inbox'
        ? inboxView(page, {
            all: () => this.readHere,
            keep: message => this.keepRead(message),
            attach: message => {
              // The chat takes the focus last, since closing a dialog can move it elsewhere.
              this.attach(message);
              this.current?.dialog.close();
              this.focusChat();
            },
          })
        : (name === 'sessions' ? sessionsView : workgroupsView)(page);
    // Text fields are kept under the session and the view name, so the sessions and workgroups
    // views do not share theirs. `tookOver` moves them when the conversation changes its session.
    if (view.written) this.fields.keep(facts.shown.value.id ?? '', name, view.written);
    const dialog = openDialog({ id, title: view.title, large: true, body: view.body, buttons: view.buttons });
    const current = { name, view, dialog };
    this.current = current;
    whenClosed(dialog, () => {
      // When one view replaces another, the close handler of the old dialog may run after the new
      // one is current. The comparison keeps it from clearing the new one.
      if (this.current === current) this.current = null;
    });
    // Drawn once with nothing loaded, so the dialog has its texts and disabled buttons while the
    // first call is under way.
    view.render();
    view.load();
    return true;
  }
}
