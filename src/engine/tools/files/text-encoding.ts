export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be';

/** What the byte-order mark at a file's start says. Windows PowerShell writes UTF-16 where a command ends in "> file". */
export function markedEncoding(start: Uint8Array): TextEncoding | null {
  if (start[0] === 0xff && start[1] === 0xfe) return 'utf-16le';
  if (start[0] === 0xfe && start[1] === 0xff) return 'utf-16be';
  return start[0] === 0xef && start[1] === 0xbb && start[2] === 0xbf ? 'utf-8' : null;
}

/** Zero bytes are found in no text but UTF-16. */
export function looksBinary(start: Uint8Array): boolean {
  return start.includes(0) && !markedEncoding(start)?.startsWith('utf-16');
}

/** Bytes for the text in the place of one that began like this: its encoding stays, and so does its mark. */
export function encodeLike(start: Uint8Array, text: string): Buffer {
  const encoding = markedEncoding(start);
  const marked = encoding === null || text.startsWith('\ufeff') ? text : `\ufeff${text}`;
  if (encoding === null || encoding === 'utf-8') return Buffer.from(marked);
  const bytes = Buffer.from(marked, 'utf16le');
  return encoding === 'utf-16be' ? bytes.swap16() : bytes;
}
