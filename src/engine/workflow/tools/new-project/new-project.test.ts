/*
 * Sends the form's requests through a test engine to a practice GitLab, with git working in
 * temporary folders. The one test is a single story whose steps depend on each other: read the
 * options, plan without making anything, make the project, then ask twice more and be stopped. The
 * practice GitLab, the engine and the pack file are set up anew before each test and taken down
 * after it.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type PracticeGitLab, startGitLab } from '../../../../../practice/gitlab/server.ts';
import { TestEngine } from '../../../../../testing/engine.ts';
import { packSources, writePackFile } from '../../../../../testing/workflow-packs.ts';
import { runGit } from '../../gitlab/git.ts';
import { packPlace } from '../../pack/load.ts';
import { makePackRecord } from '../../pack/seal.ts';

// Each call of glab or git is a program of its own, on a machine that may be busy.
vi.setConfig({ testTimeout: 120_000 });

/**
 * The place of the pack is shared by the whole module, so the original is kept here and put back
 * after each test.
 */
const shippedPlace = packPlace.file;
let gitlab: PracticeGitLab;
let base: string;
let engine: TestEngine;

beforeEach(async () => {
  gitlab = await startGitLab({ web: true });
  base = mkdtempSync(join(tmpdir(), 'oru-new-project-'));
  // Stands in for the user's global git settings, so commits have an author and do not depend on
  // the machine's own configuration.
  const gitSettings = join(base, 'gitconfig');
  writeFileSync(gitSettings, '[user]\n\tname = Kim\n\temail = kim@example.com\n');
  vi.stubEnv('PATH', gitlab.path);
  vi.stubEnv('GITLAB_HOST', undefined);
  vi.stubEnv('GIT_CONFIG_GLOBAL', gitSettings);
  packPlace.file = writePackFile(base, makePackRecord(packSources()));
  engine = await TestEngine.start();
  engine.controller.setInstallBase('https://repo.test/repository/oru-bin');
});
afterEach(async () => {
  packPlace.file = shippedPlace;
  await engine.close();
  vi.unstubAllEnvs();
  await gitlab.close();
  rmSync(base, { recursive: true, force: true });
});

/**
 * `plan` is the opposite of `approved`: false only previews, true makes the project. The path
 * `/Team/` also exercises the trimming of slashes and the match without regard to case, as the
 * result is `team/shop`.
 */
async function create(approved: boolean) {
  const request = {
    name: 'shop',
    subdir: true,
    choice: { kind: 'group' as const, path: '/Team/' },
    agent: 'CD01',
    goal: 'Sell\nshoes.',
    plan: !approved,
    approved,
  };
  engine.controller.handle({ type: 'workflow.create', requestId: 'n', cwd: engine.folder, request });
  // Every call uses the request id `n`, so outputs up to here are skipped; otherwise `find` would
  // return the report of an earlier call.
  const seen = engine.outputs.length;
  const report = () => engine.outputs.slice(seen).find(output => output.type === 'workflow.report');
  await vi.waitUntil(report, { timeout: 100_000 });
  return report()!.report;
}

test('the form makes a project: shown first, then whole, and never twice', async () => {
  const ask = { type: 'workflow.options', requestId: 'o', cwd: engine.folder, host: '' } as const;
  const { options } = await engine.ask(ask, 'workflow.formOptions');
  expect(options).toMatchObject({ host: gitlab.host, user: 'kim', creatable: ['team'], problem: '' });

  const folder = join(engine.folder, 'shop');
  const shown = await create(false);
  expect(shown).toMatchObject({ status: 'passed', created: false, project: 'team/shop' });
  expect(shown.preview).toHaveLength(8);
  // A plan leaves no trace on either side: no folder on disk and no POST to GitLab.
  expect([existsSync(folder), gitlab.calls.some(call => call.includes('POST'))]).toEqual([false, false]);

  // The first Issue is 2 because init has taken 1, as the commit subject below shows.
  expect(await create(true)).toMatchObject({ status: 'passed', created: true, firstIssue: 2, next: '' });
  const { stdout } = await runGit(folder, ['log', '--format=%s', 'origin/develop']);
  expect(stdout).toMatch(/^chore: 워크플로우 초기화 \(초기화 Issue #1\)\nchore: 저장소 시작/);
  // Nothing is left uncommitted, even after the steps that follow the last commit.
  expect((await runGit(folder, ['status', '--porcelain'])).stdout).toBe('');
  // The README keeps the line break of the goal, while the Issue below has it on one line.
  expect(readFileSync(join(folder, 'README.md'), 'utf8')).toContain('Sell\nshoes.');
  expect(await gitlab.ask('GET', 'projects/team%2Fshop/issues/2')).toMatchObject({
    description: expect.stringContaining('목표: Sell shoes.'),
    labels: expect.arrayContaining(['agent::CD01', 'validation:passed']),
  });

  // The folder is still there, so the advice leads to it.
  expect(await create(true)).toMatchObject({
    status: 'blocked',
    created: false,
    next: expect.stringContaining('폴더 ./shop에서 /workflow doctor'),
  });
  // With the folder gone, the project in GitLab still stops the run, and the advice speaks of a
  // clone instead.
  rmSync(folder, { recursive: true });
  expect((await create(true)).next).toContain('git clone한 폴더에서) /workflow doctor');
});
