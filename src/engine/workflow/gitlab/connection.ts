import {
  classifyGlabOutput,
  GlabError,
  glabErrorFromOutput,
  glabNotFound,
  notLoggedIn,
  unexpectedOutput,
} from './errors.ts';
import { type GlabRunner, glabSignIns } from './glab.ts';

export type ConnectionOptions = {
  /** The GitLab host to ask. */
  host?: string;
  /** Gives the host of the folder's git remote, for when no other is named. */
  remoteHost?: () => string | Promise<string>;
};

/** Hosts that glab was signed in to when it was last asked. */
const signedInHosts = new Set<string>();

/** Calls of GitLab's interface through glab, at one host. Every failure is a `GlabError`. */
export class GitLabConnection {
  readonly run: GlabRunner;
  readonly host: string;
  private readonly remoteHost: ConnectionOptions['remoteHost'];
  private remote: Promise<string> | null = null;
  private signedIn: Promise<void> | null = null;

  constructor(run: GlabRunner, { host = '', remoteHost }: ConnectionOptions = {}) {
    this.run = run;
    this.host = host;
    this.remoteHost = remoteHost;
  }

  /** The host to name to glab; empty when glab has to know it itself. */
  async hostname(): Promise<string> {
    if (this.host !== '' || !this.remoteHost || process.env.GITLAB_HOST) return this.host;
    this.remote ??= Promise.resolve(this.remoteHost());
    return this.remote;
  }

  /** What GitLab answers, parsed. */
  async api(args: string[], body?: Uint8Array): Promise<unknown> {
    const answer = await this.text(args, body);
    try {
      return JSON.parse(answer);
    } catch {
      throw unexpectedOutput('glab api 응답이 JSON이 아니다');
    }
  }

  /** What GitLab answers, which may be nothing at all. */
  async text(args: string[], body?: Uint8Array): Promise<string> {
    const host = await this.hostname();
    if (host !== '') await this.requireSignIn(host);
    const { stdout, stderr, failed, notFound } = await this.run(
      ['api', ...(host === '' ? [] : ['--hostname', host]), ...args],
      body,
    );
    if (notFound) throw glabNotFound();
    if (failed) {
      const error = glabErrorFromOutput(stderr, stdout);
      if (error.code === 'glab_not_logged_in') signedInHosts.delete(plainHost(host));
      throw error;
    }
    return Buffer.from(stdout).toString();
  }

  send(method: 'POST' | 'PUT', path: string, body: object): Promise<unknown> {
    // Glab names no type by itself, and GitLab reads no body without one.
    const type = ['--header', 'Content-Type: application/json'];
    return this.api(['--method', method, path, ...type, '--input', '-'], Buffer.from(JSON.stringify(body)));
  }

  /**
   * Anybody can write a host into a repository's remote, and a token from the environment would go to every host that
   * is asked.
   */
  private requireSignIn(host: string): Promise<void> {
    if (signedInHosts.has(plainHost(host)) || sameHost(host, process.env.GITLAB_HOST ?? '')) {
      return Promise.resolve();
    }
    this.signedIn ??= this.findSignIn(host).catch(error => {
      this.signedIn = null;
      throw error;
    });
    return this.signedIn;
  }

  private async findSignIn(host: string): Promise<void> {
    const { hosts, said } = await glabSignIns(this.run, host);
    if (hosts.some(known => sameHost(known, host))) {
      signedInHosts.add(plainHost(host));
      return;
    }
    const problem = classifyGlabOutput(said);
    if (problem.code === 'gitlab_unreachable') throw problem;
    throw notLoggedIn('이 GitLab 호스트에 로그인한 적이 없거나 로그인이 만료됐다');
  }
}

/** GITLAB_HOST may be a whole address. */
const sameHost = (one: string, other: string) => plainHost(one) === plainHost(other);
const plainHost = (host: string) =>
  host
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/.*$/, '');

/** Of a request for something that need not exist: false when it does not. */
export async function unlessMissing(request: Promise<boolean>): Promise<boolean> {
  try {
    return await request;
  } catch (error) {
    if (isNotFound(error)) return false;
    throw error;
  }
}

export const isNotFound = (error: unknown): boolean =>
  error instanceof GlabError && error.code === 'gitlab_issue_not_found';
