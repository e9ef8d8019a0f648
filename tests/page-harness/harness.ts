/*
 * Bundles the page of the application and opens it in Chromium without a server or a real host.
 * `startHarness` builds once and keeps the results in memory, and each `open` gives a page in a
 * browser context of its own. `fakeDesktopApi` runs in that page before its script and puts two
 * objects on the window: `oru`, which the page calls, and `fake`, which the tests reach through
 * `page.evaluate`. What a test says goes through `fake` to the listeners that the page has
 * registered. What the page calls is gathered in lists there until a test fetches it.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { AccountState, ConnectionPhase } from '../../src/shared/messages/account.ts';
import type { AgentViewEvent, EngineState } from '../../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import type { UpdateView } from '../../src/shared/messages/update.ts';

/**
 * Nothing has to listen at this address: the route set in `openPage` answers the requests of the
 * page itself.
 */
const origin = 'http://oru.localhost';
/** For every picture of a stored conversation; it fills whatever place it is given. */
const picture =
  '<svg xmlns="http://www.w3.org/2000/svg"><rect width="100%" height="100%" fill="#7cb0ff"/></svg>';
/**
 * Found by the ending of the path. Another kind of file among those served needs its type here
 * too.
 */
const types = { html: 'text/html; charset=utf-8', js: 'text/javascript', css: 'text/css' };

/** The page alone in a browser, with a scripted engine behind it. */
export type PageUnderTest = {
  page: Page;
  /** What the engine says, in this order and at once. */
  say(...outputs: PageOutput[]): Promise<void>;
  run(runId: string, ...events: RunEvent[]): Promise<void>;
  engineState(state: EngineState): Promise<void>;
  /** What a shell of the user writes, by its number from 1. */
  shell(id: number, data: string): Promise<void>;
  /** What happens in the agent's terminal of a session. */
  agent(sessionId: string, ...events: AgentViewEvent[]): Promise<void>;
  account(state: AccountState): Promise<void>;
  connection(phase: ConnectionPhase | null): Promise<void>;
  update(view: UpdateView): Promise<void>;
  /** What the page has asked of the updater since it was asked last. */
  updateCalls(): Promise<string[]>;
  /** What the page asked of the account since the last call: the member and its arguments. */
  accountCalls(): Promise<unknown[][]>;
  /** What the page asked of the engine since the last call. */
  requests(): Promise<PageRequest[]>;
  /** What the user typed into the agent's terminal since the last call. */
  typed(): Promise<string>;
  /**
   * Ends the browser context with its page; the browser stays for the next test.
   */
  close(): Promise<void>;
};

export type Harness = {
  open(size?: { width: number; height: number }): Promise<PageUnderTest>;
  /**
   * Ends the browser and with it every page that is still open.
   */
  close(): Promise<void>;
};

/** Apart from the application's own. */
export const openBrowser = (): Promise<Browser> =>
  chromium.launch({ executablePath: process.env.ORU_CHROMIUM ?? '/usr/bin/chromium' });

/**
 * The paths of the sources are relative, so the tests have to be run from the root of the project.
 */
export async function startHarness(): Promise<Harness> {
  const folder = mkdtempSync(join(tmpdir(), 'oru-page-'));
  await build({
    entryPoints: {
      page: 'src/renderer/page.ts',
      images: 'src/renderer/images/worker.ts',
      'page.css': 'src/renderer/styles/page.css',
    },
    entryNames: '[name]',
    bundle: true,
    format: 'iife',
    target: 'chrome130',
    charset: 'utf8',
    outdir: folder,
    logLevel: 'warning',
  });
  // The style sheet ends up as `page.css.css`, because esbuild adds its own ending to the entry
  // name `page.css`. The page asks for it as `/page.css`.
  const files = new Map([
    ['/page.html', readFileSync('src/renderer/page.html')],
    ['/page.js', readFileSync(join(folder, 'page.js'))],
    ['/images.js', readFileSync(join(folder, 'images.js'))],
    ['/page.css', readFileSync(join(folder, 'page.css.css'))],
  ]);
  // The built files are in memory by now, so nothing is left on the disk while the tests run.
  rmSync(folder, { recursive: true });
  const browser = await openBrowser();
  return { open: size => openPage(browser, files, size), close: () => browser.close() };
}

/**
 * Without a size the window is 1280 by 800 pixels.
 */
