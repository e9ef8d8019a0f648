import { type Environment, withEnvironment } from '../../../node/programs/environment.ts';
import { searchPath } from '../../models/programs/search-path.ts';
import { glabNotFound } from './errors.ts';
import { folderProjectPath, nonInteractiveGitEnv } from './git.ts';
import { runProgram } from './run-program.ts';

export type GlabResult = {
  stdout: Uint8Array;
  stderr: Uint8Array;
  /** It did not end well, or not by itself. */
  failed: boolean;
  notFound: boolean;
};

/** Runs glab with these arguments and this standard input. It never fails. */
export type GlabRunner = (args: string[], input?: Uint8Array) => Promise<GlabResult>;

const limitMs = 60_000;
const longestOutput = 64 * 1_048_576;
const nothing = new Uint8Array();

/** Glab in a folder, with the user's own sign-in; the signal ends it. */
export function runGlab(folder: string, signal?: AbortSignal): GlabRunner {
  return async (given, input = nothing) => {
    const file = findGlab();
    if (file === null) return { stdout: nothing, stderr: nothing, failed: true, notFound: true };
    const { args, env } = hostnameToEnv(given);
    const { code, stdout, stderr, timedOut } = await runProgram({
      file,
      args,
      cwd: folder,
      env: glabEnv(process.env, env),
      input: Buffer.from(input).toString(),
      timeoutMs: limitMs,
      maxOutput: longestOutput,
      signal,
    });
    // What it had said until then would hide why it failed.
    if (timedOut)
      return { stdout: nothing, stderr: Buffer.from('glab: timed out'), failed: true, notFound: false };
    return { stdout: Buffer.from(stdout), stderr: Buffer.from(stderr), failed: code !== 0, notFound: false };
  };
}

/** By the PATH alone: a repository could hold a program of this name. A batch file would need a shell. */
function findGlab(): string | null {
  for (const file of searchPath('glab', process.env, process.platform)) {
    if (!/\.(?:cmd|bat)$/i.test(file)) return file;
  }
  return null;
}

export function glabEnv(base: NodeJS.ProcessEnv, extra: Environment): Environment {
  const env = withEnvironment({ GLAB_SEND_TELEMETRY: 'false' }, nonInteractiveGitEnv(base));
  return withEnvironment(env, {
    GLAB_NO_PROMPT: '1',
    NO_COLOR: '1',
    GLAB_PAGER: 'cat',
    PAGER: 'cat',
    ...extra,
  });
}

const placeholder = /(?:^|\/):(?:id|fullpath|group|namespace|repo|user|username|branch)(?:\/|$)/;

/**
 * `glab api` takes a host with a port, or one beside a placeholder, only from its environment. Its other commands take
 * every host, and some believe a host from the environment to be the user's own.
 */
export function hostnameToEnv(args: string[]): { args: string[]; env: Environment } {
  if (args[0] === 'auth') return { args, env: {} };
  const anyHost = args.some(argument => placeholder.test(argument));
  const at = args.findIndex(
    (argument, index) =>
      argument === '--hostname' && (anyHost ? index + 1 < args.length : args[index + 1]?.includes(':')),
  );
  if (at < 0) return { args, env: {} };
  return { args: args.toSpliced(at, 2), env: { GITLAB_HOST: args[at + 1]! } };
}

/** The same; when glab does not see which project the folder belongs to, it is told. */
export function glabRunner(folder: string, signal?: AbortSignal): GlabRunner {
  const run = runGlab(folder, signal);
  return async (args, input) => {
    const result = await run(args, input);
    if (!result.failed || !args.some(argument => argument.includes('projects/:id'))) return result;
    if (!textOf(result.stderr, result.stdout).includes('unable to expand placeholder')) return result;
    const path = await folderProjectPath(folder);
    if (path === '') return result;
    const project = `projects/${encodeURIComponent(path)}`;
    return run(
      args.map(argument => argument.replaceAll('projects/:id', () => project)),
      input,
    );
  };
}

const textOf = (...outputs: Uint8Array[]) => Buffer.concat(outputs).toString();

/**
 * What `glab auth status` says, and the hosts that it names as signed in to. Glab asks each of them, which may take as
 * long as one that does not answer: without a host all that it knows.
 */
export async function glabSignIns(run: GlabRunner, host = ''): Promise<{ hosts: string[]; said: string }> {
  let result = await run(['auth', 'status', ...(host === '' ? ['--all'] : ['--hostname', host])]);
  if (result.notFound) throw glabNotFound();
  const olderGlab = /unknown (?:shorthand )?flag/.test(textOf(result.stderr));
  if (result.failed && olderGlab && !textOf(result.stdout).includes('Logged in to ')) {
    result = await run(['auth', 'status']);
  }
  const said = `${textOf(result.stdout)}\n${textOf(result.stderr)}`;
  const hosts = said.split('\n').flatMap(line => {
    const [, ...behind] = line.split('Logged in to ');
    const [before, user] = behind.join('Logged in to ').split(' as ');
    return user === undefined ? [] : (before!.split(' ').find(Boolean) ?? []);
  });
  return { hosts: [...new Set(hosts)], said };
}

export const glabLoggedInHosts = async (run: GlabRunner): Promise<string[]> => (await glabSignIns(run)).hosts;
