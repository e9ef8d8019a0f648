/*
 * Fills a banner with a question worded by whether the offer has a file, and with two buttons that
 * pass the answer to the caller's callbacks.
 */
import type { WebOffer } from '../../../shared/messages/run-events.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';

export function webOfferText({ label, file }: WebOffer): string {
  const made = file ? '웹 페이지를 만들었습니다' : '로컬 서버가 떴습니다';
  return `${made}: ${label} — 브라우저 칸에서 열까요?`;
}

export function offerBanner(
  banner: HTMLElement,
  offer: WebOffer,
  answer: { open(): void; refuse(): void },
): void {
  banner.title = offer.label;
  const open = makeButton('plain', '열기', answer.open);
  open.title = '브라우저 칸에서 엽니다 (Ctrl+Shift+O)';
  // Replacing all children also drops the buttons of an earlier offer.
  banner.replaceChildren(
    makeElement('p', '', webOfferText(offer)),
    makeButton('quiet', '아니요', answer.refuse),
    open,
  );
}
