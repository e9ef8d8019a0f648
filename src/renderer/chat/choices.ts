import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { OfferedModel } from '../../shared/messages/views.ts';
import { remoteNoticeTexts } from '../../shared/prompt/device-texts.ts';
import { managedPolicyTexts } from '../../shared/settings/managed-policy.ts';
import { SessionSelects } from './composer/selects.ts';
import { modelGoneText, movedText, OfferedModels, renamedText } from './models.ts';
import type { SessionNotices } from './notices.ts';
import type { ChatSessionState } from './session-state.ts';
import type { ChatBase } from './sessions.ts';

export type ChoicesPage = ChatBase & {
  notices: SessionNotices;
  /** Asks whether the user means the mode that asks nothing. */
  confirmYolo: DesktopApi['confirmYolo'];
  /** The user has chosen another model for the shown session. */
  modelChosen(sessionId: string): void;
};

type ModelOfSession = { sessionId: string | null; model: string; service?: string | null };

/** The model and the permission mode of the shown session, and the models there are to choose from. */
export class SessionChoices {
  readonly models = new OfferedModels();
  /** The mode in which new sessions begin. */
  startMode: PermissionMode = 'auto';
  private readonly page: ChoicesPage;
  private readonly selects: SessionSelects;
  /** The last list may lack models of the account. */
  private listIsWhole = true;
  /** The user's own models cannot be read, and nothing runs: one of the others may only have the same name. */
  private ownAreAway = false;
  /** Who answered for the model of a session when it was last shown. */
  private readonly services = new Map<string, { model: string; service: string }>();
  /** Sessions that have another model than the user chose, and in which he has sent nothing since. */
  private readonly unconfirmed = new Set<string>();
  /** What their user has heard on a phone of the model that would answer him there now. */
  private readonly toldPhones = new Map<string, string>();
  /** `before` had that name in the list of then. */
  private wished: { id: string; sessionId: string | null; before: OfferedModel | undefined } | null = null;

  constructor(page: ChoicesPage) {
    this.page = page;
    this.selects = new SessionSelects({
      model: id => this.takeModel(id),
      mode: mode => void this.chooseMode(mode),
    });
  }

  show(state: ChatSessionState): void {
    const { model, mode, yoloBlocked } = state;
    this.selects.showModel(model);
    this.selects.barYolo(yoloBlocked);
    this.selects.showMode(mode);
    this.takeWish();
    // Its model may have gone while the user looked elsewhere: he hears of it before he sends anything.
    if (this.models.available) this.replaceModel();
    this.warm();
  }

  showChosen({ model, mode }: ChatSessionState): void {
    this.selects.showModel(model);
    this.selects.showMode(mode);
  }

  enable(on: boolean): void {
    this.selects.enable(on);
  }

  chooseModel(id: string): void {
    this.selects.showModel(id);
    this.takeModel(id);
  }

  /**
   * Chooses a model that was just added for the shown session, as soon as it is offered and no run goes on there. One
   * that is offered already only has the same name.
   */
  wishModel(id: string): void {
    const { sessionId } = this.page.sessions.shown;
    this.wished = { id, sessionId, before: this.models.find(id) };
  }

  private takeWish(): void {
    const { wished } = this;
    const { sessionId, runId, preview } = this.page.sessions.shown;
    if (!wished || wished.sessionId !== sessionId || runId) return;
    const { id, before } = wished;
    const model = this.models.find(id);
    if (!model || model === before) return;
    this.wished = null;
    // The session does not look for the one before under its new name.
    if (sessionId && !preview) this.services.set(sessionId, { model: id, service: model.service });
    this.chooseModel(id);
  }

