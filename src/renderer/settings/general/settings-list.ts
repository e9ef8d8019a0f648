/*
 * Holds what the engine has told about the general settings and turns chosen rows into elements.
 * `refresh` notes the shown folder and asks for its view, `take` stores the answers and tells
 * whether to draw, and `draw` builds the rows from the stored state. A change is noted as pending
 * and sent, but draws nothing by itself; the next view does that. Until the engine confirms it,
 * the pending value is drawn in place of the reported one.
 */
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { SettingsView } from '../../../shared/messages/views.ts';
import type { SettingsRow } from '../../../shared/settings/rows.ts';
import { makeElement } from '../../dom/elements.ts';
import { settingRow } from '../controls/setting-row.ts';
import type { PanelPage } from '../panel.ts';
import { PendingChanges } from './changes.ts';
import { settingControl } from './controls.ts';

export const dottedKey = ({ key }: { key: string[] }): string => key.join('.');

/** Some of the general settings as they hold for the shown folder, each with what changes it. */
export class SettingsList {
  /** Null until the engine has told it. */
  view: SettingsView | null = null;
  /** Of a change that was not made here. */
  error: string | null = null;
  private readonly page: PanelPage;
  private readonly changes = new PendingChanges();
  private folder: string | null = null;
  private modelIds: string[] = [];
  private remote = { line: '꺼짐', policyOff: false };

  constructor(page: PanelPage) {
    this.page = page;
  }

  /**
   * A function in a field, so that it can be handed on by itself as a callback and still find its
   * list. Pending changes and their errors are dropped, and what the next view reports is shown as
   * it is.
   */
  readonly refresh = (): void => {
    this.changes.clear();
    this.folder = this.page.facts.shown.value.folder;
    this.page.oru.engine.request({ type: 'settings.get', cwd: this.folder });
  };

  /** True when there is something new to draw. */
  take(output: PageOutput): boolean {
    switch (output.type) {
      case 'settings.view':
        // An answer for a folder that has been left since must not replace the view or settle
        // pending changes.
        if (output.view.cwd !== this.folder) return false;
        this.view = output.view;
        this.error = this.changes.answered(output.view.rows, output.error);
        return true;
      case 'remote.state':
        this.remote = { line: output.line, policyOff: output.policyOff ?? false };
        // The state is kept even before the first view, but there are no settings to draw it with
        // yet.
        return this.view !== null;
      case 'models.rows':
        this.modelIds = output.models.map(({ id }) => id);
        return this.view !== null;
      default:
        return false;
    }
  }

  draw(rows: SettingsRow[]): HTMLElement {
    const list = makeElement('div', 'setting-list');
    list.append(...rows.map(row => this.row(row)));
    return list;
  }

  private row(row: SettingsRow): HTMLElement {
    const { key, label } = row;
    const name = dottedKey(row);
    // A setting that the view does not list is drawn as unset: no value, and no layer that sets
    // it.
    const entry = this.view?.rows.find(each => dottedKey(each) === name) ?? { key, layer: null };
    const isRemote = name === 'remote.enabled';
    const barred = isRemote && this.remote.policyOff;
    const change = (value: unknown) => {
      // Noted before it is sent, so that an answer to an earlier change does not bring the old
      // value back on screen.
      this.changes.add(key, value);
      // What is seen may still be the folder shown before.
      this.page.oru.engine.request({ type: 'settings.set', cwd: this.view?.cwd ?? null, key, value });
    };
    // The policy wins over both the stored and the pending value: the switch shows off, and the
    // lock below disables it.
    const value = barred ? false : this.changes.valueOf(entry);
    const { control, help } = settingControl(row, { value, modelIds: this.modelIds, change });
    return settingRow({
      id: `setting-${key.join('-')}`,
      label,
      control,
      layer: entry.layer,
      help: [help, isRemote ? `상태: ${this.remote.line}` : ''],
      lock: barred ? '조직 키 파일 정책' : null,
      error: this.changes.errorOf(key),
      // Resetting takes the same way as a change, so it too is pending until a view shows the
      // setting without a layer.
      reset: () => change(null),
    });
  }
}
