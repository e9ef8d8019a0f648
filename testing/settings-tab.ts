import type { Locator, Page } from 'playwright-core';

/** Opens a tab of the settings. */
export async function openSettingsTab(page: Page, name: string): Promise<Locator> {
  await page.click('#settings-open');
  await page.getByRole('tab', { name, exact: true }).click();
  return page.getByRole('tabpanel');
}
