/*
 * Builds one section and refills it whenever the dispatch facts it follows change. The line of
 * buttons is made once and stays in place. The heading, problem, session lines and closing note
 * around it are thrown away and made anew each time.
 */
import { sessionRemoteOffText } from '../../../shared/dispatch/workgroups.ts';
import { dispatchAddressText, dispatchChip } from '../../dispatch/texts.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { lineOf } from '../../dom/fact-list.ts';
import type { PageFacts } from '../../facts.ts';

/** How the shown session is known to the user's others, with the way to them. */
export function dispatchSection(
  { dispatch }: PageFacts,
  open: (window: 'inbox' | 'sessions') => void,
): HTMLElement {
  const section = makeElement('section');
  const buttons = lineOf([
    makeButton('plain', '받은 요청…', () => open('inbox')),
    makeButton('plain', '활성 세션과 보내기…', () => open('sessions')),
  ]);
  dispatch.follow(({ configured, signedIn, sessionRemote, session, link, unread, problem }) => {
    section.hidden = !configured && !problem;
    const waiting = sessionRemote ? '대화를 시작하면 그 세션을 알립니다' : sessionRemoteOffText;
    const hint = signedIn ? waiting : 'oru에 로그인하면 열어 둔 세션을 알립니다';
    // A session gives its address and state, a configured app without one gives the hint, and a
    // bare problem adds no line here.
    const lines = session
      ? [
          makeElement('p', '', `보고 중인 세션: ${dispatchAddressText(session)}`),
          makeElement('p', 'muted', dispatchChip(session, link, unread).text),
        ]
      : configured
        ? [makeElement('p', 'muted', hint)]
        : [];
    // The buttons stay the same ones: one of them may have the focus.
    const before = [
      makeElement('h3', '', 'oru-dispatch'),
      ...(problem ? [makeElement('p', 'error-line', problem)] : []),
      ...lines,
    ];
    // `children` is live, so it is copied first; removing while walking it would skip elements.
    for (const child of [...section.children]) if (child !== buttons) child.remove();
    // Only the first run appends; moving the line again could take the focus from a button in it.
    if (buttons.parentElement !== section) section.append(buttons);
    buttons.before(...before);
    buttons.hidden = !session;
    buttons.after(
      makeElement(
        'p',
        'muted',
        '열어 둔 세션(실행 중이면 그 세션) 하나를 20초마다 알립니다. 기본 이름은 설정 파일의 dispatch_agent, 작업 공간은 dispatch_workspace이고 없으면 폴더 이름입니다.',
      ),
    );
  });
  return section;
}
