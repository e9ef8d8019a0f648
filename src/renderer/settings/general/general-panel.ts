/*
 * Draws the general settings with the files they stand in, and in a separate element the switches
 * of the updates. Both parts are drawn from one `SettingsList`, so they share the view, the folder
 * and the changes still under way. An engine output goes to the list first, and only if that
 * reports something new are both parts drawn again. The updates are also redrawn when the facts
 * about the app change, because the version decides which rows they have.
 */
import type { SettingsView } from '../../../shared/messages/views.ts';
import type { SettingsLayer } from '../../../shared/settings/layers.ts';
import { settingsRows, updateRowKeys, updateRowsFor } from '../../../shared/settings/rows.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { showPath } from '../../dom/paths.ts';
import { cardOf, itemOf } from '../controls/card.ts';
import { type PanelPage, panelDrawer, type SettingsPanel } from '../panel.ts';
import { dottedKey, SettingsList } from './settings-list.ts';

/** `updates` stands below every tab, for the switches of the updates. */
export type GeneralPage = PanelPage & { updates: HTMLElement };

const fileNames: { [layer in SettingsLayer]: string } = {
  user: '사용자',
  project: '프로젝트 (공유)',
  local: '프로젝트 로컬',
  managed: '관리자',
};

const ofUpdates: readonly string[] = updateRowKeys;
/**
 * True for "v1.2.3-dev.4", with or without the "v", and false for "1.2.3".
 */
const isDevelopmentBuild = (version: string) => /^v?\d+\.\d+\.\d+-dev\.\d+$/.test(version.trim());
/**
 * Leaves out the rows of the updates, which would otherwise appear twice with the same control id.
 */
const generalRows = settingsRows.filter(row => !ofUpdates.includes(dottedKey(row)));

/**
 * The settings that have no tab of their own, and the files that all settings stand in. Those of the updates stand
 * apart from them.
 */
export function generalPanel(element: HTMLElement, page: GeneralPage): SettingsPanel {
  const { oru, facts, updates } = page;
  const list = new SettingsList(page);

  const fileRow = ({ layer, path, exists }: SettingsView['files'][number]) => {
    const place = makeElement('span', 'path');
    showPath(place, path);
    place.title = path;
    const mark = makeElement('span', 'mark', exists ? '있음' : '없음');
    const item = itemOf(makeElement('span', 'label', fileNames[layer]), place, mark);
    // The refresh afterwards asks for the view again, so that a file just made is no longer marked
    // as absent.
    const open = () => void oru.openLayerFile(layer, list.view?.cwd ?? null).then(list.refresh);
    // An absent file can be made from here only for the user's own layer; the other layers get a
    // button once their file exists.
    if (exists || layer === 'user') item.append(makeButton('quiet', exists ? '열기' : '만들기', open));
    return item;
  };

  const draw = panelDrawer(element, '설정을 불러오는 중입니다…', () => {
    const { cwd, problems, files } = list.view!;
    const note = cwd
      ? `기준 폴더: ${cwd} (선택한 세션). 프로젝트 설정은 이 폴더의 .oru\\에서 읽습니다.`
      : '세션을 고르면 그 폴더의 프로젝트 설정(.oru\\)도 함께 봅니다.';
    const content = [makeElement('h3', '', '설정'), list.draw(generalRows), makeElement('p', 'muted', note)];
    if (list.error) content.push(makeElement('p', 'error-line', list.error));
    if (problems.length > 0) content.push(makeElement('h3', '', '설정 파일 문제'));
    content.push(...problems.map(problem => makeElement('p', 'problem-line', `⚠ ${problem}`)));
    const places = [
      placeRow('모든 세션 지침 (ORU.md)', '열기', oru.openInstructions),
      placeRow('데이터 폴더', '탐색기에서 보기', oru.openDataFolder),
    ];
    return [...content, makeElement('h3', '', '설정 파일'), cardOf(files.map(fileRow)), cardOf(places)];
  });

  const drawUpdates = panelDrawer(updates, '설정을 불러오는 중입니다…', () => {
    // Until the version is known it counts as empty, which is no development build.
    const keys: string[] = updateRowsFor(isDevelopmentBuild(facts.app.value?.version ?? ''));
    const rows = settingsRows.filter(row => keys.includes(dottedKey(row)));
    return [list.draw(rows)];
  });
  // The facts may arrive before the first view, and then there is nothing to draw yet.
  facts.app.follow(() => list.view && drawUpdates());

  return {
    refresh: list.refresh,
    onOutput(output) {
      // `take` has to run before the drawing, since both drawers read the view that it stores.
      if (!list.take(output)) return;
      draw();
      drawUpdates();
    },
  };
}

const placeRow = (name: string, action: string, open: () => Promise<void>) =>
  itemOf(
    makeElement('p', '', name),
    makeButton('quiet', action, () => void open()),
  );
