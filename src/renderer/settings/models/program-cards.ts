/*
 * Builds the elements for the coding programs from the view alone and keeps no state of its own.
 * Each kind of program is first turned into one common description, which a single function lays
 * out as heading, switch, details and buttons. The controls change nothing by themselves: each
 * sends a request through `ask`, together with the selected id, and what is shown changes only
 * when the cards are built again from another view.
 */
import type { PageRequest } from '../../../shared/messages/page-requests.ts';
import type { ClaudeWrapperView, ModelsTabView, WrapperView } from '../../../shared/messages/views.ts';
import { catalogText } from '../../../shared/texts/catalogue.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { cardOf, itemOf } from '../controls/card.ts';
import { settingSwitch } from '../controls/setting-field.ts';
import { settingList } from '../folder-panel.ts';

type Ask = (request: PageRequest) => void;

const gate = 'oru 도구만 쓰고, 실행은 oru 권한 확인을 거칩니다.';
const refreshText = '모델 목록 다시 받기';

/** The coding programs of this computer: a switch for each, what is wrong with it, and its models. */
export function programCards(
  { claude, wrappers }: ModelsTabView,
  selected: string | null,
  ask: Ask,
): HTMLElement[] {
  // Each program gives a flat run of elements, so the runs are spread into one list. A view
  // without claude simply starts with the wrappers.
  return [
    ...(claude ? claudeCard(claude, selected, ask) : []),
    ...wrappers.flatMap(wrapper => wrapperCard(wrapper, selected, ask)),
  ];
}

type ProgramCard = {
  id: string;
  heading: string;
  label: string;
  help: string;
  /** What is said while it is looked at. */
  looking: string;
  found: string[];
  rows: HTMLElement[];
  buttons: HTMLButtonElement[];
  set: (on: boolean) => void;
};

/**
 * State comes from the view, wording and actions from the description. The elements are returned
 * side by side without a container, and the details and the line of buttons are left out when
 * empty.
 */
function programCard(
  { on, loading, problem }: ClaudeWrapperView | WrapperView,
  { id, heading, label, help, looking, found, rows, buttons, set }: ProgramCard,
): HTMLElement[] {
  const control = settingSwitch(on, set);
  control.id = id;
  control.classList.add('switch');
  // `actionButton` goes by the same flag, so neither the switch nor a button can send a second
  // request while the program is being looked at.
  control.disabled = loading;
  const name = makeElement('label', '', label);
  name.htmlFor = id;
  const line = makeElement('div', 'setting');
  line.append(control, name, makeElement('p', 'muted', help));
  if (loading) line.append(makeElement('p', 'muted', looking));
  if (problem !== null) line.append(makeElement('p', 'problem-line', `⚠ ${problem}`));
  const actions = makeElement('div', 'line');
  actions.append(...buttons);
  const details = [...found.map(text => itemOf(makeElement('p', 'muted', text))), ...rows];
  return [
    makeElement('h3', '', heading),
    settingList(line),
    ...(details.length > 0 ? [cardOf(details)] : []),
    ...(buttons.length > 0 ? [actions] : []),
  ];
}

const modelLine = (id: string, about = '') => {
  const item = itemOf(makeElement('p', '', id));
  // An empty `about` adds no second line.
  if (about) item.append(makeElement('p', 'muted', about));
  return item;
};

function actionButton(id: string, text: string, loading: boolean, action: () => void): HTMLButtonElement {
  const button = makeButton('plain', text, action);
  button.id = id;
  button.disabled = loading;
  return button;
}

/**
 * The login button goes by `needsLogin` alone, while path, models and refresh need a program that
 * works. Empty parts of a model's description are dropped before joining: a label without a note
 * stands alone, with no dot after it.
 */
function claudeCard(view: ClaudeWrapperView, selected: string | null, ask: Ask): HTMLElement[] {
  const { on, loading, path, problem, needsLogin, rows } = view;
  // Loading plays no part here, so models already known stay visible during a refresh.
  const works = on && path !== null && problem === null;
  const refresh = (login: boolean) => ask({ type: 'claude.refresh', login, selected });
  return programCard(view, {
    id: 'program-claude',
    heading: 'claude CLI 래퍼',
    label: '로그인한 claude CLI를 모델로 쓰기',
    help: `claude는 ${gate} 사용자 설정의 wrappers.claude에 저장합니다.`,
    looking: 'claude CLI 확인 중…',
    found: works ? [`CLI: ${path}`] : [],
    rows: works
      ? rows.map(({ id, label, note }) => modelLine(id, [label, note].filter(Boolean).join(' · ')))
      : [],
    buttons: [
      ...(needsLogin
        ? [actionButton('program-claude-login', '터미널에서 claude 로그인', loading, () => refresh(true))]
        : []),
      ...(works ? [actionButton('program-claude-refresh', refreshText, loading, () => refresh(false))] : []),
    ],
    set: now => ask({ type: 'claude.set', on: now, selected }),
  });
}

/**
 * A program that is off and has no problem gets no button, as its switch is enough.
 */
function wrapperCard(view: WrapperView, selected: string | null, ask: Ask): HTMLElement[] {
  const { name, title, account, cli, on, loading, path, server, problem, rows } = view;
  const works = on && path !== null && problem === null;
  const again = works ? refreshText : catalogText('desktop.win.ollama.recheck');
  // Shared by the switch and the button below it.
  const set = (now: boolean) => ask({ type: 'wrapper.set', name, on: now, selected });
  // What could not be switched on is tried once more.
  const look = () => (on ? ask({ type: 'wrapper.refresh', name, selected }) : set(true));
  // With `on` false and a problem, the button says to check again and sends `wrapper.set` with
  // `on: true`. With `on` true it sends `wrapper.refresh`, whatever its text.
  return programCard(view, {
    id: `program-${name}`,
    heading: `${title} CLI 래퍼 (시험용)`,
    label: `${title} CLI로 Ollama 모델 쓰기`,
    help: `${account} 로그인은 쓰지 않습니다. CLI는 ${gate} 사용자 설정의 wrappers.${name}에 저장합니다.`,
    looking: `${cli} CLI와 Ollama 서버 확인 중…`,
    found: works ? [`CLI: ${path}`, `Ollama: ${server}`] : [],
    rows: works ? rows.map(id => modelLine(id)) : [],
    buttons: works || problem !== null ? [actionButton(`program-${name}-refresh`, again, loading, look)] : [],
    set,
  });
}
