const two = (part: number) => String(part).padStart(2, '0');

/** The date on the user's calendar. */
export const localDate = (time: Date): string =>
  `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;

/** The same with hours and minutes. A text that is no time stays as it is. */
export function localTime(text: string): string {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) return text;
  return `${localDate(time)} ${two(time.getHours())}:${two(time.getMinutes())}`;
}