  /** Takes a new list of models; a session whose model is gone goes on with another. `replaces` hears of it before. */
  offer(rows: PageOutput<'models.rows'>, replaces: () => void): void {
    const { models } = this;
    const shown = this.page.sessions.shown;
    const { transcript, sessionId } = shown;
    this.startMode = rows.mode;
    if (!sessionId) [shown.mode, shown.yoloBlocked] = [rows.mode, rows.yoloBlocked];
    this.listIsWhole = rows.modelsAway !== true;
    this.ownAreAway = rows.settingsUnreadable !== undefined;
    models.take(rows);
    this.selects.offer(rows.models, shown.model);
    this.selects.barYolo(shown.yoloBlocked);
    replaces();
    this.takeWish();
    this.replaceModel();
    if (rows.notice) transcript.notice(rows.notice);
    for (const error of models.newErrors(rows)) this.page.notices.error(error);
    this.selects.showMode(shown.mode);
    this.warm();
  }

  /** The list may have changed during the run. */
  runEnded(): void {
    this.takeWish();
    this.replaceModel();
  }

  /** A session whose model is gone goes on with another. A run keeps the one it has. */
  private replaceModel(): void {
    const shown = this.page.sessions.shown;
    const { sessionId, preview, runId, model: before, transcript } = shown;
    const keeps = before && (runId || this.accountAway);
    const renamed = keeps || !sessionId ? null : this.renamed(before, this.knownService(shown));
    const selected = keeps ? before : (renamed ?? this.models.after(before));
    this.selects.showModel(selected);
    if (sessionId && !preview && !runId && !renamed) this.tellService(shown, sessionId);
    if (!selected || selected === before) return;
    shown.model = selected;
    if (!sessionId || preview || !before) return;
    if (!renamed) {
      // The session keeps its model until the user sends something: also its next window has to ask him.
      this.unconfirmed.add(sessionId);
      transcript.notice(modelGoneText(before, selected));
      return;
    }
    this.services.set(sessionId, { model: renamed, service: this.serviceOf(renamed)! });
    transcript.notice(renamedText(before, selected));
    this.page.request({ type: 'session.update', sessionId, model: selected });
  }

  /** The user's own model and one of another server may have the same name, and take each other's place. */
  private tellService(state: ChatSessionState, sessionId: string): void {
    const { model, transcript } = state;
    const service = this.serviceOf(model);
    if (!service) return;
    const before = this.knownService(state);
    this.services.set(sessionId, { model, service });
    if (before === null || before === service) return;
    this.unconfirmed.add(sessionId);
    transcript.notice(movedText(model, service));
  }

  /** Who answered for a session's model when it was last shown, or ran. */
  private knownService({ sessionId, model, service = null }: ModelOfSession): string | null {
    const known = this.services.get(sessionId ?? '');
    if (!known) return this.models.serviceNamed(service);
    return known.model === model ? known.service : null;
  }

