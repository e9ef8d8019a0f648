import {
  type Accepted,
  desktopMembers,
  type MemberOf,
  type PathsOfKind,
} from '../../shared/messages/desktop-api.ts';
import type { PageSender, Shell } from '../desktop/shell.ts';
import { hostLog } from '../log.ts';

type AnsweredPath = PathsOfKind<'call' | 'send'>;

/** What a room answers: members of the page's API object, called only with arguments that passed their checks. */
export type PageAnswers<P extends string = AnsweredPath> = {
  [K in Extract<AnsweredPath, P>]: (...args: Accepted<K>) => ReturnType<MemberOf<K>>;
};

/**
 * Connects the page with the rooms. Whoever is refused changes nothing and gets the member's empty answer, and so
 * does the page when its call fails.
 */
export function answerPage(
  shell: Pick<Shell, 'handleCall' | 'handleSend'>,
  isMainWindowSender: (sender: PageSender) => boolean,
  answers: PageAnswers,
): void {
  for (const path of Object.keys(answers) as AnsweredPath[]) {
    const member = desktopMembers[path];
    const answer = answers[path] as (...args: unknown[]) => unknown;
    const accepts = (sender: PageSender, args: unknown[]) =>
      isMainWindowSender(sender) && member.takes.every((check, index) => check(args[index]));
    const handle = (args: unknown[]) => answer(...args.slice(0, member.takes.length));
    if (member.kind === 'send') {
      shell.handleSend(path, (sender, args) => void (accepts(sender, args) && handle(args)));
      continue;
    }
    shell.handleCall(path, async (sender, args) => {
      if (!accepts(sender, args)) return member.empty;
      try {
        return await handle(args);
      } catch (error) {
        hostLog(`${path} failed`, error);
        return member.empty;
      }
    });
  }
}
