const keys = new Set<string>();
/** Of a text that was cut, this much of a key at its end may still be one. */
const tellingStart = 8;

/** Notes a key that is sent somewhere, and gives it back. */
export function inUse<K extends string | null>(key: K): K {
  if (key) keys.add(key);
  return key;
}

/** Also for one that is an ordinary word. */
export const isInUse = (text: string) => keys.has(text);

/** What servers without keys are given, such as "ollama", is a word that may stand in any text. */
const isSecret = (key: string) => key.length >= 12 || (key.length >= 7 && /\d/.test(key));

/**
 * For what others say of an error: some repeat the key that they were sent, and it would stand in the window and in
 * the transcript.
 */
export function withoutKeys(text: string): string {
  let shown = text;
  // A key may begin like a shorter one.
  for (const key of [...keys].filter(isSecret).sort((a, b) => b.length - a.length)) {
    shown = shown.replaceAll(key, '***');
    for (let length = key.length - 1; length >= tellingStart; length -= 1) {
      if (!shown.endsWith(key.slice(0, length))) continue;
      shown = `${shown.slice(0, -length)}***`;
      break;
    }
  }
  return shown;
}
