/*
 * Pins the words and choices that the user gets for a given account state, through accountView,
 * accountCard and loginModel. States come from the builder `state`, which starts with two servers
 * and no key file; a case names just what differs. Results are joined into one text or list, so
 * that order and missing parts are checked along with the words.
 */
import { expect, test } from 'vitest';
import type { AccountState } from '../../shared/messages/account.ts';
import { accountCard, accountView } from './account-view.ts';
import { type LoginModel, type LoginOptions, loginModel } from './login-model.ts';

const organization = { id: 'organization', name: '조직' };
const personal = { id: 'personal', name: '개인' };
const orgKey = { imported: false, broken: null, rows: [] };

/**
 * What is in `more` replaces the defaults whole: `servers: [personal]` leaves one server, not
 * three.
 */
const state = (phase: AccountState['phase'], more: Partial<AccountState> = {}): AccountState => ({
  phase,
  servers: [organization, personal],
  orgKey,
  ...more,
});
/**
 * Spread into a state, it says which server the account belongs to.
 */
const at = { serverId: 'personal', serverName: '개인' };
const code = { userCode: 'KHQD-7TMX', uri: 'https://account.example/device', uriComplete: null };

// In the account of "kim", the blank mail gives no row, "soon" stays as it is because it is no
// date, and a count of 0 is still shown. The expiry in the last case names no zone, so it is read
// as local time and the result is the same wherever the test runs.
test.each<[string, AccountState, { status: string; actions: string[]; rows?: string[] }]>([
  [
    'one server',
    state('signedOut', { servers: [personal] }),
    { status: '로그인하지 않았습니다.', actions: ['로그인'] },
  ],
  [
    'two servers',
    state('signedOut'),
    { status: '로그인하지 않았습니다.', actions: ['조직 로그인', '개인 로그인'] },
  ],
  [
    'a sign-in that is restored before its server is known',
    state('restoring'),
    { status: '계정의 로그인을 불러오는 중입니다…', actions: [] },
  ],
  [
    'an account',
    state('signedIn', { ...at, username: 'kim', email: ' ', keyExpiresAt: 'soon', modelCount: 0 }),
    {
      status: '개인 계정으로 로그인했습니다.',
      actions: ['로그아웃', '조직 계정으로 바꾸기'],
      rows: [
        '아이디 kim',
        '계정 종류 개인',
        '모델 키 만료 soon (그 전에 저절로 새로 받습니다)',
        '쓸 수 있는 모델 0개',
      ],
    },
  ],
  [
    'an expiry in local time',
    state('signedIn', { servers: [personal], ...at, keyExpiresAt: '2026-03-14T18:20:31' }),
    {
      status: '개인 계정으로 로그인했습니다.',
      actions: ['로그아웃'],
      rows: ['계정 종류 개인', '모델 키 만료 2026-03-14 18:20 (그 전에 저절로 새로 받습니다)'],
    },
  ],
])('what is said of %s', (_name, given, { status, actions, rows = [] }) => {
  const view = accountView(given);
  expect(view.status).toBe(status);
  // The order counts as well: signing out comes before the change to another server.
  expect(view.actions.map(({ label }) => label)).toEqual(actions);
  expect(view.rows.map(({ label, value }) => `${label} ${value}`)).toEqual(rows);
});

// An English message is put in brackets behind the explanation, a Korean one stands alone, and the
// system's "EACCES" is left out.
test.each<[Partial<AccountState>, string]>([
  [
    { error: 'sign-in was denied', errorKind: 'denied' },
    '로그인 요청이 거부되었습니다. 다시 로그인하고, 열리는 페이지에서 승인하세요. (sign-in was denied)',
  ],
  [{ error: '로그인이 끝났습니다.', errorKind: 'notSignedIn' }, '로그인이 끝났습니다.'],
  [
    { error: 'EACCES', errorKind: 'secretUnread' },
    '이 PC에 저장된 로그인을 읽을 수 없습니다. 다시 로그인하세요.',
  ],
])('the error of a sign-in: %j', (more, text) => {
  // The signed-out phase sets no error of its own, so this is the one that accountView works out.
  expect(accountView(state('signedOut', more)).error).toBe(text);
});

// For "kim" the blank family name is passed over, so the letter comes from the login name and
// becomes "K". Mail and badge are missing and show as "—". In the last case the login name is the
// dash, and the letter is taken from the family name.
test.each<[AccountState | null, string]>([
  [null, '? 불러오는 중입니다…'],
  [state('signedOut'), '? 로그인하지 않았습니다'],
  [state('signedOut', { accountPending: true }), '? 승인 대기 중입니다 — 관리자 승인 뒤 사용할 수 있습니다.'],
  [state('signedIn', { username: 'kim', familyName: ' ' }), 'K kim — kim —'],
  [
    state('signedIn', {
      serverId: 'organization',
      familyName: '김',
      displayName: '김하늘',
      email: 'h@example.com',
    }),
    '김 김하늘 h@example.com — 조직',
  ],
])('the card: %#', (given, expected) => {
  const { initial, name, mail, username, badge } = accountCard(given);
  // Empty parts vanish here but a dash stays, so the cases tell "not shown" from "shown as
  // missing".
  expect([initial, name, mail, username, badge].filter(Boolean).join(' ')).toBe(expected);
});

