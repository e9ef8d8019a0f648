import type { WaitingPrompt } from '../../../shared/messages/fields.ts';
import { dispatchEnvelopeText } from '../../../shared/text/request-fence.ts';
import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import { isTyped } from '../session-state.ts';

const shownPrompts = 3;

type PreviewText = { lines: string[]; more: string | null };

function previewText(queued: readonly WaitingPrompt[]): PreviewText | null {
  if (queued.length === 0) return null;
  const lines = queued.slice(0, shownPrompts).map(({ text }) => {
    const filled = dispatchEnvelopeText(text)
      .split('\n')
      .filter(line => line.trim());
    return (filled[0] ?? text) + (filled.length > 1 ? ' …' : '');
  });
  const rest = queued.length - shownPrompts;
  return {
    lines,
    more: rest > 0 ? `… +${rest}개 더` : null,
  };
}

/** The waiting prompts and the text of the box as one message; null when there is nothing to say. */
export function joinForSendNow(queued: readonly WaitingPrompt[], text: string): string | null {
  return [...queued.map(prompt => prompt.text), text.trim()].filter(part => part.trim()).join('\n\n') || null;
}

/** The prompts that wait in the run, above the prompt box. */
export class QueuePreview {
  private readonly element = requireElement('queue-list');
  private readonly sendNow: () => void;
  private shown: readonly WaitingPrompt[] | null = null;

  constructor(sendNow: () => void) {
    this.sendNow = sendNow;
  }

  show(queued: readonly WaitingPrompt[]): void {
    // Its button keeps a press that has begun.
    if (queued === this.shown) return;
    this.shown = queued;
    const { element } = this;
    const preview = previewText(queued);
    element.hidden = !preview;
    element.replaceChildren();
    if (!preview) return;
    const now = makeButton('quiet', '바로 보내기', this.sendNow);
    now.title =
      '대기 중인 메시지와 입력 중인 글을 한 메시지로 이어, 실행을 멈추고 바로 보냅니다 (Ctrl+Enter)';
    // Beside a text the key leads elsewhere: the style sheet shows this only while the box is empty.
    const takeBack = makeElement('span', 'queue-take-back', queued.some(isTyped) ? '↑ 고치기 · ' : '');
    const header = makeElement('span');
    header.append(`대기 중 ${queued.length}개 (`, takeBack, 'Ctrl+Enter 바로 보내기)');
    const head = makeElement('div', 'queue-head');
    head.append(header, now);
    element.append(head, ...preview.lines.map(line => makeElement('div', 'queue-line', line)));
    if (preview.more) element.append(makeElement('div', 'queue-more', preview.more));
  }
}
