/*
 * Drives McpSignIn with a fake shell and a fake sign-in, which hand the test the box answers, the
 * opened addresses and the abort signal. One test presses the buttons by hand; the other sends the
 * box through Dialogs and ends the sign-in while the box is still open.
 */
import { expect, test, vi } from 'vitest';
import { Dialogs } from '../desktop/chromium/dialogs/dialogs.ts';
import { messageBox } from '../desktop/chromium/dialogs/message-box.ts';
import { McpSignIn } from './mcp-sign-in.ts';

const start = {
  deviceCode: 'd',
  userCode: 'AB',
  verificationUri: 'https://sign.in/',
  expiresIn: 9,
  interval: 1,
};

test.each([
  ['goes with the page that knows it', 'https://sign.in/?code=AB', 1],
  ['stays in view when the page will ask for it', null, 2],
])('the code %s', async (_what, verificationUriComplete, shown) => {
  // A messageBox call leaves its resolver here, so the length counts the boxes shown.
  const presses: ((answer: { response: number; checkboxChecked: boolean }) => void)[] = [];
  const opened: string[] = [];
  let signal = new AbortController().signal;
  const signIn = new McpSignIn({
    shell: {
      messageBox: () => new Promise(resolve => presses.push(resolve)),
      openExternal: async address => void opened.push(address),
    },
    signIn: (_id, onCode, given) => {
      signal = given;
      onCode({ ...start, verificationUriComplete });
      return new Promise(() => {});
    },
    signedIn: () => {},
  });
  void signIn.start('client');
  // start reaches the first box before its first await, so presses[0] is already there.
  presses[0]!({ response: 0, checkboxChecked: false });
  await vi.waitFor(() => expect(opened).toEqual([verificationUriComplete ?? 'https://sign.in/']));
  expect(presses).toHaveLength(shown);
  // With one box nothing is pressed here and the signal stays unaborted; with two, button 1
  // cancels the attempt.
  presses[1]?.({ response: 1, checkboxChecked: false });
  await vi.waitFor(() => expect(signal.aborted).toBe(shown === 2));
});

test('the box with the code closes with the sign-in', async () => {
  const dialogs = new Dialogs(
    async () => {},
    () => '',
  );
  const answers: unknown[] = [];
  let finish = () => {};
  const signIn = new McpSignIn({
    shell: {
      async messageBox(options) {
        const answer = await dialogs.ask(messageBox(options), options.signal);
        answers.push(answer.response);
        return answer;
      },
      openExternal: async () => {},
    },
    signIn: (_id, onCode) => {
      onCode({ ...start, verificationUriComplete: null });
      return new Promise(resolve => {
        finish = resolve;
      });
    },
    signedIn: () => {},
  });
  const done = signIn.start('client');
  expect(answers).toEqual([]);
  finish();
  await done;
  // The end of the sign-in aborts the box's signal, and the answer is then cancelId, 1.
  await vi.waitFor(() => expect(answers).toEqual([1]));
});
