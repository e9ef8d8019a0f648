export const nameRuleText = '영문·숫자·. _ -만 쓰고 영문이나 숫자로 시작하는 64자 이내 이름이어야 합니다';

/** The rule for the short names that users give to sessions and workspaces. */
export function isValidName(text: string): boolean {
  return /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(text);
}

/** A name, role or ID that a service gives, or nothing: in a prompt, words would be an order. */
export const plainName = (text: string): string => (/^[\w.-]{1,64}$/.test(text) ? text : '');

/** The name typed by a user: empty when it clears the name, null when it breaks the rule. */
export function parseOptionalName(text: string): string | null {
  const name = text.trim();
  if (name === '' || name === '-') return '';
  return isValidName(name) ? name : null;
}
