import type { Page } from 'playwright-core';

/** Answers the newest question. One that has just appeared takes no click yet. */
export async function answer(page: Page, name = '한 번 허용'): Promise<void> {
  const button = (await page.getByRole('button', { name }).last().elementHandle())!;
  do await button.click();
  while ((await button.isVisible()) && (await button.isEnabled()));
}
