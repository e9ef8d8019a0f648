const two = (part: number) => String(part).padStart(2, '0');

/** The date on the user's calendar. */
export const localDate = (time: Date): string =>
  `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;
