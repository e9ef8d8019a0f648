/*
 * Draws the form that adds a provider and leads it through two steps: the address is probed first,
 * then a model is added. The form object holds the preset, the running probe and its result, while
 * typed text lives in the tab's drafts under fixed ids, so the element can be rebuilt at any time.
 * Sending probes as long as `found` is null and adds once it is set. The answer enters through
 * `takeProbe`, and a change to anything but the model discards it.
 */
import { normalizeBaseUrl } from '../../../shared/addresses.ts';
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { ProbedModel } from '../../../shared/messages/views.ts';
import { makeElement } from '../../dom/elements.ts';
import { makeSelect } from '../controls/select.ts';
import { probedModelText } from './model-texts.ts';
import type { ModelsTab } from './models-tab.ts';
import { labelled, newForm, type OpenForm, tabForm } from './tab-form.ts';

export type ProviderForm = OpenForm & {
  preset: string;
  probeId: string | null;
  /** The models of the address. Another address or another key has to be asked anew. */
  found: ProbedModel[] | null;
  /** Where the key comes from when none is typed, as the form shows it. */
  keySource: string | null;
};

const id = 'provider';
const addressId = `${id}-address`;
const keyId = `${id}-key`;
const modelId = `${id}-model`;
export const addProviderId = `${id}-add`;

/**
 * Counts for the whole page and not for one form, so a form opened later never shares a probe id
 * with an earlier one.
 */
let probes = 0;

export function openProviderForm(tab: ModelsTab): void {
  // If the view lists no presets, the fallback name matches none either: the address then starts
  // empty and no key is asked for.
  const preset = tab.view.presets[0]?.name ?? 'anthropic';
  const form = { ...newForm(id), preset, probeId: null, found: null, keySource: null };
  tab.open('provider', form, `${id}-kind`);
}

/** Whatever is drawn anew around a field in use, its form stays: what it does goes by the state of the moment. */
export function providerForm(tab: ModelsTab, form: ProviderForm): HTMLElement {
  const { drafts } = tab;
  const preset = () => tab.view.presets.find(({ name }) => name === form.preset);
  // Until something is typed, the usual address of the preset counts as the address.
  const address = () => drafts.textOf(addressId, preset()?.defaultUrl ?? '');
  // A key of blanks only becomes null, the same as none typed.
  const key = () => drafts.textOf(keyId).trim() || null;
  const keySource = () => {
    if (!preset()?.needsKey || key() !== null) return null;
    // Both sides are normalized, so two spellings with the same normal form count as one address.
    const wanted = normalizeBaseUrl(address());
    const known = tab.view.groups.find(({ baseUrl }) => normalizeBaseUrl(baseUrl) === wanted);
    // Also when the models there need none: this one does.
    return known && !known.keyLabel.includes('없음') ? known.keyLabel : null;
  };
  // Remembers what this drawing shows, for the input listener below to compare with.
  form.keySource = keySource();

  const kinds = makeSelect(
    tab.view.presets.map(({ name, label }) => ({ value: name, label })),
    form.preset,
  );
  kinds.id = `${id}-kind`;
  kinds.addEventListener('change', () => {
    // Dropping `probeId` also makes `takeProbe` ignore an answer that is still on its way.
    Object.assign(form, { ...newForm(id), preset: kinds.value, probeId: null, found: null });
    // A key typed for one provider must not go to another, whose form may not even show that there is one.
    for (const typed of [addressId, modelId, keyId]) drafts.forget(typed);
    tab.draw();
  });
  const field = drafts.field(addressId, 'base_url (http:// 또는 https://)', address());
  field.maxLength = 2_047;
  const content = [labelled('종류', kinds), labelled('base_url', field)];
  // Without a usual address, or without a key, the server is the user's own: its address may be a known one.
  if (!preset()?.defaultUrl || !preset()?.needsKey) offerAddresses(tab, field);
  if (form.keySource !== null) {
    content.push(makeElement('p', 'muted', `이 주소의 키를 씁니다 (${form.keySource}).`));
  } else if (preset()?.needsKey) content.push(labelled('API 키', drafts.keyField(keyId, 'API 키')));
  if (form.found) content.push(modelField(tab, form.preset, form.found));

  // The form takes the new id before the request goes out, so the answer can be matched. The focus
  // goes to cancel because the send button is disabled while the form waits.
  const probe = () => {
    probes += 1;
    const probeId = `probe_${probes}`;
    Object.assign(form, { probeId, waitsFor: `${address()} 확인 중…`, problem: null });
    tab.request({ type: 'provider.probe', probeId, preset: form.preset, baseUrl: address(), key: key() });
    tab.draw(`${id}-cancel`);
  };
  // An untouched list counts as its first model. With no models found and nothing typed, the id is
  // empty and the form asks for one.
  const add = (found: ProbedModel[]) => {
    const chosen = drafts.textOf(modelId, found[0]?.id).trim();
    if (!chosen) {
      form.problem = '모델을 고르거나 id를 넣으세요.';
      tab.draw(modelId);
      return;
    }
    // An id typed by hand matches no found model and is sent with `found: null`.
    const model = found.find(each => each.id === chosen) ?? null;
    const about = { preset: form.preset, baseUrl: address(), key: key(), id: chosen, found: model };
    tab.send('provider', { op: 'add', ...about }, `${chosen} 추가 중…`, addProviderId);
  };
  const element = tabForm({
    form,
    heading: 'provider 추가',
    content,
    button: form.found ? '추가' : '확인',
    send: () => (form.found ? add(form.found) : probe()),
    cancel: () => tab.close('provider', addProviderId),
  });
  // Input events bubble, so one listener serves all fields. The model is exempt, since choosing
  // one must not discard the list it is chosen from.
  element.addEventListener('input', ({ target }) => {
    if ((target as Element).id === modelId) return;
    // A result and a running probe are both outdated by a change. With neither, typing redraws
    // only when the key source differs, as when the address becomes a known one and the note
    // replaces the key field.
    const isOld = form.found !== null || form.probeId !== null;
    if (isOld) Object.assign(form, { found: null, probeId: null, waitsFor: null });
    if (isOld || keySource() !== form.keySource) tab.draw();
  });
  return element;
}

