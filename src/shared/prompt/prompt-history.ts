export const historyLimit = 500;

/** The entries of a history file, oldest first. Lines that hold no text are passed over. */
export function parseHistory(file: string): string[] {
  const lines = file.split('\n');
  const entries: string[] = [];
  while (lines.length > 0 && entries.length < historyLimit) {
    const entry = readEntry(lines.pop()!);
    if (entry !== '') entries.push(entry);
  }
  return entries.reverse();
}

function readEntry(line: string): string {
  try {
    const entry: unknown = JSON.parse(line);
    return typeof entry === 'string' ? entry : '';
  } catch {
    return '';
  }
}

export function historyLine(entry: string): string {
  return `${JSON.stringify(entry)}\n`;
}

/** Adds a prompt unless it is empty or repeats the newest one; true when it was added. */
export function pushHistory(entries: string[], text: string): boolean {
  if (text === '' || text === entries.at(-1)) return false;
  entries.push(text);
  entries.splice(0, entries.length - historyLimit);
  return true;
}
