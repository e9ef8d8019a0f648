/*
 * Measures a request to start a run or change its queue against the size limits and gives the text
 * for the first limit it breaks. The particular checks come first, so that the user hears what to
 * cut down; the general validity check comes last and can only say that the message is too big.
 */
import {
  maxImageBase64Together,
  maxQueued,
  maxRunImages,
  maxTextChars,
} from '../../../shared/messages/fields.ts';
import { isValidRequest, type PageRequest } from '../../../shared/messages/page-requests.ts';

/**
 * Four base64 characters carry three bytes: a limit of 4 × 2 ** 20 characters would be shown as
 * 3MB.
 */
const tooMuch = {
  text: `메시지가 너무 깁니다. 붙여 넣은 글을 포함해 ${maxTextChars.toLocaleString('en')}자까지 보낼 수 있습니다.`,
  images: `이미지는 메시지 하나에 ${maxRunImages}장까지 보낼 수 있습니다.`,
  imageBytes: `이미지는 메시지 하나에 모두 합쳐 ${(maxImageBase64Together * 3) / 4 / 2 ** 20}MB까지 보낼 수 있습니다. 나누어 보내세요.`,
  queued: `대기 중인 메시지가 너무 많습니다. ${maxQueued}개까지 둘 수 있습니다.`,
  other: '메시지가 너무 커서 보내지 못했습니다. 붙인 파일을 줄여 보세요.',
};

/** Why the engine would not take a message, or null. What it does not take is gone without a word. */
export function sendingProblem(request: PageRequest<'run.start' | 'run.queue'>, queued = 0): string | null {
  if (request.type === 'run.start') {
    const texts = [request.prompt, ...(request.queued ?? []).map(({ text }) => text)];
    if (texts.some(text => text.length > maxTextChars)) return tooMuch.text;
    if ((request.images?.length ?? 0) > maxRunImages) return tooMuch.images;
    const base64 = (request.images ?? []).reduce((sum, { data }) => sum + data.length, 0);
    if (base64 > maxImageBase64Together) return tooMuch.imageBytes;
    if ((request.queued?.length ?? 0) > maxQueued) return tooMuch.queued;
  } else {
    if ('text' in request && request.text.length > maxTextChars) return tooMuch.text;
    // `queued` counts what waits already, so a full queue refuses one more; a starting run brings
    // its whole list, which may just fill it.
    if (request.op === 'add' && queued >= maxQueued) return tooMuch.queued;
  }
  return isValidRequest(request) ? null : tooMuch.other;
}
