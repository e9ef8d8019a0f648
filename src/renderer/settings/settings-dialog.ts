import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { moveWithArrows } from '../dom/arrows.ts';
import { showDialog, whenClosed } from '../dom/dialog.ts';
import { makeButton, makeElement, requireElement } from '../dom/elements.ts';
import { lineOf } from '../dom/fact-list.ts';
import { decorateButtons } from '../dom/fixed-buttons.ts';
import { iconElement } from '../dom/icons.ts';
import { pageKeys } from '../keys.ts';
import { aboutSection } from './about.ts';
import type { PanelPage, SettingsPanel } from './panel.ts';
import { settingsTabs, type TabPage } from './tabs.ts';

export type SettingsDialogPage = Omit<TabPage, 'updates'> & {
  /** What there is to know of new versions, and what hears that it is in sight. */
  updates: { section: HTMLElement; seen(): void };
  /** Who is signed in, kept up to date by the account's own room; and what ends the sign-in. */
  account: HTMLElement;
  signOut: HTMLButtonElement;
  reportBug(): void;
};

/** As much of the dialog as the account may take when it opens. */
const mostAccount = 0.4;

type DrawnTab = { id: string; button: HTMLButtonElement; section: HTMLElement; panel: SettingsPanel };

/** The one place for all that can be set. It is made once, and stands in the window only while it is open. */
export class SettingsDialog {
  private readonly dialog = makeElement('dialog', 'large settings');
  private readonly account: HTMLElement;
  private readonly seen: () => void;
  private readonly opener = requireElement('settings-open');
  private readonly tabs: DrawnTab[];
  private readonly stopAt: (tab: HTMLElement) => void;
  private selected: DrawnTab;

  constructor(page: SettingsDialogPage) {
    const { dialog, opener } = this;
    const updates = makeElement('section');
    const switches = makeElement('div');
    updates.append(page.updates.section, switches);
    this.account = page.account;
    this.seen = page.updates.seen;
    const strip = makeElement('nav', 'tabs tall');
    strip.role = 'tablist';
    strip.ariaLabel = catalogText('common.settings.title');
    this.tabs = settingsTabs.map(({ id, label, icon, panel }) => {
      const button = makeButton('tab', label, () => this.select(id));
      button.id = `settings-tab-${id}`;
      button.role = 'tab';
      button.tabIndex = -1;
      button.prepend(iconElement(icon, 20));
      strip.append(button);
      const section = makeElement('section');
      section.role = 'tabpanel';
      section.setAttribute('aria-labelledby', button.id);
      return { id, button, section, panel: panel(section, { ...page, updates: switches }) };
    });
    this.selected = this.tabs[0]!;
    this.stopAt = moveWithArrows(strip, '[role=tab]', { sideways: true });
    const end = makeElement('section');
    end.append(lineOf([page.signOut]));

    dialog.id = 'settings';
    dialog.setAttribute('aria-labelledby', 'settings-name');
    dialog.append(
      headOf(page, () => dialog.close()),
      page.account,
      strip,
      ...this.tabs.map(({ section }) => section),
      updates,
      supportSection(page.reportBug),
      aboutSection(page),
      end,
    );
    decorateButtons(dialog);
    this.show();

    opener.addEventListener('click', () => this.open());
    page.facts.engine.follow(state => {
      if (state === 'ready' && dialog.open) this.refresh();
    });
  }

  /** Opens the settings at a tab, or at the one that was seen last. */
  open(tab?: string): void {
    const chosen = tab ? this.tabs.find(({ id }) => id === tab) : this.selected;
    if (!chosen || this.dialog.open) return;
    this.selected = chosen;
    this.show();
    this.refresh();
    this.seen();
    showDialog(this.dialog);
    this.opener.ariaPressed = 'true';
    whenClosed(this.dialog, () => {
      this.opener.ariaPressed = 'false';
    });
    chosen.button.focus();
    const { offsetHeight } = this.account;
    // In a low window nothing else would be in sight.
    if (tab || offsetHeight > mostAccount * this.dialog.clientHeight) this.dialog.scrollTop = offsetHeight;
  }

  close(): void {
    this.dialog.close();
  }

  openAccount(): void {
    this.open();
    this.dialog.scrollTop = 0;
    this.account.querySelector<HTMLElement>('button:enabled, a')?.focus();
  }

  /** Tells every tab what the engine says. */
  readonly hear = (output: PageOutput): void => {
    for (const { panel } of this.tabs) panel.onOutput?.(output);
  };

  private select(id: string): void {
    this.selected = this.tabs.find(tab => tab.id === id)!;
    this.show();
    this.selected.panel.refresh();
    // The tab begins right below the strip, however far down the one before was read.
    this.dialog.scrollTop = Math.min(this.dialog.scrollTop, this.account.offsetHeight);
  }

  private show(): void {
    for (const tab of this.tabs) {
      tab.button.ariaSelected = String(tab === this.selected);
      tab.section.hidden = tab !== this.selected;
    }
    this.stopAt(this.selected.button);
  }

  /** The session may be another than when the tab was seen last; and some general settings are always in sight. */
  private refresh(): void {
    for (const { panel } of new Set([this.tabs[0]!, this.selected])) panel.refresh();
  }
}

function supportSection(reportBug: () => void) {
  const section = makeElement('section');
  const report = makeButton('plain', catalogText('common.support.report'), reportBug);
  report.id = 'bugs-open';
  report.title = pageKeys.bugReport;
  section.append(makeElement('h3', '', catalogText('common.support.title')), lineOf([report]));
  return section;
}

function headOf({ facts }: PanelPage, close: () => void) {
  const head = makeElement('header', 'line');
  const back = makeButton('quiet', catalogText('common.settings.back'), close);
  back.id = 'settings-close';
  const name = makeElement('h2', '', catalogText('common.settings.title'));
  name.id = 'settings-name';
  const version = makeElement('span', 'muted apart');
  facts.app.follow(app => {
    version.textContent = app && catalogText('common.settings.version', { v: app.version });
  });
  head.append(back, name, version);
  return head;
}