async function openPage(
  browser: Browser,
  files: Map<string, Buffer>,
  viewport = { width: 1280, height: 800 },
): Promise<PageUnderTest> {
  // A new context has a session storage of its own, so preferences that one test has set do not
  // reach the next.
  const context = await browser.newContext({ viewport, locale: 'ko-KR' });
  const page = await context.newPage();
  // Errors in the page are printed beside the test's output; they do not fail the test by
  // themselves.
  page.on('pageerror', error => console.error('page error:', error));
  page.on('console', message => {
    if (message.type() === 'error') console.error('page:', message.text());
  });
  // This has to stand before `goto`, or the very first request would look for a server.
  await page.route('**/*', route => {
    // The path alone decides, so a query behind it changes nothing.
    const path = new URL(route.request().url()).pathname;
    if (path.startsWith('/picture/')) return route.fulfill({ body: picture, contentType: 'image/svg+xml' });
    const body = files.get(path);
    const ending = path.split('.').pop() as keyof typeof types;
    // What was not built gets a 404. For `/page.js` the ending is `js`, which gives the type
    // `text/javascript`.
    return body ? route.fulfill({ body, contentType: types[ending] }) : route.fulfill({ status: 404 });
  });
  // Playwright runs this at every load, a reload included, so the listeners and lists begin empty
  // each time. The function is sent over as text and can use nothing of this module.
  await page.addInitScript(fakeDesktopApi);
  await page.goto(`${origin}/page.html`);

  // The whole list goes over in one call and is told in one loop, so the page cannot handle a
  // click or draw between two outputs.
  const say = (...outputs: PageOutput[]) =>
    page.evaluate(list => {
      for (const output of list) (window as unknown as Fake).fake.output(output);
    }, outputs);
  return {
    page,
    say,
    run: (runId, ...events) => say(...events.map(event => ({ type: 'run.event' as const, runId, event }))),
    engineState: state => page.evaluate(value => (window as unknown as Fake).fake.state(value), state),
    shell: (id, data) =>
      page.evaluate(output => (window as unknown as Fake).fake.shell(output), { id, data }),
    // The session id is laid over each event here, so that tests need not repeat it.
    agent: (sessionId, ...events) =>
      page.evaluate(
        list => {
          for (const event of list) (window as unknown as Fake).fake.agent(event);
        },
        events.map(event => ({ ...event, sessionId })),
      ),
    account: state => page.evaluate(value => (window as unknown as Fake).fake.account(value), state),
    connection: phase => page.evaluate(value => (window as unknown as Fake).fake.connection(value), phase),
    update: view => page.evaluate(value => (window as unknown as Fake).fake.update(value), view),
    // `splice(0)` returns the calls and empties the list in one step in the page, so no call is
    // lost or reported twice. The three members below do the same.
    updateCalls: () => page.evaluate(() => (window as unknown as Fake).fake.updateCalls.splice(0)),
    accountCalls: () => page.evaluate(() => (window as unknown as Fake).fake.accountCalls.splice(0)),
    requests: () => page.evaluate(() => (window as unknown as Fake).fake.requests.splice(0)),
    typed: () => page.evaluate(() => (window as unknown as Fake).fake.typed.splice(0).join('')),
    close: () => context.close(),
  };
}

/**
 * The tests' side of the window. The lists have to remain the same arrays that `fakeDesktopApi`
 * fills, which is why they are emptied and not replaced.
 */
type Fake = {
  fake: {
    output(output: unknown): void;
    state(state: unknown): void;
    shell(output: unknown): void;
    agent(event: unknown): void;
    account(state: unknown): void;
    connection(phase: unknown): void;
    update(view: unknown): void;
    updateCalls: string[];
    accountCalls: unknown[][];
    typed: string[];
    requests: PageRequest[];
  };
};

