/*
 * Lets any HTTP client use the practice GitLab, its interface as well as its repositories.
 * `answerWeb` passes addresses under `/api/v4/` to `answer` and the others to git's own
 * `http-backend`, which it starts for each request. Both ways want the same access token, one in a
 * header, the other as the Basic password. Both write the response only when their work is done,
 * so a `Refusal` thrown before that can still set the status.
 */
import { spawn } from 'node:child_process';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { findGit } from '../../src/node/programs/git.ts';
import { readBody } from '../serve.ts';
import { followPushes } from './merge-requests.ts';
import { projectOf } from './projects.ts';
import { answer, parseBody } from './routes.ts';
import { accessLevels, accessToken, Refusal, refusalBody, type World } from './state.ts';

/**
 * The server takes whatever does not match for a call of the program `glab`, with the call as JSON
 * in the body.
 */
export const isWebRequest = ({ url = '' }: IncomingMessage): boolean =>
  url.startsWith('/api/v4/') || url.includes('.git/');

/** GitLab as any program reaches it: its interface, and its repositories. */
export async function answerWeb(
  world: World,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  try {
    if (request.url!.startsWith('/api/v4/')) await answerInterface(world, request, response);
    else await answerGit(world, request, response);
  } catch (error) {
    // Other errors go on to the server, which then destroys the connection.
    if (!(error instanceof Refusal)) throw error;
    // git asks first without a password and sends one only after a 401 with `www-authenticate`.
    response.writeHead(error.status, {
      'content-type': 'application/json',
      ...(error.status === 401 && { 'www-authenticate': 'Basic realm="GitLab"' }),
    });
    response.end(JSON.stringify(refusalBody(error)));
  }
}

const unknown = () => new Refusal(401, '401 Unauthorized');

async function answerInterface(world: World, request: IncomingMessage, response: ServerResponse) {
  const { method = 'GET', headers, url = '' } = request;
  const body = await readBody(request);
  if (headers['private-token'] !== accessToken) throw unknown();
  const sent = parseBody(method, headers['content-type'], body);
  const found = await answer(world, method, url.slice('/api/v4/'.length), sent);
  response.writeHead(found === undefined ? 204 : 200, { 'content-type': 'application/json' });
  response.end(found === undefined ? '' : JSON.stringify(found));
}

async function answerGit(world: World, request: IncomingMessage, response: ServerResponse) {
  const { method = 'GET', headers } = request;
  const { pathname, search } = new URL(request.url!, 'http://any');
  // The header holds `name:password` in base64. Any name will do; without the header `password` is
  // undefined and the request is refused.
  const [, password] = Buffer.from(headers.authorization?.replace(/^Basic /, '') ?? '', 'base64')
    .toString()
    .split(':');
  if (password !== accessToken) throw unknown();
  // `/team/app.git/info/refs` gives `team/app`.
  const project = projectOf(world, decodeURIComponent(pathname.slice(1).split('.git/')[0]!));
  // A push first names the service in the query, `info/refs?service=git-receive-pack`, and then in
  // the path, so both are searched.
  const pushes = `${pathname}${search}`.includes('git-receive-pack');
  // Until then every branch counts as the protected one.
  if (pushes && !project.pushed && project.access < accessLevels.maintainer) {
    throw new Refusal(403, 'You are not allowed to push code to protected branches on this project.');
  }
  const backend = spawn(findGit() ?? 'git', ['http-backend'], {
    env: {
      ...process.env,
      GIT_PROJECT_ROOT: world.repositories,
      GIT_HTTP_EXPORT_ALL: '1',
      GIT_PROTOCOL: String(headers['git-protocol'] ?? ''),
      PATH_INFO: decodeURIComponent(pathname),
      QUERY_STRING: search.slice(1),
      REQUEST_METHOD: method,
      REMOTE_USER: 'kim',
      CONTENT_TYPE: headers['content-type'] ?? '',
      HTTP_CONTENT_ENCODING: String(headers['content-encoding'] ?? ''),
    },
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  // git may end before it has read the whole body; without a listener the write error would end
  // this process.
  backend.stdin.on('error', () => {});
  request.pipe(backend.stdin);
  const pieces: Buffer[] = [];
  for await (const piece of backend.stdout) pieces.push(piece);
  const output = Buffer.concat(pieces);
  // The output is that of a CGI program: header lines, an empty line, then the body, which stays a
  // Buffer because packs are binary.
  const end = output.indexOf('\r\n\r\n');
  const lines = output.subarray(0, end).toString().split('\r\n');
  const fields = Object.fromEntries(lines.map(line => line.split(': ') as [string, string]));
  // git names a `Status` only when it is not 200; `404 Not Found` is parsed to 404.
  const { Status: status = '200', ...others } = fields;
  // The POST brings the commits. They are followed before the response, so the client's next
  // request finds them taken in.
  if (pushes && method === 'POST') await followPushes(world, project);
  response.writeHead(Number.parseInt(status, 10), others);
  response.end(output.subarray(end + 4));
}
