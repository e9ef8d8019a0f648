/*
 * Builds the messages and views that tests let the engine say, complete by default, so that a test
 * names just what matters to it. Where a builder takes `changes`, they are laid over the defaults
 * last and win. `showSessions` puts several of them together and brings a fresh page to a usual
 * starting point. The long texts and the diff at the end are samples for checks of the layout.
 */
import type { AccountState } from '../../src/shared/messages/account.ts';
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import type { OfferedModel, SessionSummary, SessionView, ViewItem } from '../../src/shared/messages/views.ts';
import type { StoredPicture } from '../../src/shared/stored-pictures.ts';
import type { PageUnderTest } from './harness.ts';

const hour = 3_600_000;

/**
 * Shared by `sessionView` and `usage`, so a view and the usage that follows it agree on this part.
 */
export const plan = { enabled: true, stopped: false, threshold: 0.85, tokens: null, modelTokens: null };

export function model(id: string, changes: Partial<OfferedModel> = {}): OfferedModel {
  const pricing = { in: 3, out: 15 };
  return {
    id,
    contextWindow: 200_000,
    pricing,
    own: false,
    vision: true,
    group: 'login',
    service: 'personal',
    label: null,
    note: null,
    ...changes,
  };
}

/**
 * The first model offered is also the default one; with none offered there is no default.
 */
export function models(...offered: OfferedModel[]): PageOutput<'models.rows'> {
  return {
    type: 'models.rows',
    models: offered,
    defaultModel: offered[0]?.id ?? null,
    mode: 'default',
    errors: [],
    yoloBlocked: false,
  };
}

/** Something that the user is asked about in a run. */
export const question = (
  requestId: string,
  changes: Partial<Extract<RunEvent, { kind: 'approval' }>> = {},
): RunEvent => ({
  kind: 'approval',
  requestId,
  id: requestId,
  tool: 'Write',
  summary: 'a.ts',
  detail: 'a.ts',
  grantable: false,
  grantLabel: null,
  persistRule: null,
  reason: null,
  ...changes,
});

export function session(
  id: string,
  title: string,
  changes: Partial<SessionSummary> & { hoursAgo?: number } = {},
): SessionSummary {
  // `hoursAgo` is taken out here so that it does not end up as a field of the summary. It is
  // counted back from the moment of the call: 1000 hours are a little over 41 days. An `updatedAt`
  // among the changes would win over it.
  const { hoursAgo = 0, ...fields } = changes;
  return {
    id,
    title,
    cwd: '/home/kim/work/web-shop',
    updatedAt: new Date(Date.now() - hoursAgo * hour).toISOString(),
    forkedFrom: null,
    inUse: false,
    open: false,
    openOrder: null,
    ...fields,
  };
}

/**
 * The model is the one that `showSessions` offers, so a view with the defaults names a model that
 * the page knows.
 */
export function sessionView(
  id: string,
  items: ViewItem[] = [],
  changes: Partial<SessionView> = {},
): SessionView {
  return {
    id,
    cwd: '/home/kim/work/web-shop',
    model: 'practice-1',
    mode: 'default',
    items,
    input: 38_200,
    output: 2_140,
    reported: 0,
    contextTokens: 42_000,
    compact: plan,
    yoloBlocked: false,
    persona: '',
    ...changes,
  };
}

/**
 * Session and record stay the same, so pictures made here differ in their number and size alone.
 */
export const storedPicture = (number: number, width: number, height: number): StoredPicture => ({
  session: 'a',
  number,
  record: 'A',
  mediaType: 'image/png',
  width,
  height,
});

export const shown = (view: SessionView): PageOutput => ({ type: 'session.view', view, error: null });

export function account(phase: AccountState['phase'], changes: Partial<AccountState> = {}): AccountState {
  const servers = [
    { id: 'organization', name: '조직' },
    { id: 'personal', name: '개인' },
  ];
  const noKey = { label: '조직 키 파일', value: '가져오지 않음 (빌드 기본 조직 로그인)' };
  // Signed out, the state has no server fields at all, instead of empty ones. Any other phase
  // belongs to the personal server unless `changes` says otherwise.
  const about = phase === 'signedOut' ? {} : { serverId: 'personal', serverName: '개인' };
  return { phase, servers, orgKey: { imported: false, broken: null, rows: [noKey] }, ...about, ...changes };
}

