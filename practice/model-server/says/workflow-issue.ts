/*
 * Leads an Issue from draft to closing as a generator that hands out one answer at a time and is
 * resumed with what the tools gave back. No position is stored between requests: playIssue starts
 * the generator anew, feeds it the outcomes of the earlier answers in order, and what it yields
 * then is the next answer. A failed outcome ends the replay with an explanation instead. Making
 * the practice project is a separate, shorter course that goes by the number of turns.
 */
import { shellExitCode } from '../../../src/shared/text/tool-output.ts';
import { withoutInstruction } from '../../../src/shared/workflow/prompt.ts';
import type { Question } from '../question.ts';
import type { Answer } from '../steps.ts';
import { lastOutcomes, type Talk, type ToolOutcome } from './talk.ts';
import { call, shorten } from './tool-demonstrations.ts';

/** Every answer but the last calls tools, and goes on with what they gave. */
type Play = Generator<Answer, Answer, ToolOutcome[]>;

/**
 * The s flag takes in a goal of several lines, whose white space is then folded: "./shop", a line
 * break and "Write" become "./shop Write".
 */
const command = /^\/workflow issue draft\b(.*)/s;

/** Takes an Issue from its draft to its end for `/workflow issue draft …`; null for every other prompt. */
export function playIssue(talk: Talk, question: Question): Answer | null {
  const words = command.exec(withoutInstruction(talk.prompt))?.[1]?.replace(/\s+/g, ' ');
  // Only a prompt that does not match is left to others. The command without any words gives an
  // empty string and is played with the default goal.
  if (words === undefined) return null;
  // From its beginning each time: the conversation is all that is known of the answers before.
  const play = issuePlay(talk, words);
  // Runs up to the first yield, which needs no outcomes. After three answers the loop resumes
  // three times, and next holds the fourth.
  let next = play.next();
  for (const outcomes of outcomesSince(talk, question)) {
    const failure = outcomes.find(wentWrong);
    // The play reads a file just once, the local settings at its start, so a failed Read means
    // that the folder is not set up.
    if (failure) return failure.name === 'Read' ? noProject(talk) : stopAt(talk, failure);
    next = play.next(outcomes);
  }
  return next.value;
}

/** Some protocols do not say that a call has failed: then its result has to. */
const wentWrong = ({ name, input, content, failed }: ToolOutcome): boolean =>
  failed ||
  content.startsWith('the user denied') ||
  shellExitCode(name, content) !== null ||
  (name === 'Read' && !content.includes('"agent_id"')) ||
  ((input.confirm === true || name === 'WorkflowNew') && !content.includes(': passed'));

/** What came of each answer since the prompt. */
function outcomesSince({ turns }: Talk, { messages }: Question): ToolOutcome[][] {
  const answers = messages.flatMap(({ role }, at) => (role === 'assistant' ? [at] : []));
  // Each slice runs from one answer up to the next, the last one to the end of the conversation.
  // The start is counted from the front because of zero turns: with five answers, slice(5) keeps
  // none, while slice(-0) would keep all of them.
  return answers
    .map((at, nth) => lastOutcomes(messages.slice(at, answers[nth + 1])))
    .slice(answers.length - turns);
}

const practiceProject = 'practice-shop';

/** A project to play in; one that an earlier call has made will do. */
export function prepareProject(talk: Talk): Answer {
  const { say, turns } = talk;
  // Each answer here calls one tool, so the first outcome is the whole result.
  const [outcome] = talk.outcomes;
  // A folder that is already filled counts as success. This has to be known before wentWrong is
  // asked, which would stop at the missing ": passed".
  const isThere = outcome?.content.includes('folder_not_empty') ?? false;
  if (outcome && !isThere && wentWrong(outcome)) return stopAt(talk, outcome);
  // Turn 0 plans, turn 1 applies, and from turn 2 on the project is there and only the text is
  // left.
  if (turns < 2 && !isThere) {
    const why =
      turns === 0
        ? say('GitLab에 연습 프로젝트를 만들 준비를 할게요.', 'Let me prepare a practice project on GitLab.')
        : say('이제 만들게요.', 'Now let me make it.');
    // Shared by plan and apply, so that what is applied is what the plan has shown.
    const input = { name: practiceProject, subdir: true, place: 'personal', session_agent: 'PR01' };
    const mode = turns === 0 ? { mode: 'plan' } : { mode: 'apply', confirm: true };
    return call(talk, why, { tool: 'WorkflowNew', input: { ...mode, ...input } });
  }
  const next = `/workflow issue draft ./${practiceProject}`;
  const text = say(
    `연습 프로젝트가 있어요. \`${next} 인사말을 쓴다\`를 입력하면 Issue 하나를 초안부터 병합하고 닫을 때까지 해 볼게요. 쓸 때마다 먼저 묻습니다.`,
    `There is a practice project. Type \`${next} Write a greeting\`, and I take an Issue from its draft through the merge until it is closed. I ask before each write.`,
  );
  return [{ text }];
}

