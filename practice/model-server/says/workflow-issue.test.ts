/*
 * Runs a whole Issue against a practice GitLab server, with the answers of the practice model in
 * place of a real one. The helper play is the loop between the two: it asks for an answer, carries
 * out its tool calls in a temporary project, adds calls and results to the conversation and asks
 * again until an answer has no calls. The same prompt is played twice, first in a plain folder and
 * then after the setup tool has made it a workflow project, so the order of the steps matters.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ModelMessage } from '../../../src/engine/models/types.ts';
import { builtInTools } from '../../../src/engine/tools/built-in.ts';
import { GitLabClient } from '../../../src/engine/workflow/gitlab/client.ts';
import { gitOutput } from '../../../src/engine/workflow/gitlab/git.ts';
import { makePackRecord } from '../../../src/engine/workflow/pack/seal.ts';
import { workflowShowTool } from '../../../src/engine/workflow/pack/show-tool.ts';
import { shownPreviews } from '../../../src/engine/workflow/tools/issue/shown-previews.ts';
import { workflowIssueTool } from '../../../src/engine/workflow/tools/issue/tool.ts';
import { workflowMrTool } from '../../../src/engine/workflow/tools/merge-requests/tool.ts';
import { workflowPipelineTool } from '../../../src/engine/workflow/tools/pipelines/tool.ts';
import { makeInitEnv } from '../../../src/engine/workflow/tools/setup/env.ts';
import { workflowSetupTool } from '../../../src/engine/workflow/tools/setup/tool.ts';
import { workflowPrompt } from '../../../src/shared/workflow/prompt.ts';
import { quickGlab } from '../../../testing/glab.ts';
import { testProject } from '../../../testing/project.ts';
import { openedPack, packSources } from '../../../testing/workflow-packs.ts';
import { startGitLab } from '../../gitlab/server.ts';
import { practiceModels } from '../models.ts';
import { answerTo } from './answers.ts';

// Git is a program of its own, on a machine that may be busy.
vi.setConfig({ testTimeout: 120_000 });

test('an Issue is played from its draft through a merge to its end, beginning with the example of the pack', async () => {
  // Every pipeline has ended by the time somebody looks.
  let time = Date.now();
  const gitlab = await startGitLab({
    // A clock that jumps ten seconds ahead at each reading, so that time passes on the server
    // without the test having to wait.
    now: () => {
      time += 10_000;
      return time;
    },
  });
  onTestFinished(() => gitlab.close());
  const { http_url_to_repo: url } = (await gitlab.ask('POST', 'projects', { name: 'shop' })) as {
    http_url_to_repo: string;
  };
  const pack = openedPack(makePackRecord(packSources()));
  const client = new GitLabClient(quickGlab(gitlab, url));
  const setup = workflowSetupTool(pack, {
    // The client is handed in here as well, so setup talks to the same practice server as the
    // tools below. glabFound answers yes whatever is installed on the machine.
    init: (folder, signal, pack) => ({
      ...makeInitEnv(folder, signal, pack, client),
      glabFound: async () => true,
    }),
  });
  const tools = [
    ...builtInTools(),
    workflowShowTool(pack),
    workflowIssueTool(pack, () => client),
    workflowMrTool(() => client),
    workflowPipelineTool(() => client, 50),
  ];
  const project = testProject({ 'shop/README.md': '# Shop\n' });
  const git = async (...lines: string[]) => {
    // Lines are split at each space, so no argument may contain one; that is why the commit
    // messages are single words.
    for (const line of lines) await gitOutput(project.path('shop'), line.split(' '));
  };

  /** Carries out what the model asks for, until it only talks. */
  const play = async (prompt: string) => {
    const messages: ModelMessage[] = [{ role: 'user', content: [{ type: 'text', text: prompt }] }];
    // Ends only with an answer that has no calls. A play that kept calling tools would run into
    // the test timeout.
    for (;;) {
      const answer = answerTo({ model: practiceModels[0]!, system: '', messages, tools }, 0);
      const calls = answer.flatMap(step => ('tool' in step ? [step] : []));
      if (calls.length === 0) return answer.map(step => ('text' in step ? step.text : '')).join('');
      const uses: ModelMessage = { role: 'assistant', content: [] };
      const results: ModelMessage = { role: 'user', content: [] };
      for (const { tool: name, input } of calls) {
        // The conversation grows by two messages a round, so the ids run 1-0, 1-1, then 3-0, and
        // none comes twice.
        const id = `${messages.length}-${uses.content.length}`;
        const given = input as { [key: string]: unknown };
        // Publishing a new Issue gives no number and passes by; an edit does, and the plan called
        // just before it must have left its preview.
        if (given.mode === 'publish' && typeof given.issue === 'number') {
          // Only then the question about the edit can begin with what changes.
          expect(shownPreviews.of(project.path('shop'), given.issue, 'edit')).not.toBeNull();
        }
        // One after another, since later calls build on earlier ones: a plan reads the files that
        // were just written.
        const content = await project.call(tools.find(tool => tool.name === name)!, given);
        uses.content.push({ type: 'tool_use', id, name, input: given });
        // The result carries no mark of failure and loses its prefix, so the play has to recognise
        // a failed call by its text alone.
        results.content.push({
          type: 'tool_result',
          tool_use_id: id,
          content: content.replace(/^ToolError: /, ''),
        });
      }
      messages.push(uses, results);
    }
  };
  // The goal runs over two lines on purpose: the title checked below has it on one.
  const draft = workflowPrompt('issue draft ./shop\n환영 인사말을\n쓴다')!;
  expect(await play(draft)).toContain('`워크플로우`');

  await git('init -q -b main', 'config user.name Kim', 'config user.email kim@example.com');
  await git(`remote add origin ${url}`, 'add .', 'commit -qm Start');
  const init = { dir: 'shop', action: 'init', mode: 'apply', confirm: true, session_agent: 'CD01' };
  expect(await project.call(setup, init)).toContain('init apply: passed');
  // Pushes main under two names, because the play later starts its branch from origin/develop.
  await git('add .', 'commit -qm Rules', 'push -q origin main main:develop');

  // The play begins with #1 and can get #2 only from what the plan answers, so this also covers
  // the renumbering.
  expect(await play(draft)).toContain('Issue #2가 초안에서 병합(!1)을 거쳐 끝났어요');
  const { description, ...issue } = (await gitlab.ask('GET', 'projects/kim%2Fshop/issues/2')) as {
    description: string;
  };
  expect(issue).toMatchObject({ title: '[Feature] core: 환영 인사말을 쓴다', state: 'closed' });
  // The draft is revision 1 and eight moves follow it, which makes r9. The s flag lets the pattern
  // run across lines.
  expect(description).toMatch(/"state": "done".*"semantic_revision": "r9"/s);
  // The merge took place on the server, so the local origin/develop is behind until this fetch.
  await git('fetch -q');
  expect(await gitOutput(project.path('shop'), ['show', 'origin/develop:practice-greeting.md'])).toContain(
    '인사말',
  );
});
