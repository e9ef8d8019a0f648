import { layerLabels, type SettingsLayer } from '../../../shared/settings/layers.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';

export type SettingRow = {
  /** Also the id of the control. */
  id: string;
  label: string;
  control: HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
  layer: SettingsLayer | null;
  /** Lines below the name. */
  help?: string[];
  /** Why it cannot be changed; by itself, that another layer than the user's sets it. */
  lock?: string | null;
  /** Why the last change was not taken. */
  error?: string | null;
  /** Takes the value out of the user's settings. */
  reset?: () => void;
};

const lockReasons: { [layer in SettingsLayer]: string | null } = {
  user: null,
  project: '프로젝트 설정(.oru/config.json)이 이 값을 정해서 사용자 설정을 바꿔도 적용되지 않습니다',
  local: '프로젝트 로컬 설정(.oru/config.local.json)이 이 값을 정해서 사용자 설정을 바꿔도 적용되지 않습니다',
  managed: '관리자 설정(managed)이 정한 값이라 바꿀 수 없습니다',
};

export const settingLockReason = (layer: SettingsLayer | null): string | null =>
  layer === null ? null : lockReasons[layer];

/** A setting with its name, its control, the layer that sets it, and below these what it does and why it is locked. */
export function settingRow(setting: SettingRow): HTMLElement {
  const { id, label, control, layer, help = [], lock, error, reset } = setting;
  const row = makeElement('div', 'setting');
  const reason = lock ?? settingLockReason(layer);
  control.id = id;
  control.disabled = reason !== null;
  const name = makeElement('label', '', label);
  name.htmlFor = id;
  // A switch stands before its name, as it has no text of its own.
  if (control.type === 'checkbox') {
    control.classList.add('switch');
    row.append(control, name);
  } else row.append(name, control);
  const badge = makeElement('span', 'badge', layer === null ? '기본값' : layerLabels[layer]);
  badge.title = '이 값을 정한 설정 층';
  badge.classList.toggle('none', layer === null);
  badge.classList.toggle('high', layer !== null && layer !== 'user');
  row.append(badge);
  if (reset && layer === 'user' && reason === null) {
    const clear = () => {
      // The button goes with the value.
      document.getElementById(id)?.focus();
      reset();
    };
    row.append(makeButton('quiet reset', '기본값', clear));
  }
  for (const line of help.filter(Boolean)) row.append(makeElement('p', 'muted', line));
  if (reason !== null) row.append(makeElement('p', 'lock-line', `🔒 ${reason}`));
  if (error) {
    const line = makeElement('p', 'error-line', error);
    line.role = 'alert';
    row.append(line);
  }
  return row;
}
