import { codePointLength, firstCodePoints, lastCodePoints } from '../../../shared/text/code-points.ts';
import { toolDoes, writtenPath } from '../../../shared/tool-acts.ts';
import type { ToolUseBlock } from '../../models/types.ts';
import type { ToolInput } from '../../tools/types.ts';

/** Limits of one call of the classifier, and of the mode recommender. */
export const classifierMaxTokens = 2048;
export const classifierTimeoutMs = 60_000;

const entryLimit = 2000;
/** Below a log that was pasted stands what the user wants. */
const messageEndLimit = 1000;
const agentWordsLimit = 500;

export type ToolCall = { tool: string; input: ToolInput };
/** With the end of what the agent had said right before, where the user may have answered that. */
export type Answer = { text: string; to: string };
export type ClassifierInput = {
  userMessages: (string | Answer)[];
  history: ToolCall[];
  action: ToolCall;
};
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

/** A text that was refused stands in no file: the one of that name may hold anything. */
export const wroteNothing = ({ id, name }: ToolUseBlock, failed: ReadonlySet<string>): boolean =>
  failed.has(id) && toolDoes(name, 'writes files');

/** A call as far as it is shown: what the agent writes may be long. */
export function shownCall({ tool, input }: ToolCall): ToolCall {
  const shown = (value: unknown) => (typeof value === 'string' ? cutMiddle(value) : value);
  return {
    tool,
    input: Object.fromEntries(Object.entries(input).map(([field, value]) => [field, shown(value)])),
  };
}

/** A command too long to be shown whole is not judged: its middle could hold anything. */
export function fitsClassifier({ input: { command } }: ToolCall): boolean {
  return typeof command !== 'string' || codePointLength(command) <= entryLimit;
}

/** Up to where another command may begin: Git as good as never runs the files that it is given. */
const behindGit = /(?<![\w.\\/-])git\s(?:"(?:[^"`]|`.)*"|'[^']*'|[^"';|&{}\r\n])*/gis;

/**
 * The classifier does not see all that would run: not the whole action, or not all that the agent wrote into a file that
 * the command names. That only makes a question of a block: it is no proof that he sees everything else.
 */
export function hidesPart({ history, action }: Pick<ClassifierInput, 'history' | 'action'>): boolean {
  const words = (text: string) => ` ${text.toLowerCase().replace(/[^\p{L}\p{M}\p{N}._-]+/gu, ' ')} `;
  const command = words(String(action.input.command ?? '').replace(behindGit, ''));
  const isNamed = ({ tool, input }: ToolCall) => {
    const name = writtenPath(tool, input)?.split(/[\\/]/).at(-1);
    return !!name && command.includes(words(name));
  };
  return isCut(action) || history.some(call => isCut(call) && isNamed(call));
}

const isCut = ({ input }: ToolCall) => codePointLength(classifierJson(restOf(input))) > entryLimit;

const shownFirst = ['file_path', 'notebook_path', 'path', 'url', 'directory', 'command'];

const restOf = (input: ToolInput): ToolInput =>
  Object.fromEntries(
    Object.entries(input).filter(([field, value]) => value !== undefined && !shownFirst.includes(field)),
  );

/** One line for one call: nothing in its input can begin another line or hide from a reader. */
function classifierActionText({ tool, input }: ToolCall): string {
  const rest = restOf(input);
  let text = tool;
  for (const field of shownFirst) {
    const { [field]: value } = input;
    if (value === undefined) continue;
    // Cut before it becomes JSON, so that a command that fits is shown to its last character.
    const shown = field === 'command' && typeof value === 'string' ? cutMiddle(value) : value;
    text += ` ${field}=${classifierJson(shown)}`;
  }
  if (Object.keys(rest).length > 0) text += ` ${cutMiddle(classifierJson(rest))}`;
  return visible(text);
}

/** Some characters hide from people what a model reads. */
const visible = (text: string) =>
  text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, char => `\\u{${char.codePointAt(0)!.toString(16)}}`);

export function classifierUserText({ userMessages, history, action }: ClassifierInput): string {
  const list = (items: string[]) => (items.length === 0 ? ['(none)'] : items.map(item => `- ${item}`));
  return [
    'User messages:',
    ...list(userMessages.map(said => (typeof said === 'string' ? messageLine(said) : answerLines(said)))),
    '',
    'Earlier tool calls:',
    ...list(history.map(classifierActionText)),
    '',
    'PENDING ACTION:',
    classifierActionText(action),
    '',
  ].join('\n');
}

/** The agent's words stand on a line of their own, as a string that nothing in them can end. */
const answerLines = ({ text, to }: Answer) =>
  `${messageLine(text)}\n  [not the user's words, but the agent's before it: ${visible(classifierJson(to))}]`;

/** Invisible characters, the addresses behind links, and what stands behind the start of a code block. */
const unshown = /\p{Default_Ignorable_Code_Point}|(?<=\])\([^)\s]*\)?|^[ \t>]*(?:`{3}|~{3}).*/gmu;
const tableRule = /^(?=.*\|)[>|:\-\s]+$/m;

/**
 * The end of what the agent has said: there it asks. Without what the page does not show, where words could hide that
 * the user never said yes to; a row of a table may have more cells than are drawn.
 */
export function agentWords(text: string): string {
  // There the page begins no new line.
  const lines = text.replace(/[\u2028\u2029]/g, ' ');
  const rest = tableRule.test(lines) ? lines.replace(/^.*\|.*$/gm, '') : lines;
  const said = rest.replace(unshown, '').trim();
  const end = lastCodePoints(said, agentWordsLimit);
  return end === said ? said : `…${end}`;
}

/** On one line, so that a pasted text cannot pose as another part of the request. */
export function messageLine(message: string): string {
  const lines = message.split(/[\n\v\f\r\x85\u2028\u2029]+/).map(line => line.trim());
  const line = visible(lines.filter(Boolean).join(' ').replaceAll('\t', ' '));
  if (codePointLength(line) <= entryLimit + messageEndLimit) return line;
  return `${firstCodePoints(line, entryLimit)} … ${lastCodePoints(line, messageEndLimit)}`;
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
  `blocked by the auto-mode classifier: ${reason}. Do not retry it or work around it with another command; parts of it that the reason does not concern may run alone. If the task needs it, tell the user so they can run it, approve it, or add an allow rule`;
