/*
 * Answers an installer's questions about a folder by running git and reading its exit status, with
 * stdout for the root and the remotes. Each question goes through `run`, which throws when there
 * is no status to read.
 */
import { runGit } from '../../gitlab/git.ts';
import type { WorkflowGit } from './types.ts';

/**
 * Keeps git from taking optional locks, from waiting for input at a prompt and from translating
 * its messages.
 */
const env = { GIT_OPTIONAL_LOCKS: '0', GIT_TERMINAL_PROMPT: '0', LC_ALL: 'C' };

/** Fails only when git gives no status: it was not found, or was ended. */
const run = async (folder: string, ...args: string[]) => {
  const { code, stdout, problem } = await runGit(folder, args, { env });
  if (code === null) throw new Error(problem);
  return { code, stdout };
};

export const workflowGit: WorkflowGit = {
  topLevel: async folder => {
    const { code, stdout } = await run(folder, 'rev-parse', '--show-toplevel');
    if (code !== 0) throw new Error('not a git work tree');
    return stdout.trim();
  },
  remotes: async folder => {
    const { code, stdout } = await run(folder, 'remote');
    if (code !== 0) throw new Error('git remote failed');
    return stdout.split(/\s+/).filter(name => name !== '');
  },
  tracked: async (folder, path) => {
    const { code } = await run(folder, 'ls-files', '--error-unmatch', '--', path);
    return code === 0;
  },
  ignored: async (folder, path) => {
    const { code } = await run(folder, 'check-ignore', '-q', '--', path);
    // Status 1 is a plain "not ignored"; higher ones mean that git failed.
    if (code > 1) throw new Error('git check-ignore failed');
    return code === 0;
  },
};
