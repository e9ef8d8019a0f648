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
    // Korean words may touch it, such as a particle.
    pattern:
      /(?<!(?![가-힣])[\p{L}\p{N}_])(?:10\.\d{1,3}|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d{1,3}\.\d{1,3}(?!(?![가-힣])[\p{L}\p{N}_])/u,
  },
];

/** The labels of all hints that the text gives, in their order. */
export function matchSecretHints(text: string): string[] {
  return secretHints.filter(({ pattern }) => pattern.test(text)).map(({ label }) => label);
}

const secretWord =
  // Parsers stumble over tokens, too, and long lists have one for the next page.
  '(?<!expected |recogni.ed |next |next.?page.?)token|secret|passw(?:or)?d|passphrase|authorization|cookie' +
  '|(?<![a-z0-9])(?:pat|pass|pwd|credentials?)';
const endsSecretly = new RegExp(`(?:key|${secretWord})$`, 'i');

/** Whether a variable, a header, an option or a setting with this name holds a secret. */
export const isSecretName = (name: string): boolean => endsSecretly.test(name);

/** What stands behind `--ssl-key` says only where a secret lies. */
export const isPlace = (value: string): boolean =>
  /^(?:[a-z][a-z+.-]*:\/|[a-z]:|~|\.\.?|\/[a-z]{1,9}|\\)[\\/]|\.(?:pem|key|crt|p12|pfx|json)$/i.test(value);

// Repetitions are bounded, or end at what they look for: a long text must not hold up whoever reads it.

const addressPasswords = [
  // Up to the last "@", since people write "/" and "@" in it as they are. A port is no password.
  /(?<=:\/\/[^\s/?:"'[]*:)(?!\d+[/?])(?:(?!:\/\/|["'][\]},])\S)+(?<!\.git)(?=@)/g,
  // Where the text was cut, there is no "@".
  /(?<=:\/\/[^\s/?:"'[]*:)(?!\d+\W*$|[{$])[^\s/@"'<>]+$/g,
  // A token in the place of the user.
  /(?<=:\/\/)[\w-]{20,}(?=@)/g,
  // As Go writes the address of a database.
  /(?<=:)[^\s@]{1,99}(?=@(?:tcp|unix)\()/g,
];

/** In JSON within JSON, quotes have back slashes. */
const quote = String.raw`(?:\\{0,9}["'\`])`;
/** Other keys may be those of a cache, a table or a page: they are mostly words. */
const keyName = String.raw`(?:api|access|secret|private|account).?key|[\w?&-]key(?==[^\s,;&]{0,99}[\d+=])`;
const named = String.raw`(?:${keyName}|${secretWord})${quote}?[ \t]*(?:=>?|:)(?![=:>])[ \t]*`;
/** As it is typed, or in a list of arguments. */
const option = String.raw`(?<![\w.-])-[\w.-]*(?:key|${secretWord})(?:${quote},\s*| )(?!${quote}?-)`;
const beforeValue = `(?:${named}|${option})(?:(?:bearer|basic|token) )?`;
/** With the text around the value, or at the next name of a list. */
const end = String.raw`${quote}(?!\w)|[,;:.)\]}]{0,3}(?:\s|$)|[,;&]${quote}?[\w.% -]{1,40}${quote}?[=:]`;
const wordsAndSmallNumbers = String.raw`(?:[ .,:;()가-힣][a-z]*|[ (:](?:\d{1,4}|\d+ms))*`;
const afterLabel = String.raw`(?<=\2\w[^\n"'\`]{1,60}:\2)`;
/**
 * The quote that ends a label begins no value where closing brackets follow, and then nothing but words and small
 * numbers to the end of the line: `getByLabel('Password:') resolved to 2 elements`.
 */
const endsLabel = String.raw`${afterLabel} ?["'\`]?[)\]}]["'\`)\]}]{0,8}${wordsAndSmallNumbers}$`;
const quotedValue = new RegExp(
  // Behind a label, the value may be in quotes of its own.
  String.raw`(${beforeValue}(${quote}))(?!${endsLabel})(${afterLabel}.*|.*?)(?=(?<!\\)\2|$)`,
  'gim',
);
const bareValue = new RegExp(String.raw`(${beforeValue})(?!${quote}|${end})(\S+?)(?=${end})`, 'gi');

/** Unlike a word or a small number. */
const looksSecret = /^(?![a-z]?\d{1,4}$).*[\d@#+=~]/;
/** `<token>`, `$API_KEY` and the like. */
const isPlaceholder = /^<|^\$[{(]|^[$%][A-Z_]+%?$/;
/** What is said where a value is missing or was refused. */
const isRemark =
  /^(?:undefined|null|none|true|false|)$|(?:^| )(?:required|missing|invalid|incorrect|expired|must|is|be|not)(?=\W?(?: |$))|니다|세요/i;

/**
 * The text without secrets:
 * - the password in an address;
 * - behind a secret name, whatever stands in quotes or right after "=";
 * - behind ":" or an option, what looks like a secret or `isKnown` to be one: `API_KEY: missing` stays.
 *
 * Places, placeholders and remarks on a value always stay.
 */
export function withoutSecrets(text: string, isKnown = (_value: string) => false): string {
  const hide = (whole: string, before: string, value: string) =>
    isPlace(value) || isPlaceholder.test(value) || isRemark.test(value) ? whole : `${before}***`;
  return addressPasswords
    .reduce((rest, password) => rest.replace(password, '***'), text)
    .replace(quotedValue, (whole, before, _quote, value) => hide(whole, before, value))
    .replace(bareValue, (whole, before, value) =>
      before.endsWith('=') || looksSecret.test(value) || isKnown(value) ? hide(whole, before, value) : whole,
    );
}
