/*
 * Draws a model as a list item and, for the user's own rows, adds the edit and remove buttons and
 * the edit form. Pressing edit puts a form with the row's id into the tab's `model` place; the
 * redraw that follows finds it by that id and sets the form below the row. Saving reads the fields
 * as text, parses them and sends one edit that replaces the row's values, while a parse error
 * stays on the form.
 */
import type { ModelTableRow } from '../../../shared/messages/views.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { itemOf, removeButton } from '../controls/card.ts';
import { modelDetailText, parsePositiveInt, parsePrice } from './model-texts.ts';
import type { ModelsTab } from './models-tab.ts';
import { labelled, newForm, type OpenForm, tabForm } from './tab-form.ts';

/** A model with what is known of it. */
export function modelItem(tab: ModelsTab, id: string, detail: string): HTMLElement {
  const name = makeElement('p', '', id);
  name.append(makeElement('small', '', detail));
  const item = itemOf(name);
  if (tab.isChosen(id)) {
    const mark = makeElement('span', 'mark', '✓ 선택한 세션');
    mark.title = '선택한 세션의 모델';
    item.append(mark);
  }
  return item;
}

const formId = (id: string) => `model-${id}`;
const openerOf = (id: string) => `${formId(id)}-open`;

/** A row of the user's own table, with its form below it while that is open. */
export function modelRow(tab: ModelsTab, row: ModelTableRow, next: string | undefined): HTMLElement[] {
  const { id } = row;
  const item = modelItem(tab, id, modelDetailText(row));
  const edit = makeButton('quiet', '고치기', () =>
    tab.open('model', newForm(formId(id)), `${formId(id)}-context`),
  );
  edit.id = openerOf(id);
  edit.title = '이 모델 고치기';
  // A second press of the same key must not remove another one.
  const remove = removeButton('이 모델을 목록에서 지우기 (키는 그대로)', () =>
    tab.remove(id, next ? openerOf(next) : null),
  );
  remove.id = `${formId(id)}-remove`;
  const line = makeElement('div', 'line');
  line.append(edit, remove);
  item.append(line);
  const form = tab.forms.model;
  return form?.id === formId(id) ? [item, editForm(tab, row, form)] : [item];
}

/**
 * Select values are strings, so null, true and false travel as '', 'true' and 'false' and are
 * turned back on saving.
 */
const visions = [
  { value: '', label: '모름' },
  { value: 'true', label: '예' },
  { value: 'false', label: '아니오' },
];

function editForm({ drafts, draw, send, close }: ModelsTab, row: ModelTableRow, form: OpenForm): HTMLElement {
  const { id, contextWindow, autoCompactTokens, vision, pricing, protocol } = row;
  const field = (name: string, placeholder: string, value: number | null | undefined, most: number) => {
    // Null, undefined and 0 start as an empty field; a price of 0 then shows only the placeholder
    // '0' and is read back as 0.
    const input = drafts.field(`${form.id}-${name}`, placeholder, value ? String(value) : '');
    input.inputMode = 'decimal';
    input.maxLength = most;
    return input;
  };
  const context = field('context', '비우면 서버가 알려 준 값', contextWindow, 9);
  const compact = field('compact', '비우면 설정의 값', autoCompactTokens, 9);
  const images = drafts.select(`${form.id}-vision`, visions, vision === null ? '' : String(vision));
  const priceIn = field('in', '0', pricing?.in, 20);
  const priceOut = field('out', '0', pricing?.out, 20);
  const content = [
    labelled('컨텍스트 크기 (context_window)', context),
    labelled('자동 압축 토큰 (auto_compact_tokens)', compact),
    labelled('이미지 읽기 (vision)', images),
    labelled('입력 가격 (USD, 100만 토큰당)', priceIn),
    labelled('출력 가격 (USD, 100만 토큰당)', priceOut),
  ];
  if (protocol === 'ollama') {
    const help =
      'Ollama는 컨텍스트 크기를 넣으면 그 값을 num_ctx로 보냅니다. 비우면 서버가 쓰는 크기를 묻습니다.';
    content.push(makeElement('p', 'muted', help));
  }
  /** A field in use may be older than the others. */
  const textOf = ({ id: name }: HTMLElement) => (document.getElementById(name) as HTMLInputElement).value;
  const save = () => {
    // The parsers throw the text for the user, and they run before `send`, so one bad field means
    // nothing is sent and the form stays open with the problem.
    try {
      // Empty prices parse as 0. '' and '15' give { in: 0, out: 15 }, but two zeros give null, no
      // price at all.
      const prices = { in: parsePrice(textOf(priceIn)), out: parsePrice(textOf(priceOut)) };
      const edit = {
        op: 'replace' as const,
        id,
        contextWindow: parsePositiveInt(textOf(context), '컨텍스트 크기'),
        autoCompactTokens: parsePositiveInt(textOf(compact), '자동 압축 토큰'),
        vision: textOf(images) === '' ? null : textOf(images) === 'true',
        pricing: prices.in > 0 || prices.out > 0 ? prices : null,
      };
      send('model', edit, '저장 중…', openerOf(id));
    } catch (problem) {
      // `form` is the object the tab holds, so the problem is there for the next draw.
      form.problem = (problem as Error).message;
      draw();
    }
  };
  const cancel = () => close('model', openerOf(id));
  return tabForm({ form, heading: `${id} 고치기`, content, button: '저장', send: save, cancel });
}
