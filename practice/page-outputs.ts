import type { Page } from 'playwright-core';
import type { DesktopApi, EngineState } from '../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../src/shared/messages/engine-outputs.ts';

export type PageNews = { state: EngineState } | { output: PageOutput };

type Listening = { oru: DesktopApi; takeNews: () => Promise<PageNews[]> };

/**
 * Everything the page hears from the engine, from now on. It is fetched, not sent: a second pair of hands
 * on a page must not add functions to it, or the window's own bridge loses its answers.
 */
export async function listenToPage(page: Page): Promise<() => Promise<PageNews>> {
  await page.evaluate(() => {
    const window = globalThis as unknown as Listening;
    let waiting: PageNews[] = [];
    let wake = () => {};
    const add = (news: PageNews) => {
      waiting.push(news);
      wake();
    };
    window.takeNews = async () => {
      while (waiting.length === 0) {
        await new Promise<void>(resolve => {
          wake = resolve;
        });
      }
      const taken = waiting;
      waiting = [];
      return taken;
    };
    window.oru.engine.onState(state => add({ state }));
    window.oru.engine.onOutput(output => add({ output }));
  });
  const news: PageNews[] = [];
  return async () => {
    while (news.length === 0) {
      news.push(...(await page.evaluate(() => (globalThis as unknown as Listening).takeNews())));
    }
    return news.shift()!;
  };
}
