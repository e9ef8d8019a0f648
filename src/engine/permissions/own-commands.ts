import type { PlatformKind } from '../../shared/paths.ts';

/** "eslint.config.js", ".prettierrc" and "Makefile" are read, and most of them run, by the program they are named for. */
const namedForProgram = /^\.?([a-z][\w-]*?)(?:\.config\.[cm]?[jt]s|rc(?:\.[cm]?js)?|file(?:\.[cm]?[jt]s)?)$/i;

/** What stands before a name that is the end of an absolute path, as one word of a command or of a list in JSON. */
const absoluteFolder = {
  win32: /(?:^|[\s=]|(?:^|[\s=,:[])["'])([a-z]:[\\/][^\s"'=]*|[\\/]{2}[^\s"'=]*)$/i,
  posix: /(?:^|[\s=]|(?:^|[\s=,:[])["'])(\/[^\s"'=]*)$/,
};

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
      const [, folder] = absoluteFolder[platform].exec(command.slice(0, index)) ?? [];
      return folder === undefined || isFile(folder + written);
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
