import { readKorean } from '../../../node/korean-code-page.ts';
import { markedEncoding } from '../../../node/text-encoding.ts';
import { codePointLength, firstCodePoints } from '../../../shared/text/code-points.ts';
import { htmlToMarkdown } from './html-to-markdown.ts';

const resultLimit = 50_000;

export type PageTask = {
  body: Uint8Array;
  isHtml: boolean;
  /** The whole header: it may name a charset. */
  contentType: string;
  /** Where the page's links start from. */
  address: string;
};

/** What the model gets to read of a page. */
export function pageText({ body, isHtml, contentType, address }: PageTask): string {
  const text = decodeText(body, contentType, isHtml);
  return capPageText(isHtml ? htmlToMarkdown(text, address) : text);
}

/**
 * Bytes that are no UTF-8 are in the charset that the header names, or else the top of the page. Where neither does, a
 * few wrong bytes make no other charset of UTF-8.
 */
function decodeText(body: Uint8Array, contentType: string, isHtml: boolean): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(body);
  } catch {}
  const bytes = Buffer.from(body).toString('latin1');
  const top = bytes.slice(0, 2_048);
  const meta = isHtml ? (/<meta[^>]{0,200}charset[^>]{0,100}/i.exec(top)?.[0] ?? '') : '';
  const named = decodeAs(markedEncoding(body) ?? charsetIn(contentType) ?? charsetIn(meta), body);
  if (named !== null) return named;
  const text = new TextDecoder().decode(body);
  if (count(text, /\ufffd/g) <= count(text, /[^\0-\x7f\ufffd]/g)) return text;
  const xml = charsetIn(/^\s*<\?xml[^>]{0,200}/.exec(top)?.[0] ?? '');
  return decodeAs(xml, body) ?? (isMostlySyllables(bytes) ? koreanText(body) : null) ?? text;
}

function decodeAs(label: string | undefined, body: Uint8Array): string | null {
  if (label === undefined) return null;
  try {
    const decoder = new TextDecoder(label);
    return (decoder.encoding === 'euc-kr' ? koreanText(body) : null) ?? decoder.decode(body);
  } catch {
    return null;
  }
}

/** Null for what is not Korean to its end. */
function koreanText(body: Uint8Array): string | null {
  const korean = readKorean(body);
  return korean?.length === body.length ? korean.text : null;
}

/**
 * Western letters stand alone among others, and one that is broken looks like one syllable. Of Chinese characters, two in
 * three do. Signs say nothing.
 */
function isMostlySyllables(bytes: string): boolean {
  const letters = bytes.match(/[\x80-\xff][\x41-\xfe]?/g)?.filter(each => !/[\xa1-\xaf]./.test(each)) ?? [];
  const syllables = letters.filter(each => /[\xb0-\xc8][\xa1-\xfe]/.test(each)).length;
  return syllables > 1 && syllables > 0.8 * letters.length;
}

const count = (text: string, signs: RegExp) => text.match(signs)?.length ?? 0;

function charsetIn(text: string): string | undefined {
  const label = /(?:charset|encoding)\s*=\s*["']?([\w-]+)/i.exec(text)?.[1];
  return /^utf-?8$/i.test(label ?? '') ? undefined : label;
}

function capPageText(text: string): string {
  const more = codePointLength(text) - resultLimit;
  if (more <= 0) return text;
  const note = `[truncated: ${more} more characters — the page is over the ${resultLimit}-character limit]`;
  return `${firstCodePoints(text, resultLimit)}\n\n${note}`;
}
