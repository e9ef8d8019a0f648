/*
 * Keeps bug reports in memory and serves two tools, one that files a report and one that lists the
 * caller's own. Both answer through `viewOf`, which works out the state of a report from its age,
 * so a stored report is never changed.
 */
import { randomUUID } from 'node:crypto';
import { checkBugForm } from '../../src/shared/bug-report.ts';
import type { PlainRecord } from '../../src/shared/checks.ts';
import { recordsIn, textIn } from '../../src/shared/loose-json.ts';
import { only, Refusal } from './exchange.ts';

/**
 * `input` stays as it was sent, with the names of the tool's schema; `sentAt` is in milliseconds.
 */
type Report = { user: string; id: string; sentAt: number; input: PlainRecord };

/** Its people are quick: whoever looks again soon sees a report in each of its states. */
const stages = [
  { status: 'closed', after: 60_000, note: '연습 서비스가 확인했습니다.\n다음 버전에서 고칩니다.' },
  { status: 'taken', after: 20_000, note: '' },
  { status: 'open', after: 0, note: '' },
];

const text = { type: 'string' };
const image = {
  type: 'object',
  properties: { mime_type: text, data: text },
  required: ['mime_type', 'data'],
};

/** Takes reports of bugs, and tells everybody how his own are doing. */
export class BugBoard {
  /** All that came in, the newest first. */
  readonly reports: Report[] = [];

  readonly tools = [
    {
      name: 'bug_report',
      description: 'Reports a bug or proposes an improvement.',
      inputSchema: {
        type: 'object',
        properties: {
          product: text,
          title: text,
          body: text,
          kind: { enum: ['bug', 'improvement'] },
          version: text,
          os: text,
          images: { type: 'array', items: image },
        },
        required: ['product', 'title', 'body'],
      },
    },
    {
      name: 'bug_mine',
      description: 'Lists the bugs that you have reported.',
      inputSchema: { type: 'object', properties: { limit: { type: 'integer' } } },
    },
  ];

  call(user: string, tool: string, input: PlainRecord): PlainRecord {
    if (tool === 'bug_report') return this.take(user, input);
    if (tool !== 'bug_mine') throw new Refusal('invalid_request', `unknown tool ${tool}`);
    only(input, 'limit');
    // Filtered before it is cut, so the limit counts only the caller's own reports. A limit of 2
    // gives the two newest, and without one there are at most 50.
    const mine = this.reports.filter(report => report.user === user);
    return { bugs: mine.slice(0, Number(input.limit ?? 50)).map(viewOf) };
  }

  private take(user: string, input: PlainRecord): PlainRecord {
    only(input, 'product', 'title', 'body', 'kind', 'version', 'os', 'images');
    // Renamed only for the check of the form; the report keeps the images as they came.
    const images = recordsIn(input, 'images').map(each => ({
      mimeType: textIn(each, 'mime_type'),
      data: textIn(each, 'data'),
    }));
    const form = checkBugForm(
      textIn(input, 'product'),
      textIn(input, 'title'),
      textIn(input, 'body'),
      images,
      textIn(input, 'kind') || 'bug',
    );
    // A string is the reason for a refusal. It is thrown before anything is stored, so a refused
    // report never shows up in a list.
    if (typeof form === 'string') throw new Refusal('invalid_request', form);
    const report = { user, id: randomUUID(), sentAt: Date.now(), input };
    // Put in front, because `bug_mine` cuts its list from the start and counts on the newest being
    // there.
    this.reports.unshift(report);
    return viewOf(report);
  }
}

function viewOf({ id, sentAt, input }: Report): PlainRecord {
  // The stages stand from the longest age to the shortest, and the first one reached wins: after
  // 30 seconds 60_000 is not reached but 20_000 is, which gives `taken`. The last stage also
  // serves when the clock was set back and the age is negative.
  const { status, after, note } = stages.find(stage => Date.now() - sentAt >= stage.after) ?? stages.at(-1)!;
  const { kind = 'bug', product, title } = input;
  // `updated_at` is the moment the stage was reached, not the moment of asking, so it stays the
  // same until the next stage. For an open report it equals `created_at`.
  const time = (at: number) => new Date(at).toISOString();
  return {
    id,
    kind,
    product,
    title,
    status,
    note,
    image_count: recordsIn(input, 'images').length,
    created_at: time(sentAt),
    updated_at: time(sentAt + after),
  };
}
