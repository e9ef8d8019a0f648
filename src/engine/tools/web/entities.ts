/**
 * Replaces HTML character references in a text, by this table or by code point; names missing here
 * stay as written.
 */
const names: { [name: string]: string } = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  copy: '©',
  reg: '®',
  hellip: '…',
  mdash: '—',
  ndash: '–',
  laquo: '«',
  raquo: '»',
};

export function decodeEntities(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]{1,8})|#(\d{1,8})|([a-z]{2,6}));/gi, (whole, hex, decimal, name) => {
    if (name) return names[name.toLowerCase()] ?? whole;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    // Half a character: no model service takes a text that holds one.
    if (code >= 0xd800 && code <= 0xdfff) return '\ufffd';
    // "&#65;" gives "A". Zero stays as written, as do codes past 0x10ffff, for which fromCodePoint
    // would throw.
    return code > 0 && code < 0x110000 ? String.fromCodePoint(code) : whole;
  });
}
