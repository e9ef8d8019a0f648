import type { ShellView } from '../desktop/shell.ts';

/** Asked twice: the first question may get lost on the way from one page to the next. In milliseconds. */
const patience = [400, 1_600];

/** What the page answers to a script; null when it is busy without end. */
export async function answersSoon(view: ShellView, script = '0'): Promise<{ answer?: unknown } | null> {
  for (const wait of patience) {
    let timer: NodeJS.Timeout | undefined;
    const silence = new Promise<null>(resolve => {
      timer = setTimeout(resolve, wait, null);
    });
    // Also a page that refuses has answered.
    const answer = view.answers(script).then(
      answer => ({ answer }),
      () => ({}),
    );
    const answered = await Promise.race([answer, silence]);
    clearTimeout(timer);
    if (answered) return answered;
  }
  return null;
}
