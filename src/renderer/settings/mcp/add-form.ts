/*
 * Builds the foldable form with which a user adds a server, and tells from later engine views
 * whether the one sent was taken. A submit notes the trimmed name in `adding`, disables the button
 * and hands the typed values to the `add` callback; nothing is closed or emptied then. The owner
 * must pass each view to `answered`, which also refreshes `listed`, the names a submit is compared
 * with. A refusal is shown above the button, and the form empties and folds once the new name is
 * listed.
 */
import type { McpAddForm } from '../../../shared/messages/page-requests.ts';
import type { McpView } from '../../../shared/messages/views.ts';
import { makeElement } from '../../dom/elements.ts';
import { makeChoices } from '../controls/choices.ts';

/** What the engine says of a form, in English. It stands behind what helps. */
const refusals: [said: RegExp, read: string][] = [
  [/^mcp: duplicate server name/, '같은 이름의 서버가 있습니다. 다른 이름을 쓰세요'],
  [/^mcp: server name .* must not contain/, '이름은 영문자와 숫자로 쓰세요'],
  [/"dispatch" needs "auth"/, 'oru-dispatch 서버는 oru 로그인 인증도 켜야 합니다'],
  [/"auth" needs an https url/, 'oru 로그인 인증은 https:// 주소에만 씁니다'],
];

/**
 * The first pattern that matches wins, and the engine's own text follows in brackets, so `mcp:
 * duplicate server name "x"` reads as the Korean hint with that text behind it. Text no pattern
 * knows is shown as it came.
 */
const readableRefusal = (text: string): string => {
  const read = refusals.find(([said]) => said.test(text))?.[1];
  return read ? `${read} (${text})` : text;
};

/** Adds a server to the user's own. The form is made once and keeps what is typed until the server is listed. */
export class ServerForm {
  readonly element = makeElement('details', 'fold');
  private readonly form = makeElement('form', 'form');
  private readonly name = textField('');
  private readonly address = textField('');
  private readonly arguments = textField('-y some-server');
  private readonly signIn = checkBox();
  private readonly dispatch = checkBox();
  private readonly button = makeElement('button', 'primary apart', '추가');
  private readonly error = makeElement('p', 'error-line');
  private readonly addressLabel = makeElement('span');
  private readonly ofHttp: HTMLElement;
  private readonly ofStdio: HTMLElement;
  private isHttp = true;
  private listed: string[] = [];
  /** The server that was sent and is not listed yet. One of a name that is taken will be refused. */
  private adding: { name: string; taken: boolean } | null = null;

  constructor(add: (form: McpAddForm) => void) {
    const { element, form, name, address, error } = this;
    name.required = true;
    name.maxLength = 64;
    address.required = true;
    address.maxLength = 4_096;
    // `arguments` cannot be a local name in strict code, so this field is not taken out of `this`
    // with the others.
    this.arguments.maxLength = 8_192;
    error.role = 'alert';
    error.hidden = true;
    this.ofStdio = labelled(makeElement('span', '', '인자'), this.arguments);
    this.ofHttp = makeElement('div');
    this.ofHttp.append(
      optionOf(this.signIn, 'oru 로그인 인증 (auth: org)'),
      optionOf(this.dispatch, 'oru-dispatch 서버'),
    );
    const kinds = [
      { value: 'http', label: 'HTTP' },
      { value: 'stdio', label: 'stdio(명령)' },
    ];
    const end = makeElement('div', 'line');
    end.append(this.button);
    form.append(
      labelled(makeElement('span', '', '이름'), name),
      makeChoices('종류', kinds, 'http', kind => this.setKind(kind === 'http')),
      labelled(this.addressLabel, address),
      this.ofStdio,
      this.ofHttp,
      error,
      end,
    );
    element.append(makeElement('summary', '', '서버 추가'), form);
    this.setKind(true);
    form.addEventListener('submit', event => {
      // Without this the browser would send the form itself and load another page.
      event.preventDefault();
      this.showError(null);
      const typed = name.value.trim();
      // `taken` is settled before sending: with "files" already listed, a later view that holds
      // "files" proves nothing, so `answered` then waits for a message.
      this.adding = { name: typed, taken: this.listed.includes(typed) };
      this.button.disabled = true;
      add({
        name: name.value,
        isHttp: this.isHttp,
        address: address.value,
        arguments: this.arguments.value,
        signIn: this.signIn.checked,
        dispatch: this.dispatch.checked,
      });
    });
  }

  /** Takes what the engine says of the servers; false when its message is about something else. */
  answered({ managed, servers }: McpView, message: string | null): boolean {
    this.element.hidden = managed;
    this.listed = servers.map(({ name }) => name);
    this.button.disabled = false;
    const { adding } = this;
    // With nothing sent, a message belongs to another request, such as a removal, and the caller
    // has to show it.
    if (adding === null) return false;
    if (message !== null) {
      this.showError(readableRefusal(message));
      this.adding = null;
    } else if (!adding.taken && this.listed.includes(adding.name)) {
      this.adding = null;
      this.form.reset();
      // `reset` fires no change event, so the kind, its labels and what is hidden must be set back
      // to HTTP by hand.
      this.setKind(true);
      this.element.open = false;
    }
    return message !== null;
  }

  private showError(text: string | null): void {
    this.error.hidden = text === null;
    this.error.textContent = text;
  }

  /**
   * Hides the fields of the other kind without emptying them: arguments typed for stdio survive a
   * switch to HTTP and still go to `add`, with `isHttp` telling which kind is meant.
   */
  private setKind(isHttp: boolean): void {
    this.isHttp = isHttp;
    this.addressLabel.textContent = isHttp ? '주소' : '명령';
    this.address.placeholder = isHttp ? 'https://tools.example.com/mcp' : 'npx';
    this.ofHttp.hidden = !isHttp;
    this.ofStdio.hidden = isHttp;
  }
}

function textField(placeholder: string) {
  const field = makeElement('input');
  Object.assign(field, { type: 'text', placeholder, spellcheck: false, autocomplete: 'off' });
  return field;
}

function checkBox() {
  const box = makeElement('input');
  box.type = 'checkbox';
  return box;
}

function labelled(label: HTMLElement, field: HTMLElement) {
  const element = makeElement('label', 'field');
  element.append(label, field);
  return element;
}

function optionOf(box: HTMLInputElement, text: string) {
  const option = makeElement('label', 'line');
  option.append(box, text);
  return option;
}