function stopAt({ say }: Talk, { name, content }: ToolOutcome): Answer {
  return [{ text: `${say(`${name}에서 멈췄어요.`, `I stopped at ${name}.`)}\n\n\`\`\`\n${content}\n\`\`\`` }];
}

const noProject = ({ say }: Talk): Answer => [
  {
    text: say(
      '이 폴더는 아직 워크플로우 프로젝트가 아니에요. `워크플로우`를 입력하면 연습 프로젝트를 만들어 드릴게요.',
      'This folder is no workflow project yet. Type `workflow`, and I make one to practise in.',
    ),
  },
];

/**
 * Has to give the same answers for the same talk, words and outcomes, since it is run from the top
 * for each request; a time or a random value in here would make the replay differ from the
 * conversation. A yield returns the outcomes of that answer in the order of its calls, which the
 * destructuring below relies on.
 */
function* issuePlay(talk: Talk, words: string): Play {
  const { say } = talk;
  const dir = words.split(' ').find(word => word.startsWith('./'));
  // What remains without the folder: "./shop Write a greeting" gives "Write a greeting". If
  // nothing remains, the default goal steps in.
  const goal = shorten(words.replace(dir ?? '', '').trim() || say('인사말을 쓴다', 'Write a greeting'), 100);
  const inProject = (path: string) => (dir ? `${dir}/${path}` : path);
  // The keys are input names of WorkflowIssue too, because the object is spread into its calls.
  const files = {
    contract: inProject('practice-issue/contract.json'),
    fields: inProject('practice-issue/fields.json'),
  };
  const write = (path: string, content: string | object) => ({
    tool: 'Write',
    input: {
      file_path: path,
      content: typeof content === 'string' ? content : `${JSON.stringify(content, null, 2)}\n`,
    },
  });
  // The command runs inside the project, so its paths are relative to that folder, while Write
  // gets paths that begin with dir.
  const run = (line: string) => ({
    tool: 'PowerShell',
    input: { command: line, ...(dir && { directory: dir }) },
  });
  const use = (tool: string, input: object) => ({ tool, input: { ...(dir && { dir }), ...input } });

  const [settings, example] = yield call(
    talk,
    say('내 ID와, 규칙에 있는 Issue 예를 볼게요.', 'Let me look up my ID, and the example in the rules.'),
    { tool: 'Read', input: { file_path: inProject('.oru/config.local.json') } },
    { tool: 'WorkflowShow', input: { mode: 'show', kind: 'template', id: 'issue-example' } },
  );
  // playIssue has already stopped if the settings lack an agent_id. "agent_id": "CD01" becomes
  // agent::CD01.
  const owner = `agent::${/"agent_id": *"(\w{4})"/.exec(settings!.content)?.[1]}`;
  const shown = contractIn(example!.content);
  const result = 'practice-greeting.md';
  const criterion = say(`${result}에 "${goal}"라고 적혀 있다`, `${result} says "${goal}"`);
  const rest = say('다른 일', 'Everything else');

  // Builds the whole contract again for each revision. The example is spread first, so its other
  // fields stay and the ones named here win. Revision 1 keeps the metadata of the example apart
  // from the provenance; from 2 on it names its predecessor, so revision 3 is r3 after r2.
  const contract = (number: string, revision: number, state: string, evidence = 'required') =>
    write(files.contract, {
      ...shown,
      issue_id: number,
      title: `[Feature] core: ${goal}`,
      classification: { ...shown.classification, components: ['core'] },
      scope: { include: [goal], exclude: [rest] },
      acceptance_criteria: [{ id: 'AC-1', statement: criterion }],
      relations: { ...shown.relations, related: [] },
      workflow: { ...shown.workflow, state, owner },
      evidence: { state: evidence },
      governance: { ...shown.governance, human_decisions: [] },
      contract_metadata: {
        ...shown.contract_metadata,
        source_provenance: ['/workflow issue draft'],
        ...(revision > 1 && {
          semantic_revision: `r${revision}`,
          predecessor_revision: `r${revision - 1}`,
          status: 'effective',
          revision_kind: 'amendment',
        }),
      },
    });
  const fields = {
    problem: say(`아직 안 된 일: ${goal}`, `Still to be done: ${goal}`),
    expected_outcome: goal,
    included_scope: say('그 일 하나', 'This one thing'),
    excluded_scope: rest,
    acceptance_criteria: `- AC-1: ${criterion}`,
  };
  const plan = use('WorkflowIssue', { mode: 'plan', ...files });
  // The third outcome is that of the plan. It has no confirm, so a report without ": passed" does
  // not stop the play, and the number can be read from it.
  const [, , planned] = yield call(
    talk,
    say('Issue를 써서 검사해 볼게요.', 'Let me write the Issue and have it checked.'),
    write(files.fields, { issue_type: 'feature', fields }),
    contract('#1', 1, 'draft'),
    plan,
  );
  // Takes the number that the finding names, such as #2. Without that finding, #1 was right.
  const number = /issue_id_not_next: \D*(#\d+)/.exec(planned!.content)?.[1] ?? '#1';
  // The replay decides this again from the same outcome, so the later yields still meet the right
  // answers.
  if (number !== '#1') {
    const why = say(`이 Issue의 번호는 ${number}이에요.`, `The number of this Issue is ${number}.`);
    yield call(talk, why, contract(number, 1, 'draft'), plan);
  }
  yield call(
    talk,
    say('초안을 게시할게요.', 'Let me publish the draft.'),
    use('WorkflowIssue', { mode: 'publish', ...files, confirm: true }),
  );

  const issue = Number(number.slice(1));
  // Only builds the answer; the caller has to yield it. The contract is written first because plan
  // and publish both read the file.
  const move = (revision: number, state: string, evidence?: string) =>
    call(
      talk,
      say(`Issue를 ${state} 상태로 옮길게요.`, `Let me move the Issue to ${state}.`),
      contract(number, revision, state, evidence),
      // The question about the edit begins with what this plan found to change.
      use('WorkflowIssue', { mode: 'plan', issue, ...files }),
      use('WorkflowIssue', { mode: 'publish', issue, ...files, confirm: true }),
    );
  // Each move raises the revision by one, as contract takes the predecessor to be the number
  // before.
  yield move(2, 'triage');
  yield move(3, 'ready');
  yield move(4, 'planned');
  yield move(5, 'in-progress');

  const branch = `${issue}-practice`;
  // Fetched first, so the branch starts from the present develop. With --no-track it does not
  // follow develop; the push with -u gives it its own upstream.
  yield call(
    talk,
    say('develop에서 가지를 만들게요.', 'Let me make a branch from develop.'),
    run(`git fetch -q origin develop; git switch -q --no-track -c ${branch} origin/develop`),
  );
  const description = inProject('practice-issue/merge-request.md');
  // Only the greeting is added to the commit. The description lies in the practice folder and
  // serves as body_file for the merge request.
  yield call(
    talk,
    say('일을 하고 올릴게요.', 'Let me do the work and push it.'),
    write(inProject(result), `${goal}\n\n${number}\n`),
    write(description, `## What is different now\n\n${criterion}\n\n## Why\n\nCloses ${number}\n`),
    run(`git add ${result}; git commit -q -m "Add a greeting"; git push -q -u origin ${branch}`),
  );
  const [opened] = yield call(
    talk,
    say('Merge Request를 만들게요.', 'Let me open the merge request.'),
    use('WorkflowMR', { mode: 'create', title: goal, body_file: description, source: branch, confirm: true }),
  );
  // "Merge Request !1" gives 1, which the plan, the merge and the closing text use.
  const iid = Number(/Merge Request !(\d+)/.exec(opened!.content)?.[1]);
  yield move(6, 'review');
  yield call(
    talk,
    say('파이프라인을 기다릴게요.', 'Let me wait for the pipeline.'),
    use('WorkflowPipeline', { mode: 'wait', ref: branch }),
    use('WorkflowMR', { mode: 'plan', iid }),
  );
  yield call(
    talk,
    say('이제 병합할게요.', 'Now let me merge it.'),
    use('WorkflowMR', { mode: 'merge', iid, confirm: true }),
  );
  yield move(7, 'verification');
  // The evidence stays "required" up to verification, is "collected" here and "accepted" with the
  // last move.
  yield move(8, 'approval', 'collected');
  yield move(9, 'done', 'accepted');
  yield call(
    talk,
    say('끝났으니 Issue를 닫을게요.', 'It is finished, so let me close the Issue.'),
    use('WorkflowIssue', { mode: 'close_plan', issue }),
    use('WorkflowIssue', { mode: 'close', issue, confirm: true }),
  );
  const text = say(
    `Issue ${number}가 초안에서 병합(!${iid})을 거쳐 끝났어요. \`practice-issue\` 폴더는 지워도 됩니다.`,
    `Issue ${number} went from its draft through a merge (!${iid}) to its end. You can delete the folder \`practice-issue\`.`,
  );
  return [{ text }];
}

/** The first JSON object in a document, out of the numbered lines that WorkflowShow gives. */
function contractIn(shown: string) {
  // Takes off the number and exactly two spaces, so the indentation of the JSON survives. An empty
  // line is shown as a bare number, hence the second alternative.
  const text = shown.replace(/^ *\d+(?: {2}|$)/gm, '');
  // Without a JSON block the contract consists of the play's own fields, since spreading undefined
  // adds nothing.
  return JSON.parse(/```json\n(.+?)```/s.exec(text)?.[1] ?? '{}');
}
