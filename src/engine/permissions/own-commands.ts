import { existsSync } from 'node:fs';
import type { PlatformKind } from '../../shared/paths.ts';

/** "eslint.config.js", ".prettierrc" and "Makefile" are read, and most of them run, by the program they are named for. */
const namedForProgram = /^\.?([a-z][\w-]*?)(?:\.config\.[cm]?[jt]s|rc(?:\.[cm]?js)?|file(?:\.[cm]?[jt]s)?)$/i;

/** What stands before a name that is the end of an absolute path, as one word of a command or of a list in JSON. */
const absoluteFolder = {
  win32: /(?:^|[\s=]|(?:^|[\s=,:[])["'])([a-z]:[\\/][^\s"'=]*|[\\/]{2}[^\s"'=]*)$/i,
  posix: /(?:^|[\s=]|(?:^|[\s=,:[])["'])(\/[^\s"'=]*)$/,
};

const absoluteStart = { win32: /(?<![^\s"'=])[a-z]:[\\/]/gi, posix: /(?<![^\s"'=])\//g };

/** The file that a command names there by an absolute path with blanks in it, as in "C:\Program Files". */
function spacedFile(before: string, name: string, platform: PlatformKind): string | null {
  const start = [...before.matchAll(absoluteStart[platform])].at(-1)?.index;
  const file = start === undefined ? '' : before.slice(start) + name;
  // Else it is a program, and what that is to run.
  return /\s/.test(file) && !/["']/.test(file) && existsSync(file) ? file : null;
}

/**
 * Whether one of these commands runs the file. Told by its name alone where a command does not say the whole path: it
 * may change the folder first. `isFile`: whether an absolute path leads to the file.
 */
export function isRunBy(
  commands: readonly string[],
  path: string,
  platform: PlatformKind,
  isFile: (path: string) => boolean,
): boolean {
  const name = path.replace(/^.*[\\/]/s, '');
  const program = namedForProgram.exec(name)?.[1];
  return commands.some(command => {
    const named = placesOf(name, command).some(({ index, 0: written }) => {
      const before = command.slice(0, index);
      const [, folder] = absoluteFolder[platform].exec(before) ?? [];
      const file = folder === undefined ? spacedFile(before, written, platform) : folder + written;
      return file === null || isFile(file);
    });
    return named || (program !== undefined && placesOf(program, command).some(isReader));
  });
}

/** "docker run" starts what was built before. */
const isReader = ({ index, input, 0: program }: RegExpExecArray) =>
  program.toLowerCase() !== 'docker' || !/^(?:\.exe)?\s+run\s/i.test(input.slice(index + program.length));

/** "lint.js" stands in "node ./lint.js", and not in "eslint.js" or "lint.json". */
function placesOf(name: string, command: string): RegExpExecArray[] {
  const literal = name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  return [
    ...command.matchAll(new RegExp(`(?<![\\p{L}\\p{N}_.-])${literal}(?![\\p{L}\\p{N}_-])`, 'giu')),
  ] as RegExpExecArray[];
}
