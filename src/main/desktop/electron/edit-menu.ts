import { type BaseWindow, Menu, type WebContents } from 'electron';

/**
 * The menu of a right click, which Electron leaves to us. Where the page shows one of its own, none is asked for.
 * `corner` is where the page begins in the window.
 */
export function offerEditing(page: WebContents, window: BaseWindow, corner = () => ({ x: 0, y: 0 })): void {
  page.on('context-menu', (_event, { editFlags, menuSourceType, x, y }) => {
    const acts = [
      { can: editFlags.canCut, label: '잘라내기', click: () => page.cut() },
      { can: editFlags.canCopy, label: '복사', click: () => page.copy() },
      { can: editFlags.canPaste, label: '붙여넣기', click: () => page.paste() },
      { can: editFlags.canSelectAll, label: '모두 선택', click: () => page.selectAll() },
    ];
    const template = acts.filter(({ can }) => can).map(({ label, click }) => ({ label, click }));
    if (template.length === 0) return;
    const begin = corner();
    // Without a place it opens at the mouse.
    const place = menuSourceType === 'keyboard' ? { x: begin.x + x, y: begin.y + y } : {};
    Menu.buildFromTemplate(template).popup({ window, sourceType: menuSourceType, ...place });
  });
}
