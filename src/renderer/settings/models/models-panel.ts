/*
 * Shows the models that can be chosen and runs the edits made in this panel. The `tab` object is
 * what the row, address and provider forms work with: open forms, drafts, drawing, sending. Edits
 * wait in `changes`, and only the first is at the engine; a `modelsTab.view` output that answers
 * it removes it, runs its `done`, sends the next and draws with the focus that `done` chose. Each
 * draw builds the content anew from the last view, so ids, not elements, carry the focus across.
 */
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import { isValidModelsEdit, type ModelsEdit } from '../../../shared/messages/page-requests.ts';
import type { ModelAddressGroup, ModelsTabView } from '../../../shared/messages/views.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { showPath } from '../../dom/paths.ts';
import { cardOf } from '../controls/card.ts';
import { Drafts } from '../controls/drafts.ts';
import { type PanelPage, panelDrawer, type SettingsPanel } from '../panel.ts';
import { addressButton, addressForm } from './address-forms.ts';
import { modelItem, modelRow } from './model-row.ts';
import { accountModelText } from './model-texts.ts';
import type { ModelsTab, OpenForms } from './models-tab.ts';
import { programCards } from './program-cards.ts';
import { addProviderId, openProviderForm, providerForm, takeProbe } from './provider-form.ts';

/** The model of the conversation in sight. */
export type ChosenModel = {
  current(): string | null;
  /** Takes also one that the chat has not heard of yet. */
  choose(id: string): void;
};

/** `done` hears why it failed, or null, and gives the id of the control at which the user goes on. */
type Change = { edit: ModelsEdit; done(problem: string | null): string | null };

export type ModelsPage = Pick<PanelPage, 'oru'> & { model: ChosenModel };

