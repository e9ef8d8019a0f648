const longest = 300_000;
const httpDate = /^[A-Z][a-z]{2}, \d{2} [A-Z][a-z]{2} \d{4} \d{2}:\d{2}:\d{2} GMT$/;

/** The wait that a Retry-After header asks for; 0 when it makes no sense. */
export function retryAfterMs(header: string | null, now = Date.now()): number {
  const value = (header ?? '').trim();
  const [, sign, digits] = /^([+-]?)(\d+)$/.exec(value) ?? [];
  if (digits !== undefined) {
    if (sign === '-') return 0;
    return digits.length > 6 ? longest : Math.min(longest, Number(digits) * 1_000);
  }
  const wait = httpDate.test(value) ? Date.parse(value) - now : 0;
  return Math.min(longest, Math.max(0, wait || 0));
}

const longestPushWait = 600_000;

/** The same for the stream of messages, which may be asked to stay away for longer; null when nothing is asked. */
export function pushRetryAfterMs(header: string | null, now = Date.now()): number | null {
  const value = (header ?? '').trim();
  const wait = /^\d+(?:\.\d+)?$/.test(value) ? Number(value) * 1_000 : Date.parse(value) - now;
  return value === '' || Number.isNaN(wait) ? null : Math.min(longestPushWait, Math.max(0, wait));
}
