/*
 * Drives the page through the `/workflow` dialogs while playing the engine's part. Text typed into
 * the prompt makes the page send a request, and the answering helpers look up the latest request
 * of that type and reply with its `requestId`. The reply bodies come from builders whose defaults
 * describe success. A scene chains such steps and ends in the state to be pictured, so a request
 * has to be on its way before its answer is given.
 */
import type { NewProjectOptions, WorkflowReport } from '../../src/shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import { showSessions } from './fixtures.ts';
import type { PageUnderTest } from './harness.ts';

type Scene = (oru: PageUnderTest) => Promise<void>;

/**
 * `changes` is spread last and replaces whole fields: a given `hosts` list takes the place of the
 * default one and is not merged into it.
 */
export const projectOptions = (changes: Partial<NewProjectOptions> = {}): NewProjectOptions => ({
  hosts: ['gitlab.example.com'],
  host: 'gitlab.example.com',
  user: 'kim',
  canPersonal: true,
  canGroup: false,
  creatable: ['shop/web', 'shop/고객-한빛물류/2026-상반기-재고-예측-시스템-구축/backend-services'],
  parents: ['shop'],
  problem: '',
  ...changes,
});

/**
 * The default is the answer to a preview: `created` is false and `preview` has lines. A caller
 * that wants a made project sets `created` and empties `preview`.
 */
export const projectReport = (changes: Partial<WorkflowReport> = {}): WorkflowReport => ({
  status: 'passed',
  project: 'kim/web-shop',
  folder: './web-shop',
  created: false,
  firstIssue: 0,
  preview: ['프로젝트: kim/web-shop (비공개)', '폴더: ./web-shop', '브랜치: main, develop (보호)'],
  results: ['folder', 'glab', 'gitlab-host', 'gitlab-user', 'git-identity', 'gitlab-path'].map(validator => ({
    validator,
    status: 'passed' as const,
    findings: [],
  })),
  next: '',
  ...changes,
});

export async function typeCommand(oru: PageUnderTest, text: string): Promise<void> {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
}

/** The request of a kind that the page has just sent. */
export async function lastRequest<T extends PageRequest['type']>(
  oru: PageUnderTest,
  type: T,
): Promise<Extract<PageRequest, { type: T }>> {
  // The newest match counts because one form can send the same type twice, as `projectStopped`
  // does with its preview and its making. Nothing is waited for: without a match this throws at
  // once.
  const found = (await oru.requests()).findLast(request => request.type === type);
  if (!found) throw new Error(`no ${type}`);
  return found as Extract<PageRequest, { type: T }>;
}

/**
 * Also serves as a scene step itself: `from` calls it with the page alone, so the default options
 * apply.
 */
export async function answerOptions(oru: PageUnderTest, options = projectOptions()): Promise<void> {
  const { requestId } = await lastRequest(oru, 'workflow.options');
  await oru.say({ type: 'workflow.formOptions', requestId, options });
}

export async function answerRun(oru: PageUnderTest, report = projectReport()): Promise<void> {
  const { requestId } = await lastRequest(oru, 'workflow.create');
  await oru.say({ type: 'workflow.report', requestId, report, error: null });
}

/**
 * Without `then` the scene ends with its request unanswered, which is how `projectReading` stays
 * in its reading state.
 */
const from =
  (command: string, then: Scene = async () => {}): Scene =>
  async oru => {
    await showSessions(oru, 'a', 'b');
    await typeCommand(oru, command);
    await then(oru);
  };

/**
 * Without `exact`, Playwright would accept any button whose name merely contains the text.
 */
const press = (oru: PageUnderTest, name: string) =>
  oru.page.locator('#new-project').getByRole('button', { name, exact: true }).click();

/**
 * A failure after the project came into being: `created` is true although the status is failed,
 * because the first step passed and only the push was blocked.
 */
const stopped = projectReport({
  status: 'failed',
  created: true,
  preview: [],
  results: [
    { validator: 'gitlab-create', status: 'passed', findings: [] },
    {
      validator: 'git-push',
      status: 'blocked',
      findings: [{ code: 'glab_failed', message: 'GitLab이 main 브랜치를 받지 않았습니다: 403 Forbidden' }],
    },
  ],
  next: '폴더 ./web-shop에서 git push -u origin main develop을 실행한 뒤 oru workflow doctor로 남은 일을 봅니다',
});

/** The dialogs of the workflow, for the pictures. */
export const workflowScenes: { [name: string]: Scene } = {
  workflowMenu: from('/workflow'),
  workflowMenuIssue: from('/workflow', oru => oru.page.getByRole('button', { name: /^issue/ }).click()),
  projectReading: from('/workflow new'),
  projectProblem: from('/workflow new', oru =>
    answerOptions(
      oru,
      projectOptions({ problem: 'glab을 찾을 수 없다(PATH) — 다음: glab을 설치한 뒤 glab auth login' }),
    ),
  ),
  projectForm: from('/workflow new', answerOptions),
  projectHosts: from('/workflow new', oru =>
    answerOptions(oru, projectOptions({ hosts: ['gitlab.example.com', 'git.example.org'], host: '' })),
  ),
  projectGroup: from('/workflow new web-shop', async oru => {
    await answerOptions(oru, projectOptions({ canPersonal: false }));
    await oru.page.locator('#new-project').getByLabel('위치').selectOption('newGroup');
  }),
  projectPreview: from('/workflow new web-shop', async oru => {
    await answerOptions(oru);
    await press(oru, '미리보기');
    await answerRun(oru);
  }),
  projectCreating: from('/workflow new web-shop', async oru => {
    await answerOptions(oru);
    await press(oru, '미리보기');
    // The preview has to be answered before the next press, since the button for making is
    // disabled until then.
    await answerRun(oru);
    await press(oru, '만들기');
  }),
  projectStopped: from('/workflow new web-shop', async oru => {
    await answerOptions(oru);
    await press(oru, '미리보기');
    await answerRun(oru);
    await press(oru, '만들기');
    await answerRun(oru, stopped);
  }),
};
