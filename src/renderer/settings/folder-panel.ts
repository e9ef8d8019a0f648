import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { SettingsLayer } from '../../shared/settings/layers.ts';
import { isValidSetting } from '../../shared/settings/schema.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { type SettingRow, settingRow } from './controls/setting-row.ts';
import { type PanelPage, panelDrawer, type SettingsPanel } from './panel.ts';

type FolderView = {
  cwd: string | null;
  problem: string | null;
  layers: { [key: string]: SettingsLayer | null };
};

/** What the rows of such a tab are made with. */
export type SettingTools = {
  /** Null removes a setting. False for what no settings file may hold: then nothing is sent. */
  set(key: string[], value: unknown): boolean;
  /** Asks for something that the engine answers with a new view. */
  ask(request: PageRequest): void;
  row(key: string[], row: Pick<SettingRow, 'label' | 'control' | 'help' | 'reset'>): HTMLElement;
};

export type FolderTab<V extends FolderView> = {
  heading: string;
  /** Nothing for a tab that begins empty. */
  waitsFor: string;
  get(cwd: string | null): PageRequest;
  take(output: PageOutput): { view: V; error: string | null } | null;
  /** Stands above the settings, also while they cannot be read. */
  about(view: V, tools: SettingTools): HTMLElement[];
  /** What to do when they cannot be read. */
  mend: string;
  content(view: V, tools: SettingTools): HTMLElement[];
  noFolder: string;
};

/** Settings that belong together. */
export function settingList(...rows: HTMLElement[]): HTMLElement {
  const list = makeElement('div');
  list.append(...rows);
  return list;
}

/** A tab with the settings of one room, as they hold in the folder of the shown session. */
export function folderPanel<V extends FolderView>(
  element: HTMLElement,
  { oru, facts }: Pick<PanelPage, 'oru' | 'facts'>,
  tab: FolderTab<V>,
): SettingsPanel {
  let folder: string | null = null;
  let view: V | null = null;
  /**
   * The settings that requests are about, or nothing for other requests. Each is answered by one view, in their order;
   * only the last of them shows all changes.
   */
  let awaited: string[] = [];
  const failures = new Map<string, string>();

  const ask = (request: PageRequest, about = '') => {
    if (awaited.length === 0) failures.clear();
    awaited.push(about);
    oru.engine.request(request);
  };
  const tools: SettingTools = {
    ask: request => ask(request),
    set(key, value) {
      if (!isValidSetting(key, value)) return false;
      ask({ type: 'settings.set', cwd: folder, key, value }, key.join('.'));
      return true;
    },
    row: (key, row) =>
      settingRow({
        id: `setting-${key.join('-')}`,
        layer: view?.layers[key.at(-1)!] ?? null,
        reset: () => tools.set(key, null),
        error: failures.get(key.join('.')) ?? null,
        ...row,
      }),
  };
  const refresh = () => {
    folder = facts.shown.value.folder;
    awaited = [];
    tools.ask(tab.get(folder));
  };

  const draw = panelDrawer(element, tab.waitsFor, () => {
    const { cwd, problem } = view!;
    const top = [makeElement('h3', '', tab.heading), ...tab.about(view!, tools)];
    if (problem !== null) {
      const line = makeElement('div', 'line');
      line.append(
        makeButton('plain', '사용자 설정 파일 열기', () => void oru.openSettingsFile()),
        makeButton('plain', '다시 읽기', refresh),
      );
      const said = makeElement('p', 'problem-line', `⚠ ${problem}`);
      return [...top, said, makeElement('p', 'muted', tab.mend), line];
    }
    const note = cwd === null ? tab.noFolder : `기준 폴더: ${cwd} (선택한 세션).`;
    const failure = failures.get('');
    const error = failure === undefined ? [] : [makeElement('p', 'error-line', failure)];
    return [...top, ...tab.content(view!, tools), makeElement('p', 'muted', note), ...error];
  });

  return {
    refresh,
    onOutput(output) {
      const answer = tab.take(output);
      if (!answer) return;
      const about = awaited.shift() ?? '';
      if (answer.view.cwd !== folder) return;
      view = answer.view;
      if (answer.error !== null) failures.set(about, answer.error);
      if (awaited.length === 0) draw();
    },
  };
}
