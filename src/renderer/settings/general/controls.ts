/*
 * Makes the control that fits the kind of a general setting, together with its help text. The
 * current value comes in through `deps`, and a user's choice goes out through `deps.change`, where
 * null takes the setting away. Nothing is stored here, and a value that the control cannot show is
 * replaced on screen only, without a call to `change`. Lists and switches report each change at
 * once, while number fields first check what was typed.
 */
import { compactShare } from '../../../shared/compaction-point.ts';
import { goalBudgets } from '../../../shared/settings/limits.ts';
import { normalizeStartMode, startModes } from '../../../shared/settings/modes.ts';
import { type SettingsRow, shareChoices } from '../../../shared/settings/rows.ts';
import { isValidSetting, leastTokens } from '../../../shared/settings/schema.ts';
import { permissionModeHelp, permissionModeName } from '../../chat/status/modes.ts';
import { makeElement } from '../../dom/elements.ts';
import { makeSelect } from '../controls/select.ts';
import { restoredByEscape } from '../controls/setting-field.ts';
import type { SettingRow } from '../controls/setting-row.ts';

export type ControlDeps = {
  /** The value of the setting, if any layer sets it. */
  value: unknown;
  modelIds: string[];
  /** Null removes the setting. */
  change(value: unknown): void;
};

/** The control of a general setting, and what is to be said below its name. */
export function settingControl(
  row: SettingsRow,
  deps: ControlDeps,
): { control: SettingRow['control']; help: string } {
  const { value, change } = deps;
  const { detail } = row;
  // There is no default case, so a new kind of row without a case of its own fails the type check.
  switch (row.kind) {
    case 'startMode': {
      const mode = normalizeStartMode(value);
      const modes = startModes.map(each => ({ value: each, label: permissionModeName(each) }));
      return { control: choice(modes, mode, change), help: `${detail}. ${permissionModeHelp(mode)}` };
    }
    case 'share': {
      const share = percent(compactShare(typeof value === 'number' ? value : 0));
      // A share set by hand may be none of the usual choices and is added to them; the set drops
      // it if it is one. The sort needs its comparison, as the plain one orders numbers as text. A
      // choice of "80" is passed on as 0.8.
      const shares = [...new Set([...shareChoices, share])].sort((a, b) => a - b);
      const options = shares.map(each => ({ value: String(each), label: `${each}%` }));
      const usual = value === undefined ? `. 기본값은 ${percent(compactShare(0))}%입니다` : '';
      return {
        control: choice(options, String(share), chosen => change(Number(chosen) / 100)),
        help: detail + usual,
      };
    }
    case 'tokens':
      return { control: wholeNumber(row, leastTokens, '없음', deps), help: detail };
    case 'count':
      return { control: wholeNumber(row, 1, '없음', deps), help: detail };
    case 'budget':
      return {
        control: wholeNumber(row, 0, goalBudgets.tokenBudget.toLocaleString('en'), deps),
        help: detail,
      };
    case 'choice': {
      // An unknown or unset value shows the first choice. A choice whose value is empty is sent as
      // null, which removes the setting.
      const known = row.choices.find(each => each.value === value) ?? row.choices[0]!;
      return { control: choice(row.choices, known.value, chosen => change(chosen || null)), help: detail };
    }
    case 'model': {
      const id = typeof value === 'string' ? value : '';
      const options = deps.modelIds.map(each => ({ value: each, label: each }));
      options.unshift({ value: '', label: '세션의 모델' });
      // Keeps a stored model visible when it is not among the known ones; otherwise the list could
      // not show what is set. An unset model has the empty id and matches the first option.
      if (!options.some(each => each.value === id)) {
        options.push({ value: id, label: `${id} (로그인 서버에 없음)` });
      }
      return { control: choice(options, id, chosen => change(chosen || null)), help: detail };
    }
    case 'bool': {
      const box = makeElement('input');
      box.type = 'checkbox';
      // Without a boolean value the switch shows the default of the row, which is on where the row
      // names none.
      box.checked = typeof value === 'boolean' ? value : (row.defaultOn ?? true);
      box.addEventListener('change', () => change(box.checked));
      return { control: box, help: detail };
    }
  }
}

/** With one decimal at most. */
const percent = (share: number) => Math.round(share * 1000) / 10;

function choice(
  options: { value: string; label: string }[],
  chosen: string,
  change: (value: string) => void,
) {
  const select = makeSelect(options, chosen);
  select.addEventListener('change', () => change(select.value));
  return select;
}

/** A number field drops these, and "3000만" would be stored as 3000. */
const units = /[천만억km]/i;

/** What is no number that may be stored gives way to the one that is. */
function wholeNumber({ key }: SettingsRow, min: number, placeholder: string, { value, change }: ControlDeps) {
  const field = makeElement('input');
  Object.assign(field, { type: 'number', min, step: 1, placeholder });
  // A stored number below `min` leaves the field empty, so the placeholder is seen. A fraction is
  // cut: 3000.7 is shown as 3000.
  field.defaultValue = typeof value === 'number' && value >= min ? String(Math.floor(value)) : '';
  let dropped = false;
  field.addEventListener('beforeinput', ({ data, inputType }) => {
    // Enter stores what was typed before it.
    if (inputType !== 'insertLineBreak') dropped = units.test(data ?? '');
  });
  field.addEventListener('change', () => {
    const typed = field.value === '' ? null : Number(field.value);
    // Bad input also reads as an empty value, which by itself would mean null and remove the
    // setting. So it is caught here, and the last good text comes back.
    if (dropped || field.validity.badInput || !isValidSetting(key, typed)) {
      dropped = false;
      field.value = field.defaultValue;
      return;
    }
    // From now on Escape and a later refused entry return to this text.
    field.defaultValue = field.value;
    change(typed);
  });
  return restoredByEscape(field);
}
