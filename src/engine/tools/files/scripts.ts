import type { TextEncoding } from '../../../node/text-encoding.ts';

// Windows takes its scripts for texts in the Korean code page, unless something in them says otherwise.

export const isPowerShellScript = (path: string): boolean => /\.ps[md]?1$/i.test(path);
export const isBatchFile = (path: string): boolean => /\.(?:bat|cmd)$/i.test(path);

/** What stands behind this line of a batch file is read as UTF-8. */
export const saysUtf8 = (text: string): boolean => /\bchcp(?:\.com)?\s+65001\b/i.test(text);
/** So is all of it: what stands in front of the line is ASCII. */
export const isReadAsUtf8 = (text: string): boolean => saysUtf8(/^\ufeff?[\0-\x7f]*/.exec(text)![0]);

/** For whoever has brought more than ASCII into a batch file. */
export function misreadNote(path: string, text: string, encoding: TextEncoding | null): string {
  const isRead = !isBatchFile(path) || encoding === 'cp949' || isReadAsUtf8(text) || !/[^\0-\x7f]/.test(text);
  return isRead
    ? ''
    : '\n[misread when the user runs it: it should begin with `@chcp 65001 >nul`; your own terminal is in UTF-8 and hides that]';
}
