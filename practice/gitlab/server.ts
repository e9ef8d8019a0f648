import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { replaceFile } from '../../src/node/replace-file.ts';
import { readBody, serve } from '../serve.ts';
import { type Call, type Output, refused, runCommand } from './command-line.ts';
import { programText } from './program.ts';
import { answer } from './routes.ts';
import { type Body, firstState, Refusal, type State, type World } from './state.ts';
import { answerWeb, isWebRequest } from './web.ts';

export type PracticeGitLab = {
  /** Holds the program `glab`, which finds this GitLab: to be put on the PATH. */
  programs: string;
  /** The PATH with that folder before all others, for tests. */
  path: string;
  /** Asks GitLab as its web page would, beside `glab`: the path is that of its interface. */
  ask(method: string, path: string, body?: Body): Promise<unknown>;
  /** The next call of `glab` whose "METHOD path" matches is refused. */
  refuse(call: RegExp, status: number, reason: string): void;
  /** Changes what the signed-in user may do: as a number, such as 30 for a Developer. */
  setAccess(path: string, access: number, invited?: boolean): void;
  /** The name under which `glab` knows it. */
  host: string;
  /** How each `glab` was called. */
  calls: string[][];
  close(): Promise<void>;
};

export type GitLabOptions = {
  /** Keeps everything; without it, all is gone at the end. */
  folder?: string;
  /** Pipelines go by it: 2 seconds pending, 6 seconds running. */
  now?: () => number;
  /**
   * Repositories are reached by HTTP, with the password that `glab` gives; the host's name is then the address. A real
   * `glab` that is signed in there with the token of `state.ts` sees the same GitLab.
   */
  web?: boolean;
};

export async function startGitLab({
  folder,
  now = Date.now,
  web = false,
}: GitLabOptions = {}): Promise<PracticeGitLab> {
  const home = folder ? resolve(folder) : mkdtempSync(join(tmpdir(), 'oru-gitlab-'));
  const programs = join(home, 'programs');
  mkdirSync(programs, { recursive: true });
  const stateFile = join(home, 'state.json');
  const state: State = existsSync(stateFile) ? JSON.parse(readFileSync(stateFile, 'utf8')) : firstState();
  const world: World = {
    state,
    repositories: join(home, 'repositories'),
    host: 'gitlab.test',
    site: null,
    now,
  };

  // One after the other: many programs may ask at once.
  let last: Promise<unknown> = Promise.resolve();
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => {
    const done = last.then(work).finally(() => folder && replaceFile(stateFile, JSON.stringify(state)));
    last = done.catch(() => {});
    return done;
  };

  const refusals: { call: RegExp; output: Output }[] = [];
  const calls: string[][] = [];
  const run = (call: Call): Promise<Output> => {
    calls.push(call.args);
    const path = call.args.findLast(argument => /^[a-z]/.test(argument)) ?? '';
    const method = call.args[call.args.indexOf('--method') + 1] ?? '';
    const name = `${call.args.includes('--method') ? method : 'GET'} ${path}`;
    const at = refusals.findIndex(refusal => refusal.call.test(name));
    const [refusal] = at < 0 ? [] : refusals.splice(at, 1);
    return refusal ? Promise.resolve(refusal.output) : inTurn(() => runCommand(world, call));
  };

  const served = await serve(
    createServer(async (request, response) => {
      if (isWebRequest(request)) {
        await inTurn(() => answerWeb(world, request, response)).catch(() => response.destroy());
        return;
      }
      const output = await readBody(request)
        .then(body => run(JSON.parse(body)))
        .catch(error => ({ stdout: '', stderr: `glab: 500 ${error.message} (HTTP 500)\n`, code: 1 }));
      response.end(JSON.stringify(output));
    }),
  );
  const address = `127.0.0.1:${served.port}`;
  if (web) Object.assign(world, { host: address, site: `http://${address}` });
  writeFileSync(join(programs, 'address'), `http://${address}`);
  writeFileSync(join(programs, 'glab'), programText, { mode: 0o755 });
  // Under `npm start` it lies in our own package, whose files are modules.
  writeFileSync(join(programs, 'package.json'), '{"type":"commonjs"}');

  return {
    programs,
    path: [programs, process.env.PATH].join(delimiter),
    ask: (method, path, body = {}) => inTurn(() => answer(world, method, path, body)),
    refuse: (call, status, reason) => {
      refusals.push({ call, output: refused(new Refusal(status, reason)) });
    },
    setAccess: (path, access, invited = false) => {
      const places = [
        ...state.groups.filter(group => group.full_path === path),
        ...state.projects.filter(project => project.path_with_namespace === path),
      ];
      for (const place of places) Object.assign(place, { access, invited });
    },
    host: world.host,
    calls,
    close: async () => {
      await served.close();
      await last;
      if (!folder) rmSync(home, { recursive: true, force: true });
    },
  };
}