/**
 * Only the probe that the open form waits for is taken; a closed form or a newer probe lets the
 * answer fall.
 */
export function takeProbe(tab: ModelsTab, { probeId, models, error }: PageOutput<'provider.probed'>): void {
  const form = tab.forms.provider;
  if (form?.probeId !== probeId) return;
  // Success without models gives an empty list, which leads on to a free text field. An error
  // leaves null, so the next send probes again.
  const found = error === null ? (models ?? []) : null;
  Object.assign(form, { probeId: null, waitsFor: null, problem: error, found });
  // A model chosen from an earlier list must not count as the choice from this one.
  tab.drafts.forget(modelId);
  tab.draw(found ? modelId : `${id}-send`);
}

/**
 * Three found models give a list labelled '모델 (3개)'; none gives a text field for the id.
 */
function modelField({ drafts }: ModelsTab, preset: string, found: ProbedModel[]): HTMLElement {
  if (found.length > 0) {
    const options = found.map(model => ({ value: model.id, label: probedModelText(model) }));
    return labelled(`모델 (${found.length}개)`, drafts.select(modelId, options, found[0]!.id));
  }
  const field = drafts.field(modelId, preset === 'anthropic' ? '예: claude-sonnet-4-5' : '모델 id');
  field.maxLength = 255;
  return labelled('모델 id', field);
}

/**
 * The field must already stand in its label, because `before` does nothing for an element without
 * a parent.
 */
function offerAddresses({ view }: ModelsTab, field: HTMLInputElement): void {
  const known = makeElement('datalist');
  known.id = `${id}-addresses`;
  // Several groups may share an address; the set offers it once.
  for (const address of new Set(view.groups.map(({ baseUrl }) => baseUrl))) known.append(new Option(address));
  field.setAttribute('list', known.id);
  field.before(known);
}
