/*
 * Carries out what the page asks of the models tab: showing it, editing the table and its keys,
 * and probing a provider. An edit passes the account check, then the handler for its op, which
 * returns a notice or throws; either way a fresh view goes out with the text, and `changed` is
 * called after it. The table is read from the settings file at each use, so the only state held
 * here is the selection last asked for.
 */
import { messageOf } from '../../../shared/errors.ts';
import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import type { ModelProtocol } from '../../../shared/messages/fields.ts';
import type { ModelsEdit, PageRequest } from '../../../shared/messages/page-requests.ts';
import type { ProbedModel } from '../../../shared/messages/views.ts';
import type { Answers } from '../../answers.ts';
import type { SecretStore } from '../../deps.ts';
import { savingProblem } from '../../settings/saving.ts';
import type { CodingPrograms } from '../programs/switches/coding-programs.ts';
import { protocols } from '../protocols/protocols.ts';
import { credentialName, isEnvVarName, variableGoesFirst, variableInUse } from '../table/api-keys.ts';
import {
  isAtAddress,
  isHttpAddress,
  type ModelRow,
  modelBaseUrl,
  normalizeBaseUrl,
} from '../table/model-row.ts';
import {
  deleteModelRow,
  listModelRows,
  replaceModelRow,
  setRowsEnvKey,
  upsertModelRow,
} from '../table/model-table.ts';
import { probeModelList } from '../table/probe.ts';
import { type ProviderPreset, providerPresets, rowFromProbe } from '../table/provider-presets.ts';
import type { ModelCatalog } from './model-catalog.ts';
import { type KeySources, modelsTabView } from './models-tab-view.ts';

export type ModelsTabDeps = KeySources & { emit: (output: EngineOutput) => void };

type EditOf<O extends ModelsEdit['op']> = Extract<ModelsEdit, { op: O }>;
/**
 * Ties each op to a handler for just its own fields, so a new op in ModelsEdit does not compile
 * until it has one.
 */
type Edits = { [O in ModelsEdit['op']]: (edit: EditOf<O>) => string | Promise<string> };

/** The key of an address is stored under its name. */
const maxKeyName = 400;

/** What users do with their own model table and its keys. Every failure is a text for them to read. */
export class ModelsTab {
  private readonly deps: ModelsTabDeps;
  private readonly models: ModelCatalog;
  private readonly changed: () => void;

  private readonly programs: CodingPrograms;
  /** Null until the page has asked for the tab. */
  private asked: { selected: string | null } | null = null;

  /** `changed` hears of every edit, once the page has its answer. */
  constructor(deps: ModelsTabDeps, models: ModelCatalog, programs: CodingPrograms, changed: () => void) {
    this.deps = deps;
    this.models = models;
    this.programs = programs;
    this.changed = changed;
  }

  select(selected: string | null): void {
    // Kept so that tell and redraw can send the view again without a request from the page.
    this.asked = { selected };
  }

  tell(error: string | null, notice: string | null): Promise<void> {
    return this.send(this.asked?.selected ?? null, error, notice);
  }

  /** For who has the tab open: something in it has changed. */
  redraw(): void {
    if (this.asked) void this.tell(null, null);
  }

  readonly answers: Answers<`modelsTab.${'get' | 'edit'}` | 'provider.probe'> = {
    'modelsTab.get': ({ selected }) => {
      this.select(selected);
      void this.tell(null, null);
    },
    'modelsTab.edit': async ({ edit, selected }) => {
      this.select(selected);
      let error: string | null = null;
      let notice: string | null = null;
      try {
        // Stands inside the try so that a refusal reaches the page as an error beside the view,
        // like any other failure.
        this.checkAccount();
        // The compiler cannot see that the handler picked by edit.op fits this edit, hence the
        // cast. It holds because both come from the same op.
        notice = await (this.edits[edit.op] as (edit: ModelsEdit) => string | Promise<string>)(edit);
      } catch (problem) {
        error = messageOf(problem);
      }
      // Built after the handler has finished, so the view shows what was saved, or after a failure
      // what still stands.
      await this.send(selected, error, notice);
      this.changed();
      // Only now: what is found is news, and the page asks for the tab again.
      if (notice !== null && (edit.op === 'add' || edit.op === 'replace')) this.models.detectWindow(edit.id);
    },
    'provider.probe': async request => {
      const { probeId } = request;
      // Both outcomes become a value, so each probe is answered under its own probeId and the page
      // does not wait for one that failed.
      const found = await this.probePreset(request).then(
        models => ({ models, error: null }),
        problem => ({ models: null, error: messageOf(problem) }),
      );
      this.deps.emit({ type: 'provider.probed', probeId, ...found });
    },
  };

