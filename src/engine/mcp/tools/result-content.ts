import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { textOf } from '../../../shared/loose-json.ts';

const isText = (item: PlainRecord) => item.type === 'text' && typeof item.text === 'string';

/**
 * What a tool's result says. `text` is its plain texts alone, since some of them are JSON for the application; `more`
 * is for the model: files and links beside them, and what stands in their place.
 */
export function resultContent({ content, structuredContent }: PlainRecord): { text: string; more: string } {
  const items = (Array.isArray(content) ? content : []).filter(isRecord);
  const text = items
    .filter(isText)
    .map(item => item.text)
    .join('');
  const files = items.map(fileText).filter(file => file !== '');
  const isEmbedded = items.some(({ resource }) => isRecord(resource) && textOf(resource.text) !== '');
  const more = [...files];
  if (text === '' && !isEmbedded && isRecord(structuredContent)) more.push(JSON.stringify(structuredContent));
  const media = items.filter(({ type }) => type === 'image' || type === 'audio');
  if (media.length > 0) {
    const isAll = text === '' && more.length === 0;
    const kinds = [...new Set(media.map(({ type, mimeType }) => textOf(mimeType) || textOf(type)))].join(
      ', ',
    );
    more.push(`[the result ${isAll ? 'has no text, only' : 'also has'} what cannot be shown here: ${kinds}]`);
  }
  return { text, more: more.join('\n\n') };
}

/** An embedded file or a link to one; empty for anything else. */
function fileText({ type, resource, ...link }: PlainRecord): string {
  if (type === 'resource_link') {
    const about = [link.name, link.description].map(textOf).filter(Boolean).join(': ');
    return `[link ${textOf(link.uri)}${about && ` — ${about}`}]`;
  }
  if (type !== 'resource' || !isRecord(resource)) return '';
  const { uri, mimeType, text } = resource;
  if (typeof text === 'string') return `[file ${textOf(uri)}]\n${text}`;
  return `[file ${textOf(uri)}, binary: ${textOf(mimeType) || 'of unknown kind'}]`;
}
