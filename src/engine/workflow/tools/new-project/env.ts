/*
 * Connects the steps of making a project to real commands: glab and git processes, the setup
 * actions and the settings in the folder. The outer function takes the install address as a
 * function and reads it each time an environment is made. The cancel signal of the run is handed
 * to the processes and clients started here. Setup steps and the first Issue report failure as an
 * outcome, while the git action throws, so callers have to treat the two differently.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { parseRecord, recordIn } from '../../../../shared/loose-json.ts';
import { bootstrapInputs } from '../../checks/gate/inputs.ts';
import { type CheckResult, overallStatus } from '../../checks/results.ts';
import { GitLabClient } from '../../gitlab/client.ts';
import { glabSummary } from '../../gitlab/errors.ts';
import { runGit } from '../../gitlab/git.ts';
import { glabLoggedInHosts, glabRunner } from '../../gitlab/glab.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { runSetupCi } from '../ci/setup.ts';
import { defaultGitLabClientFactory } from '../client.ts';
import { runInit } from '../init/run.ts';
import { runIssuePublish } from '../issue/run-publish.ts';
import { shownPreviews } from '../issue/shown-previews.ts';
import { runSetupLabels } from '../labels/setup.ts';
import { runSetupProtect } from '../protect/setup.ts';
import { makeInitEnv, makeLabelsEnv, makeProtectEnv } from '../setup/env.ts';
import { publishFirstIssue } from './first-issue.ts';
import type { MakeNewProjectEnv } from './tool.ts';
import type { SetupStep, StepOutcome } from './types.ts';

/** The real world: git, glab, and the actions that set up a project. */
export const workflowNewEnv =
  (installBase: () => string): MakeNewProjectEnv =>
  ({ cwd, signal }, pack) => {
    // One runner serves the version test, the host list, the protocol question and the GitLab
    // clients.
    const glab = glabRunner(cwd, signal);
    return {
      cwd,
      // Any failure to run this command counts as glab not being found.
      glabFound: async () => !(await glab(['--version'])).failed,
      hosts: () => glabLoggedInHosts(glab),
      gitlab: host => new GitLabClient(glab, { host }),
      git: async (folder, args) => {
        const { code, problem } = await runGit(folder, args, { signal });
        // The action returns nothing, so throwing is how a caller learns that git failed. The
        // message names the subcommand alone, as in "git push: …", and not its other arguments.
        if (code !== 0) throw new Error(`git ${args[0]}: ${glabSummary(problem)}`);
      },
      // Both keys must have a value that is not blank. Git is asked from inside the given folder,
      // so that folder's own configuration counts as well as the global one.
      gitIdentitySet: async folder => {
        for (const key of ['user.name', 'user.email']) {
          const { code, stdout } = await runGit(folder, ['config', '--get', key], { signal });
          if (code !== 0 || stdout.trim() === '') return false;
        }
        return true;
      },
      sshProtocol: async host => {
        const { failed, stdout } = await glab(['config', 'get', 'git_protocol', '--host', host]);
        // A question that fails gives false, just like any answer other than ssh. The output is
        // trimmed because it ends in a line break.
        return !failed && Buffer.from(stdout).toString().trim() === 'ssh';
      },
      folderAgent: () => folderAgentId(cwd),
      initRun: (dir, agentId, projectId) =>
        runInit(makeInitEnv(dir, signal, pack), { dir, agentId, projectId, apply: true, confirm: true }),
      setupStep: (dir, step, agent) =>
        outcomeOf(async () => (await setup(pack, signal, dir, step, agent)).results),
      // The callback gets the paths of two temporary files, which exist only while the publishing
      // runs. The client is made for the new folder and not for the one the run started in.
      goalIssue: (folder, goal, agent, number) =>
        publishFirstIssue(goal, agent, number, (contract, fields) =>
          runIssuePublish({
            pack,
            client: defaultGitLabClientFactory(folder, signal),
            cwd: folder,
            folder,
            contract,
            fields,
            issue: 0,
            publish: true,
            previews: shownPreviews,
          }),
        ),
      installBase: installBase(),
    };
  };

/**
 * The steps ci and protect are picked by name and everything else sets up labels, so a new step
 * needs its own branch above the last line. The agent is used by the labels alone.
 */
function setup(
  pack: WorkflowPack,
  signal: AbortSignal,
  dir: string,
  step: SetupStep,
  agent: string,
): Promise<{ results: CheckResult[] }> {
  if (step === 'ci') return runSetupCi({ inputs: () => bootstrapInputs(pack) }, { dir, apply: true });
  if (step === 'protect') return runSetupProtect(makeProtectEnv(dir, signal, pack), { dir, apply: true });
  return runSetupLabels(makeLabelsEnv(dir, signal, pack), { dir, session: agent, apply: true });
}

/**
 * Turns results and thrown errors alike into one outcome, so a setup step does not reject.
 */
async function outcomeOf(action: () => Promise<CheckResult[]>): Promise<StepOutcome> {
  try {
    const results = await action();
    // The status covers all results, but the reason is the first finding of the first result that
    // did not pass and has one. With a passed result, a failed one without findings and a blocked
    // one that says "closed", the reason is "closed".
    const first = results.find(({ status, findings }) => status !== 'passed' && findings.length > 0);
    return { status: overallStatus(results), why: glabSummary(first?.findings[0]?.message ?? '') };
  } catch (error) {
    return { status: 'blocked', why: glabSummary(messageOf(error)) };
  }
}

/** As the folder's settings name it, tested by nobody yet; the user's own settings come first, also empty ones. */
export function folderAgentId(folder: string): string {
  // A file that is missing, broken or without a text agent_id leads on to the next one. An empty
  // text ends the search and is returned, so it hides the ID in config.json.
  for (const name of ['config.local.json', 'config.json']) {
    try {
      // JSON.parse rejects a leading byte order mark, which some editors write, so it is taken off
      // first.
      const settings = parseRecord(readFileSync(join(folder, '.oru', name), 'utf8').replace(/^\ufeff/, ''));
      const { agent_id: id } = recordIn(settings ?? {}, 'workflow');
      if (typeof id === 'string') return id;
    } catch {
      // Nothing is said here.
    }
  }
  return '';
}
