/** The summary of a tool call for its row: one line, at most `limit` UTF-16 units long. */
export function oneLine(text: string, limit = 120): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > limit ? `${line.slice(0, limit - 1)}…` : line;
}

/** The same of a path: the file's name stands at its end. */
export function pathLine(path: string, limit = 120): string {
  const line = oneLine(path, Number.POSITIVE_INFINITY);
  return line.length > limit ? `…${line.slice(1 - limit)}` : line;
}
