const header = '#< CLIXML';
const blockStart = '<Objs ';
const blockEnd = '</Objs>';
const longestBlock = 1_048_576;

/** The error messages in what PowerShell writes to a redirected error output; other text as it is. */
export function clixmlToText(text: string): string {
  if (!text.startsWith(header)) return text;
  const [, ...messages] = text.split('<S S="Error">');
  return messages.map(message => decoded(message.split('</S>', 1)[0]!)).join('');
}

function decoded(message: string): string {
  return message
    .replaceAll('_x000D_', '')
    .replaceAll('_x000A_', '\n')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&apos;', "'")
    .replaceAll('&amp;', '&');
}

/** Reads PowerShell's error output piece by piece, holding back what is not whole yet. */
export class ErrorOutput {
  private waiting = '';
  /** The header has come: it stands only before the first block. */
  private serialised = false;

  add(chunk: string): string {
    this.waiting += chunk;
    const starts = this.serialised ? [header, blockStart] : [header];
    if (starts.some(start => start.startsWith(this.waiting))) return '';
    if (!starts.some(start => this.waiting.startsWith(start))) return this.rest();
    const end = this.waiting.lastIndexOf(blockEnd);
    if (end >= 0) return this.take(end + blockEnd.length);
    return this.waiting.length > longestBlock ? this.rest() : '';
  }

  /** What is left when the output has ended. */
  rest(): string {
    return this.take(this.waiting.length);
  }

  private take(length: number): string {
    const text = this.waiting.slice(0, length);
    this.waiting = this.waiting.slice(length);
    const laterBlock = this.serialised && text.startsWith(blockStart);
    this.serialised ||= text.startsWith(header);
    return clixmlToText(laterBlock ? header + text : text);
  }
}