  /** Each gives the notice of its success. */
  private readonly edits: Edits = {
    // The preset and the address are checked before the first write, so an unknown kind or a bad
    // address leaves store and table alone.
    add: async ({ preset: name, baseUrl, key, id: given, found }) => {
      const preset = presetNamed(name);
      const address = httpAddress(baseUrl);
      const id = given.trim();
      // Null means that no key was typed: a key already stored for the address stays and goes on
      // serving it.
      if (key !== null) await this.keyStore.set(credentialName(address), key.trim());
      const row = rowFromProbe(id, preset, address, found, this.rows);
      // Has to be read before the save, because `rows` reads the file anew and would then give the
      // new row.
      const before = this.rows.find(known => known.id === id);
      // What else stands in the row of another server may be a key, and that is not for this one.
      const isSame = before && isAtAddress(before, address);
      // For an id that is new, isSame is undefined and replaceModelRow runs, so that function must
      // add a row as well as swap one.
      save(() => (isSame ? upsertModelRow : replaceModelRow)(this.file, row));
      this.models.forgetWindow(id);
      const replaced =
        before && !isSame ? `. ${modelBaseUrl(before)}에 있는 같은 이름의 모델을 대신합니다` : '';
      return `모델을 추가했습니다: ${id}${replaced}${key === null ? '' : this.variableNote(address, true)}`;
    },
    replace: ({ id, contextWindow, autoCompactTokens, vision, pricing }) => {
      const row = this.rows.find(known => known.id === id);
      if (!row) throw new Error(`모델 표에 없습니다: ${id}`);
      // Starts from the whole row so that address, key and variable survive. Null from the page
      // turns into undefined, which clears the value. A price of in 0 and out 2 is kept, one of 0
      // and 0 is dropped.
      const changed = {
        ...row,
        contextWindow: contextWindow ?? undefined,
        autoCompactTokens: autoCompactTokens ?? undefined,
        vision: vision ?? undefined,
        pricing: pricing?.in || pricing?.out ? pricing : undefined,
      };
      save(() => replaceModelRow(this.file, changed));
      this.models.forgetWindow(id);
      return `모델을 고쳤습니다: ${id}`;
    },
    remove: ({ id }) => {
      save(() => deleteModelRow(this.file, id));
      this.models.forgetWindow(id);
      return `모델 표에서 지웠습니다: ${id}`;
    },
    key: async ({ baseUrl, protocol, key }) => {
      const { keyStore } = this;
      if (key === null) {
        await keyStore.set(credentialName(baseUrl), null);
        return `${baseUrl}의 저장된 키를 지웠습니다${this.variableNote(baseUrl, false)}.`;
      }
      // The key is tried at its server first. If that throws, the line below is not reached and
      // the key stored before stays in use.
      await this.probe(protocol, baseUrl, key.trim());
      await keyStore.set(credentialName(baseUrl), key.trim());
      return `${baseUrl}의 키를 확인하고 자격 증명 관리자에 저장했습니다${this.variableNote(baseUrl, true)}.`;
    },
    env: async ({ baseUrl, name }) => {
      // Null passes: it stands for the default name and not for a missing one.
      if (name !== null && !isEnvVarName(name)) {
        throw new Error(`환경 변수 이름이 맞지 않습니다: ${name} (대문자, 예: MY_API_KEY)`);
      }
      save(() => setRowsEnvKey(this.file, baseUrl, name));
      // Comes after the save, since the note depends on the rows as they now stand.
      const note = await this.ownKeyNote(baseUrl);
      return name === null
        ? `${baseUrl}의 키 환경 변수를 기본 이름으로 돌렸습니다${note}.`
        : `${baseUrl}의 키 환경 변수를 정했습니다: ${name}${note}`;
    },
  };

  /** For who has named the variable of an address: a key of his own may go before it. */
  private async ownKeyNote(address: string): Promise<string> {
    const stored = await this.deps.secrets?.get(credentialName(address)).catch(() => null);
    // A stored key or one in the row is used first, unless variableGoesFirst turns the order round
    // for this row. One such row at the address is enough for the note.
    const goesFirst = (row: ModelRow) => (stored || row.key) && !variableGoesFirst(row);
    if (!this.rows.some(row => isAtAddress(row, address) && goesFirst(row))) return '';
    const place = stored ? '자격 증명 관리자' : '설정 파일';
    return `. 이 주소에서는 ${place}의 키를 먼저 씁니다. 환경 변수의 키를 쓰려면 저장된 키를 지우세요`;
  }

