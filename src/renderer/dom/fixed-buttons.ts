/*
 * Puts icons on buttons that the markup already holds, each looked up by its id within the given
 * root. A table pairs the ids with an icon and says whether the text stays beside it; the settings
 * button is done apart, with a glyph of its own. Buttons that are missing or have their icon are
 * passed over, so a second call changes nothing.
 */
import { type IconName, iconElement, settingsGlyph } from './icons.ts';

type Look = 'icon and name' | 'icon only';

/** The buttons of the page's own markup, by their id. */
const icons: { [id: string]: [IconName, Look] } = {
  'session-new': ['newFolder', 'icon and name'],
  'conv-menu-open': ['bubble', 'icon and name'],
  'terminal-toggle': ['terminal', 'icon only'],
  'terminal-max': ['expand', 'icon only'],
  'browser-toggle': ['globe', 'icon only'],
  'browser-max': ['expand', 'icon only'],
  'update-new': ['download', 'icon and name'],
  'signin-go': ['userCircle', 'icon and name'],
  'shell-add': ['plus', 'icon only'],
  'browser-back': ['chevronLeft', 'icon only'],
  'browser-forward': ['chevronRight', 'icon only'],
  'browser-external': ['externalLink', 'icon and name'],
  'mcp-file': ['externalLink', 'icon and name'],
  'update-check': ['download', 'icon and name'],
  'bugs-open': ['alert', 'icon and name'],
  'settings-close': ['chevronLeft', 'icon only'],
};

/** Puts their icons on the buttons of the markup that do not have one yet. */
export function decorateButtons(root: ParentNode = document): void {
  // Only an icon that is a direct child counts. Null stands both for a button that has one and for
  // an id that is not found.
  const plain = (id: string) => {
    const button = root.querySelector<HTMLElement>(`#${id}`);
    return button?.querySelector(':scope > .btn-icon') ? null : button;
  };
  const settings = plain('settings-open');
  settings?.classList.add('with-icon');
  settings?.prepend(settingsGlyph(20, 'icon btn-icon'));
  for (const [id, [icon, look]] of Object.entries(icons)) {
    const button = plain(id);
    if (!button) continue;
    button.classList.add('with-icon');
    if (look === 'icon only') {
      // Read before the children are replaced, which removes the text. It lives on as label and
      // tooltip, unless the markup has set these itself.
      const name = button.textContent.trim();
      button.ariaLabel ||= name;
      button.title ||= name;
      button.classList.add('icon-only');
      button.replaceChildren(iconElement(icon, 16, 'icon btn-icon'));
    } else button.prepend(iconElement(icon, 14, 'icon btn-icon'));
  }
}
