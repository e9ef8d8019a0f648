import { appendFileSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFile } from '../../node/replace-file.ts';
import { historyLimit, historyLine, parseHistory, pushHistory } from '../../shared/prompt/prompt-history.ts';

/** The prompts the user has sent, kept in a file. A file that cannot be written costs only what comes later. */
export class InputHistory {
  /** Oldest first. */
  readonly entries: string[];
  private readonly file: string;
  /** Lines that came to the file since it was last shortened, as far as this window knows. */
  private writes: number;
  /** A crash or a full disk can leave half a line at the end: the next one must not be glued to it. */
  private torn: boolean;

  constructor(file: string) {
    this.file = file;
    const text = readOrEmpty(file);
    this.entries = parseHistory(text);
    this.writes = text.split('\n').length - 1 - this.entries.length;
    this.torn = text !== '' && !text.endsWith('\n');
  }

  record(text: string): void {
    if (!pushHistory(this.entries, text)) return;
    this.writes += 1;
    try {
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 });
      const lead = this.torn ? '\n' : '';
      this.torn = true;
      appendFileSync(this.file, lead + historyLine(text), { mode: 0o600 });
      this.torn = false;
      if (this.writes >= historyLimit) this.trim();
    } catch {}
  }

  /** Keeps the newest lines of the file, also those that another window of the application has written. */
  private trim() {
    this.writes = 0;
    const old = readFileSync(this.file);
    const lines = parseHistory(old.toString()).map(historyLine);
    replaceFile(this.file, lines.join(''), undefined, () => {
      if (statSync(this.file).size !== old.length) throw new Error('another window has written meanwhile');
    });
  }
}

function readOrEmpty(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}
