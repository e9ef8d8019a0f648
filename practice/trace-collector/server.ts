import { createServer } from 'node:http';
import { readBody, serve } from '../serve.ts';

type Value = { [kind in 'stringValue' | 'intValue']?: string } & {
  doubleValue?: number;
  boolValue?: boolean;
};
type SentSpan = {
  traceId: string;
  spanId: string;
  parentSpanId?: string;
  name: string;
  startTimeUnixNano: string;
  endTimeUnixNano: string;
  attributes: { key: string; value: Value }[];
  status: { code: 1 | 2 };
};

/** A span as it arrived, its attributes by name. */
export type CollectedSpan = Omit<SentSpan, 'attributes'> & {
  attributes: { [name: string]: unknown };
  /** The credential that came with it. */
  authorization: string;
};

export type TraceCollector = {
  url: string;
  /** The newest version of each span. */
  spans: CollectedSpan[];
  /** Answers the next requests with these statuses before it answers as usual; 0 never answers. */
  fail(...statuses: number[]): void;
  close(): Promise<void>;
};

const paths = ['/api/public/otel/v1/traces', '/api/cli/otel/v1/traces'];

/** Takes traces as a real collector does, refuses what one would refuse, and shows them at its own address. */
export async function startTraceCollector(port = 0): Promise<TraceCollector> {
  const spans: CollectedSpan[] = [];
  const failures: number[] = [];
  const server = createServer(async (request, response) => {
    if (request.method === 'GET') {
      response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8' }).end(report(spans));
      return;
    }
    const text = await readBody(request);
    const failure = failures.shift();
    if (failure !== undefined) {
      if (failure !== 0) response.writeHead(failure).end();
      return;
    }
    const { authorization = '' } = request.headers;
    const problem = !paths.includes(request.url ?? '')
      ? 404
      : !/^(Basic|Bearer) \S+$/.test(authorization)
        ? 401
        : 0;
    if (problem) {
      response.writeHead(problem).end();
      return;
    }
    let rejected = 0;
    for (const span of spansIn(text)) {
      const whole = /^[0-9a-f]{32}$/.test(span.traceId) && /^[0-9a-f]{16}$/.test(span.spanId);
      if (!whole || BigInt(span.endTimeUnixNano) < BigInt(span.startTimeUnixNano)) {
        rejected += 1;
        continue;
      }
      const known = spans.findIndex(({ spanId }) => spanId === span.spanId);
      const attributes = Object.fromEntries(
        span.attributes.map(({ key, value }) => [key, Object.values(value)[0]]),
      );
      // Of two versions with one time a real one keeps either's value.
      Object.assign(attributes, spans[known]?.attributes);
      spans.splice(known < 0 ? spans.length : known, known < 0 ? 0 : 1, {
        ...span,
        attributes,
        authorization,
      });
    }
    const answer = rejected > 0 ? { partialSuccess: { rejectedSpans: String(rejected) } } : {};
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer));
  });
  const { port: given, close } = await serve(server, port);
  return {
    url: `http://127.0.0.1:${given}`,
    spans,
    fail: (...statuses) => failures.push(...statuses),
    close,
  };
}

function spansIn(text: string): SentSpan[] {
  const body = JSON.parse(text) as { resourceSpans: { scopeSpans: { spans: SentSpan[] }[] }[] };
  return body.resourceSpans.flatMap(({ scopeSpans }) => scopeSpans.flatMap(({ spans }) => spans));
}

/** Each trace with its spans below it, and how long each took. */
function report(spans: CollectedSpan[]): string {
  const milliseconds = ({ startTimeUnixNano: start, endTimeUnixNano: end }: CollectedSpan) =>
    Number(BigInt(end) - BigInt(start)) / 1e6;
  const line = (span: CollectedSpan) =>
    `${span.parentSpanId ? '  ' : ''}${span.name} · ${milliseconds(span)} ms${span.status.code === 2 ? ' · failed' : ''}`;
  const roots = spans.filter(({ parentSpanId }) => !parentSpanId);
  const lines = roots.flatMap(root => [
    line(root),
    ...spans.filter(({ parentSpanId }) => parentSpanId === root.spanId).map(line),
  ]);
  return lines.length > 0 ? `${lines.join('\n')}\n` : 'No trace has come yet.\n';
}