  /** An account's model has another name as long as one of the user's own takes its place. */
  private renamed(model: string, service: string | null): string | null {
    if (service === null || !this.isGone(model, service)) return null;
    const names = [`oru/${model}`, model.replace(/^oru\//, '')];
    return names.find(name => name !== model && this.serviceOf(name) === service) ?? null;
  }

  /** The user has sent something there, and so has seen what answers him. */
  confirm(sessionId: string): void {
    this.unconfirmed.delete(sessionId);
    this.toldPhones.delete(sessionId);
  }

  /** Nothing runs there by itself until then. */
  isUnconfirmed(sessionId: string): boolean {
    return this.unconfirmed.has(sessionId);
  }

  serviceOf(model: string): string | null {
    return this.ownAreAway ? null : (this.models.find(model)?.service ?? null);
  }

  /** A program of the user's own that serves as the model is started before the first prompt needs it. */
  warm(): void {
    const { sessionId, preview, runId, model, mode } = this.page.sessions.shown;
    const group = this.models.find(model)?.group;
    const isProgram = group === 'claude' || group === 'codex' || group === 'copilot';
    if (sessionId && !preview && !runId && isProgram && this.signedIn) {
      this.page.request({ type: 'model.warm', sessionId, model, mode });
    }
  }

  /** The user begins a message: what answers it is made ready. */
  prepare(): void {
    const { model } = this.page.sessions.shown;
    if (!model) return;
    this.page.request({ type: 'model.preconnect', model });
    this.warm();
  }

  /** What was written for the model of this service would go to another one. */
  isGone(model: string, service: string | null): boolean {
    const now = this.serviceOf(model);
    if (now !== null) return service !== null && now !== service;
    return !!model && this.models.available && !this.accountAway;
  }

  /** The same for a session out of sight. */
  isGoneIn(state: ModelOfSession): boolean {
    return this.isUnconfirmed(state.sessionId ?? '') || this.isGone(state.model, this.knownService(state));
  }

  /**
   * What answers a phone's prompt in such a session. Of a model elsewhere its user has to hear first, by the `notice`;
   * what he sends next goes there.
   */
  forPhone(state: ModelOfSession & { sessionId: string }): { model: string; notice: string | null } {
    const { sessionId, model: before, service: stored = this.knownService(state) } = state;
    const known = this.models.serviceNamed(stored);
    const { sessions, notices } = this.page;
    const isShown = sessions.shown.sessionId === sessionId;
    const model = isShown ? sessions.shown.model : (this.renamed(before, known) ?? this.models.after(before));
    const service = this.serviceOf(model) ?? '';
    const notice = service === known ? null : remoteNoticeTexts.otherModel(model, service);
    if (notice !== null && this.toldPhones.get(sessionId) !== notice) {
      this.toldPhones.set(sessionId, notice);
      return { model, notice };
    }
    this.confirm(sessionId);
    this.services.set(sessionId, { model, service });
    if (!isShown && model !== before) notices.tell(sessionId, modelGoneText(before, model));
    return { model, notice: null };
  }

  private get signedIn(): boolean {
    return (this.page.facts.account.value?.phase ?? 'signedIn') === 'signedIn';
  }

  /** The account's models are not known at the moment, whatever the list says. */
  get accountAway(): boolean {
    return !this.listIsWhole || !this.signedIn || this.page.facts.account.value?.modelsUnreachable === true;
  }

  private async chooseMode(mode: PermissionMode): Promise<void> {
    const state = this.page.sessions.shown;
    if (mode === 'bypassPermissions') {
      // It is not chosen before it is confirmed.
      this.selects.showMode(state.mode);
      if (state.yoloBlocked) {
        state.transcript.notice(managedPolicyTexts.yoloRefused);
        return;
      }
      const answer = await this.page.confirmYolo();
      if (answer === 'cancel' || state.runId || this.page.sessions.shown !== state) return;
      if (answer === 'remember') {
        this.page.request({
          type: 'settings.set',
          cwd: null,
          key: ['bypassPermissionsAccepted'],
          value: true,
        });
      }
    }
    this.takeMode(mode);
  }

  /** What somebody chooses is also what his next session begins with. */
  private takeModel(model: string): void {
    const { shown } = this.page.sessions;
    shown.model = model;
    if (shown.sessionId) this.confirm(shown.sessionId);
    if (model) {
      this.tellEngine({ model });
      this.page.request({ type: 'settings.set', cwd: null, key: ['model'], value: model });
    }
    // The engine knows it by now: what others have asked for may begin at once.
    if (shown.sessionId) this.page.modelChosen(shown.sessionId);
    this.page.sessions.changed();
    this.warm();
  }

  takeMode(mode: PermissionMode): void {
    this.page.sessions.shown.mode = mode;
    this.selects.showMode(mode);
    this.tellEngine({ mode });
    this.page.sessions.changed();
    this.warm();
  }

  /** The engine has taken a session out of its mode while no run went on there. */
  modeChanged({ sessionId, mode, text }: PageOutput<'session.mode'>): void {
    const { sessions, notices } = this.page;
    const state = sessions.byId(sessionId);
    if (state) {
      state.mode = mode;
      if (state === sessions.shown) this.selects.showMode(mode);
      sessions.changed(state);
    }
    notices.tell(sessionId, text);
  }

  private tellEngine(choice: { model: string } | { mode: PermissionMode }): void {
    const { sessionId, preview } = this.page.sessions.shown;
    if (sessionId && !preview) this.page.request({ type: 'session.update', sessionId, ...choice });
  }
}
