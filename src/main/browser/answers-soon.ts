import type { ShellView } from '../desktop/shell.ts';

/** Asked twice: the first question may get lost on the way from one page to the next. In milliseconds. */
const patience = [400, 1_600];

/** False when the page is busy without end. */
export async function answersSoon(view: ShellView): Promise<boolean> {
  for (const wait of patience) {
    let timer: NodeJS.Timeout | undefined;
    const silence = new Promise<false>(resolve => {
      timer = setTimeout(resolve, wait, false);
    });
    // Also a page that refuses has answered.
    const answer = view.answers().then(
      () => true,
      () => true,
    );
    const answered = await Promise.race([answer, silence]);
    clearTimeout(timer);
    if (answered) return true;
  }
  return false;
}
