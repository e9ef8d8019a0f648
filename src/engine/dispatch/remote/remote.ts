/*
 * Stands between the engine and the link to the host: it decides whether remote access is on,
 * which sessions the phones see, and what becomes of their commands. Engine outputs come in
 * through `told`, tool calls through `part` and stored records through the store's append hook;
 * they leave as frames on the link. Commands come back through `take`, which turns them into
 * prompts, approvals or interrupts. The account's veto and the setting together switch everything,
 * and no session is listed before `configure` has found both in favour.
 */
import { loadLayeredConfig, remoteEnabledSetting } from '../../../node/settings/layers.ts';
import { settingsFile } from '../../../node/settings/paths.ts';
import { textIn } from '../../../shared/loose-json.ts';
import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { platformKind } from '../../../shared/paths.ts';
import { remoteNoticeTexts } from '../../../shared/prompt/device-texts.ts';
import type { Answers } from '../../answers.ts';
import type { EngineDeps } from '../../deps.ts';
import type { ModelCatalog } from '../../models/catalog/model-catalog.ts';
import type { Approvals } from '../../runs/calls/approvals.ts';
import type { inputDelivery } from '../../runs/deliver-input.ts';
import type { RunPart } from '../../runs/parts.ts';
import type { Runs } from '../../runs/runs.ts';
import type { Sessions } from '../../sessions/sessions.ts';
import { cleanDeviceText, type DevicePromptDeps, takeDevicePrompt } from './device-prompts.ts';
import { remoteHistory } from './event-bodies.ts';
import { defaultRemoteDir } from './host-file.ts';
import { RemoteLink } from './link.ts';
import { type DeviceCommand, type RemoteSessionInfo, remoteOrgOffText, remoteStateText } from './protocol.ts';
import { OpenQuestions } from './questions.ts';
import { OutputFollower } from './tool-output.ts';

export type RemoteDeps = {
  deps: EngineDeps;
  managedFile: string | null;
  sessions: Sessions;
  runs: Runs;
  models: ModelCatalog;
  approvals: Approvals;
  deliver: ReturnType<typeof inputDelivery>;
  /** A background member is its orchestrator's business. */
  isMember: (sessionId: string) => boolean;
  /** Someone at a phone has done something, for the first time. */
  joined: () => void;
};

/** Lets paired phones see the open sessions as the page does, and take part in them. */
export class Remote {
  /** A phone has taken part since this engine began. */
  joined = false;
  readonly answers: Answers<'remote.notice'> = {
    'remote.notice': ({ sessionId, text }) => this.link.notice(sessionId, text),
  };
  private readonly parts: RemoteDeps;
  private readonly link: RemoteLink;
  private readonly questions = new OpenQuestions();
  private on = false;
  /** Null until the account is known: it may forbid all of this. */
  private vetoed: boolean | null = null;
  /**
   * Session id to the JSON of the info last given to the link; `sync` compares against it to find
   * what is new or changed.
   */
  private listed = new Map<string, string>();
  /** The session of each run that the page knows of. */
  private readonly running = new Map<string, string>();
  /** Sessions in which a phone's prompt is to begin a run. */
  private readonly prompted = new Set<string>();

  constructor(parts: RemoteDeps) {
    this.parts = parts;
    const { home, meetingHome = home, platform = platformKind() } = parts.deps;
    this.link = new RemoteLink({
      dir: defaultRemoteDir(meetingHome),
      platform,
      onState: () => this.tellState(),
      onCommand: command => this.take(command),
      // The link drops approval frames while a history is still on its way, so the open cards are
      // sent once it is there.
      onCaughtUp: id => {
        for (const body of this.questions.of(id)) this.link.send(id, 'approval.request', body);
      },
    });
    // Every appended record is offered; the link ignores those of sessions that are not live with
    // the host.
    parts.sessions.deps.store.onAppend.push((id, record) => this.link.event(id, record));
  }

