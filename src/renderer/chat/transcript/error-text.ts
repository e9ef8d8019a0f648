const body = /\s*\{.*$/s;
const saying = /"(?:message|detail|error_description|error|title)"\s*:\s*("(?:[^"\\]|\\.)+"?)/;

/** An error as a person reads it: of a JSON body, whole or cut off, only what it says. */
export function readableError(text: string): string {
  const found = body.exec(text);
  const said = found && saying.exec(found[0])?.[1];
  if (!said) return text;
  const before = text.slice(0, found.index);
  return [before, unquoted(said)].filter(Boolean).join(' ');
}

function unquoted(text: string): string {
  try {
    return JSON.parse(text.endsWith('"') ? text : `${text}"`);
  } catch {
    return text.replaceAll('"', '');
  }
}
