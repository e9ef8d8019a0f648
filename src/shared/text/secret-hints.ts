type SecretHint = { label: string; pattern: RegExp };

/** What looks like a secret in a text that is about to leave the machine. The user is warned, never stopped. */
const secretHints: SecretHint[] = [
  { label: 'Bearer 토큰', pattern: /(?<![\p{L}\p{N}_])bearer\s+[A-Za-z0-9._~+/=-]{8,}/iu },
  { label: 'API 키', pattern: /(?<![\p{L}\p{N}_])(?:sk|oru|pk|rk)[-_][A-Za-z0-9_-]{8,}/u },
  { label: '비밀번호', pattern: /(?:(?<![A-Za-z0-9_])(?:password|passwd|pwd)|비밀번호)\s*[:=]/i },
  {
    label: '키·토큰 값',
    pattern: /(?<![\p{L}\p{N}_])(?:api[_-]?key|secret|token)\s*[:=]\s*\S{6,}/iu,
  },
  { label: '개인 키', pattern: /-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY-----/ },
  {
    label: '내부 주소',
    pattern:
      /(?<![\p{L}\p{N}_])(?:10\.\d{1,3}|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d{1,3}\.\d{1,3}(?![\p{L}\p{N}_])/u,
  },
];

/** The labels of all hints that the text gives, in their order. */
export function matchSecretHints(text: string): string[] {
  return secretHints.filter(({ pattern }) => pattern.test(text)).map(({ label }) => label);
}

/** An "unexpected token" is one of a language. */
const secretName =
  '(?<!expected )token|secret|passw(?:or)?d|passphrase|authorization|cookie|(?<![a-z0-9])(?:pat|pass|pwd|credentials?)';
const endsSecretly = new RegExp(`(?:key|${secretName})$`, 'i');

/** Whether a variable, a header, an option or a setting with this name holds a secret. */
export const isSecretName = (name: string): boolean => endsSecretly.test(name);

/** What stands behind `--ssl-key` says only where a secret lies. */
export const isPlace = (value: string): boolean =>
  /^(?:[a-z][a-z+.-]*:\/|[a-z]:|~|\.\.?|\/[a-z]{1,9}|\\)[\\/]|\.(?:pem|key|crt|p12|pfx|json)$/i.test(value);

// Repetitions are bounded, or end at what they look for: a long text must not hold up whoever reads it.
const port = `\\d{1,5}(?:[/?#"']|[^\\w@]*(?:\\s|$))`;
const addressPassword = new RegExp(
  `(://[^\\s/?#:"'<>[]*:)(?!${port})(?:` +
    // People write "/" and "@" in it as they are: a host with its port tells best where it ends.
    `(?:(?!://)[^\\s"'<>])+(?=@(?:[\\w.-]+|\\[[\\da-f:]+\\]):\\d)` +
    `|[^\\s/?#"'<>]+(?=@)|(?:(?!://)\\S)+?(?=@)` +
    // The text may have been cut.
    `|(?![{$])[^\\s/?#"'<>]+$)` +
    // A token in the place of the user.
    '|(://)(?=[\\w-]*\\d)[\\w-]{20,}(?=@)' +
    // As Go writes the address of a database.
    '|((?<![\\w.-])[\\w.-]{1,64}:)[^\\s@]{1,99}(?=@(?:tcp|unix)\\()',
  'gi',
);

/** In JSON within JSON, quotes have back slashes. */
const quote = '\\\\{0,9}["\'`]';
const equals = `(?:${quote}[ \\t]{0,9}:|(?:${quote})?(?:[ \\t]{0,9}=>?|:))(?![=:>])[ \\t]{0,9}`;
/** Behind the name of an option, as it is typed or in a list of arguments. */
const afterOption = `(?<=(?:^|[^\\w-])--?[\\w.-]{1,60})(?:${quote},\\s{0,9}| )(?!(?:${quote})?-)`;
const scheme = '(?:(?:bearer|basic) )?';
const quotedValue = `(${quote})${scheme}([^\\r\\n]*?)(?=(?<!\\\\)\\3|[\\r\\n]|$)`;
/** Ends with the text around it: at a quote, at a bracket, or at the next name of a list. */
const bareValue =
  `${scheme}(?![{[])((?:(?!${quote}(?:[\\s,:;)\\]}]|$)|[,;:.)\\]}]{1,3}(?:\\s|$)` +
  `|[,;&](?:${quote})?[\\w.% -]{1,40}(?:${quote})?[=:])\\S)+)`;
/** Parsers stumble over tokens, too, and long lists have one for the next page. */
const otherToken = '(?<=(?:expected|recogni[sz]ed|next(?:[ _-]?page)?)[ _-]?)token';
const namedValue = new RegExp(
  // A bare "key" may be that of a cache, a table or a record.
  `((?:api|access|secret|private|account)[ ._-]?key|(?<=[\\w?&-])key|(?!${otherToken})(?:${secretName}))` +
    `(${equals}|${afterOption})(?:${quotedValue}|${bareValue})`,
  'gi',
);

/** What services say beside the name of a field that they refuse. */
const isComplaint =
  /^(?!.*(?:[a-z]\d|\d[a-z])).*(?:\b(?:required|missing|invalid|incorrect|expired|must|(?:is|be|not) \w+)\b|니다|세요)/i;
const standsForValue =
  /^(?:undefined|(?:u?int|float|[iuf])\d{1,3}|[Nn]ull|None|[Tt]rue|[Ff]alse|<.*|\$[A-Z_]+|\$[{(].*|%[A-Z_]+%|)$/;
/** Unlike words, numbers of something and code: `missing`, `user_id`, `12`, `readToken(1)`. */
const looksSecret = /^(?!\d{1,4}$)[^()]*[\d@#+=~][^()]*$/;

/**
 * The text without passwords in addresses, and without values whose names say that they are secret. A bare word behind
 * such a name is mostly none ("API_KEY: missing"), unless it `isKnown` to be one.
 */
export function withoutSecrets(text: string, isKnown = (_value: string) => false): string {
  const isSecret = (name: string, between: string, isQuoted: boolean, value: string) => {
    if (standsForValue.test(value) || isComplaint.test(value) || isPlace(value)) return false;
    if (/^key$/i.test(name)) return !/:|= /.test(between) && looksSecret.test(value);
    return isQuoted || between.endsWith('=') || looksSecret.test(value) || isKnown(value);
  };
  return text
    .replace(addressPassword, '$1$2$3***')
    .replace(namedValue, (whole, name, between, _quote, quoted, bare) => {
      const value: string = quoted ?? bare;
      const isHidden = isSecret(name, between, quoted !== undefined, value);
      return isHidden ? `${whole.slice(0, whole.length - value.length)}***` : whole;
    });
}
