import { expect, test, vi } from 'vitest';
import { McpSignIn } from './mcp-sign-in.ts';

test.each([
  ['goes with the page that knows it', 'https://sign.in/?code=AB', 1],
  ['stays in view when the page will ask for it', null, 2],
])('the code %s', async (_what, verificationUriComplete, shown) => {
  const presses: ((answer: { response: number; checkboxChecked: boolean }) => void)[] = [];
  const opened: string[] = [];
  const start = {
    deviceCode: 'd',
    userCode: 'AB',
    verificationUri: 'https://sign.in/',
    expiresIn: 9,
    interval: 1,
  };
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
  presses[0]!({ response: 0, checkboxChecked: false });
  await vi.waitFor(() => expect(opened).toEqual([verificationUriComplete ?? 'https://sign.in/']));
  expect(presses).toHaveLength(shown);
  presses[1]?.({ response: 1, checkboxChecked: false });
  await vi.waitFor(() => expect(signal.aborted).toBe(shown === 2));
});
