export const shellTexts = {
  usage: '셸 명령: ! 뒤에 명령을 쓰세요 (예: !ls)',
  waitForRun: '셸 명령은 실행이 끝난 뒤에 쓸 수 있습니다',
  waitForShell: '셸 명령이 끝난 뒤 보내세요',
};

/** A prompt that is a command for the shell. "!7" is not: a digit starts an ordinary sentence. */
export function isShellCommand(prompt: string): boolean {
  return /^!(?!\d)/.test(prompt);
}

/** Null for an ordinary prompt, the empty text for a "!" alone. */
export function shellCommandOf(prompt: string): string | null {
  return isShellCommand(prompt) ? prompt.slice(1).trim() : null;
}

const opening = 'I ran the following shell command:\n```sh\n';
const middle = '\n```\n\nThis produced the following result:\n```\n';
const ending = '\n```';

/** The user message that tells the model of a command and its output. */
export function shellRunMessage(command: string, output: string): string {
  return `${opening}${command}${middle}${output}${ending}`;
}

/** Reads a message of `shellRunMessage` back; null for any other text. */
export function parseShellRunMessage(text: string): { command: string; output: string } | null {
  if (!text.startsWith(opening) || !text.endsWith(ending)) return null;
  const commandEnd = text.indexOf(middle, opening.length);
  const outputStart = commandEnd + middle.length;
  const outputEnd = text.length - ending.length;
  if (commandEnd === -1 || outputStart > outputEnd) return null;
  return { command: text.slice(opening.length, commandEnd), output: text.slice(outputStart, outputEnd) };
}
