import { createServer } from 'node:http';
import { readBody, serve } from '../serve.ts';

type Failure = { status: number; headers?: { [name: string]: string }; body?: object };

export type SearchServer = {
  url: string;
  /** What came in: the path and the key. */
  requests: { path: string; key: string }[];
  /** Answers the next requests with these before it answers as usual; the status 0 never answers. */
  fail(...answers: Failure[]): void;
  close(): Promise<void>;
};

const hit = (text: string) => ({
  title: `About ${text}`,
  url: `https://example.com/${encodeURIComponent(text)}`,
  description: ` What is known of ${text}. `,
  content: ` What is known of ${text}. `,
  snippet: ` What is known of ${text}. `,
});

/** One service marks what was found, and escapes all else. */
const marked = (result: ReturnType<typeof hit>) => ({
  ...result,
  description: result.description.replace('known', '<strong>known</strong>').replace('.', ' &lt;here&gt;.'),
});

/** How each service says that a query is too long. */
const refusals: { [kind: string]: Failure } = {
  brave: {
    status: 422,
    body: {
      type: 'ErrorResponse',
      error: {
        code: 'VALIDATION',
        detail: 'Unable to validate request parameter(s)',
        meta: { errors: [{ loc: ['query', 'q'], msg: 'String should have at most 400 characters' }] },
      },
    },
  },
  tavily: {
    status: 400,
    body: { detail: { error: 'Query is too long. Max query length is 400 characters.' } },
  },
};

/** Both search services and the relay, on their own paths. The query "nothing" finds nothing. */
export async function startSearchServer(port = 0): Promise<SearchServer> {
  const requests: SearchServer['requests'] = [];
  const failures: Failure[] = [];
  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '/', 'http://search');
    const { authorization = '', 'x-subscription-token': token = '' } = request.headers;
    requests.push({ path: url.pathname, key: String(token) || authorization.replace('Bearer ', '') });
    const failure = failures.shift();
    if (failure) {
      const { status, headers, body = {} } = failure;
      if (status !== 0) response.writeHead(status, headers).end(JSON.stringify(body));
      return;
    }
    const asked =
      url.searchParams.get('q') ??
      (JSON.parse((await readBody(request)) || '{}') as { query?: string }).query;
    const kind = url.pathname.startsWith('/res/') ? 'brave' : url.pathname === '/search' ? 'tavily' : 'relay';
    const refusal = refusals[kind];
    if (refusal && String(asked).length > 400) {
      response.writeHead(refusal.status).end(JSON.stringify(refusal.body));
      return;
    }
    const results = asked === 'nothing' ? [] : [hit(String(asked))];
    const answer = kind === 'brave' ? { web: { results: results.map(marked) } } : { results };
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
