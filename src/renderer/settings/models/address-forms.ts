/*
 * Makes the buttons and the two forms, for a key and for an environment variable, that belong to
 * one model address. Both share the tab's single `address` place, so opening one shuts the other.
 * The ids built from kind, protocol and address join it all: they find the open form again on a
 * redraw, name its draft field and lead the focus back to the button that opened it.
 */
import type { ModelAddressGroup } from '../../../shared/messages/views.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import type { ModelsTab } from './models-tab.ts';
import { labelled, newForm, type OpenForm, tabForm } from './tab-form.ts';

type Kind = 'key' | 'env';

/** Two protocols may be spoken at one address. */
const formId = (kind: Kind, { baseUrl, protocol }: ModelAddressGroup) => `${kind}-${protocol}-${baseUrl}`;

/** The button that opens one of an address's two forms. */
export function addressButton(tab: ModelsTab, group: ModelAddressGroup, kind: Kind): HTMLButtonElement {
  const id = formId(kind, group);
  const open = () => tab.open('address', newForm(id), `${id}-text`);
  const button = makeButton('quiet', kind === 'key' ? '키…' : '환경 변수…', open);
  // The forms send the focus to this id when they close.
  button.id = `${id}-open`;
  return button;
}

/** The form of this address, if one is open. */
export function addressForm(tab: ModelsTab, group: ModelAddressGroup): HTMLElement | null {
  const form = tab.forms.address;
  if (form?.id === formId('key', group)) return keyForm(tab, group, form);
  return form?.id === formId('env', group) ? variableForm(tab, group, form) : null;
}

function keyForm(tab: ModelsTab, { baseUrl, protocol, storedKey, rows }: ModelAddressGroup, form: OpenForm) {
  const fieldId = `${form.id}-text`;
  const help = `확인한 뒤 Windows 자격 증명 관리자에 저장합니다. 이 주소의 모델 ${rows.length}개가 함께 씁니다.`;
  const opener = `${form.id}-open`;
  // A null key deletes the stored one, so the save and delete buttons share this.
  const send = (key: string | null, waitsFor: string) =>
    tab.send('address', { op: 'key', baseUrl, protocol, key }, waitsFor, opener);
  const remove = makeButton('danger', '저장된 키 지우기', () => send(null, '키를 지우는 중…'));
  remove.id = `${form.id}-remove`;
  return tabForm({
    form,
    heading: `${baseUrl}의 키`,
    content: [labelled('API 키', tab.drafts.keyField(fieldId, 'API 키')), makeElement('p', 'muted', help)],
    more: storedKey ? [remove] : [],
    button: '확인하고 저장',
    // An empty or blank key is stopped here: the problem is kept on the form and the redraw puts
    // the focus back in the field.
    send: () => {
      const key = tab.drafts.textOf(fieldId).trim();
      if (key) return send(key, `${baseUrl} 확인 중…`);
      form.problem = '키가 비어 있습니다.';
      tab.draw(fieldId);
    },
    cancel: () => tab.close('address', opener),
  });
}

const variableHelp =
  '있으면 자격 증명 관리자보다 먼저 씁니다. 앱을 켠 뒤 바꾼 환경 변수는 앱을 다시 켜야 읽습니다. 비우면 기본 이름을 씁니다. OPENAI_API_KEY와 ANTHROPIC_API_KEY는 그 회사의 주소에서만 먼저 씁니다.';

function variableForm(tab: ModelsTab, { baseUrl, keyVariable }: ModelAddressGroup, form: OpenForm) {
  const field = tab.drafts.field(`${form.id}-text`, keyVariable ?? 'MY_API_KEY');
  field.maxLength = 255;
  const opener = `${form.id}-open`;
  return tabForm({
    form,
    heading: `${baseUrl}의 키 환경 변수`,
    content: [labelled('이름', field), makeElement('p', 'muted', variableHelp)],
    button: '저장',
    send: () => {
      // Blank text becomes null, which stands for the default name; the edit names the address
      // without its protocol, unlike the one for a key.
      const name = tab.drafts.textOf(field.id).trim() || null;
      tab.send('address', { op: 'env', baseUrl, name }, '저장 중…', opener);
    },
    cancel: () => tab.close('address', opener),
  });
}
