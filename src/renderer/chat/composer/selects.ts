/*
 * Keeps the model and permission mode selects beside the prompt box in step with the session. What
 * the user picks leaves through the change events to the given actions, whereas the methods here
 * set the selects from outside. Once a picker has closed, the focus goes back to the prompt box.
 */
import { type PermissionMode, permissionModes } from '../../../shared/messages/fields.ts';
import type { OfferedModel } from '../../../shared/messages/views.ts';
import { managedPolicyTexts } from '../../../shared/settings/managed-policy.ts';
import { makeElement, requireElement } from '../../dom/elements.ts';
import { iconElement } from '../../dom/icons.ts';
import { permissionModeHelp, permissionModeName } from '../status/modes.ts';
import { modelOption, modelSelectOptions } from './model-options.ts';

export type SelectActions = { model(id: string): void; mode(mode: PermissionMode): void };

/** The two choices of a session beside the prompt box: its model and its permission mode. */
export class SessionSelects {
  private readonly models = requireElement<HTMLSelectElement>('chat-model');
  private readonly modes = requireElement<HTMLSelectElement>('chat-mode');
  private readonly modeChip = requireElement('mode-chip');

  constructor(actions: SelectActions) {
    const modelChip = requireElement('model-chip');
    modelChip.prepend(iconElement('cpu', 14));
    modelChip.title = '이 세션의 모델';
    for (const chip of [modelChip, this.modeChip]) chip.addEventListener('click', openPicker);
    setOptions(
      this.modes,
      permissionModes.map(mode => {
        const option = modelOption(mode, permissionModeName(mode), permissionModeHelp(mode));
        option.append(makeElement('small', '', permissionModeHelp(mode)));
        return option;
      }),
    );
    // Setting a value from code fires no change event, so showing a model or mode never calls
    // these actions.
    this.models.addEventListener('change', () => actions.model(this.models.value));
    this.modes.addEventListener('change', () => actions.mode(this.modes.value as PermissionMode));
    for (const select of [this.models, this.modes]) {
      select.addEventListener('click', leaveClosed);
      select.addEventListener('keyup', event => {
        if (['Enter', ' ', 'Escape'].includes(event.key)) leaveClosed(event);
      });
    }
  }

  get model(): string {
    return this.models.value;
  }

  offer(models: OfferedModel[], selected: string): void {
    // An empty offer still leaves one entry, whose value is the empty string.
    setOptions(
      this.models,
      models.length > 0 ? modelSelectOptions(models) : [modelOption('', '모델 없음', '')],
    );
    this.models.value = selected;
  }

  has(model: string): boolean {
    return [...this.models.options].some(option => option.value === model);
  }

  showModel(model: string): void {
    // A select cannot show a value it has no option for, so a model that is not offered gets an
    // option with its bare id. The next offer replaces it with the rest.
    if (model && !this.has(model)) this.models.append(modelOption(model));
    this.models.value = model;
    // Read after the value is set, since the tip comes from the option that is now selected.
    this.models.title = this.models.selectedOptions[0]?.title ?? '';
  }

  /** The administrator can bar the mode that asks nothing. */
  barYolo(barred: boolean): void {
    // Relies on the list of permission modes containing this one; the constructor has made an
    // option for each.
    const yolo = [...this.modes.options].find(option => option.value === 'bypassPermissions')!;
    yolo.disabled = barred;
    yolo.title = barred ? managedPolicyTexts.yoloRefused : permissionModeHelp('bypassPermissions');
  }

  showMode(mode: PermissionMode): void {
    this.modes.value = mode;
    this.modes.title = `권한 모드: ${permissionModeHelp(mode)}`;
    this.modeChip.classList.toggle('yolo', mode === 'bypassPermissions');
    // The old icon goes first, or they would pile up with every change of mode.
    this.modeChip.querySelector('.icon')?.remove();
    this.modeChip.prepend(iconElement(mode === 'bypassPermissions' ? 'shieldWarning' : 'shield', 14));
  }

  enable(on: boolean): void {
    for (const select of [this.models, this.modes]) {
      // A disabled select also keeps its chip from opening the picker.
      select.disabled = !on;
      select.parentElement!.classList.toggle('off', !on);
    }
  }
}

/** The icon of a choice belongs to it: pressing it opens the choice, too. */
function openPicker(event: MouseEvent) {
  const chip = event.currentTarget as HTMLElement;
  const select = chip.querySelector('select')!;
  // A press on the select itself is left to the browser, which opens it without help.
  if (select.disabled || select.contains(event.target as Node)) return;
  event.preventDefault();
  select.focus();
  select.showPicker();
}

/** Whoever has chosen goes on writing. At `change` it is too early: the browser gives the select the focus after it. */
function leaveClosed({ currentTarget }: Event) {
  // The click that opens the picker comes through here as well; the select then matches :open and
  // keeps the focus.
  if (!(currentTarget as Element).matches(':open')) requireElement('prompt').focus();
}

/** Leaves the button that shows the chosen one. */
function setOptions(select: HTMLSelectElement, options: HTMLElement[]) {
  // The button is looked up before the children are replaced, and is put back as the first child.
  // Both selects must therefore have one in the page from the start.
  select.replaceChildren(select.querySelector('button')!, ...options);
}
