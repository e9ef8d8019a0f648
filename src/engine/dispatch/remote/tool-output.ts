const operatingSystemCommand = /\x1b\][\s\S]*?(?:\x07|\x1b\\)/g;
const controlSequence = /\x1b\[[0-9;?]*[ -/]*[@-~]/g;
const shortEscape = /\x1b[@-_]/g;
/** What the next piece of output may still complete. */
const unfinished = /\x1b(?:\[[0-9;?]*[ -/]*|\][^\x07\x1b]{0,4096}\x1b?)?$/;

/** The text without what steers a terminal. */
export const plainToolOutput = (text: string): string =>
  text
    .replace(operatingSystemCommand, '')
    .replace(controlSequence, '')
    .replace(shortEscape, '')
    .replaceAll('\r\n', '\n')
    .replaceAll('\r', '');

/** What the end of an output holds that its earlier end did not. */
export function newToolOutput(before: string, now: string): string {
  if (before === '') return now;
  if (now.startsWith(before)) return now.slice(before.length);
  if (now === '') return '';
  for (let at = before.indexOf(now[0]!); at !== -1; at = before.indexOf(now[0]!, at + 1)) {
    if (now.startsWith(before.slice(at))) return now.slice(before.length - at);
  }
  return now;
}

/** Follows the output of one call, which is told by its latest part. */
export class OutputFollower {
  private tail = '';
  private held = '';

  next(tail: string): string {
    const text = this.held + newToolOutput(this.tail, tail);
    this.tail = tail;
    // Half a sequence would be shown as text.
    this.held = unfinished.exec(text)?.[0] ?? '';
    return plainToolOutput(text.slice(0, text.length - this.held.length));
  }
}
