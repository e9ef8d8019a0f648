import type { DesktopApi, EngineState } from '../shared/messages/desktop-api.ts';
import { ChatController } from './chat/controller.ts';
import { requireElement } from './dom/elements.ts';
import { iconElement } from './dom/icons.ts';
import { logoMark } from './dom/logo.ts';
import { answerImagePrep } from './images/answer-prep.ts';
import { pageOutputRoutes } from './output-routing.ts';
import { TerminalPane } from './panes/terminal/terminal-pane.ts';
import { SessionList } from './sessions/session-list.ts';

declare const oru: DesktopApi;

/** Builds the page's parts, ties them together and gives each what it must know. */
function startPage(): void {
  const { request, onOutput } = oru.engine;
  const open = (sessionId: string) => request({ type: 'session.open', sessionId });

  answerImagePrep(oru.images);
  requireElement('rail-logo').prepend(logoMark(20, 'oru-mark', true));
  requireElement('session-new').prepend(iconElement('newFolder', 14, 'icon btn-icon'));

  const list = new SessionList({
    select: sessionId => request({ type: 'session.preview', sessionId }),
    create: createSessionFromPicker,
    open,
    fork: sessionId => request({ type: 'session.fork', sessionId }),
    close: sessionId => request({ type: 'session.close', sessionId }),
    delete: sessionId => request({ type: 'session.delete', sessionId }),
    refused: text => chat.notice(text, 'error'),
    // Nothing keeps the page's preferences yet.
    folds: () => {},
  });
  const chat = new ChatController(oru, {
    newSession: createSessionFromPicker,
    openPreview: open,
    activity: ({ running, waiting }) => list.setActivity(running, waiting),
    shown: (sessionId, preview) => terminal.setSession(sessionId, preview),
  });
  const terminal = new TerminalPane(oru, {
    folder: () => chat.folder,
    openSession: open,
    focusChat: () => chat.focus(),
  });
  onOutput(pageOutputRoutes(chat, list, terminal, request));
  showEngineStatus({
    ready: () => {
      chat.engineReady();
      request({ type: 'sessions.list' });
    },
    stopped: () => chat.engineStopped(),
  });
}

async function createSessionFromPicker(): Promise<void> {
  const cwd = await oru.newSessionFolder();
  if (cwd) oru.engine.request({ type: 'session.create', cwd, model: null, mode: null });
}

const engineTexts: { [K in EngineState['kind']]: string } = {
  starting: '엔진: 시작 중',
  ready: '엔진: 준비됨',
  stopped: '엔진: 멈춤',
};

function showEngineStatus(told: { ready(): void; stopped(): void }): void {
  oru.appInfo().then(({ version, arch, jobObject }) => {
    const cleanup = jobObject ? '' : ' · 프로세스 정리 꺼짐';
    requireElement('status-app').textContent = `oru ${version} · ${arch}${cleanup}`;
  });
  const status = requireElement('status-engine');
  oru.engine.onState(state => {
    status.textContent = engineTexts[state.kind];
    status.dataset.state = state.kind;
    if (state.kind === 'ready') told.ready();
    if (state.kind === 'stopped') told.stopped();
  });
}

startPage();
