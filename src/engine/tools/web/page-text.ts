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

/** Bytes that are no UTF-8 are in the charset that the header names, or else the top of the page. */
function decodeText(body: Uint8Array, contentType: string, isHtml: boolean): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(body);
  } catch {}
  const top = isHtml ? Buffer.from(body.subarray(0, 2_048)).toString('latin1') : '';
  const label =
    charsetIn(contentType) ?? charsetIn(/<meta[^>]{0,200}charset[^>]{0,100}/i.exec(top)?.[0] ?? '');
  try {
    return new TextDecoder(label).decode(body);
  } catch {
    return new TextDecoder().decode(body);
  }
}

function charsetIn(text: string): string | undefined {
  const label = /charset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1];
  return /^utf-?8$/i.test(label ?? '') ? undefined : label;
}

function capPageText(text: string): string {
  const more = codePointLength(text) - resultLimit;
  if (more <= 0) return text;
  const note = `[truncated: ${more} more characters — the page is over the ${resultLimit}-character limit]`;
  return `${firstCodePoints(text, resultLimit)}\n\n${note}`;
}
