const form =
  /^(\d{4})-(\d\d)-(\d\d)(?:[T ](\d\d)(?::(\d\d)(?::(\d\d)(?:[.,]\d{1,6})?)?)?(?:[+-](\d\d):?(\d\d)(?::?\d\d)?)?)?$/;

/** Whether a text is a real date, with or without a time, as the workflow's validators read ISO 8601. */
export const isIsoTimestamp = (text: string): boolean => {
  const parts = form
    .exec(text.replaceAll('Z', '+00:00'))
    ?.slice(1)
    .map(part => Number(part ?? 0));
  if (!parts) return false;
  const [year = 0, month = 0, day = 0, ...clock] = parts;
  const largest = [23, 59, 59, 23, 59];
  if (clock.some((part, index) => part > largest[index]!)) return false;
  return year >= 1 && month >= 1 && month <= 12 && day >= 1 && day <= daysIn(year, month);
};

const daysIn = (year: number, month: number) => {
  if (month !== 2) return [4, 6, 9, 11].includes(month) ? 30 : 31;
  return year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0) ? 29 : 28;
};
