/*
 * Builds the parts of the page and hands each of them callbacks that reach the others. Many
 * callbacks name constants declared further down, so they may run only after those declarations.
 * What the parts share lies in `facts` and in the kept fields. Requests go to the engine through
 * `request`; its outputs come back through one table of handlers and, beside it, to the settings
 * dialog. The engine's state is listened to last, when those who go by it are in place.
 */
import type { DesktopApi, EngineState } from '../shared/messages/desktop-api.ts';
import { followAccount, followConnection, followIdentity } from './account/account-room.ts';
import { showAccount } from './account/account-section.ts';
import { signOutButton } from './account/sign-out.ts';
import { applicationCommands } from './application-commands.ts';
import { BugReports } from './bugs/bug-reports.ts';
import { type WorkRow, workRows } from './chat/composer/work-rows.ts';
import { ChatController } from './chat/controller.ts';
import { followShownSession } from './chat/head.ts';
import { sessionDialogs } from './dialogs/dialogs.ts';
import { DispatchPanel } from './dispatch/panel.ts';
import { makeElement, requireElement } from './dom/elements.ts';
import { decorateButtons } from './dom/fixed-buttons.ts';
import { logoMark } from './dom/logo.ts';
import { takeDoubleClicksAsOne } from './dom/press.ts';
import { type PageFacts, pageFacts } from './facts.ts';
import { followFonts } from './fonts.ts';
import { answerImagePrep } from './images/answer-prep.ts';
import { KeptFields } from './kept-fields.ts';
import { listenToKeys } from './keys.ts';
import { checkManagedState } from './managed-block.ts';
import { takeOutputs } from './outputs.ts';
import { BrowserPane } from './panes/browser/browser-pane.ts';
import { SidePanes } from './panes/side-panes.ts';
import { TerminalPane } from './panes/terminal/terminal-pane.ts';
import { pagePreferences } from './preferences.ts';
import { remoteControl } from './remote-control.ts';
import { followDeleted } from './sessions/deleted.ts';
import { beginSession } from './sessions/new-session.ts';
import { SessionList } from './sessions/session-list.ts';
import { sessionOutputs } from './sessions/shown-session.ts';
import { SettingsDialog } from './settings/settings-dialog.ts';
import { updateRoom } from './settings/updates/update-room.ts';
import { shownSettings } from './shown-settings.ts';
import { unreadFileNotices } from './unread-files.ts';
import { newProjects } from './workflow/new-projects.ts';

declare const oru: DesktopApi;

