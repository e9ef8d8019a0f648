import { goJsonQuote } from '../json/quote.ts';

/** The schema uses something that this validator cannot judge. Places are JSON Pointers that begin with "#". */
export class UnsupportedSchemaKeywordError extends Error {
  override readonly name = 'UnsupportedSchemaKeywordError';
  readonly keyword: string;
  readonly path: string;
  readonly detail: string;

  constructor(keyword: string, path: string, detail = '') {
    super(`unsupported schema keyword ${goJsonQuote(keyword)} at ${path}${detail && `: ${detail}`}`);
    this.keyword = keyword;
    this.path = path;
    this.detail = detail;
  }
}

/** The schema itself is wrong. */
export class InvalidSchemaError extends Error {
  override readonly name = 'InvalidSchemaError';
  readonly path: string;
  readonly detail: string;

  constructor(path: string, detail: string) {
    super(`invalid schema at ${path}: ${detail}`);
    this.path = path;
    this.detail = detail;
  }
}
