/** Windows line ends become line feeds; a lone carriage return stays in its line. */
export const withLineFeeds = (text: string): string => text.replaceAll('\r\n', '\n');

export const splitLines = (text: string): string[] => withLineFeeds(text).split('\n');

export const isBlank = (line: string): boolean => line.trim() === '';

/** Without the blank lines at the start and at the end. */
export const trimBlankLines = (lines: readonly string[]): string[] => {
  const first = lines.findIndex(line => !isBlank(line));
  return first < 0 ? [] : lines.slice(first, lines.findLastIndex(line => !isBlank(line)) + 1);
};

export const normalizeFieldText = (text: string): string => trimBlankLines(splitLines(text)).join('\n');

/** Bytes of a document as text; a byte order mark stays, so that nobody takes it for nothing. */
export const decodeDocument = (bytes: Uint8Array): string =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
