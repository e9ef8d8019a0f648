/*
 * Passes text that arrives from outside to the chat, and returns whatever answer comes back to the
 * session named in the message, as a notice through `request`. The state line is kept between
 * calls: `remote.state` replaces it, and `command` reads it when the user asks. A guard message
 * leaves a notice in the chat and uncovers the badge in the status line.
 */
import type { PageRequest } from '../shared/messages/page-requests.ts';
import { remoteNoticeTexts } from '../shared/prompt/device-texts.ts';
import { slashCommandTexts } from '../shared/prompt/texts.ts';
import type { ChatController } from './chat/controller.ts';
import { showAlert } from './dom/alert.ts';
import { requireElement } from './dom/elements.ts';
import type { OutputHandlers } from './outputs.ts';

export type RemoteControlPage = {
  request(request: PageRequest): void;
  chat: Pick<ChatController, 'deliver' | 'notice' | 'input'>;
  openSettings(): void;
};

/**
 * A longer notice is cut to this many UTF-16 units, so its end is lost.
 */
const mostNotice = 1_023;

/** What comes from paired phones and other sessions, and what the user hears of the phones. */
export function remoteControl({ request, chat, openSettings }: RemoteControlPage): {
  outputs: OutputHandlers<`remote.${'state' | 'guard' | 'input'}`>;
  command(pair: boolean): void;
} {
  // Stands until the first `remote.state` arrives; a command given before that reports this word.
  let line = '꺼짐';
  return {
    outputs: {
      'remote.state': output => {
        line = output.line;
      },
      'remote.guard': () => {
        chat.notice(remoteNoticeTexts.joined);
        const badge = requireElement('status-remote');
        badge.textContent = remoteNoticeTexts.badge;
        badge.title = remoteNoticeTexts.badgeTitle;
        badge.hidden = false;
      },
      'remote.input': ({ sessionId, view, text, unasked }) => {
        const tell = (words: string) =>
          request({ type: 'remote.notice', sessionId, text: words.slice(0, mostNotice) });
        let answer: string | null;
        // Text with a view goes to the chat even while a dialog is open; the dialog only holds off
        // text without one.
        if (view) answer = chat.deliver(view, text, unasked);
        // Its command would go on behind what the user is dealing with.
        else if (document.querySelector('dialog[open]')) answer = remoteNoticeTexts.busyWindow;
        else answer = chat.input.takeFromDevice(sessionId, text, tell);
        if (answer) tell(answer);
        // It may come from another session, which hears nothing.
        if (answer && view) console.error(`not given to session ${sessionId.slice(0, 8)}: ${answer}`);
      },
    },
    command: pair => {
      if (!pair) openSettings();
      showAlert(pair ? slashCommandTexts.remotePair : `원격 제어: ${line}`);
    },
  };
}
