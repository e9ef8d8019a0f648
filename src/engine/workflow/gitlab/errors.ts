import { isRecord, isShallow } from '../../../shared/checks.ts';
import { parseRecord } from '../../../shared/loose-json.ts';
import { firstCodePoints } from '../../../shared/text/code-points.ts';
import { catalogText } from '../../../shared/texts/catalogue.ts';
import { redact } from './redact.ts';

export type GlabErrorCode =
  | 'glab_not_found'
  | 'glab_not_logged_in'
  | 'glab_forbidden'
  | 'gitlab_unreachable'
  /** Whatever was asked for, not only an Issue. */
  | 'gitlab_issue_not_found'
  | 'glab_failed'
  | 'glab_unexpected_output';

/** Every failure on the way to GitLab. Its summary can be shown to anybody. */
export class GlabError extends Error {
  override readonly name = 'GlabError';
  readonly code: GlabErrorCode;
  readonly summary: string;
  /** GitLab's HTTP status; 0 when none is known. */
  readonly status: number;

  constructor(code: GlabErrorCode, summary: string, status = 0) {
    super(summary === '' ? code : `${code}: ${summary}`);
    this.code = code;
    this.summary = summary;
    this.status = status;
  }
}

export const glabNotFound = () => new GlabError('glab_not_found', 'glab을 찾을 수 없다(PATH)');

export const notLoggedIn = (why: string) =>
  new GlabError('glab_not_logged_in', `glab에 로그인되어 있지 않다(glab auth login): ${why}`);

export const unexpectedOutput = (summary: string) => new GlabError('glab_unexpected_output', summary);

const longestSummary = 160;
/** More than this is not looked at for a summary: what comes behind it would not be shown. */
const longestSummarized = 4_096;
/** At each end, to tell what kind of failure it is. */
const longestRead = 16_384;

/** One short line that says what a program has printed, without secrets and names of hosts. */
export function glabSummary(text: string): string {
  let line = text.slice(0, longestSummarized).trim().replace(/\s+/g, ' ');
  // Half a word might no longer be known as a secret.
  if (text.length > longestSummarized && line.includes(' ')) line = line.slice(0, line.lastIndexOf(' '));
  line = redact(line).replace(hostName, '<주소>');
  const short = firstCodePoints(line, longestSummary);
  return short.length < line.length ? `${short}…` : line || '출력 없음';
}

const hostName = /\b(?:[a-z0-9](?:[a-z0-9-]{0,200}[a-z0-9])?\.)+[a-z]{2,}(?::\d+)?\b/gi;

/** A number that stands for itself, not one in a path or of an Issue or merge request. */
const status = (numbers: string) => `(?<![\\w/#!])(?:${numbers})(?!\\w)`;

const kinds: [GlabErrorCode, RegExp][] = [
  [
    'glab_not_logged_in',
    new RegExp(
      `${status('401')}|unauthori[sz]ed|auth login|not logged|no token|not authenticated|` +
        'authentication (?:failed|required)|invalid token|token (?:is )?(?:expired|revoked)',
      'i',
    ),
  ],
  ['glab_forbidden', new RegExp(`${status('403')}|forbidden`, 'i')],
  [
    'gitlab_unreachable',
    new RegExp(
      'no such host|host not found|could not resolve|name resolution|dial tcp|connection (?:refused|reset|timed out)|' +
        'connect: |timed ?out|time ?out|network is unreachable|\\bEOF\\b|' +
        `looking for beginning of value|${status('50\\d')}|bad gateway|service unavailable|gateway time-out|tls handshake|ECONN\\w|ENOTFOUND`,
      'i',
    ),
  ],
  ['gitlab_issue_not_found', new RegExp(`${status('404')}|not found`, 'i')],
];

