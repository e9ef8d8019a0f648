import {
  type Accepted,
  desktopMembers,
  type MemberOf,
  type PathsOfKind,
} from '../../shared/messages/desktop-api.ts';
import type { PageSender, Shell } from '../desktop/shell.ts';

type AnsweredPath = PathsOfKind<'call' | 'send'>;

/** What a room answers: members of the page's API object, called only with arguments that passed their checks. */
export type PageAnswers<P extends string = AnsweredPath> = {
  [K in Extract<AnsweredPath, P>]: (...args: Accepted<K>) => ReturnType<MemberOf<K>>;
};

/** Connects the page with the rooms. Whoever is refused changes nothing and gets the member's empty answer. */
export function answerPage(
  shell: Pick<Shell, 'handleCall' | 'handleSend'>,
  isMainWindowSender: (sender: PageSender) => boolean,
  answers: PageAnswers,
): void {
  for (const path of Object.keys(answers) as AnsweredPath[]) {
    const member = desktopMembers[path];
    const answer = answers[path] as (...args: unknown[]) => unknown;
    const handle = (sender: PageSender, args: unknown[]) => {
      const accepted = isMainWindowSender(sender) && member.takes.every((check, index) => check(args[index]));
      if (accepted) return answer(...args.slice(0, member.takes.length));
      return member.kind === 'call' ? member.empty : undefined;
    };
    if (member.kind === 'call') shell.handleCall(path, handle);
    else shell.handleSend(path, (sender, args) => void handle(sender, args));
  }
}