/** Brings the page to where open sessions are listed and the first of them is shown. */
export async function showSessions(oru: PageUnderTest, ...ids: string[]): Promise<void> {
  // The order matters: the engine is ready first, then come the models and the rows, and the view
  // is told last, when its row is already in the list.
  await oru.engineState({ kind: 'ready', protocol: 67 });
  // The place among the arguments becomes the open order: for `a`, `b` these are 0 and 1.
  const rows = ids.map((id, openOrder) => session(id, `세션 ${id}`, { open: true, openOrder }));
  await oru.say(models(model('practice-1')), { type: 'sessions.rows', sessions: rows });
  // At least one id is needed, as the first one is shown.
  await oru.say(shown(sessionView(ids[0]!)));
  // Drops what the page asked for on the way, so the next `requests()` of a test holds what its
  // own steps have caused.
  await oru.requests();
}

/**
 * The context is 44,000 of 200,000 tokens here, which is 22 percent.
 */
export const usage: RunEvent = {
  kind: 'usage',
  input: 41_000,
  output: 2_900,
  cost: 0.15,
  reported: 0,
  contextTokens: 44_000,
  contextWindow: 200_000,
  turn: 4,
  maxTurns: null,
  compact: plan,
};

/**
 * The counts fit the rows: three are added and one is removed. An added row has no old number and
 * a removed one no new number. The mark counts characters from 0 with its end left out, so 23 to
 * 28 is the word `Error`.
 */
export const editDiff = {
  path: 'src/auth/login.ts',
  added: 3,
  removed: 1,
  write: false,
  more: 0,
  rows: [
    { sign: ' ' as const, old: 0, new: 0, text: '  const user = await findUser(form.id);' },
    {
      sign: '-' as const,
      old: 1,
      new: null,
      text: "  if (!user) throw new Error('login');",
      mark: [23, 28] as [number, number],
    },
    {
      sign: '+' as const,
      old: null,
      new: 1,
      text: '  if (!user || !(await matches(form.password, user.hash))) {',
    },
    {
      sign: '+' as const,
      old: null,
      new: 2,
      text: "    return reply(401, '아이디나 비밀번호가 맞지 않습니다.');",
    },
    { sign: '+' as const, old: null, new: 3, text: '  }' },
  ],
};

/**
 * Brings together what is hard to fit into a narrow column: a code block inside a list, a nested
 * list, a quotation with a link, a table, a long command and a long path without a space to break
 * at.
 */
export const longAnswer = `원인은 \`login.ts\`가 인증 실패를 **잡지 않고** 그대로 던지는 것입니다. 실패를 401로 답하고, 화면에는 무엇을 해야 하는지 쓰겠습니다.

## 바꿀 곳

1. \`src/auth/login.ts\`에서 오류를 잡습니다.
2. 화면의 문구를 고칩니다:

   \`\`\`ts
   export function message(status: number): string {
     if (status === 401) return '아이디나 비밀번호가 맞지 않습니다.';
     return '잠시 뒤에 다시 해 보세요. 계속 안 되면 관리자에게 알려 주세요. 오류 번호와 시각을 함께 적어 주시면 더 빨리 찾을 수 있습니다.';
   }
   \`\`\`

3. 테스트를 더합니다.
   - 틀린 비밀번호
   - 없는 아이디

> 서버의 다른 오류는 그대로 둡니다. 자세한 것은 [문서](https://example.com/errors)에 있습니다.

| 상태 | 지금 | 고친 뒤 |
|---|:-:|---|
| 401 | 오류 500 | 아이디나 비밀번호가 맞지 않습니다. |
| 503 | 오류 500 | 잠시 뒤에 다시 해 보세요. |

---

\`\`\`powershell
npm test -- auth --reporter=verbose --coverage --coverage.include="src/auth/**" --coverage.reporter=text-summary
\`\`\`

끝나면 /home/kim/work/web-shop/node_modules/.cache/vitest/results/very-long-folder-name/and-another-one/results.json 파일을 보면 됩니다.`;

/** The end of a run whose prompt has reached nobody. */
export const lost = {
  kind: 'done',
  reason: 'error',
  error: '연결 끊김',
  unsent: true,
  errorKind: 'connection',
} as const;
