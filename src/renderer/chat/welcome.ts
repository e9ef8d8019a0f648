/*
 * Fills the chat pane while no conversation is in it. A caller hands over the session state and
 * whether a model is available; with a session id the pane shows its folder, some tips and the
 * permission mode, without one it shows a guide and the buttons to begin. The last picture is
 * remembered as a string, so repeated calls with the same facts leave the elements alone.
 */
import type { PermissionMode } from '../../shared/messages/fields.ts';
import { makeButton, makeElement, requireElement } from '../dom/elements.ts';
import { type IconName, iconElement } from '../dom/icons.ts';
import { logoMark } from '../dom/logo.ts';
import type { ChatSessionState } from './session-state.ts';
import { permissionModeName } from './status/modes.ts';

const tips: [IconName, string][] = [
  ['search', '파일을 찾아 읽고 설명합니다'],
  ['pencil', '코드를 고치고 새 파일을 만듭니다'],
  ['terminal', '명령을 실행합니다. 입력이 필요하면 터미널 칸이 열립니다'],
  ['globe', '웹을 검색하고 문서를 읽어 옵니다'],
];

/**
 * The guide follows the same flag as the buttons: without a model it puts signing in before
 * choosing a folder.
 */
export const welcomeGuide = (modelAvailable: boolean): string =>
  modelAvailable
    ? '폴더를 골라 세션을 시작하세요. oru가 그 폴더에서 읽고, 고치고, 실행합니다.'
    : '로그인한 뒤 폴더를 골라 세션을 시작하세요.';

/**
 * These functions are handed to the buttons as they are, so they are called without their object
 * and must not rely on `this`.
 */
type WelcomeActions = { newSession(): void; signIn(): void };

/** What stands in the chat pane while there is no conversation. */
export class Welcome {
  private readonly element = requireElement('chat-empty');
  private readonly actions: WelcomeActions;
  /**
   * Starts as text that no JSON array can equal, so the first call of show draws in any case.
   */
  private shown = '';

  constructor(actions: WelcomeActions) {
    this.actions = actions;
  }

  show({ sessionId, cwd, mode }: ChatSessionState, modelAvailable: boolean): void {
    // Holds just what the picture depends on. ["/a","x"] for a session and [true] without one
    // differ in length, so the two kinds cannot be mistaken for each other. The session id is left
    // out: two sessions with the same folder and mode look alike, and moving between them redraws
    // nothing. Whatever the picture comes to depend on must be added here, or it goes stale.
    const shown = JSON.stringify(sessionId ? [cwd, mode] : [modelAvailable]);
    // Its buttons keep the focus.
    if (shown === this.shown) return;
    this.shown = shown;
    this.element.className = 'welcome';
    this.element.replaceChildren(
      ...(sessionId ? welcomeToSession(cwd, mode) : welcomeWithoutSession(modelAvailable, this.actions)),
    );
  }
}

/** What an empty chat shows before any session is there. */
function welcomeWithoutSession(modelAvailable: boolean, actions: WelcomeActions): Element[] {
  const buttons = makeElement('div', 'line');
  // Just one button is primary: this one when a model is available, otherwise the sign-in button,
  // which is then put before it.
  const button = makeButton(modelAvailable ? 'primary' : 'plain', ' 새 세션…', actions.newSession);
  button.prepend(iconElement('newFolder', 16, 'icon btn-icon'));
  if (!modelAvailable) buttons.append(makeButton('primary', '로그인', actions.signIn));
  buttons.append(button);
  return [
    logoMark(72, 'oru-mark big'),
    makeElement('div', 'welcome-name', 'oru'),
    makeElement('p', 'welcome-guide', welcomeGuide(modelAvailable)),
    buttons,
  ];
}

/** What a session shows before its first message. */
function welcomeToSession(cwd: string, mode: PermissionMode): Element[] {
  const folder = makeElement('div', 'welcome-folder');
  folder.title = cwd;
  folder.append(iconElement('folder', 16), makeElement('span', '', cwd));
  const list = makeElement('ul', 'welcome-tips');
  for (const [icon, text] of tips) {
    const tip = makeElement('li');
    tip.append(iconElement(icon, 16, 'icon tip'), makeElement('span', '', text));
    list.append(tip);
  }
  const note = `실행 전에는 권한 모드(지금 ${permissionModeName(mode)})에 따라 묻습니다.`;
  return [
    logoMark(52, 'oru-mark big'),
    makeElement('h1', 'welcome-title', '무엇을 할까요?'),
    folder,
    list,
    makeElement('p', 'welcome-note', note),
  ];
}
