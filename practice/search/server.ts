import { createServer } from 'node:http';
import { readBody, serve } from '../serve.ts';

export type SearchServer = {
  url: string;
  /** What came in: the path and the key. */
  requests: { path: string; key: string }[];
  /** Answers the next requests with these statuses before it answers as usual; 0 never answers. */
  fail(...answers: { status: number; headers?: { [name: string]: string } }[]): void;
  close(): Promise<void>;
};

const hit = (text: string) => ({
  title: `About ${text}`,
  url: `https://example.com/${encodeURIComponent(text)}`,
  description: ` What is known of ${text}. `,
  content: ` What is known of ${text}. `,
  snippet: ` What is known of ${text}. `,
});

/** Both search services and the relay, on their own paths. The query "nothing" finds nothing. */
export async function startSearchServer(port = 0): Promise<SearchServer> {
  const requests: SearchServer['requests'] = [];
  const failures: { status: number; headers?: { [name: string]: string } }[] = [];
  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '/', 'http://search');
    const { authorization = '', 'x-subscription-token': token = '' } = request.headers;
    requests.push({ path: url.pathname, key: String(token) || authorization.replace('Bearer ', '') });
    const failure = failures.shift();
    if (failure) {
      if (failure.status !== 0) response.writeHead(failure.status, failure.headers).end('{}');
      return;
    }
    const asked =
      url.searchParams.get('q') ??
      (JSON.parse((await readBody(request)) || '{}') as { query?: string }).query;
    const results = asked === 'nothing' ? [] : [hit(String(asked))];
    const answer = url.pathname.startsWith('/res/') ? { web: { results } } : { results };
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer));
  });
  const { port: given, close } = await serve(server, port);
  return {
    url: `http://127.0.0.1:${given}`,
    requests,
    fail: (...answers) => failures.push(...answers),
    close,
  };
}