/** Builds the page's rooms and joins them. */
function startPage(): void {
  // Both are called without their object from here on, so neither may rely on `this`.
  const { request, onOutput } = oru.engine;
  const facts = pageFacts();
  // The dialogs, the dispatch panel and the bug reports share this one instance: a second would
  // store under the same name and overwrite the first.
  const fields = new KeptFields(facts);
  const preferences = pagePreferences(oru.prefs, facts);
  const openSession = (sessionId: string) => {
    request({ type: 'session.open', sessionId });
    // The box may still hold the command that asked for it.
    queueMicrotask(() => chat.drafts.leave(sessionId));
  };

  const createSession = () => beginSession(oru, facts, why => chat.notice(why, 'error'));

  // Not awaited: the page is built meanwhile, and the block covers it if the answer names a
  // problem.
  void checkManagedState(oru);
  decorateButtons();
  takeDoubleClicksAsOne();
  requireElement('rail-logo').prepend(logoMark(20, 'oru-mark', true));
  answerImagePrep(oru.images);

  const chat = new ChatController(oru, facts, {
    newSession: () => void createSession(),
    openSession,
    offered: (sessionId, folder, offer) => void browser.offer(sessionId, folder, offer),
    // What `dialogs` does not take goes to `dispatch`, and what neither takes to `application`.
    // Both must give something truthy for an action they took, or it would be carried out further
    // down as well.
    command: (action, tell) => {
      if (action.kind === 'settings') settings.open(action.tab);
      else if (action.kind === 'newProject') projects.open(action.name);
      else if (action.kind === 'remote') remote.command(action.pair);
      else if (!dialogs.command(action, tell) && !dispatch.command(action, tell)) application(action);
    },
    tookOver: (from, to) => {
      dispatch.tookOver(from, to);
      terminal.tookOver(from, to);
      browser.tookOver(from, to);
    },
    laidAside: (sessionId, message) => dispatch.keepRead(message, sessionId),
  });
  // One function serves both places that learn of unread files: the session outputs and the app
  // info.
  const tellUnread = unreadFileNotices(text => chat.notices.error(text));
  const dialogs = sessionDialogs({ oru, facts, chat, fields });
  const updates = updateRoom(oru.update, facts);
  const application = applicationCommands({
    oru,
    facts,
    openAccount: () => settings.openAccount(),
    openUpdates: updates.open,
    // Called without an argument, `fields.save` counts as leaving and puts the texts into
    // `localStorage` at once, while the periodic save relies on the database.
    keepForRestart: () => {
      chat.loops.keep();
      chat.drafts.save();
      fields.save();
    },
  });
  offerRestart(facts, () => application({ kind: 'restart' }));
  const projects = newProjects(request, facts, (...notice) => chat.notices.tell(...notice));
  // `focusChat` is declared further down: passed by itself instead of in a function, it would
  // throw here.
  const dispatch = new DispatchPanel(request, facts, fields, () => focusChat());
  const bugReports = new BugReports({ ask: dispatch.ask, captureWindow: oru.captureWindow, fields });
  const reportBug = () => bugReports.open();
  const focusChat = () => {
    panes.release();
    chat.approvals.focus();
  };
  const panes = new SidePanes(facts, {
    // For the terminal it matters whether the pane opens with this or was open before; the browser
    // is entered the same way in both cases.
    enter: (pane, opens) => {
      if (pane === 'browser') browser.enter();
      else if (opens) terminal.opened();
      else terminal.enter();
    },
    leave: focusChat,
    // Gives `terminalWidth` or `browserWidth`, the names under which the widths are read again
    // once the preferences are loaded.
    widened: (pane, width) => preferences.save({ [`${pane}Width`]: width }),
  });
  const terminal = new TerminalPane(oru, facts, {
    isOpen: () => panes.isOpen('terminal'),
    open: () => panes.open('terminal'),
    openSession,
    focusChat,
  });
  // Presses the button itself, so that the shortcut and the pane run just what a click runs.
  const toggleBrowser = () => requireElement('browser-toggle').click();
  const browser = new BrowserPane(oru.browser, facts, {
    isOpen: () => panes.isOpen('browser'),
    open: () => panes.open('browser'),
    toggle: toggleBrowser,
  });
  // Only previews the session; `openSession` sends `session.open` instead.
  const lookInto = (sessionId: string) => {
    chat.drafts.leave(sessionId);
    request({ type: 'session.preview', sessionId });
  };
  const deleted = followDeleted(facts, sessionId => {
    chat.loops.forget(sessionId);
    oru.browser.close(sessionId);
  });
  const sessionList = new SessionList(facts, {
    select: lookInto,
    enter: sessionId => {
      // He was on his way to another one, and has changed his mind.
      if (chat.drafts.awaited) lookInto(sessionId);
      focusChat();
    },
    create: () => void createSession(),
    open: openSession,
    fork: sessionId => request({ type: 'session.fork', sessionId }),
    close: sessionId => request({ type: 'session.close', sessionId }),
    // The id is marked before the request goes. The kept fields are dropped by a later session
    // list that lacks the id; if the session stays in the list, so do they.
    delete: sessionId => {
      chat.drafts.deleted(sessionId);
      fields.deleted(sessionId);
      deleted(sessionId);
      request({ type: 'session.delete', sessionId });
    },
    refused: text => chat.notice(text, 'error'),
    folds: sessionFolds => preferences.save({ sessionFolds }),
  });
  followShownSession(facts);
  followFonts(facts);
  const act = followAccount(oru.account, facts, text => chat.notices.error(text));
  followConnection(oru.connection, () => chat.resends.ask());
  followIdentity(facts, () => chat.resends.clear());
  const account = makeElement('section', 'account');
  showAccount(account, { api: oru.account, facts, act });
  const settings = new SettingsDialog({
    oru,
    facts,
    preferences,
    model: { current: () => chat.model, choose: id => chat.chooseModel(id) },
    account,
    updates,
    signOut: signOutButton(facts, act),
    reportBug,
    // The settings close first, so that they do not stand open together with the dispatch panel.
    openDispatch: window => {
      settings.close();
      dispatch.show(window);
    },
  });

  const remote = remoteControl({ request, chat, openSettings: () => settings.open('general') });

  // `KeyActions` wants an action for each name in `pageKeys`. Those not written here, such as
  // `goal` and `clear`, have to come from the two spreads, or this does not compile.
  const keys = {
    details: () => chat.toggleDetails(),
    settings: () => settings.open(),
    browser: toggleBrowser,
    webOffer: () => browser.openOffer(),
    bugReport: reportBug,
    ...dialogs.keys,
    ...dispatch.keys,
  };
  // Reached only when nothing stands above the page and Escape has closed nothing within the last
  // 500 ms. `denyOldest` has to give false when there is nothing to deny, or the key would be used
  // up.
  listenToKeys(keys, [() => chat.approvals.denyOldest()]);
  // A kind has one handler: if two spreads bring the same kind, the later one silently replaces
  // the earlier.
  onOutput(
    takeOutputs({
      ...chat.outputs,
      ...dialogs.outputs,
      ...dispatch.outputs,
      ...projects.outputs,
      ...remote.outputs,
      ...shownSettings(request, facts),
      ...sessionOutputs(facts, chat, request, { resumed: preferences.resumed, tellUnread }),
      'claude.login': ({ command }) => terminal.typeInShell(command),
    }),
  );
  // The table leaves out the kinds that only the settings show, so the dialog hears the outputs
  // for itself.
  onOutput(settings.hear);
  // These arrive when the panes are already built; null leaves a pane at the width it has.
  void preferences.loaded.then(({ terminalWidth, browserWidth, sessionFolds }) => {
    sessionList.setFolds(sessionFolds);
    if (terminalWidth !== null) panes.setWidth('terminal', terminalWidth);
    if (browserWidth !== null) panes.setWidth('browser', browserWidth);
  });
  showStatus(facts);
  void oru.appInfo().then(info => {
    facts.app.set(info);
    tellUnread(info.unread);
  });
  oru.agent.onView(event => {
    if (event.kind === 'sandbox') facts.sandboxProblem.set(event.problem);
  });
  // Nothing is asked for before the engine is ready. Should it become ready once more, the lists
  // are fetched anew.
  facts.engine.follow(state => {
    if (state !== 'ready') return;
    request({ type: 'models.list' });
    request({ type: 'sessions.list' });
    request({ type: 'history.list' });
  });
  // What was brought back from the recycle bin meanwhile is there again.
  window.addEventListener('focus', () => {
    // An engine that is starting or has stopped is not asked; becoming ready brings the list
    // anyway.
    if (facts.engine.value === 'ready') request({ type: 'sessions.list' });
  });
  // Feeds the lists above, the restart row and the status text, which all follow `facts.engine`.
  oru.engine.onState(({ kind }) => facts.engine.set(kind));
}

