export function isValidSetting(_key: string[], _value: unknown): boolean {
  return false;
}