const privacy = { personal: 'https://example.com/personal', organization: null };
/**
 * A case overrides single entries of this: the version with "-dev.1" brings a third choice, and
 * `tried` changes what is said of a server that is away.
 */
const known: LoginOptions = { app: { version: '0.1.0', privacy }, chosen: null, tried: false };
/** What can be read on it, and the pressed choice in brackets. */
const shown = ({ chips, status, code, error, actions }: LoginModel) =>
  [
    ...chips.map(({ label, selected }) => (selected ? `[${label}]` : label)),
    status,
    code,
    error,
    ...actions.map(({ label }) => label),
  ]
    .filter(Boolean)
    .join(' | ');

// The personal server is preselected although the organisation comes first in the list. A choice
// or a former account moves the brackets, but during a code the server of that sign-in wins over
// the choice. With an imported key the organisation alone is left.
test.each<[string, AccountState, string, Partial<LoginOptions>?]>([
  ['a first start', state('signedOut'), '[개인] | 조직 | 로그인'],
  ['another choice', state('signedOut'), '개인 | [조직] | 로그인', { chosen: 'organization' }],
  ['a former account', state('signedOut', { serverId: 'organization' }), '개인 | [조직] | 로그인'],
  [
    'a development build',
    state('signedOut'),
    '[개인] | 조직 | 개발 | 로그인',
    { app: { version: '0.1.0-dev.1', privacy } },
  ],
  ['an organisation key', state('signedOut', { orgKey: { ...orgKey, imported: true } }), '[조직] | 로그인'],
  ['a start', state('starting', at), '[개인] | 조직 | 로그인하는 중입니다… | 취소'],
  [
    'a code, whatever was chosen',
    state('code', { ...at, code }),
    '[개인] | 조직 | 브라우저에서 아래 코드를 입력하고 로그인을 마치세요. 마치면 이 창이 저절로 바뀝니다. | KHQD-7TMX | 브라우저 열기 | 취소',
    { chosen: 'organization' },
  ],
  [
    'an account that waits',
    state('signedOut', { accountPending: true }),
    '[개인] | 조직 | 승인 대기 중입니다 — 관리자 승인 뒤 사용할 수 있습니다. | 다시 확인 | 로그아웃',
  ],
  [
    'no network',
    state('signedOut', { errorKind: 'network', unreachable: true, error: 'x' }),
    '[개인] | 조직 | 인터넷 연결을 확인하세요. | 로그인',
  ],
  [
    'a stored sign-in whose server is away',
    state('signedOut', { unreachable: true, error: 'x' }),
    '[개인] | 조직 | 서버에 연결하지 못했습니다. 연결되면 자동으로 다시 시도합니다. | 로그인',
  ],
  [
    'an own attempt at a server that is away, which nobody repeats',
    state('signedOut', { unreachable: true, error: 'x' }),
    '[개인] | 조직 | 서버에 연결할 수 없습니다. 네트워크와 서버 상태를 확인해 주세요. | 로그인',
    { tried: true },
  ],
  [
    'a cancel',
    state('signedOut', { errorKind: 'cancelled' }),
    '[개인] | 조직 | 로그인이 취소되었습니다. | 로그인',
  ],
  [
    'a refusal',
    state('signedOut', { error: 'sign-in was denied', errorKind: 'denied' }),
    '[개인] | 조직 | 로그인 요청이 거부되었습니다. 다시 로그인하고, 열리는 페이지에서 승인하세요. | 로그인',
  ],
  [
    'a folder that nothing can be stored in',
    state('signedOut', { error: 'EEXIST', errorKind: 'secretsBlocked', errorPlace: 'C:\\oru\\secrets' }),
    '[개인] | 조직 | 로그인을 저장하는 곳을 읽거나 쓸 수 없습니다. 권한과 남은 공간을 확인하거나, 다른 곳으로 옮긴 뒤 다시 로그인하세요: C:\\oru\\secrets | 로그인',
  ],
  [
    'a failure that nobody knows',
    state('signedOut', { error: 'x' }),
    '[개인] | 조직 | 로그인하지 못했습니다. 잠시 뒤에 다시 시도하세요. | 로그인',
  ],
  [
    'no server',
    state('signedOut', { servers: [] }),
    '로그인할 환경을 찾지 못했습니다. 앱을 다시 설치하거나 관리자에게 문의하세요.',
  ],
])('the login screen: %s', (_name, given, expected, options = {}) => {
  expect(shown(loginModel(given, { ...known, ...options })!)).toBe(expected);
});
