/*
 * Builds the conversation menu behind one button in the page. The entries are made anew on each
 * click, so what is disabled and how it is worded fits that moment, with nothing to update while
 * the menu is closed. Some entries act on the conversation directly, others send a slash action to
 * the given `command`, the same way a typed command goes.
 */
import type { SlashAction } from '../../../shared/prompt/actions.ts';
import { requireElement } from '../../dom/elements.ts';
import { openMenu } from '../../dom/menu.ts';
import { isRunning, openSessionOf } from '../../facts.ts';
import { pageKeys } from '../../keys.ts';
import type { DialogsPage } from '../dialogs.ts';
import { openCompactDialog } from './compact-dialog.ts';

type Windows = {
  command(action: SlashAction): void;
  recommendMode(): void;
};

/** The menu in the head of the window: all that can be done with the shown conversation. */
export function conversationMenu(page: DialogsPage, { command, recommendMode }: Windows): void {
  const { facts, chat } = page;
  const button = requireElement('conv-menu-open');
  button.addEventListener('click', () => {
    const { conversation } = chat;
    // Compacting and clearing share this condition. An entry can become outdated while the menu
    // stands open; `clear` and openCompactDialog therefore ask `possible` again and do nothing
    // when it is null.
    const fixed = !conversation.possible;
    // The goal and the mode recommendation need an open session, but a running one still allows
    // the goal. The context window asks for no more than a shown id, the same test that its `open`
    // makes.
    const isOpen = openSessionOf(facts) !== null;
    openMenu(
      [
        {
          text: '대화 압축…',
          keys: pageKeys.compact,
          disabled: fixed,
          action: () => openCompactDialog(page),
        },
        { text: '대화 지우기', keys: pageKeys.clear, disabled: fixed, action: () => conversation.clear() },
        {
          text: '컨텍스트와 사용량…',
          disabled: !facts.shown.value.id,
          action: () => command({ kind: 'context' }),
        },
        {
          text: '목표(Goal)…',
          keys: pageKeys.goal,
          disabled: !isOpen,
          action: () => command({ kind: 'goalWindow' }),
        },
        { text: '상태와 진단…', keys: pageKeys.status, action: () => command({ kind: 'status' }) },
        { text: '모드 추천…', disabled: !isOpen || isRunning(facts), action: recommendMode },
        {
          text: chat.expanded ? '생각·도구 결과 접기' : '생각·도구 결과 모두 펼치기',
          keys: pageKeys.details,
          action: () => chat.toggleDetails(),
        },
      ],
      button,
    );
  });
}
