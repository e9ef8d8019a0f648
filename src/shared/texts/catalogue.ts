import { englishCatalogue } from './english.ts';
import { koreanCatalogue, type TextKey } from './korean.ts';

export type { TextKey };

type PlaceholderIn<T> = T extends `${string}{${infer Name}}${infer Rest}`
  ? Name | PlaceholderIn<Rest>
  : never;

/** What the placeholders of a text may be filled with. */
export type TextValues<K extends TextKey> = {
  [name in PlaceholderIn<(typeof koreanCatalogue)[K]>]?: string | number;
};

/** The text of `key`, Korean unless `language` is exactly "en". Placeholders without a value stay as written. */
export function catalogText<K extends TextKey>(key: K, values?: TextValues<K>, language = 'ko'): string {
  const text: string = (language === 'en' ? englishCatalogue : koreanCatalogue)[key];
  if (!values) return text;
  const given: { [name: string]: string | number | undefined } = values;
  return text.replace(/\{(\w+)\}/g, (placeholder, name) => String(given[name] ?? placeholder));
}