/** Runs in the page, before its own script. */
function fakeDesktopApi(): void {
  // One list of listeners for each channel, filled when the page registers. What is told while a
  // list is empty is lost, as nothing is kept for later.
  const outputs: ((value: unknown) => void)[] = [];
  const states: ((value: unknown) => void)[] = [];
  const shells: ((value: unknown) => void)[] = [];
  const agents: ((value: unknown) => void)[] = [];
  const accounts: ((value: unknown) => void)[] = [];
  const connections: ((value: unknown) => void)[] = [];
  const updates: ((value: unknown) => void)[] = [];
  const updateCalls: string[] = [];
  const accountCalls: unknown[][] = [];
  const accountCall =
    (name: string) =>
    async (...values: unknown[]) => {
      // The name comes first and the arguments follow: a call `signOut()` is kept as
      // `['signOut']`.
      accountCalls.push([name, ...values]);
      return null;
    };
  const typed: string[] = [];
  // One short path and one long one with Korean names, for the list of trusted folders.
  let folders = [
    '/home/kim/work/web-shop',
    '/home/kim/고객/한빛물류/2026-상반기/warehouse/inventory-forecast',
  ];
  const removed = (folder: string | null) => {
    // `null` removes all folders. The page gets the new list back, and later calls of `list` see
    // it too.
    folders = folder === null ? [] : folders.filter(other => other !== folder);
    return folders;
  };
  const requests: unknown[] = [];
  // Goes through the list at the time of the call, so listeners that register after `fake` was
  // made are reached as well.
  const tell = (listeners: ((value: unknown) => void)[]) => (value: unknown) => {
    for (const listener of listeners) listener(value);
  };
  Object.assign(window, {
    fake: {
      output: tell(outputs),
      state: tell(states),
      shell: tell(shells),
      agent: tell(agents),
      account: tell(accounts),
      connection: tell(connections),
      update: tell(updates),
      updateCalls,
      accountCalls,
      typed,
      requests,
    },
    oru: {
      appInfo: async () => ({
        version: '0.1.0',
        arch: 'x64',
        platform: 'win32',
        windowsBuild: null,
        jobObject: true,
        build: '',
        versionLine: '0.1.0 (x64)',
        privacy: { personal: 'https://example.com/privacy', organization: null },
        unread: [],
      }),
      // Kept over a reload, as the host keeps them.
      prefs: {
        // Gives `null` as long as nothing has been set.
        get: async () => JSON.parse(sessionStorage.getItem('prefs') ?? 'null'),
        set: async (changes: object) => {
          const none = { terminalWidth: null, browserWidth: null, openSession: null, resumeSession: null };
          const font = { family: '', size: 13 };
          const defaults = { ...none, chatFont: font, terminalFont: font, sessionFolds: null };
          // The first change is laid over the defaults, later ones over what is stored. This goes
          // one level deep: a new `chatFont` replaces the old one as a whole, so it has to bring
          // both family and size.
          const known = JSON.parse(sessionStorage.getItem('prefs') ?? JSON.stringify(defaults));
          sessionStorage.setItem('prefs', JSON.stringify({ ...known, ...changes }));
          return { ...known, ...changes };
        },
      },
      managedState: async () => ({ problem: null, file: '' }),
      managedRecheck: async () => ({ problem: null, file: '' }),
      terminal: {
        // No shell runs behind these. A test writes into a terminal with `shell`, or puts its own
        // functions here to see the calls.
        start() {},
        input() {},
        resize() {},
        stop() {},
        drew() {},
        onData: (listener: never) => shells.push(listener),
        onExit() {},
      },
      // A test picks the answer by setting `yolo` on the window. It is read at the time of the
      // call, so it can change between two questions. `picked` and `focused` below work the same
      // way.
      confirmYolo: async () => (window as unknown as { yolo?: string }).yolo ?? 'cancel',
      images: {
        onPrep() {},
        prepped() {},
        // What is pasted or dropped here lies nowhere, unless its name says where.
        pathOf: async (file: File) => (file.name.startsWith('/') ? file.name : ''),
        pick: async () => (window as unknown as { picked?: string[] }).picked ?? [],
        // The path itself decides: one with `gone` in it gives `null`, one that ends in `/src`
        // gives true, and others give false.
        kinds: async (paths: string[]) =>
          paths.map(path => (path.includes('gone') ? null : path.endsWith('/src'))),
      },
      browser: {
        offer: async () => 'ask',
        tookOver() {},
        close() {},
        open() {},
        go() {},
        nav() {},
        place() {},
        external() {},
        get: async () => null,
        onState() {},
        onToggle() {},
      },
      agent: {
        onView: (listener: never) => agents.push(listener),
        // Just the text is kept; which session it was typed for is not.
        input: (_: string, text: string) => typed.push(text),
        resize() {},
      },
      account: {
        get: async () => null,
        onState: (listener: never) => accounts.push(listener),
        ...Object.fromEntries(
          ['signIn', 'cancel', 'signOut', 'openBrowser', 'recheck', 'importOrgKey', 'removeOrgKey'].map(
            name => [name, accountCall(name)],
          ),
        ),
      },
      update: {
        // The calls of the updater are kept by their names alone, without arguments, and
        // `updateCalls` gives them back in order.
        onView: (listener: never) => updates.push(listener),
        onOpenAbout() {},
        ...Object.fromEntries(
          ['check', 'move', 'install', 'restart'].map(name => [name, () => updateCalls.push(name)]),
        ),
      },
      connection: { onStatus: (listener: never) => connections.push(listener), network() {} },
      statusHost: async () => ({
        version: '0.1.0 (commit 1c2d3e4, 2026-03-01, 빌드 118)',
        git: 'C:\\Program Files\\Git\\cmd\\git.exe',
        system: 'Windows 11 Pro 10.0.26100 (x64)',
        orgKeyProblem: null,
      }),
      captureWindow: async () => null,
      windowFocused: async () => (window as unknown as { focused?: boolean }).focused ?? false,
      openMemoryFolder: async () => {},
      trust: {
        ask: async () => true,
        list: async () => folders,
        remove: async (folder: string) => removed(folder),
      },
      notices: async () => 'The licences of what the application is built from.',
      ...Object.fromEntries(
        ['Instructions', 'DataFolder', 'LayerFile', 'SettingsFile', 'AgentsFolder', 'WebLicenses'].map(
          name => [`open${name}`, async () => {}],
        ),
      ),
      newSessionFolder: async () => '/home/kim/work/web-shop',
      engine: {
        onState: (listener: never) => states.push(listener),
        onOutput: (listener: never) => outputs.push(listener),
        // The request is put on the list and nothing else happens. Each answer has to come from
        // the test, through `say` or `run`.
        request: (request: unknown) => requests.push(request),
      },
    },
  });
}
