const textOf = (data: Uint8Array): string => Buffer.from(data).toString('utf8');

/** `name: value` lines between the first line, when that is "---", and the next such line. */
export function frontMatterFields(data: Uint8Array): Map<string, string> {
  const fields = new Map<string, string>();
  const [first = '', ...lines] = textOf(data).split('\n');
  if (first.trim() !== '---') return fields;
  for (const line of lines) {
    if (line.trim() === '---') break;
    const colon = line.indexOf(':');
    if (colon >= 0) fields.set(line.slice(0, colon).trim(), line.slice(colon + 1).trim());
  }
  return fields;
}

/** The first "# " line outside front matter and fenced blocks, or nothing. */
export function firstHeadingTitle(data: Uint8Array): string {
  const lines = textOf(data).split('\n');
  let inFrontMatter = false;
  let inFence = false;
  for (const [index, line] of lines.entries()) {
    const trimmed = line.trim();
    if (trimmed === '---' && (index === 0 || inFrontMatter)) {
      inFrontMatter = index === 0;
    } else if (!inFrontMatter) {
      if (/^(?:```|~~~)/.test(trimmed)) inFence = !inFence;
      else if (!inFence && line.startsWith('# ')) return line.slice(2).trim();
    }
  }
  return '';
}

/** The version that a standard gives itself within its first lines, or nothing. */
export function standardHeaderVersion(data: Uint8Array): string {
  for (const line of textOf(data).split('\n').slice(0, 30)) {
    const version = /^(?:Version:|\*\*Version:\*\*)\s*`([^`]*)`/.exec(line.trim())?.[1];
    if (version !== undefined) return version;
  }
  return '';
}
