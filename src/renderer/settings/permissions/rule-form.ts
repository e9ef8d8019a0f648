/*
 * Holds the form for a new permission rule and remembers what it sent until an answer settles it.
 * Submitting empties the field at once and passes the rule on; `answered` then compares the sent
 * rules with the view and can put a refused one back. Both paths end in `update`, which sets the
 * button and the hint from the field, the scope and whether there is a session.
 */
import type { PageRequest } from '../../../shared/messages/page-requests.ts';
import type { PermissionsView } from '../../../shared/messages/views.ts';
import { makeElement } from '../../dom/elements.ts';
import { makeChoices } from '../controls/choices.ts';
import { listLabels } from './rule-card.ts';

type Edit = PageRequest<'permissions.edit'>;
/**
 * Grants cannot be added here, so that scope is taken out of the type.
 */
export type NewRule = Pick<Edit, 'list' | 'rule'> & { scope: Exclude<Edit['scope'], 'grant'> };

const scopes = [
  { value: 'session', label: '이 세션', help: '이 세션에만, 앱을 끄면 사라집니다' },
  { value: 'project', label: '이 프로젝트', help: '세션 폴더의 .oru\\config.local.json에 저장합니다' },
  { value: 'user', label: '모든 프로젝트', help: '앱의 settings.json에 저장합니다' },
] as const;
const lists = (['allow', 'ask', 'deny'] as const).map(value => ({ value, label: listLabels[value] }));
const longestRule = 1_000;

/** The form for a new rule. It is made once, so what is typed into it stays whatever happens around it. */
export class RuleForm {
  readonly element = makeElement('form', 'form');
  private readonly field = makeElement('input');
  private readonly button = makeElement('button', 'primary', '더하기');
  private readonly hint = makeElement('p', 'muted');
  private list: NewRule['list'] = 'allow';
  private scope: NewRule['scope'] = 'project';
  /**
   * Stays false until the first answer, so the session and project scopes are blocked till then.
   */
  private hasSession = false;
  /** Sent, but not yet seen among the rules. */
  private readonly sent: NewRule[] = [];

  constructor(add: (rule: NewRule) => void) {
    const { element, field, button } = this;
    field.type = 'text';
    field.ariaLabel = '규칙';
    field.maxLength = longestRule;
    field.placeholder = '예: PowerShell(npm test:*) 또는 Edit(src/**) 또는 WebFetch(domain:example.com)';
    field.spellcheck = false;
    field.addEventListener('input', () => this.update());
    const line = makeElement('div', 'line');
    line.append(field, button);
    element.append(
      makeChoices('목록', lists, this.list, list => {
        // Needs no `update`, as neither the button nor the hint depends on the list.
        this.list = list;
      }),
      line,
      makeChoices('범위', [...scopes], this.scope, scope => {
        this.scope = scope;
        this.update();
      }),
      this.hint,
    );
    element.addEventListener('submit', event => {
      event.preventDefault();
      // The rule is read before the field is emptied. Submitting again at once finds an empty
      // field and a disabled button.
      const rule = { list: this.list, rule: field.value.trim(), scope: this.scope };
      field.value = '';
      // The button is off now, and would take the focus with it.
      field.focus();
      this.update();
      // Noted before it is sent, so that the answer finds it here.
      this.sent.push(rule);
      add(rule);
    });
    this.update();
  }

  /** Takes an answer. A rule that was refused comes back into the field, unless the next is being typed there. */
  answered(view: PermissionsView, error: string | null): void {
    this.hasSession = view.sessionId !== null;
    const rulesOf = { session: view.session, project: view.local, user: view.user };
    // `splice(0)` empties the list and hands over its content; only rules not yet in the view go
    // on. If A and B were sent and the view has A, B stays open. Without project rules in the
    // view, a project rule stays open too.
    const open = this.sent
      .splice(0)
      .filter(({ scope, list, rule }) => !rulesOf[scope]?.[list].includes(rule));
    // An error is put down to the oldest open rule. It leaves the list even when the field is in
    // use and cannot take it back.
    const refused = error === null ? null : open.shift();
    this.sent.push(...open);
    if (refused && this.field.value === '') this.field.value = refused.rule;
    this.update();
  }

  /**
   * Only the scope for all projects works without a session. While blocked, the hint gives the
   * reason instead of the scope's help.
   */
  private update(): void {
    const blocked = this.scope !== 'user' && !this.hasSession;
    this.button.disabled = blocked || this.field.value.trim() === '';
    this.hint.textContent = blocked
      ? '이 범위는 세션을 고른 뒤에 쓸 수 있습니다'
      : scopes.find(({ value }) => value === this.scope)!.help;
  }
}