  readonly part: RunPart = {
    join: ({ session }) => {
      const { id } = session.meta;
      const outputs = new Map<string, OutputFollower>();
      return {
        // The card is remembered even when no phone is connected, so that one joining later can
        // still be asked.
        toolAsked: question => this.link.send(id, 'approval.request', this.questions.add(id, question)),
        toolAnswered: (requestId, answer) => {
          const body = this.questions.close(requestId, answer);
          if (body) this.link.send(id, 'approval.resolved', body);
        },
        // One follower for each call, as `next` is given the tail anew each time. None is made
        // while remote access is off.
        toolOutput: (call, tail) => {
          if (!this.on) return;
          const output = outputs.get(call.id) ?? new OutputFollower();
          outputs.set(call.id, output);
          this.link.toolOutput(id, call.id, output.next(tail));
        },
        toolEnded: call => void outputs.delete(call.id),
      };
    },
  };

  setVeto(vetoed: boolean): void {
    const changed = vetoed !== this.vetoed;
    this.vetoed = vetoed;
    this.configure();
    // The link reports only its own changes. Going from null to true leaves it off, yet the line
    // shown must change to the policy text.
    if (changed) this.tellState();
  }

  /** What the page hears, the phones may have to hear too. */
  told(output: EngineOutput): void {
    switch (output.type) {
      case 'run.event':
        this.followRun(output.runId, output.event);
        break;
      case 'sessions.rows':
      case 'session.closed':
        this.sync();
        break;
      case 'session.continued':
        // The conversation begins anew under the same id.
        if (output.cause === 'clear' && output.to !== null) this.listed.delete(output.to);
        // Where the entry was deleted, the session now looks new and is registered again, which
        // makes the host forget the old conversation and get the history afresh.
        this.sync();
        break;
      case 'settings.view':
        this.configure();
        this.tellState();
        break;
    }
  }

  /** No run has come of a prompt. One that was typed here is back in the prompt box. */
  refused(sessionId: string, why: string): void {
    // Only a session with a phone's prompt pending gets the notice, and the deletion keeps it from
    // being told twice.
    if (this.prompted.delete(sessionId)) this.link.notice(sessionId, remoteNoticeTexts.notSent(why));
  }

  /** For good. */
  close(): void {
    // With the veto back at null, a later settings change cannot switch the link on again.
    this.vetoed = null;
    this.on = false;
    this.link.setEnabled(false);
  }

  private configure(): void {
    const { deps, managedFile } = this.parts;
    const { layers } = loadLayeredConfig(settingsFile(deps.dataDir), null, managedFile);
    // Null counts as forbidden here, so nothing is dialled before the account is known.
    const on = this.vetoed === false && remoteEnabledSetting(layers);
    if (on === this.on) return;
    this.on = on;
    // Must come before `setEnabled(false)`, which ends the connection that these messages need.
    if (!on) for (const id of this.listed.keys()) this.link.unregister(id);
    // An empty list makes `sync` register every open session when switching on; when switching
    // off, `sync` returns at once. The sessions are thus in the link before it dials.
    this.listed.clear();
    this.sync();
    this.link.setEnabled(on);
  }

  private tellState(): void {
    const { state } = this.link;
    // An account that is not known yet is no policy, so the line then just says that remote access
    // is off.
    const policyOff = this.vetoed === true;
    const line = policyOff ? remoteOrgOffText : remoteStateText(state);
    this.parts.deps.emit({ type: 'remote.state', line, connected: state.kind === 'connected', policyOff });
  }

  /** Brings the phones' list in line with the open sessions. */
  private sync(): void {
    if (!this.on) return;
    const infos = [...this.parts.sessions.openIds].flatMap(id => this.infoOf(id) ?? []);
    for (const id of this.listed.keys()) {
      // Also covers a session that is still open but gives no info any more, such as one that has
      // become a member.
      if (!infos.some(({ sid }) => sid === id)) this.link.unregister(id);
    }
    const before = this.listed;
    this.listed = new Map(infos.map(info => [info.sid, JSON.stringify(info)]));
    for (const info of infos) {
      const known = before.get(info.sid);
      // A session unknown before is registered with a way to read its history later. One whose
      // JSON differs, say `running` going from false to true, gets just an update, and an
      // unchanged one costs no frame.
      if (known === undefined) this.link.register(info, () => this.historyOf(info.sid));
      else if (known !== this.listed.get(info.sid)) this.link.update(info);
    }
  }

