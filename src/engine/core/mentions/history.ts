import { appendFileSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { historyLimit, historyLine, parseHistory, pushHistory } from '../../../shared/prompt-history.ts';

/** The prompts the user has sent, kept in a file. A file that cannot be written costs only what comes later. */
export class InputHistory {
  /** Oldest first. */
  readonly entries: string[];
  private readonly file: string;
  private writes = 0;
  /** A crash can leave half a line at the end: the next one must not be glued to it. */
  private torn: boolean;

  constructor(file: string) {
    this.file = file;
    const text = readOrEmpty(file);
    this.entries = parseHistory(text);
    this.torn = text !== '' && !text.endsWith('\n');
  }

  record(text: string): void {
    if (!pushHistory(this.entries, text)) return;
    this.writes += 1;
    try {
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 });
      if (this.writes >= historyLimit) this.rewrite();
      else appendFileSync(this.file, `${this.torn ? '\n' : ''}${historyLine(text)}`, { mode: 0o600 });
      this.torn = false;
    } catch {}
  }

  private rewrite() {
    this.writes = 0;
    const temporary = `${this.file}.tmp-${process.pid}`;
    writeFileSync(temporary, this.entries.map(historyLine).join(''), { mode: 0o600 });
    renameSync(temporary, this.file);
  }
}

function readOrEmpty(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}