/** Addresses hold numbers and words that say nothing about the failure. */
const addresses = /[a-z][a-z0-9+.-]{0,30}:\/\/[^\s"'<>]+|(?:[\w-]{1,63}\.[\w-]{1,63}|\blocalhost|\]):\d+\b/gi;

/** What a failed run of glab means, by what it has printed. */
export function classifyGlabOutput(text: string): GlabError {
  // Whatever a program complains about stands at the beginning or the end.
  const ends = text.length > 2 * longestRead ? text.slice(0, longestRead) + text.slice(-longestRead) : text;
  const said = ends.replace(addresses, '<>');
  const code = kinds.find(([, pattern]) => pattern.test(said))?.[0] ?? 'glab_failed';
  return failure(code, glabSummary(text));
}

function failure(code: GlabErrorCode, output: string): GlabError {
  if (code === 'glab_not_logged_in') return notLoggedIn(output);
  if (code === 'glab_forbidden') return new GlabError(code, `권한이 없다: ${output}`);
  if (code === 'gitlab_issue_not_found') return new GlabError(code, `찾을 수 없다: ${output}`);
  if (code === 'gitlab_unreachable')
    return new GlabError(code, catalogText('desktop.win.gitlab.unreachable'));
  return new GlabError(code, output);
}

/** The error of a failed run: why GitLab has refused, or what glab complains about, or else what it has printed. */
export function glabErrorFromOutput(stderr: Uint8Array, stdout: Uint8Array): GlabError {
  const [complaint, answer] = [stderr, stdout].map(bytes => new TextDecoder().decode(bytes)) as [
    string,
    string,
  ];
  const [, refused] = /(?:^|[\s(])HTTP (\d{3})\)?\s*$/m.exec(complaint) ?? [];
  const reason = refused !== undefined || printsAnswer(complaint) ? refusalReason(answer) : '';
  // What people have named something says nothing about the failure.
  if (reason) {
    const status = refused === undefined ? '' : ` (HTTP ${refused})`;
    return refusal(Number(refused ?? 0), glabSummary(reason + status));
  }
  if (unreadRefusal.test(complaint)) return new GlabError('glab_failed', refusedUnread);
  const text =
    [complaint, answer].map(withoutWarnings).find(part => part.trim() !== '') ?? complaint + answer;
  const { code, summary } = classifyGlabOutput(text);
  const statuses = [...`${complaint}\n${answer}`.matchAll(/\(HTTP (\d{3})\)/g)];
  return new GlabError(code, summary, Number(statuses.at(-1)?.[1] ?? 0));
}

/** From 1.54 on glab prints an answer whose reason is no text as "map[message:[…]]+", and no status. */
const printsAnswer = (complaint: string) =>
  /^(?:glab: )?map\[/m.test(complaint) && complaint.trimEnd().endsWith(']+');

/** Up to 1.53 glab reads no reason but a text, and prints nothing of the others. */
const unreadRefusal = /^(?:glab: )?json: cannot unmarshal \w+ into Go struct field \S*\.Message /m;
const refusedUnread = 'GitLab이 거절했다. 이 glab은 이유를 읽지 못한다 — 더 새로운 glab은 이유를 알려 준다';

/** The words of GitLab's answer; empty when it holds none. */
function refusalReason(answer: string): string {
  const from = parseRecord(answer);
  if (!from || !isShallow(from)) return '';
  return [from.message, from.error, from.error_description].map(wordsOf).filter(Boolean).join(' — ');
}

/** Validation answers are records of lists: {"title": ["is too short"]}. */
function wordsOf(reason: unknown): string {
  if (Array.isArray(reason)) return reason.map(wordsOf).filter(Boolean).join(', ');
  if (!isRecord(reason)) return reason === undefined || reason === null ? '' : String(reason);
  return Object.entries(reason)
    .map(([name, value]) => `${name}: ${wordsOf(value)}`)
    .join('; ');
}

function refusal(status: number, summary: string): GlabError {
  const code = kindOfStatus[status] ?? (status >= 500 ? 'gitlab_unreachable' : 'glab_failed');
  const { summary: text } = failure(code, summary);
  return new GlabError(code, text, status);
}

const kindOfStatus: { [status: number]: GlabErrorCode } = {
  401: 'glab_not_logged_in',
  403: 'glab_forbidden',
  404: 'gitlab_issue_not_found',
};

const withoutWarnings = (text: string) =>
  text
    .split('\n')
    .filter(line => !/^(?:DEPRECATION WARNING\b|WARNING:|Warning:)/.test(line.trim()))
    .join('\n');
