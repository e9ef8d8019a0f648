import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Public keys, each in base64, whose owners may sign lists of installers for this build. Without any it installs
 * nothing. Neither a setting nor a variable can name another: whoever could write that would choose what is installed.
 */
export const updateKeys: readonly string[] = [];

/** The update repository that this build was made for, as its package file names it. */
export function buildUpdateUrl(programFolder: string): string | undefined {
  try {
    const { oruUpdateUrl } = JSON.parse(readFileSync(join(dirname(programFolder), 'package.json'), 'utf8'));
    return typeof oruUpdateUrl === 'string' ? oruUpdateUrl : undefined;
  } catch {
    return undefined;
  }
}
