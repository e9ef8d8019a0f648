/*
 * Describes the settings tabs as data, so that the dialog can build its buttons and panels from
 * one list. The dialog walks the list once, when it is constructed, and calls each `panel` with a
 * section made for that tab and with the shared page. The first entry has a part of its own: it is
 * selected at the start, and it is refreshed whenever the dialog opens, whichever tab is shown.
 * `TabPage` joins the needs of the panels, so one page object can be handed to each of them.
 */
import { catalogText } from '../../shared/texts/catalogue.ts';
import type { IconName } from '../dom/icons.ts';
import { agentsPanel } from './agents-panel.ts';
import { type FontsPage, fontsPanel } from './fonts/fonts-panel.ts';
import { type GeneralPage, generalPanel } from './general/general-panel.ts';
import { hooksPanel } from './hooks-panel.ts';
import { type McpPage, mcpPanel } from './mcp/mcp-panel.ts';
import { type ModelsPage, modelsPanel } from './models/models-panel.ts';
import type { SettingsPanel } from './panel.ts';
import { permissionsPanel } from './permissions/permissions-panel.ts';
import { usagePanel } from './usage.ts';
import { webSearchPanel } from './web-search.ts';
import { workflowPanel } from './workflow-panel.ts';

/** What the tabs depend on, each on its part of it. */
export type TabPage = GeneralPage & FontsPage & ModelsPage & McpPage;

type SettingsTab = {
  /**
   * Must be unique: the dialog finds a tab by it and makes the button's element id from it, as in
   * `settings-tab-fonts`. Opening at an id that is not listed does nothing.
   */
  id: string;
  /**
   * Looked up while this module loads, not when the dialog is drawn.
   */
  label: string;
  icon: IconName;
  /** Makes the panel in an element that is its own. */
  panel(element: HTMLElement, page: TabPage): SettingsPanel;
};

/** The tabs, in their order. */
export const settingsTabs: SettingsTab[] = [
  { id: 'general', label: catalogText('desktop.settings.tab.general'), icon: 'gear', panel: generalPanel },
  { id: 'fonts', label: catalogText('desktop.settings.tab.font'), icon: 'textformat', panel: fontsPanel },
  { id: 'models', label: catalogText('desktop.settings.tab.models'), icon: 'cpu', panel: modelsPanel },
  {
    id: 'permissions',
    label: catalogText('desktop.settings.tab.permissions'),
    icon: 'shieldCheck',
    panel: permissionsPanel,
  },
  { id: 'mcp', label: catalogText('desktop.settings.tab.mcp'), icon: 'plug', panel: mcpPanel },
  {
    id: 'websearch',
    label: catalogText('desktop.settings.tab.webSearch'),
    icon: 'magnifier',
    panel: webSearchPanel,
  },
  { id: 'agents', label: catalogText('desktop.settings.tab.agents'), icon: 'users', panel: agentsPanel },
  { id: 'hooks', label: catalogText('desktop.settings.tab.hooks'), icon: 'branch', panel: hooksPanel },
  {
    id: 'workflow',
    label: catalogText('desktop.settings.tab.workflow'),
    icon: 'workflow',
    panel: workflowPanel,
  },
  { id: 'usage', label: catalogText('desktop.settings.tab.usage'), icon: 'chart', panel: usagePanel },
];
