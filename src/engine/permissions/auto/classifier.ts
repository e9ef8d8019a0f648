import { codePointLength, firstCodePoints, lastCodePoints } from '../../../shared/text/code-points.ts';
import type { ToolInput } from '../../tools/types.ts';

/** Limits of one call of the classifier, and of the mode recommender. */
export const classifierMaxTokens = 2048;
export const classifierTimeoutMs = 60_000;

const entryLimit = 2000;

export type ToolCall = { tool: string; input: ToolInput };
export type ClassifierInput = { userMessages: string[]; history: ToolCall[]; action: ToolCall };
export type ClassifierVerdict = { allow: boolean; reason: string };
export type ClassifierFailureKind = 'format' | 'empty' | 'timedOut' | 'call' | 'incomplete';

/** No verdict could be had. */
export class ClassifierFailure extends Error {
  override readonly name = 'ClassifierFailure';
  readonly kind: ClassifierFailureKind;

  constructor(kind: ClassifierFailureKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

/** JSON without blanks and with sorted keys: equal values give equal texts. */
export function classifierJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(classifierJson).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  members.sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${classifierJson(member)}`).join(',')}}`;
}

function cutMiddle(text: string): string {
  if (codePointLength(text) <= entryLimit) return text;
  return `${firstCodePoints(text, entryLimit / 2)} … ${lastCodePoints(text, entryLimit / 2)}`;
}

/** A command too long to be shown whole is not judged: its middle could hold anything. */
export function fitsClassifier({ input: { command } }: ToolCall): boolean {
  return typeof command !== 'string' || codePointLength(command) <= entryLimit;
}

const shownFirst = ['file_path', 'notebook_path', 'path', 'url', 'directory', 'command'];

/** One line for one call: nothing in its input can begin another line or hide from a reader. */
function classifierActionText({ tool, input }: ToolCall): string {
  const rest = { ...input };
  let text = tool;
  for (const field of shownFirst) {
    const { [field]: value } = rest;
    delete rest[field];
    if (value === undefined) continue;
    // Cut before it becomes JSON, so that a command that fits is shown to its last character.
    const shown = field === 'command' && typeof value === 'string' ? cutMiddle(value) : value;
    text += ` ${field}=${classifierJson(shown)}`;
  }
  if (Object.values(rest).some(value => value !== undefined)) text += ` ${cutMiddle(classifierJson(rest))}`;
  return visible(text);
}

/** Some characters hide from people what a model reads. */
const visible = (text: string) =>
  text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, char => `\\u{${char.codePointAt(0)!.toString(16)}}`);

export function classifierUserText({ userMessages, history, action }: ClassifierInput): string {
  const list = (items: string[]) => (items.length === 0 ? ['(none)'] : items.map(item => `- ${item}`));
  return [
    'User messages:',
    ...list(userMessages.map(messageLine)),
    '',
    'Earlier tool calls:',
    ...list(history.map(classifierActionText)),
    '',
    'PENDING ACTION:',
    classifierActionText(action),
    '',
  ].join('\n');
}

/** On one line, so that a pasted text cannot pose as another part of the request. */
function messageLine(message: string): string {
  const lines = message.split(/[\n\v\f\r\x85\u2028\u2029]+/).map(line => line.trim());
  const line = visible(lines.filter(Boolean).join(' ').replaceAll('\t', ' '));
  return codePointLength(line) > entryLimit ? `${firstCodePoints(line, entryLimit)}…` : line;
}

export function parseClassifierAnswer(answer: string): ClassifierVerdict {
  const line = firstLine(answer);
  if (line === undefined) throw new ClassifierFailure('empty', 'empty answer');
  const bar = line.indexOf('|');
  if (bar < 0) throw new ClassifierFailure('format', `unexpected answer: ${line.slice(0, 60)}`);
  const verdict = line.slice(0, bar).trim();
  const word = verdict.toLowerCase();
  if (word !== 'allow' && word !== 'block') {
    throw new ClassifierFailure('format', `unexpected answer: ${verdict.slice(0, 20)}`);
  }
  return { allow: word === 'allow', reason: line.slice(bar + 1).trim() };
}

/** The first line that is not blank, trimmed. */
export function firstLine(text: string): string | undefined {
  return text
    .split('\n')
    .map(line => line.trim())
    .find(line => line !== '');
}

/** Addresses may hold keys. */
export const maskUrls = (text: string) => text.replace(/https?:\/\/[^\s"')]*/gi, '<url>');

export const classifierBlockedText = (reason: string) =>
  `blocked by the auto-mode classifier: ${reason}. Do not retry it or work around it with another command; if the task needs it, tell the user so they can run it, approve it, or add an allow rule`;
