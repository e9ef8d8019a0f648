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

/** Whether a variable, a header or a setting with this name holds a secret. */
export const isSecretName = (name: string): boolean =>
  /(?:key|token|secret|password|authorization|(?:^|[._-])(?:pat|pass|pwd|credentials?))$/i.test(name);
