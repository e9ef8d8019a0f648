/*
 * Brings the page into the states that show work among sessions: inbox, messages, groups and
 * roles. A scene tells the page its dispatch state, types a command, and answers the calls that
 * follow. A later step that asks the service again needs another serveDispatch.
 */
import { dispatchState, serveDispatch } from './dispatch-fixtures.ts';
import { showSessions } from './fixtures.ts';
import type { PageUnderTest } from './harness.ts';

type Scene = (oru: PageUnderTest) => Promise<void>;

/**
 * The state comes before the command, which without a session would lead to an alert instead of
 * the dialog. The calls are answered before the follow-up, so that it finds a filled list.
 */
const opened =
  (command: string, then: Scene = async () => {}): Scene =>
  async oru => {
    await showSessions(oru, 'a', 'b');
    await oru.say(dispatchState({ unread: 2, unreadBy: { a: 2, b: 12 } }));
    await oru.page.fill('#prompt', command);
    await oru.page.press('#prompt', 'Enter');
    await serveDispatch(oru);
    await then(oru);
  };

/** The user's sessions among each other, for the pictures. */
export const dispatchScenes: { [name: string]: Scene } = {
  dispatchInbox: opened('/inbox'),
  dispatchRequest: opened('/inbox', async ({ page, ...oru }) => {
    await page.getByText('결제 모듈 테스트를').click();
    await page.getByRole('button', { name: '읽기' }).click();
    // Reading a message is a call of its own, apart from the list, and waits for its own answer.
    await serveDispatch({ page, ...oru });
  }),
  dispatchAttached: async oru => {
    // Goes on from dispatchRequest, because a request has to be read before it can be attached.
    await dispatchScenes.dispatchRequest!(oru);
    await oru.page.getByRole('button', { name: '이 요청으로 지시하기' }).click();
  },
  dispatchSessions: opened('/dispatch', async ({ page }) => {
    await page.getByRole('option', { name: /tester/ }).click();
    await page.keyboard.type('검토해 주세요');
  }),
  workgroups: opened('/workgroup'),
  personas: async oru => {
    await showSessions(oru, 'a', 'b');
    // The roles are picked with the keys of the prompt box, so it gets the focus first.
    await oru.page.focus('#prompt');
    await oru.say({
      type: 'persona.view',
      sessionId: 'a',
      name: 'tester',
      text: '',
      choices: [
        {
          name: 'tester',
          category: 'quality',
          description: 'test engineer: test cases, boundaries, regressions',
        },
        { name: 'verifier', category: 'quality', description: 'verifier: review against requirements' },
        { name: 'orchestrator', category: 'lead', description: "orchestrator: the user's single contact" },
      ],
      categories: [
        { id: 'lead', label: '지휘 (lead)' },
        { id: 'quality', label: '품질·보안 (quality & security)' },
      ],
    });
  },
};