/** Every model that can be chosen and where it comes from; and the providers of the user's own. */
export function modelsPanel(element: HTMLElement, { oru, model }: ModelsPage): SettingsPanel {
  const { request } = oru.engine;
  /** Sent one after the other: only so is it known which of them an answer is for. */
  const changes: Change[] = [];
  let view: ModelsTabView | null = null;
  // Said above the whole table, for a failure that no open form shows.
  let problem: string | null = null;
  let notice: string | null = null;
  // Id of the control the next draw should focus; used once, then cleared.
  let goTo: string | null = null;

  const redraw = panelDrawer(element, '모델 표를 불러오는 중입니다…', () => {
    // Once all of it is there. Whoever writes somewhere stays there.
    queueMicrotask(() => {
      const focus = goTo;
      goTo = null;
      if (focus && !document.activeElement?.matches('textarea, input'))
        document.getElementById(focus)?.focus();
    });
    return content();
  });

  const sendNext = () => {
    // Only looked at, not taken out: it stays first until its answer comes, which keeps `change`
    // from sending a second one.
    const [next] = changes;
    if (next) request({ type: 'modelsTab.edit', edit: next.edit, selected: model.current() });
  };
  const change = (edit: ModelsEdit, done: Change['done']) => {
    // Nobody would answer it, and the next ones would wait for that.
    if (!isValidModelsEdit(edit)) {
      // `done` runs at once, before `change` returns, so in `send` the problem is already on the
      // form when it draws.
      done('저장할 수 없는 값입니다. 고친 뒤 다시 저장하세요.');
      return;
    }
    changes.push({ edit, done });
    if (changes.length === 1) sendNext();
  };

  const shut = (place: keyof OpenForms) => {
    const form = tab.forms[place];
    if (form) tab.drafts.forget(form.id);
    tab.forms[place] = null;
  };

  const tab: ModelsTab = {
    // A getter, so that the latest view is read each time; it must not be read before the first
    // one has come.
    get view() {
      return view!;
    },
    forms: { provider: null, address: null, model: null },
    drafts: new Drafts(),
    request,
    draw(focus) {
      goTo = focus ?? null;
      redraw();
    },
    open(place, form, focus) {
      // One form for each place: opening another discards the first and its draft.
      shut(place);
      tab.forms[place] = form;
      tab.draw(focus);
    },
    close(place, focus) {
      shut(place);
      tab.draw(focus);
    },
    send(place, edit, waitsFor, focus) {
      const form = tab.forms[place]!;
      // The old problem goes and the form waits. It stays open until the answer, so that a refusal
      // can be shown on it.
      Object.assign(form, { waitsFor, problem: null });
      change(edit, failure => {
        if (failure === null && edit.op === 'add') model.choose(edit.id);
        // The form was closed or replaced while waiting, so a failure is told above the table and
        // no new focus is asked for.
        if (tab.forms[place] !== form) {
          problem = failure;
          return null;
        }
        if (failure === null) {
          shut(place);
          return focus;
        }
        Object.assign(form, { waitsFor: null, problem: failure });
        // The form stays, with the focus on its send button for another try.
        return `${form.id}-send`;
      });
      tab.draw(`${form.id}-cancel`);
    },
    remove(id, focus) {
      change({ op: 'remove', id }, failure => {
        problem = failure;
        // Whether the row went or not, the focus goes to its neighbour's edit button, or to the
        // add button when it had none.
        return focus ?? addProviderId;
      });
    },
    isChosen: id => id === model.current(),
  };

  /** What was said of the last change is old once there is another. */
  const askProgram: typeof request = asked => {
    problem = null;
    notice = null;
    request(asked);
  };

  const refresh = () => request({ type: 'modelsTab.get', selected: model.current() });

  const content = (): HTMLElement[] => {
    const { account, accountName, signIn, groups, problems, file } = tab.view;
    // The account decides how much is shown: signed out only a line of text, in an organisation
    // only its models, otherwise the user's own table too.
    if (account === 'signedOut') {
      const text = 'oru에 먼저 로그인하세요. 다른 provider는 로그인한 뒤 추가할 수 있습니다.';
      return [makeElement('p', '', text)];
    }
    const accountModels = [
      makeElement('h3', '', 'oru 모델 (로그인)'),
      signIn.length === 0
        ? makeElement('p', 'muted', '없음')
        : cardOf(signIn.map(each => modelItem(tab, each.id, accountModelText(each)))),
    ];
    if (account === 'organization') {
      const text = `조직 설정(${accountName ?? '조직'})을 사용 중입니다. 모델은 조직이 정하며, 모델 메뉴에서 허용된 모델 사이에서 바꿀 수 있습니다.`;
      return [makeElement('p', '', text), ...accountModels];
    }
    const heading = makeElement('h3', '', '내 모델 ');
    const place = makeElement('span', 'path');
    showPath(place, `(${file})`);
    place.title = file;
    heading.append(place);
    const empty = makeElement('p', 'muted', '없음. provider 추가…로 더하세요.');
    return [
      addLine(tab),
      ...(tab.forms.provider ? [providerForm(tab, tab.forms.provider)] : []),
      ...(problem === null ? [] : [makeElement('p', 'error-line in-sight', problem)]),
      ...(notice === null ? [] : [makeElement('p', 'muted in-sight', notice)]),
      ...problems.map(text => makeElement('p', 'problem-line', `⚠ 쓰지 않은 행: ${text}`)),
      heading,
      ...(groups.length === 0 ? [empty] : groups.map(group => addressCard(tab, group))),
      ...accountModels,
      ...programCards(tab.view, model.current(), askProgram),
    ];
  };

  /** An add has succeeded only when its model is there. */
  const isAnswer = ({ edit }: Change, error: string | null) =>
    error !== null ||
    edit.op !== 'add' ||
    tab.view.groups.some(({ rows }) => rows.some(({ id }) => id === edit.id));

  const takeView = (output: PageOutput<'modelsTab.view'>) => {
    view = output.view;
    // Whoever only looks is told neither.
    if (output.error === null && output.notice === null) return redraw();
    const [change] = changes;
    notice = output.notice;
    problem = output.error;
    // An add with only a notice and no such model in the view yet keeps its place, and the queue
    // waits on.
    if (!change || !isAnswer(change, output.error)) return redraw();
    changes.shift();
    // Cleared first, since `done` puts the failure where it belongs: on its form or back here.
    problem = null;
    const focus = change.done(output.error);
    // After `done`, as that may choose another model and the request carries the current one.
    sendNext();
    tab.draw(focus ?? undefined);
  };

  return {
    refresh,
    onOutput(output) {
      if (output.type === 'modelsTab.view') takeView(output);
      else if (output.type === 'provider.probed') takeProbe(tab, output);
      else if (output.type === 'models.rows' && view && element.checkVisibility()) refresh();
    },
  };
}

function addLine(tab: ModelsTab): HTMLElement {
  const line = makeElement('div', 'line');
  const text = 'oru 모델과 함께 쓸 provider를 더합니다. 키는 Windows 자격 증명 관리자에 저장합니다.';
  const add = makeButton('plain apart', 'provider 추가…', () => openProviderForm(tab));
  add.id = addProviderId;
  add.disabled = tab.forms.provider !== null;
  line.append(makeElement('p', 'muted', text), add);
  return line;
}

/** The models of one address, which share its key. */
function addressCard(tab: ModelsTab, group: ModelAddressGroup): HTMLElement {
  const { baseUrl, protocol, keyLabel, rows } = group;
  const header = makeElement('header', 'item');
  const line = makeElement('div', 'line');
  line.append(addressButton(tab, group, 'key'), addressButton(tab, group, 'env'));
  header.append(makeElement('p', '', `${baseUrl} (${protocol}) · 키: ${keyLabel}`), line);
  const form = addressForm(tab, group);
  // Gives each row the id whose button gets the focus after a removal: in rows a, b, c that is b,
  // c and b, and a single row has none.
  const items = rows.flatMap((row, at) => modelRow(tab, row, (rows[at + 1] ?? rows[at - 1])?.id));
  return cardOf([header, ...(form ? [form] : []), ...items]);
}
