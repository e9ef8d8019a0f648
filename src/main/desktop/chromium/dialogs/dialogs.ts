import { randomUUID } from 'node:crypto';
import type { Page, Route } from 'playwright-core';

/** Every dialog has an address of its own below this one, which nobody can guess. */
export const dialogPath = '/.dialog/';
/** Where a dialog finds the colours of the application's page. */
export const coloursPath = `${dialogPath}colours.css`;

export type DialogReply<T> = { html: string } | { answer: T };

export type Dialog<T> = {
  width: number;
  height: number;
  /** Every link and button of the dialog is a request: the next state of the page, or the answer. */
  reply(query: URLSearchParams): DialogReply<T> | Promise<DialogReply<T>>;
  /** The answer when the user closes the window. */
  dismissed: T;
};

type OpenDialog = {
  page: Page | null;
  /** It stays over the window that it belongs to. */
  owned: boolean;
  reply(query: URLSearchParams): Promise<string | null>;
  close(): void;
};

/** Questions to the user, each in a small window of its own. */
export class Dialogs {
  private readonly open = new Map<string, OpenDialog>();
  private readonly openWindow: (address: string, width: number, height: number) => Promise<void>;
  /** A style sheet that names them. */
  private readonly colours: () => string;

  constructor(
    openWindow: (address: string, width: number, height: number) => Promise<void>,
    colours: () => string,
  ) {
    this.openWindow = openWindow;
    this.colours = colours;
  }

  /** With a signal it belongs to no window, and is dismissed by the signal. */
  ask<T>({ width, height, reply, dismissed }: Dialog<T>, signal?: AbortSignal): Promise<T> {
    if (signal?.aborted) return Promise.resolve(dismissed);
    const path = `${dialogPath}${randomUUID()}`;
    return new Promise((resolve, reject) => {
      const finish = (answer: T) => {
        const page = this.open.get(path)?.page;
        this.open.delete(path);
        resolve(answer);
        page?.close().catch(() => {});
      };
      this.open.set(path, {
        page: null,
        owned: signal === undefined,
        close: () => finish(dismissed),
        reply: async query => {
          const replied = await reply(query);
          if ('html' in replied) return replied.html;
          finish(replied.answer);
          return null;
        },
      });
      signal?.addEventListener('abort', () => finish(dismissed));
      this.openWindow(path, width, height).catch(error => {
        this.open.delete(path);
        reject(error);
      });
    });
  }

  /** False when the window belongs to no dialog. */
  adopt(page: Page): boolean {
    const path = [...this.open.keys()].find(path => page.url().endsWith(path));
    const dialog = this.open.get(path ?? '');
    if (!dialog) return false;
    dialog.page = page;
    page.on('close', dialog.close);
    return true;
  }

  bringToFront(): void {
    for (const { page, owned } of this.open.values()) if (owned) page?.bringToFront().catch(() => {});
  }

  closeAll(): void {
    for (const dialog of this.open.values()) dialog.close();
  }

  async serve(route: Route): Promise<void> {
    const { pathname, searchParams } = new URL(route.request().url());
    if (pathname === coloursPath) return route.fulfill({ body: this.colours(), contentType: 'text/css' });
    const html = await this.open.get(pathname)?.reply(searchParams);
    // No content: the page stays as it is while its window closes.
    if (html == null) return route.fulfill({ status: 204 });
    await route.fulfill({
      body: html,
      contentType: 'text/html; charset=utf-8',
      headers: { 'cache-control': 'no-store' },
    });
  }
}
