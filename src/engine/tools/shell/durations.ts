/** "0s", "250ms", "1.5s", "1m30s", "2h0m5s". */
export function durationText(ms: number): string {
  if (ms <= 0) return '0s';
  const whole = Math.round(ms);
  if (whole < 1_000) return `${whole}ms`;
  const hours = Math.floor(whole / 3_600_000);
  const minutes = Math.floor(whole / 60_000) % 60;
  const seconds = (whole % 60_000) / 1_000;
  if (hours > 0) return `${hours}h${minutes}m${seconds}s`;
  return minutes > 0 ? `${minutes}m${seconds}s` : `${seconds}s`;
}

/** Whole milliseconds below a second, whole seconds from there on. */
export function roundElapsed(ms: number): number {
  return ms < 1_000 ? Math.round(ms) : Math.round(ms / 1_000) * 1_000;
}
