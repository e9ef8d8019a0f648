import { requireElement } from '../dom/elements.ts';
import { showPath } from '../dom/paths.ts';
import type { PageFacts } from '../facts.ts';

/** Keeps the head of the window up to date: what the shown session is called, and where it works. */
export function followShownSession({ shown, sessions }: PageFacts): void {
  const title = requireElement('chat-title');
  const place = requireElement('chat-folder');
  const show = () => {
    const { id, folder } = shown.value;
    title.textContent = id ? sessions.value?.find(session => session.id === id)?.title || '새 세션' : '';
    title.title = title.textContent;
    showPath(place, folder ?? '');
    place.title = folder ? `작업 폴더: ${folder}` : '작업 폴더';
  };
  shown.follow(show);
  sessions.follow(show);
}
