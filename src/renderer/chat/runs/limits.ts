import { isValidRequest, type PageRequest } from '../../../shared/messages/page-requests.ts';

const tooMuch = {
  text: '메시지가 너무 깁니다. 붙여 넣은 글을 포함해 1,000,000자까지 보낼 수 있습니다.',
  images: '이미지는 메시지 하나에 20장까지 보낼 수 있습니다.',
  queued: '대기 중인 메시지가 너무 많습니다. 100개까지 둘 수 있습니다.',
  other: '메시지가 너무 커서 보내지 못했습니다. 붙인 파일을 줄여 보세요.',
};

const mostText = 1_000_000;
const mostImages = 20;
const mostQueued = 100;

/** Why the engine would not take a message, or null. What it does not take is gone without a word. */
export function sendingProblem(request: PageRequest<'run.start' | 'run.queue'>, queued = 0): string | null {
  if (request.type === 'run.start') {
    const texts = [request.prompt, ...(request.queued ?? []).map(({ text }) => text)];
    if (texts.some(text => text.length > mostText)) return tooMuch.text;
    if ((request.images?.length ?? 0) > mostImages) return tooMuch.images;
    if ((request.queued?.length ?? 0) > mostQueued) return tooMuch.queued;
  } else {
    if ('text' in request && request.text.length > mostText) return tooMuch.text;
    if (request.op === 'add' && queued >= mostQueued) return tooMuch.queued;
  }
  return isValidRequest(request) ? null : tooMuch.other;
}
