import { readFile, stat } from 'node:fs/promises';
import { readableText } from '../../../node/text-encoding.ts';
import { comparablePath } from '../../../shared/paths.ts';
import { emptyText, noText, TextDigest } from './text-digest.ts';

/** What a conversation knows of the text of a file. */
type SeenText = {
  /** The digest of the text that was seen last. */
  text: string;
  /** From this line on, nothing or only an older text was seen; 0 when there is no such line. */
  unseen: number;
};

export type SeenFile = SeenText & { path: string };

/** Lines of a file as a model gets to read them; `count` are all that the file has. */
export type ShownLines = { path: string; text: string; first: number; last: number; count: number };

/**
 * The texts of files that a conversation has seen last, by their real paths: what it writes from memory must not take
 * the place of what it has never seen, or of what others have written since.
 */
export class SeenFiles {
  private readonly known = new Map<string, SeenText>();
  /** What the model gets to read before its next answer: the calls of this one were made without it. */
  private readonly shown = new Map<string, SeenText>();
  /** In the results of which calls the conversation holds its lines. */
  private readonly shownBy: { call: string; lines: ShownLines }[] = [];
  /** Since the last answer ended. */
  private readonly written = new Set<string>();
  private readonly keep: (file: SeenFile) => void;

  /** `keep` writes down each change, and `files` are those of before. */
  constructor(keep: (file: SeenFile) => void, files: SeenFile[] = []) {
    this.keep = keep;
    for (const { path, text, unseen } of files) this.known.set(path, { text, unseen });
  }

  get all(): SeenFile[] {
    return [...this.known, ...this.shown].map(([path, seen]) => ({ path, ...seen }));
  }

  /** The model has read what was shown to it. */
  answered(): void {
    for (const [path, seen] of this.shown) this.known.set(path, seen);
    this.shown.clear();
  }

  /**
   * Summed up or cleared, a conversation names files, and does not hold their texts. It still holds the lines in the
   * results of the `spared` calls.
   */
  shortened(spared: readonly string[]): void {
    for (const files of [this.known, this.shown]) {
      for (const [path, { text, unseen }] of files) {
        if (unseen === 1) continue;
        files.set(path, { text, unseen: 1 });
        this.keep({ path, text, unseen: 1 });
      }
    }
    for (const { call, lines } of this.shownBy.splice(0)) {
      const { text } = this.seen(comparablePath(lines.path)) ?? {};
      if (text === lines.text && spared.includes(call)) this.show(lines, call);
    }
  }

  private seen(key: string): SeenText | undefined {
    return this.shown.get(key) ?? this.known.get(key);
  }

  /** What the model knows of what a file holds now. Only where that is all may a new text take its place. */
  knows(path: string, text: string): 'all' | 'older' | 'part' | 'nothing' {
    if (text === emptyText) return 'all';
    // No Read can show it.
    if (text === noText) return 'nothing';
    const seen = this.known.get(comparablePath(path));
    if (seen && seen.text !== text) return 'older';
    return seen?.unseen === 0 ? 'all' : 'part';
  }

  /** `call` is the one whose result holds the lines. */
  show(lines: ShownLines, call = ''): void {
    const { path, text, first, last, count } = lines;
    const key = comparablePath(path);
    this.shownBy.push({ call, lines });
    const before = this.seen(key);
    // Some lines of a text say nothing of the others.
    let unseen = before?.text === text ? before.unseen : 1;
    if (first <= unseen && unseen <= last) unseen = last + 1;
    if (unseen > count) unseen = 0;
    this.shown.set(key, { text, unseen });
    if (before?.text !== text || before.unseen !== unseen) this.keep({ path: key, text, unseen });
  }

  /** `from` is the text that was changed into this one: without it, the model has written all of it. */
  wrote(path: string, text: string, from?: string): void {
    const key = comparablePath(path);
    this.written.add(path);
    if (from === undefined) {
      this.shown.delete(key);
      this.known.set(key, { text, unseen: 0 });
      this.keep({ path: key, text, unseen: 0 });
      return;
    }
    // Who has not seen what else was in it does not see it now.
    for (const files of [this.known, this.shown]) {
      const seen = files.get(key);
      if (seen?.text !== from) continue;
      const unseen = Math.min(seen.unseen, 1);
      files.set(key, { text, unseen });
      this.keep({ path: key, text, unseen });
    }
  }

  /** What a hook makes of a file that was written just now is no change by others; without a path, of all such files. */
  async throughHook<T>(hook: () => Promise<T>, path?: string): Promise<T> {
    const before = await Promise.all((path === undefined ? [...this.written] : [path]).map(textAt));
    if (path === undefined) this.written.clear();
    const result = await hook();
    for (const old of before) {
      const now = old && (await textAt(old.path));
      if (!now || now.digest === old.digest || !isByHook(old, now)) continue;
      this.wrote(now.path, now.digest, old.digest);
    }
    return result;
  }
}

type TextAt = { path: string; bytes: Buffer; digest: string; savedAt: number };

async function textAt(path: string): Promise<TextAt | null> {
  try {
    const { mtimeMs: savedAt } = await stat(path);
    const bytes = await readFile(path);
    return { path, bytes, digest: new TextDigest().add(bytes).end(), savedAt };
  } catch {
    return null;
  }
}

const lastMomentMs = 1_000;

/**
 * A hook may run tests for a minute, and the user may save the file meanwhile. One that formats it ends as soon as it has
 * written, or leaves all words as they were.
 */
const isByHook = (before: TextAt, after: TextAt): boolean =>
  Date.now() - after.savedAt < lastMomentMs || wordsOf(before) === wordsOf(after);

const wordsOf = ({ bytes }: TextAt) => (readableText(bytes).match(/\p{L}+/gu) ?? []).sort().join(' ');
