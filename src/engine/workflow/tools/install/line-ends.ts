const withLf = (bytes: Uint8Array): string => Buffer.from(bytes).toString('latin1').replaceAll('\r\n', '\n');

/** The bytes as git keeps them, where git for Windows has put CR LF into the checked-out file. */
export const withoutCr = (bytes: Uint8Array): Uint8Array => Buffer.from(withLf(bytes), 'latin1');

/** Equal but for CR before LF: git for Windows checks files out so. */
export const sameButLineEnds = (a: Uint8Array, b: Uint8Array): boolean => withLf(a) === withLf(b);

/** The text with the line ends that a file has already, so that it never gets both kinds. */
export const withLineEndsOf = (file: Uint8Array, text: Uint8Array): Uint8Array => {
  const old = Buffer.from(file).toString('latin1');
  if (!old.includes('\r\n') || /(?<!\r)\n/.test(old)) return text;
  return Buffer.from(withLf(text).replaceAll('\n', '\r\n'), 'latin1');
};
