/*
 * Builds the controls from the options and the form, and from then on writes each change into the
 * form object that the caller handed over. After each write it calls changed(), and the caller is
 * to call draw() in answer. draw() only sets texts and hides fields, so the focus and the caret
 * survive typing. Values typed later into the form from elsewhere do not reach the controls; new
 * options need a new call.
 */
import type { NewProjectOptions } from '../../shared/messages/engine-outputs.ts';
import { isComposing, makeElement } from '../dom/elements.ts';
import { makeSelect } from '../settings/controls/select.ts';
import { type NewProjectForm, type NewProjectPlace, newProjectPlaceLabels } from './project-form.ts';

const texts = {
  cannotBePersonal: '이 계정은 개인 프로젝트를 만들 수 없습니다',
  noGroup: '프로젝트를 만들 수 있는 그룹이 없습니다',
  top: (possible: boolean) => (possible ? '최상위' : '최상위 (만들 수 없음)'),
  folder: (name: string) => `새 폴더 ./${name.trim() || '<이름>'}에 만들기 (끄면 세션 폴더, 비어 있어야 함)`,
};

const places = Object.entries(newProjectPlaceLabels).map(([value, label]) => ({ value, label }));

/** The fields of a new project. They are made once for what there is to choose: a change never replaces one. */
export function projectFields(
  options: NewProjectOptions,
  form: NewProjectForm,
  changed: () => void,
): { element: HTMLElement; draw(): void } {
  const { canPersonal, canGroup, creatable, parents } = options;
  // Writes before it calls, because changed() leads to a check and a redraw that read the form.
  const write = <K extends keyof NewProjectForm>(key: K, value: NewProjectForm[K]) => {
    form[key] = value;
    changed();
  };
  const textField = (key: 'name' | 'newGroup' | 'agent', placeholder: string) => {
    const field = makeElement('input');
    Object.assign(field, { type: 'text', placeholder, spellcheck: false, autocomplete: 'off' });
    field.value = form[key];
    field.addEventListener('input', () => write(key, field.value));
    return field;
  };
  const choice = (key: 'group' | 'parent', paths: { value: string; label: string }[]) => {
    const select = makeSelect(paths, form[key]);
    select.addEventListener('change', () => write(key, select.value));
    return select;
  };
  const pathsOf = (paths: string[]) => paths.map(path => ({ value: path, label: path }));

  const name = textField('name', '영문·숫자·. _ -');
  const subdir = makeElement('input');
  subdir.type = 'checkbox';
  subdir.checked = form.subdir;
  subdir.addEventListener('change', () => write('subdir', subdir.checked));
  const subdirText = makeElement('span');
  const inFolder = makeElement('label', 'line');
  inFolder.append(subdir, subdirText);
  const place = makeSelect(places, form.place);
  // The cast holds because the rows are made from the keys of newProjectPlaceLabels.
  place.addEventListener('change', () => write('place', place.value as NewProjectPlace));
  const cannotBePersonal = makeElement('p', 'error-line', texts.cannotBePersonal);
  // Without groups a text takes the place of the select. The group in the form then stays as it
  // was given, which is empty by the defaults, and the check refuses that.
  const group = labelled(
    '그룹',
    creatable.length > 0 ? choice('group', pathsOf(creatable)) : makeElement('span', 'muted', texts.noGroup),
  );
  const newGroup = labelled('새 그룹 이름', textField('newGroup', '영문·숫자·. _ -'));
  // The empty value means no parent. The row stays even if the account cannot make a top-level
  // group: its label says so, and validateNewProjectForm refuses the choice.
  const above = [{ value: '', label: texts.top(canGroup) }, ...pathsOf(parents)];
  const parent = labelled('상위 그룹', choice('parent', above));
  const agent = textField('agent', '비우면 기존 ID');
  agent.maxLength = 8;
  // Runs after the listener from textField, which has already written the raw text: 'ab' is
  // written first, then 'AB'. Replacing the text during a composition would disturb the input
  // method, so capitals are left out then.
  agent.addEventListener('input', event => {
    if (!isComposing(event as unknown as KeyboardEvent)) inCapitals(agent);
    write('agent', agent.value);
  });
  const goal = makeElement('textarea');
  Object.assign(goal, { rows: 3, maxLength: 1_000_000, placeholder: '목표 (있으면 첫 Issue를 만듭니다)' });
  goal.value = form.goal;
  goal.addEventListener('input', () => write('goal', goal.value));

  const element = makeElement('section', 'project-fields');
  element.append(
    labelled('이름', name),
    inFolder,
    labelled('위치', place),
    cannotBePersonal,
    group,
    newGroup,
    parent,
    labelled('에이전트 ID', agent),
    labelled('목표', goal),
  );
  return {
    element,
    draw() {
      subdirText.textContent = texts.folder(form.name);
      // Shown only when a personal project is chosen and the account cannot have one.
      cannotBePersonal.hidden = form.place !== 'personal' || canPersonal;
      group.hidden = form.place !== 'group';
      newGroup.hidden = form.place !== 'newGroup';
      parent.hidden = form.place !== 'newGroup';
    },
  };
}

export function labelled(text: string, field: HTMLElement): HTMLElement {
  const label = makeElement('label', 'field');
  label.append(makeElement('span', '', text), field);
  return label;
}

/** The caret stays where it is. */
function inCapitals(field: HTMLInputElement): void {
  // Read before the value is set, since setting it moves the caret to the end.
  const { value, selectionStart, selectionEnd } = field;
  if (value === value.toUpperCase()) return;
  field.value = value.toUpperCase();
  field.setSelectionRange(selectionStart, selectionEnd);
}