  /** For who has saved or removed the key of an address: its models may have another one from a variable. */
  private variableNote(address: string, stored: boolean): string {
    const { env = process.env } = this.deps;
    // Rows that use no variable drop out through the empty array. Two rows that share a variable
    // name it once in the text.
    const names = this.rows
      .filter(row => isAtAddress(row, address))
      .flatMap(row => variableInUse(row, env, stored) ?? []);
    if (names.length === 0) return '';
    const used = [...new Set(names)].join(', ');
    return `. 지금은 환경 변수 ${used}의 키를 씁니다. 바꾸려면 "환경 변수…"에 다른 이름을 넣으세요`;
  }

  private async send(selected: string | null, error: string | null, notice: string | null): Promise<void> {
    const view = await modelsTabView(this.models, selected, this.deps, this.programs.view);
    this.deps.emit({ type: 'modelsTab.view', view, error, notice });
  }

  /** The models of an address that may not be in the table yet. Nothing is kept. */
  private async probePreset({
    preset: name,
    baseUrl,
    key: given,
  }: PageRequest<'provider.probe'>): Promise<ProbedModel[]> {
    // Preset, account and address are all settled before any request goes out.
    const preset = presetNamed(name);
    this.checkAccount();
    const address = httpAddress(baseUrl);
    // A typed ' right ' is sent as 'right'. Blanks alone trim to an empty text and fall back to
    // the key that the catalog finds for the address.
    const key = given?.trim() || (await this.models.keyForAddress(preset, address));
    if (preset.needsKey && !key) throw new Error('키가 비어 있습니다. 키를 넣으세요.');
    const found = await this.probe(preset.protocol, address, key);
    // An empty list is an answer for some protocols; for the others it is taken as the sign of a
    // wrong address.
    if (found.length === 0 && !protocols[preset.protocol].listMayBeEmpty) {
      throw new Error('엔드포인트가 모델을 돌려주지 않았습니다. base_url을 확인하세요.');
    }
    return found;
  }

  /**
   * Shared by the probe request and the saving of a key. Whatever goes wrong gets the same opening
   * words, with the cause behind them.
   */
  private async probe(protocol: ModelProtocol, address: string, key: string | null): Promise<ProbedModel[]> {
    try {
      return await probeModelList(protocol, address, key, this.models.fetcher);
    } catch (error) {
      throw new Error(`엔드포인트 확인에 실패해 키를 저장하지 않았습니다: ${messageOf(error)}`);
    }
  }

  /**
   * Throws only when it is read: adding a model without a key works where there is no store, while
   * the key edit fails at once, before its probe.
   */
  private get keyStore(): SecretStore {
    const { secrets } = this.deps;
    if (!secrets) throw new Error('키를 저장할 곳이 없습니다');
    return secrets;
  }

  private checkAccount(): void {
    if (!this.models.personal) throw new Error('개인 계정으로 로그인해야 provider를 추가할 수 있습니다');
  }

  private get file(): string {
    return this.models.folders.userFile;
  }

  /**
   * Each use reads the file again. Hold the result in a variable where the state before a write is
   * needed.
   */
  private get rows(): ModelRow[] {
    return listModelRows(this.file).rows;
  }
}

/**
 * Turns the problem text into an exception, so a handler stops here and neither forgets a detected
 * window nor reports success.
 */
function save(write: () => void): void {
  const problem = savingProblem(write);
  if (problem) throw new Error(problem);
}

function presetNamed(name: string): ProviderPreset {
  const preset = providerPresets.find(known => known.name === name);
  if (!preset) throw new Error(`알 수 없는 종류입니다: ${name}`);
  return preset;
}

/**
 * Gives back the trimmed address as typed; the normalized form serves only to measure the length.
 */
function httpAddress(given: string): string {
  const address = given.trim();
  if (!isHttpAddress(address)) throw new Error('base_url은 http:// 또는 https://로 시작해야 합니다.');
  if (normalizeBaseUrl(address).length > maxKeyName) {
    throw new Error(`base_url이 너무 깁니다. 키를 저장하려면 ${maxKeyName}자 이내여야 합니다.`);
  }
  return address;
}
