import { catalogText } from '../../shared/texts/catalogue.ts';
import type { IconName } from '../dom/icons.ts';
import { agentsPanel } from './agents-panel.ts';
import { type GeneralPage, generalPanel } from './general/general-panel.ts';
import { hooksPanel } from './hooks-panel.ts';
import { mcpPanel } from './mcp/mcp-panel.ts';
import type { SettingsPanel } from './panel.ts';
import { permissionsPanel } from './permissions/permissions-panel.ts';
import { workflowPanel } from './workflow-panel.ts';

type SettingsTab = {
  id: string;
  label: string;
  icon: IconName;
  /** Makes the panel in an element that is its own. */
  panel(element: HTMLElement, page: GeneralPage): SettingsPanel;
};

/** The tabs, in their order. */
export const settingsTabs: SettingsTab[] = [
  { id: 'general', label: catalogText('desktop.settings.tab.general'), icon: 'gear', panel: generalPanel },
  {
    id: 'permissions',
    label: catalogText('desktop.settings.tab.permissions'),
    icon: 'shieldCheck',
    panel: permissionsPanel,
  },
  { id: 'mcp', label: catalogText('desktop.settings.tab.mcp'), icon: 'plug', panel: mcpPanel },
  { id: 'agents', label: catalogText('desktop.settings.tab.agents'), icon: 'users', panel: agentsPanel },
  { id: 'hooks', label: catalogText('desktop.settings.tab.hooks'), icon: 'branch', panel: hooksPanel },
  {
    id: 'workflow',
    label: catalogText('desktop.settings.tab.workflow'),
    icon: 'workflow',
    panel: workflowPanel,
  },
];
