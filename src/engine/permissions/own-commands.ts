/** "eslint.config.js", ".prettierrc" and "Makefile" are read, and most of them run, by the program they are named for. */
const namedForProgram = /^\.?([a-z][\w-]*?)(?:\.config\.[cm]?[jt]s|rc(?:\.[cm]?js)?|file(?:\.[cm]?[jt]s)?)$/;

/**
 * Whether one of these commands runs the file. Told by its name alone: a command may change the folder first, or
 * write the path in another way.
 */
export function isRunBy(commands: readonly string[], path: string): boolean {
  const name = path.replace(/^.*[\\/]/s, '').toLowerCase();
  const program = namedForProgram.exec(name)?.[1];
  return commands.some(command => {
    const text = command.toLowerCase();
    return holdsName(text, name) || (program !== undefined && holdsName(text, program));
  });
}

/** "lint.js" stands in "node ./lint.js", and not in "eslint.js" or "lint.json". */
function holdsName(text: string, name: string): boolean {
  const parts = text.split(name);
  return parts.some((after, at) => {
    const before = parts[at - 1];
    return before !== undefined && !/[\p{L}\p{N}_.-]$/u.test(before) && !/^[\p{L}\p{N}_-]/u.test(after);
  });
}
