const hidden = '<가림>';
const address = '<주소>';

/** Names of values that nobody else may see, also as the end or the beginning of a longer name. */
const secretName = '(?:token|passw(?:or)?d|passphrase|secret|authorization|cookie|api[_-]?key)[\\w-]{0,30}';
/** Behind such a name, also as "=>" or in the form of an address. In JSON within JSON, quotes have back slashes. */
const separator = `\\\\{0,9}["']?\\s*(?:[:=]|%3[ad])(?:\\s*[:=>]){0,50}\\s*`;
const quote = `\\\\{0,9}["']`;
/** Up to the next blank, but a quoted member (`username="kim lee"`) as a whole. */
const headerWord = `(?=\\S)[^\\s=]*(?:=(?:"[^"\\r\\n]*"?)?[^\\s=]*){0,99}`;

/** GitLab's own tokens. */
const gitlabToken = '(?<![A-Za-z0-9])gl[a-z]{2,4}-[\\w-]{8}[\\w.-]*';

const rule = (pattern: string, replacement: string): [RegExp, string] => [
  new RegExp(pattern, 'gi'),
  replacement,
];

/** Repetitions are bounded, or begin behind a fixed word: a long text must not hold up the engine. */
const rules: [RegExp, string][] = [
  // A password in an address may hold a quote.
  rule(`[a-z][a-z0-9+.-]{0,30}://(?:[^\\s/?#]*@)?[^\\s"'<>]+`, address),
  // What git calls an address has no scheme, or people forget it.
  rule(`(?<![\\w.%+-])[\\w.%+-]{1,64}:[^\\s/@:"'<>]{1,256}@(?=[\\w.-]+[:/])`, `${hidden}@`),
  rule('\\[[0-9a-f:]+\\](?::\\d+)?', address),
  rule('\\b\\d{1,3}(?:\\.\\d{1,3}){3}(?::\\d+)?\\b', address),
  rule(`(cookie[\\w-]{0,30}${separator}|\\bcookie[^\\S\\r\\n]+)[^\\r\\n]+`, `$1${hidden}`),
  // A quoted value ends with the kind of quote it began with.
  rule(`(${secretName}${separator})(${quote})[^]*?(?:(?<!\\\\)\\2|$)`, `$1$2${hidden}$2`),
  // The scheme and its value, or a list of them.
  rule(
    `(authorization[\\w-]{0,30}\\s*[:=]\\s*|\\bauthorization\\s+)(?!["'])` +
      `(?:${hidden}|${headerWord}(?:\\s+${headerWord})?(?:(?<=,)\\s+${headerWord})*)`,
    `$1${hidden}`,
  ),
  rule(
    `(${secretName}${separator})(?![:=>]|${quote})` +
      `(?:${hidden}|[[{][^\\]}]*[\\]}]?|(?:(?:bearer|basic)[^\\S\\r\\n]+)?\\S+)`,
    `$1${hidden}`,
  ),
  rule(
    `\\b((?:bearer|basic)\\s*[:=]\\s*|(?:bearer|basic|token|password|passwd|secret)\\s+)(?![:=])` +
      `(?:"[^"]*"?|'[^']*'?|\\S+)`,
    `$1${hidden}`,
  ),
  [new RegExp(gitlabToken, 'g'), hidden],
];

/** A text without addresses, passwords, tokens and values of headers. */
export function redact(text: string): string {
  const known = rules.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text);
  // Written as {24,} it would fail at a word of megabytes.
  return known.replace(/[\w-]{24}[\w-]*/g, word =>
    /\d/.test(word) && /[A-Za-z]/.test(word) ? hidden : word,
  );
}

/** A path of a group or project stays readable, unless a secret may stand in it. */
export function redactUnlessPlainName(text: string): string {
  const plain =
    /^[\w./-]+$/.test(text) &&
    !new RegExp(gitlabToken).test(text) &&
    text.split(/[-_./]/).every(piece => piece.length < 24);
  return plain ? text : redact(text);
}
