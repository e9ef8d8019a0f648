/*
 * Builds the data of the dispatch service and plays the service itself. The builders return whole
 * records in which a caller replaces single fields, so a test names what matters to it.
 * serveDispatch reads the calls that the page has made, answers them from a table keyed by call,
 * and returns them for checking. Nothing is answered before that, so the caller decides when a
 * reply comes and what it says.
 */
import type { DispatchSession, DispatchState, InboxMessage } from '../../src/shared/dispatch/records.ts';
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import type { DispatchCall, PageRequest } from '../../src/shared/messages/page-requests.ts';
import type { PageUnderTest } from './harness.ts';

/**
 * The overrides go into the inner state and are shallow: a given session or unreadBy replaces the
 * whole object.
 */
export const dispatchState = (more: Partial<DispatchState> = {}): PageOutput => ({
  type: 'dispatch.state',
  state: {
    configured: true,
    signedIn: true,
    sessionRemote: true,
    session: { agent: 'planner', workspace: 'web-shop' },
    link: 'online',
    unread: 0,
    problem: null,
    unreadBy: {},
    deviceCode: '10293 84756 56473 82910',
    ...more,
  },
});

export const dispatchSession = (sessionId: string, more: Partial<DispatchSession> = {}): DispatchSession => ({
  clientKind: 'oru-windows',
  sessionId,
  agent: '',
  workspace: 'web-shop',
  mode: 'interactive',
  activeSince: '2026-12-23T09:00:00Z',
  persona: '',
  deviceId: 'pc1',
  isSelf: false,
  ...more,
});

export const inboxMessage = (id: string, more: Partial<InboxMessage> = {}): InboxMessage => ({
  id,
  kind: 'request',
  replyTo: '',
  title: '결제 모듈 테스트를 돌려 주세요',
  body: '',
  createdAt: '2026-12-22T09:00:00Z',
  from: { clientKind: 'oru-windows', sessionId: 's2', agent: 'tester', workspace: 'payments' },
  links: [],
  e2e: 'verified',
  ...more,
});

/**
 * Shared by the list of groups and the reply to wgCreate, so both speak of the same group g1, with
 * members a and s2.
 */
const labelled = {
  id: 'g1',
  myAlias: 'planner',
  label: '워크그룹 planner (나) (orchestrator), tester (tester)',
  members: [
    { clientKind: 'oru-windows', sessionId: 'a', alias: 'planner', self: true, persona: 'orchestrator' },
    { clientKind: 'oru-windows', sessionId: 's2', alias: 'tester', self: false, persona: 'tester' },
  ],
};

/**
 * The values are unknown so that an Error can stand in place of a reply and make the call fail.
 */
type Answers = { [K in DispatchCall['call']]?: unknown };
/**
 * Holds awkward cases for the display too: a very long title, a time that is no date, a long word
 * without a break and a character that turns the direction of writing. s3 and s4 have no agent
 * name, and s4 is on another device.
 */
export const dispatchAnswers: Answers = {
  inbox: {
    unread: 2,
    messages: [
      inboxMessage('m1'),
      inboxMessage('m2', { kind: 'reply', title: `아주 긴 제목 ${'길고 '.repeat(40)}`, createdAt: '어제' }),
    ],
  },
  read: inboxMessage('m1', {
    body: `다음을 확인해 주세요.\n${'x'.repeat(300)}\n\u202e끝`,
    links: [{ label: 'MR', url: 'https://example.com/1' }],
  }),
  sessions: [
    dispatchSession('a', { agent: 'planner', persona: 'orchestrator', isSelf: true }),
    dispatchSession('s2', { agent: 'tester', persona: 'tester', workspace: 'payments' }),
    dispatchSession('s3'),
    dispatchSession('s4', { activeSince: '2026-12-23T09:00:05Z', deviceId: 'pc2' }),
  ],
  workgroups: {
    groups: [labelled],
    auto: true,
    runs: 0,
    role: 'orchestrator',
    needsRole: false,
    leads: true,
  },
  send: { recipients: 1, e2e: 'encrypted for 1 device(s)' },
  wgSend: { recipients: 1, e2e: '' },
  wgCreate: { groups: [labelled], label: labelled.label },
};

/** Answers what the page has asked of the service since the last call, and gives it. */
export async function serveDispatch(
  oru: PageUnderTest,
  answers: Answers = dispatchAnswers,
): Promise<PageRequest<'dispatch.call'>[]> {
  // Requests of other kinds are read and dropped here; read them first if they matter.
  const calls = (await oru.requests()).filter(request => request.type === 'dispatch.call');
  for (const { requestId, call } of calls) {
    // A call without an entry, such as trust, succeeds with null.
    const value = answers[call] ?? null;
    const failed = value instanceof Error;
    await oru.say({
      type: 'dispatch.result',
      requestId,
      ok: !failed,
      value: failed ? null : value,
      error: failed ? value.message : null,
    });
  }
  return calls;
}