  private infoOf(id: string): RemoteSessionInfo | null {
    const { sessions, runs, isMember } = this.parts;
    try {
      if (isMember(id)) return null;
      const { cwd, title = '', model } = sessions.inMemory(id)?.meta ?? sessions.deps.store.meta(id);
      // A failing lookup of the meta lands in the catch and leaves this one session out, instead
      // of stopping the whole sync.
      return { sid: id, cwd, title, model, running: runs.goingIn(id), pid: process.pid };
    } catch {
      return null;
    }
  }

  private async historyOf(id: string): Promise<string[]> {
    return remoteHistory(await this.parts.sessions.deps.store.readInSlices(id));
  }

  private followRun(runId: string, event: RunEvent): void {
    if (event.kind === 'session') {
      this.running.set(runId, event.sessionId);
      this.sync();
      return;
    }
    // Events that come before the run has named its session have nowhere to go and are dropped.
    const id = this.running.get(runId);
    if (id === undefined) return;
    if (event.kind === 'text' || event.kind === 'thinking') this.link.delta(id, event.kind, event.delta);
    else if (event.kind === 'notice') this.link.notice(id, event.text);
    else if (event.kind === 'done') {
      this.running.delete(runId);
      // Has to run before the next line: `refused` tells the phone only while the session is still
      // in `prompted`.
      if (event.refused) this.refused(id, event.error ?? '');
      this.prompted.delete(id);
      this.sync();
    }
  }

  private take({ type, sid, body }: DeviceCommand): void {
    // The link may deliver a command for a session that was closed or unlisted meanwhile, so all
    // three are checked again here.
    if (!this.on || !this.listed.has(sid) || !this.parts.sessions.openIds.has(sid)) return;
    switch (type) {
      case 'prompt.submit': {
        const text = cleanDeviceText(textIn(body, 'text'));
        if (!text) return;
        this.join();
        // An answer is what the session waits for, and a prompt might be meant as one.
        if (this.questions.isAsking(sid)) this.link.notice(sid, remoteNoticeTexts.busyApproval);
        else takeDevicePrompt(this.prompts, sid, text);
        break;
      }
      case 'approval.answer': {
        const answered = this.questions.answerFrom(sid, body);
        // An answer that is late, unknown or not offered ends here, and does not count as taking
        // part.
        if (!answered) return;
        this.join();
        // The card itself stays in `questions` until `toolAnswered` closes it and tells the phones
        // who answered.
        this.parts.approvals.answer(...answered, true);
        break;
      }
      case 'session.interrupt':
        this.join();
        // The page decides what becomes of all that waits, also for the model's service.
        this.parts.deps.emit({ type: 'remote.stop', sessionId: sid });
        this.parts.runs.cancel(sid);
    }
  }

  /**
   * Called only after a command has passed its checks. The flag is never reset, so the guard is
   * emitted once for each `Remote`.
   */
  private join(): void {
    if (this.joined) return;
    this.joined = true;
    this.parts.joined();
    this.parts.deps.emit({ type: 'remote.guard' });
  }

  private readonly prompts: DevicePromptDeps = {
    isShown: id => this.parts.sessions.viewId === id,
    isRunning: id => this.parts.runs.goingIn(id),
    models: id => {
      const { sessions, models } = this.parts;
      const { cwd, model } = sessions.inMemory(id)?.meta ?? sessions.deps.store.meta(id);
      return { model, ids: models.settings(cwd).settings.models.map(offered => offered.id) };
    },
    // Hands the text to the page to be typed there, as with `/compact` or `!ls`, and starts
    // nothing itself.
    type: (sessionId, text) => this.parts.deps.emit({ type: 'remote.input', sessionId, text, view: null }),
    deliver: (id, prompt) => {
      const notice = (text: string) => this.link.notice(id, text);
      const queued = () => {
        this.prompted.delete(id);
        notice(remoteNoticeTexts.queued);
      };
      // Marked before the delivery begins, so that a refusal coming during it still finds the
      // mark. Being queued, failing or the end of a run takes it away again.
      this.prompted.add(id);
      // Nobody awaits the delivery, so a failure is caught here and becomes a notice on the phone.
      this.parts.deliver(id, prompt, 'phone', queued).catch(() => {
        this.prompted.delete(id);
        notice(remoteNoticeTexts.notSent('the session could not be read'));
      });
    },
    notice: (id, text) => this.link.notice(id, text),
  };
}