/** Without its engine the window can do nothing else. */
function offerRestart({ engine }: PageFacts, restart: () => void): void {
  const show = workRows('엔진');
  const row: WorkRow = {
    id: 'stopped',
    icon: 'alert',
    text: '엔진이 멈췄습니다. 쓰던 글은 다시 시작해도 남습니다.',
    button: { text: '다시 시작', help: 'oru를 끝내고 다시 엽니다', action: restart },
  };
  // Any state but `stopped` passes an empty list, which takes the row away again.
  engine.follow(state => show(state === 'stopped' ? [row] : []));
}

/**
 * Keyed by the kinds of `EngineState`, so that a new kind without a look does not compile.
 */
const engineLooks: { [K in EngineState['kind']]: { text: string; dot: string } } = {
  starting: { text: '엔진: 시작 중', dot: 'working' },
  ready: { text: '엔진: 준비됨', dot: 'good' },
  stopped: { text: '엔진: 멈춤', dot: 'bad' },
};

function showStatus({ app, engine }: PageFacts): void {
  app.follow(info => {
    // There is no info until `oru.appInfo` has answered; the status text is left alone until then.
    if (!info) return;
    const { version, arch, jobObject } = info;
    // Only a missing job object is mentioned: with one the line ends after the architecture, as in
    // "oru 1.2.0 · x64".
    const cleanup = jobObject ? '' : ' · 프로세스 정리 꺼짐';
    requireElement('status-app').textContent = `oru ${version} · ${arch}${cleanup}`;
  });
  engine.follow(state => {
    const { text, dot } = engineLooks[state];
    requireElement('status-engine').textContent = text;
    // Replaces the whole class, so that the colour of the state before goes with it: `dot working`
    // becomes `dot good`.
    requireElement('engine-dot').className = `dot ${dot}`;
  });
}

// Has to stay below `engineLooks`: a constant cannot be read before its declaration has run.
startPage();
