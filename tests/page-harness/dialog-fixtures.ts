/*
 * Supplies sample data for dialogs about goals, context, status and subagents, in the shapes that
 * the page gets as messages. The builders make a new object at each call and let a test change
 * single fields, while the two reports are constants shared by whoever imports them, so a test
 * should copy them before changing anything.
 */
import type {
  ContextReport,
  GoalView,
  LiveSubagent,
  PermissionStatRow,
  StatusReport,
} from '../../src/shared/messages/views.ts';
import { plan } from './fixtures.ts';

const objective = '결제 모듈의 모든 테스트가 통과하게 고친다. npm test -- payments로 확인';

/**
 * The changes are spread last and win over the defaults: `goalView({ turnCount: 40 })` is a goal
 * that has used up its 40 turns. The record is filled in here; for a goal without one, take
 * `proposedGoal`.
 */
export function goalView(changes: Partial<NonNullable<GoalView['record']>> = {}): GoalView {
  const record = {
    id: 'g',
    revision: 1,
    objective,
    status: 'paused',
    cause: 'pause',
    turnCount: 7,
    tokensUsed: 1_200_000,
    tokenBudget: 30_000_000,
    turnBudget: 40,
    noProgressTurns: 0,
    lastReason: '환불 테스트 2개가 아직 실패합니다. refund.test.ts의 반올림 값이 다릅니다.',
    windDown: false,
    activeTimeMs: 724_000,
    activeTimeBudgetMs: 0,
    updatedAt: '',
    ...changes,
  };
  return { record, pending: null, blockerKind: '' };
}

/**
 * The state before a goal exists: no record yet, only the pending proposal with the same
 * objective.
 */
export const proposedGoal = (): GoalView => ({
  record: null,
  pending: { kind: 'set', objective },
  blockerKind: '',
});

/**
 * The context is 79.2 % full, 158,400 of 200,000 tokens. Keep the two in proportion when changing
 * one.
 */
export const contextReport: ContextReport = {
  model: 'practice-1',
  window: 200_000,
  windowSource: 'server',
  contextTokens: 158_400,
  instructions: { count: 2, bytes: 10_001 },
  memory: { enabled: true, count: 14 },
  plan,
  input: 1_204_310,
  output: 48_220,
  cost: 4.33621,
  reported: false,
  own: false,
};

const decided = (decision: string, response: string, n: number): PermissionStatRow => ({
  tool: 'Edit',
  decision,
  response,
  n,
});

export const statusReport: StatusReport = {
  sessionId: '3f2a91c0e5d84b7a9c1e60b2d7f4a8c3',
  cwd: 'C:\\Work\\web-shop',
  model: 'practice-1',
  modelSource: '로그인 서버, anthropic',
  modelProblem: null,
  vision: true,
  startModeLayer: 'user',
  contextTokens: 12_345,
  window: 100_000,
  mcp: { total: 3, connected: 2, failures: ['issues: 연결 실패: connect ECONNREFUSED 10.0.4.12:443'] },
  agents: { count: 2, problem: null },
  settingsProblems: [],
  hooksProblem: null,
  instructions: [{ path: 'C:\\Work\\web-shop\\AGENTS.md', bytes: 6_120 }],
  memory: {
    enabled: true,
    digests: 14,
    dir: 'C:\\Users\\haneul\\AppData\\Roaming\\oru\\projects\\C--Work-web-shop\\memory',
    index: 'C:\\Users\\haneul\\AppData\\Roaming\\oru\\projects\\C--Work-web-shop\\memory\\MEMORY.md',
  },
  dataDir: 'C:\\Users\\haneul\\AppData\\Roaming\\oru',
  dataDirWritable: true,
  permissions: [
    decided('allow', '', 41),
    decided('deny', '', 1),
    decided('ask', 'once', 5),
    decided('ask', 'denied', 1),
  ],
  lsp: null,
  lspProblem: null,
  telemetry: { route: 'oru-api', problem: null, sent: 212, dropped: 0, lastFailure: null },
};

/**
 * The start is reckoned from the moment of the call, so the subagent has been at work for 75
 * seconds whenever a test asks for it. A constant would grow older as the tests go on.
 */
export function liveSubagent(id: string, changes: Partial<LiveSubagent> = {}): LiveSubagent {
  return {
    id,
    name: 'general-purpose',
    description: '결제 모듈의 테스트를 모두 읽고 무엇이 빠졌는지 찾는다',
    background: false,
    tool: 'Grep',
    tokens: 15_300,
    startedAt: Date.now() - 75_000,
    ...changes,
  };
}
