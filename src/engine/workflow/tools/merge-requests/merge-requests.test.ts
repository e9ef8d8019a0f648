import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type PracticeGitLab, startGitLab } from '../../../../../practice/gitlab/server.ts';
import { quickGlab } from '../../../../../testing/glab.ts';
import type { ToolContext, ToolInput } from '../../../tools/types.ts';
import { GitLabClient } from '../../gitlab/client.ts';
import { gitOutput } from '../../gitlab/git.ts';
import { workflowPipelineTool } from '../pipelines/tool.ts';
import { workflowMrTool } from './tool.ts';

// Git is a program of its own, on a machine that may be busy.
vi.setConfig({ testTimeout: 60_000 });

let gitlab: PracticeGitLab;
let client: GitLabClient;
let folder: string;
let time = Date.parse('2030-01-01T00:00:00Z');
const stopping = new AbortController();

beforeEach(async () => {
  gitlab = await startGitLab({ now: () => time });
  folder = mkdtempSync(join(tmpdir(), 'oru-mr-'));
  const { http_url_to_repo: url } = (await gitlab.ask('POST', 'projects', { name: 'app' })) as {
    http_url_to_repo: string;
  };
  client = new GitLabClient(quickGlab(gitlab, url));
  await git('init', '-q', '-b', 'main');
  await git('config', 'user.name', 'Kim');
  await git('config', 'user.email', 'kim@example.com');
  await git('remote', 'add', 'origin', url);
  await push('main', 'first');
  await git('push', '-q', 'origin', 'main:develop');
});
afterEach(async () => {
  await gitlab.close();
  rmSync(folder, { recursive: true });
});

const git = (...args: string[]) => gitOutput(folder, args);

async function push(branch: string, text: string) {
  await git('checkout', '-q', '-B', branch);
  writeFileSync(join(folder, 'a.md'), text);
  await git('add', 'a.md');
  await git('commit', '-q', '-m', text);
  await git('push', '-q', 'origin', branch);
}

const context = () => ({ cwd: folder, signal: stopping.signal }) as ToolContext;
const mr = (input: ToolInput) => workflowMrTool(() => client).run(input, context());
const pipeline = (input: ToolInput) => workflowPipelineTool(() => client, 50).run(input, context());

test('a change goes from its branch through a failing and a passing pipeline into develop', async () => {
  const change = { title: '검색', body_file: 'body.txt' };
  writeFileSync(join(folder, 'body.txt'), '검색을 더한다\n/close\n');
  expect(await mr({ mode: 'plan', ...change })).toContain('body_contains_quick_action');
  writeFileSync(join(folder, 'body.txt'), '검색을 더한다\n\nCloses #1\n');
  expect(await mr({ mode: 'plan', ...change })).toContain('same_branch');

  await git('checkout', '-q', '-b', 'feature/a');
  expect(await mr({ mode: 'plan', ...change })).toBe(
    '미리보기 — Merge Request 새로 만들기\n  제목: 검색\n  가지: feature/a → develop\n' +
      '  대상: develop (기능 가지는 통합 가지로 올린다; target으로 바꾼다)\n  본문: 3줄\n  검사: passed\n' +
      '  다음: 미리보기를 사용자에게 보여 주고 분명한 확인을 받은 뒤 confirm:true로 실행한다.',
  );
  await expect(mr({ mode: 'create', ...change, confirm: true })).rejects.toThrow(
    'git push -u origin feature/a로 올린 뒤',
  );
  await push('feature/a', 'broken [fail]');
  expect(await mr({ mode: 'create', ...change, confirm: true })).toContain(
    'Merge Request !1를 만들었다\n  쓴 것: true',
  );
  await expect(mr({ mode: 'create', ...change, confirm: true })).rejects.toThrow('already exists');

  expect(await pipeline({ mode: 'wait', timeout: 0.2 })).toMatch(
    /"timed_out": true.*"merge_request": 1,.*0.2초 안에 끝나지 않았다/s,
  );
  time += 9_000;
  expect(await pipeline({ mode: 'wait' })).toMatch(/"failure_reason".*검사: failed/s);
  expect(await mr({ mode: 'plan', iid: 1 })).toMatch(/ci_must_pass.*pipeline failed.*검사: blocked/s);

  await push('feature/a', 'mended');
  expect(await mr({ mode: 'plan', iid: 1 })).toContain('when_pipeline_succeeds:true로 다시 mode:plan');
  const sha = await git('rev-parse', 'HEAD');
  const merge = { mode: 'merge', iid: 1, when_pipeline_succeeds: true };
  await expect(mr({ ...merge, sha })).rejects.toThrow("needs the user's explicit yes");
  await expect(mr({ ...merge, sha: sha.toUpperCase(), confirm: true })).rejects.toThrow('mr_sha_format');
  expect(await mr({ ...merge, sha, confirm: true })).toContain("'파이프라인이 성공하면 병합'을 걸었다");
  time += 9_000;
  expect(await mr({ mode: 'status', iid: 1 })).toMatch(/"state": "merged".*"status": "success"/s);
  expect(await mr({ mode: 'status' })).toBe(
    '{\n  "mode": "list"\n}\n  다음: 결과를 사용자에게 알린다(읽기만 했다).',
  );
});

test('a pipeline may run on what the merge would give; whoever may not merge is told by the plan', async () => {
  await gitlab.ask('PUT', 'projects/kim%2Fapp', { merge_pipelines_enabled: true });
  writeFileSync(join(folder, 'body.txt'), 'why\n');
  await push('feature/a', 'mended');
  await mr({ mode: 'create', title: 'a', body_file: 'body.txt', target: 'main', confirm: true });
  time += 9_000;
  expect(await pipeline({ mode: 'status' })).toMatch(/"status": "success".*refs\/merge-requests\/1\/merge/s);
  const merge = { mode: 'merge', iid: 1, confirm: true };
  gitlab.setAccess('kim/app', 30);
  for (const when_pipeline_succeeds of [false, true]) {
    const plan = await mr({ mode: 'plan', iid: 1, when_pipeline_succeeds });
    expect(plan).toMatch(/mr_merge_forbidden: .*Maintainer.*검사: blocked/s);
  }
  await expect(client.mergeMergeRequest(1, '', false)).rejects.toThrow('병합할 권한이 없다');
  gitlab.setAccess('kim/app', 40);
  expect(await mr(merge)).toContain('Merge Request !1를 병합했다');
});
