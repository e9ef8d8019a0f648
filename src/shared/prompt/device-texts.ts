/**
 * Gives the notices shown when a paired phone takes part in a session: fixed texts for refused,
 * queued or unsent input, and functions that fill in a reason, a model or an account.
 */
const accounts = new Map([
  ['login', 'the account'],
  ['personal', 'the personal account'],
  ['organization', "the organization's account"],
]);

/** What a paired phone reads, and what the PC says of it. */
export const remoteNoticeTexts = {
  busyApproval: 'remote: an approval is open on the PC — answer it there first',
  busyWindow: 'remote: a window is open on the PC — close it there first',
  shownOnly: 'remote: this command works on the session shown on the PC; open it there first',
  queued: 'remote: queued — it goes in at the next turn',
  inBox: 'remote: not sent — it is in the prompt box on the PC',
  notSent: (why: string) => `remote: not sent — ${why}`,
  // A service the map knows is put in words, as "login" becomes "the account"; an unknown one
  // appears under its own name.
  otherModel: (model: string, service: string) =>
    `remote: not sent — the model of the session is gone, and ${model} of ${accounts.get(service) ?? service} would answer: what you send next goes there`,
  joined:
    '원격 기기가 입력했습니다. 기기 입력도 PC와 같이 현재 권한 모드를 따릅니다. 앱을 끌 때까지 언어 서버와 자동 메모리는 꺼집니다.',
  badge: '원격',
  badgeTitle:
    '원격 기기가 참여했습니다. 기기 입력도 PC와 같이 현재 권한 모드를 따르고, 앱을 끌 때까지 언어 서버와 자동 메모리는 꺼집니다',
};
