export type DiffRow = {
  sign: ' ' | '-' | '+';
  text: string;
  /** Line index in the old text, from 0; null for an added line. */
  old: number | null;
  new: number | null;
  /** The changed part of the line, in code points. */
  mark?: [start: number, end: number];
};

/** The small diff shown for a Write or Edit call. */
export type DiffPreview = {
  path: string;
  added: number;
  removed: number;
  write: boolean;
  rows: DiffRow[];
  /** Rows that were cut off. */
  more: number;
};
