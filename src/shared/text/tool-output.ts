import { bothEnds } from './output-ends.ts';

const previewLimit = 2_000;
export const hookContextPrefix = '[hook context] ';

/** What the card of a tool call shows of its output. */
export const outputPreview = (output: string): string =>
  bothEnds(output, previewLimit, count => `… ${count.toLocaleString('en-US')}자 생략 …`);

/** The end of the last line begins no other. */
export function lineCount(text: string): number {
  let count = text.endsWith('\n') ? 0 : 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count += 1;
  return count;
}

/** The exit code that a PowerShell result ends with; null for 0, for none and for other tools. */
export function shellExitCode(toolName: string, result: string): number | null {
  if (toolName !== 'PowerShell') return null;
  const lines = result.split(/\r?\n/);
  let index = lines.length - 1;
  while (index > 0 && isAddedLine(lines[index]!)) index -= 1;
  const found = /^\(exit code (-?\d+)\)$/.exec(lines[index]!);
  const code = found ? Number(found[1]) : 0;
  return code === 0 ? null : code;
}

/** What hooks and hints put behind a command's own output. */
function isAddedLine(line: string): boolean {
  return line === '' || line.startsWith(hookContextPrefix) || line.startsWith('(guidance: ');
}
