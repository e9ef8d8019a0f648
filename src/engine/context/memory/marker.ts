const memoryMarkerPrefix = '<!-- oru:auto-memory-entry:';

/** What the index tells of a session. */
export type MemoryEntry = { id: string; date: string; hook: string };

/** The last line of a digest, from which the index is made. */
export function memoryMarker({ id, date, hook }: MemoryEntry): string {
  return `${memoryMarkerPrefix} ${id} | ${date} | ${hook} -->`;
}

export function parseMemoryMarker(digest: string): MemoryEntry | null {
  const line = digest
    .split('\n')
    .map(each => each.trim())
    .findLast(each => each.startsWith(memoryMarkerPrefix));
  if (line === undefined) return null;
  const text = line.slice(memoryMarkerPrefix.length).replace(/-->$/, '');
  const [, id = '', date = '', hook = ''] = (/^([^|]*)\|([^|]*)\|(.*)$/.exec(text) ?? []).map(part =>
    part.trim(),
  );
  return id && date ? { id, date, hook } : null;
}
