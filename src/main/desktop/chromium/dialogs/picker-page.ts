/*
 * Renders one state of the file or folder picker as a page. The page keeps nothing between
 * requests: the folder and the filter's index travel in the query of every navigating button and
 * in hidden fields of the form. Rows for folders, the way up and the filters navigate; the
 * submitted form carries the typed path, the ticked files and which button was pressed.
 */
import { dirname, resolve } from 'node:path';
import type { FileFilter, PickerOptions } from '../../shell.ts';
import { dialogPage, html, Markup } from './dialog-page.ts';

export type PickerKind = 'folder' | 'file' | 'files';
export type PickerPageOptions = PickerOptions & { filters?: FileFilter[] };
/** What the picker shows, and what went wrong on the way there. */
export type Place = { folder: string; filter: number; typed?: string; problem?: string | undefined };
/** At the root of a drive, the other drives stand among its folders. */
export type Listed = { folders: string[]; files: string[]; problem?: string };

/**
 * Folders and files count together, and folders come first, so files are cut before them. Of 2500
 * rows, 2000 are shown and the note speaks of 500 more; a typed path still reaches those.
 */
const maxRows = 2000;

const folderIcon =
  '<path d="M3 7a2 2 0 0 1 2-2h4l2 2.500h8a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z"/>';
const upIcon = '<path d="M12 19V5M6 11l6-6 6 6"/>';

/**
 * The form fills the window as a column in which `min-height: 0` lets the list shrink and scroll
 * by itself, keeping the buttons in view.
 */
const style = `
html, body, form { height: 100%; }
form { display: flex; flex-direction: column; gap: 12px; padding: 16px; }
.where { display: flex; gap: 8px; }
#up { display: grid; place-items: center; padding: 0 8px; }
#path { flex: 1; min-width: 0; background: var(--ground); border: 1px solid var(--line-strong); border-radius: 6px; padding: 5px 10px; }
#path:focus { outline: none; border-color: var(--accent); }
#entries { flex: 1; min-height: 0; overflow: auto; background: var(--ground); border: 1px solid var(--line); border-radius: 6px; padding: 4px; }
.row { display: flex; gap: 8px; align-items: center; padding: 4px 8px; border: 0; border-radius: 4px; width: 100%; text-align: left; white-space: normal; }
.row:hover { background: var(--raised); }
.row:focus-visible { outline-offset: -2px; }
.row svg { color: var(--text-faint); }
.row input { margin: 0 1.5px; accent-color: var(--accent); }
.empty { color: var(--text-faint); padding: 4px 8px; }
#problem { color: var(--bad); }
.end { display: flex; gap: 8px; align-items: center; }
.end .buttons { margin-left: auto; }
.filter { border: 0; padding: 3px 8px; color: var(--text-soft); }
.filter[aria-pressed="true"] { background: var(--hover); color: var(--text); }
`;

export function pickerPage(
  kind: PickerKind,
  options: PickerPageOptions,
  place: Place,
  listed: Listed,
): string {
  // `typed` differs from the folder only after an entry that failed, so that the user can correct
  // it instead of typing it again.
  const { folder, filter, typed = folder, problem } = place;
  const { title = kind === 'folder' ? '폴더를 고르세요' : '파일을 고르세요', buttonLabel = '선택' } = options;
  // The page script assigns this to `location.search`. Encoding keeps folder names with `&` or `#`
  // whole: `/a&b` with filter 0 gives `at=%2Fa%26b&filter=0`.
  const to = (at: string, shown = filter) => new URLSearchParams({ at, filter: String(shown) }).toString();
  const icon = (paths: string) => html`<svg viewBox="0 0 24 24">${new Markup(paths)}</svg>`;
  // `resolve` rather than `join`, because a name may be the root of another drive: from `C:\`, the
  // row `D:\` has to lead to `D:\`. `type="button"` keeps the click from submitting the form.
  const folderRow = (name: string) => html`
    <button type="button" class="row" tabindex="-1" data-row="${name}" data-to="${to(resolve(folder, name))}">${icon(folderIcon)}${name}</button>`;
  // Only the bare name is sent; the hidden `at` field says which folder it is in. Radio buttons
  // share one name and so allow one file, checkboxes several.
  const fileRow = (name: string) => html`
    <label class="row"><input type="${kind === 'files' ? 'checkbox' : 'radio'}" name="file" value="${name}" tabindex="-1" data-row="${name}">${name}</label>`;
  const filterButton = ({ name }: FileFilter, index: number) => html`
    <button type="button" class="filter" data-to="${to(folder, index)}" aria-pressed="${String(index === filter)}">${name}</button>`;
  const rows = [...listed.folders.map(folderRow), ...listed.files.map(fileRow)];
  // Enter in the path field presses the first submit button of the form, so `choose` must stay
  // before `cancel` and all other buttons need `type="button"`. The path field's empty `data-row`
  // makes it the first row: the arrow keys reach it, while letters typed there remain text.
  return dialogPage(
    title,
    style,
    html`<body><form role="dialog" aria-labelledby="title">
  <h1 id="title">${title}</h1>
  <div class="where">
    <button type="button" id="up" title="상위 폴더" data-to="${to(dirname(folder))}">${icon(upIcon)}</button>
    <input id="path" name="path" aria-label="경로" value="${typed}" data-row="" autofocus spellcheck="false" autocomplete="off">
  </div>
  <input type="hidden" name="at" value="${folder}"><input type="hidden" name="filter" value="${filter}">
  <div id="entries" tabindex="-1">${rows.slice(0, maxRows)}
    ${rows.length === 0 && html`<div class="empty">${kind === 'folder' ? '하위 폴더가 없습니다.' : '파일이 없습니다.'}</div>`}
    ${rows.length > maxRows && html`<div class="empty">${rows.length - maxRows}개 더 있습니다. 경로를 입력하세요.</div>`}
  </div>
  ${problem ? html`<div id="problem" role="alert">${problem}</div>` : null}
  <div class="end">${kind !== 'folder' && (options.filters ?? []).map(filterButton)}
    <div class="buttons">
      <button id="choose" class="primary" name="do" value="choose">${buttonLabel}</button>
      <button id="cancel" name="do" value="cancel" data-cancel>취소</button>
    </div>
  </div>
</form></body>`,
  );
}
