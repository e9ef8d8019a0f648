/*
 * Plays the glab program for a practice host: it takes the arguments, input and git remote of a
 * call and returns what would be printed, with an exit code. A few fixed commands are answered
 * directly, while "api" calls have their path filled in and are passed to the routes. A refusal
 * from there becomes error text with exit code 1, and any other error is thrown on.
 */
import { addressOf } from './repository.ts';
import { answer, parseBody } from './routes.ts';
import { accessToken, Refusal, refusalBody, user, type World } from './state.ts';

/** How the program was called. */
export type Call = { args: string[]; origin: string; host: string; input: string };
export type Output = { stdout: string; stderr: string; code: number };

const printed = (stdout: string): Output => ({ stdout, stderr: '', code: 0 });
const failed = (problem: string, stdout = ''): Output => ({ stdout, stderr: `glab: ${problem}\n`, code: 1 });

/** What `glab` prints for a call. */
export async function runCommand(world: World, call: Call): Promise<Output> {
  const { args } = call;
  const { host } = world;
  const command = args.join(' ');
  if (command === '--version') return printed('glab 1.60.0 (practice)\n');
  // For other commands the pattern finds nothing and the host falls back to the known one, so the
  // next check stops nothing but a status call for a different host.
  const [, asked = host] = /^auth status --hostname (.*)$/.exec(command) ?? [];
  if (asked !== host) return failed(`x ${asked} has not been authenticated with glab.`);
  // Must stand before the general test for git-credential below, which would answer with nothing.
  // The input lines are repeated and the user name and password added after them.
  if (command === 'auth git-credential get') {
    return printed(`${call.input.trim()}\nusername=oauth2\npassword=${accessToken}\n`);
  }
  // It keeps nothing for git.
  if (command.startsWith('auth git-credential')) return printed('');
  if (command.startsWith('auth status')) {
    // As the real one, which says it among its complaints.
    return {
      stdout: '',
      stderr: `${host}\n  ✓ Logged in to ${host} as ${user.username} (practice)\n`,
      code: 0,
    };
  }
  if (command.startsWith('config get git_protocol')) return printed('https\n');
  if (args[0] !== 'api') return failed(`unknown command "${args[0] ?? ''}" for "glab"`);
  return api(world, call);
}

async function api(world: World, call: Call): Promise<Output> {
  const { path, method, hostname, contentType } = readArguments(call.args.slice(1));
  const { host } = world;
  // The flag wins over the host of the call, and that over the host of the world; an empty text
  // counts as not given.
  const asked = hostname || call.host || host;
  if (asked !== host)
    return failed(`Get "https://${asked}/api/v4/${path}": dial tcp: lookup ${asked}: no such host`);
  const project = projectAt(world, call.origin);
  if (path.includes(':id') && project === null) {
    return failed(
      'unable to expand placeholder in path: none of the git remotes point to a known GitLab host',
    );
  }
  // The callback runs only if ":id" is in the path, and then the project was checked above. A
  // project "group/app" becomes "group%2Fapp", so its slash does not split the path.
  const address = path.replace(':id', () => encodeURIComponent(project!));
  try {
    const found = await answer(world, method, address, parseBody(method, contentType, call.input));
    return printed(found === undefined ? '' : JSON.stringify(found));
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return refused(error);
  }
}

/** Only a reason that is a text is printed as one, with its status. */
export function refused(refusal: Refusal): Output {
  const answered = refusalBody(refusal);
  const status = `HTTP ${refusal.status}`;
  const reason = 'message' in answered ? answered.message : null;
  // A message "Not found" with status 404 gives "Not found (HTTP 404)". A record such as { name:
  // ["is too short"] } gives "map[message:map[name:[is too short]]]+", and without a message just
  // "HTTP 404" is left. The whole answer goes to standard output as JSON in each case.
  const said =
    typeof reason === 'string' ? `${reason} (${status})` : reason ? `${wordsFor(answered)}+` : status;
  return failed(said, JSON.stringify(answered));
}

function readArguments(args: string[]) {
  const options: { [name: string]: string } = {};
  let path = '';
  for (let at = 0; at < args.length; at += 1) {
    // Takes the argument after a "--" option as its value and skips it, so an option without a
    // value would swallow the path. A repeated option keeps its last value, and the last plain
    // argument is the path.
    if (args[at]!.startsWith('--')) {
      options[args[at]!] = args[at + 1] ?? '';
      at += 1;
    } else path = args[at]!;
  }
  return {
    path,
    method: options['--method'] ?? 'GET',
    hostname: options['--hostname'] ?? '',
    contentType: /^content-type: *(.*)$/i.exec(options['--header'] ?? '')?.[1],
  };
}

/** The project that a remote names, by the folder of its repository or by its address at the practice host. */
function projectAt(world: World, origin: string): string | null {
  // The exact address of a known project is tried first; the pattern below serves remotes written
  // with the host name, and turns one ending in "group/app.git" into "group/app" without checking
  // that such a project exists.
  const known = world.state.projects.find(
    ({ path_with_namespace: path }) => addressOf(world, path) === origin,
  );
  if (known) return known.path_with_namespace;
  const [, path] =
    /^(?:https:\/\/|ssh:\/\/|git@)(?:[^/]*@)?gitlab\.test(?::\d+)?[:/](.+?)(?:\.git)?\/?$/.exec(origin) ?? [];
  return path ?? null;
}

/** Records and lists as the program prints them: map[name:[is too short]]. */
function wordsFor(reason: unknown): string {
  if (Array.isArray(reason)) return `[${reason.map(wordsFor).join(' ')}]`;
  // Null has to be caught here, because its type is "object" too and Object.entries would throw on
  // it.
  if (typeof reason !== 'object' || reason === null) return String(reason);
  const members = Object.entries(reason).map(([name, value]) => `${name}:${wordsFor(value)}`);
  return `map[${members.join(' ')}]`;
}
