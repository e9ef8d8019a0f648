import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import type { AccountModels } from '../../../shared/messages/host-records.ts';
import type { Answers } from '../../answers.ts';
import type { SettingChange } from '../../settings/answers.ts';
import { pickModel } from '../../settings/engine-settings.ts';
import { PreconnectGate, preconnect, reaches } from '../http/preconnect.ts';
import type { ModelCatalog } from './model-catalog.ts';
import { modelsView } from './models-view.ts';

export type ModelListDeps = {
  dataDir: string;
  appVersion: string;
  emit: (output: EngineOutput) => void;
  modelFetch?: typeof fetch;
  /** The user's settings file can be read now, and never could before. The list is sent next. */
  settingsMended: () => void;
};

const lookAgainMs = 1_000;

/** The list of models as the page shows it. */
export class ModelList {
  private readonly deps: ModelListDeps;
  private readonly models: ModelCatalog;
  private readonly preconnects = new PreconnectGate();
  private readonly asking = new Set<string | null>();
  /** Told once, with the next list. */
  private notice: string | null = null;
  private again: NodeJS.Timeout | undefined;

  constructor(deps: ModelListDeps, models: ModelCatalog) {
    this.deps = deps;
    this.models = models;
  }

  send = (): void => {
    const read = this.models.settings(null);
    const view = modelsView(read, this.deps.dataDir, this.notice);
    this.models.noteShown(view.models);
    this.deps.emit(view);
    this.notice = null;
    if (read.settings.unread !== null) this.awaitSettings();
  };

  /** Whoever mends the settings file has at once what stands in it. */
  private awaitSettings(): void {
    clearTimeout(this.again);
    this.again = setTimeout(() => {
      if (this.models.settings(null).settings.unread !== null) return this.awaitSettings();
      this.deps.settingsMended();
      this.send();
    }, lookAgainMs).unref();
  }

  close(): void {
    clearTimeout(this.again);
  }

  setAccount(account: AccountModels): void {
    this.notice = this.models.setAccount(account) ?? this.notice;
  }

  settingChanged = ({ key, value }: SettingChange): void => {
    this.send();
    if (key.join('.') === 'model' && typeof value === 'string') this.models.detectWindow(value);
  };

  readonly answers: Answers<'models.list' | `model.${'preconnect' | 'reach'}`> = {
    'models.list': () => this.send(),
    'model.preconnect': ({ model: id }) => {
      const model = this.models.settings(null).settings.models.find(listed => listed.id === id);
      if (model) void preconnect(model, this.preconnects, this.userAgent);
    },
    'model.reach': async ({ model }) => {
      if (this.asking.has(model)) return;
      this.asking.add(model);
      try {
        if (await this.reaches(model)) this.deps.emit({ type: 'model.reached', model });
      } finally {
        this.asking.delete(model);
      }
    },
  };

  /** Whether the server answers that a run with this model would need. */
  async reaches(id: string | null): Promise<boolean> {
    const model = pickModel(this.models.settings(null).settings, id);
    // What was written for one that is gone is not for another.
    if (id && model?.id !== id) return false;
    return model !== null && reaches(model, this.userAgent, this.deps.modelFetch);
  }

  private get userAgent(): string {
    return `oru-windows/${this.deps.appVersion}`;
  }
}
